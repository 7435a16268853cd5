#pragma once
#include "core/base/sqlite.h"

namespace cache {

// Brings a database, also an empty one, to the tables that this program uses. Throws CacheError for one that a newer
// program has changed, and leaves it as it is.
void migrate(core::Database& database);

}  // namespace cache
