#pragma once
#include <span>

#include "core/base/sqlite.h"
#include "core/cache/cache.h"

namespace cache {

enum class Malformed { fails, is_skipped };  // an operation that breaks the rules: throws, or is logged and counted

// Applies operations and makes the rows of the entities that they touch anew. Inside the caller's transaction.
Applied apply(core::Database& database, std::span<const model::SyncOp> ops, Malformed malformed);

void write_owed(core::Database& database, std::span<const Owed> owed);  // owed.cpp; inside the caller's transaction

}  // namespace cache
