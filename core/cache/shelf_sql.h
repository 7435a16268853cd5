#pragma once
#include <string>
#include <vector>

#include "core/base/sqlite.h"
#include "core/model/library/query.h"

namespace cache::shelf {

// The condition that a row of "books b" fulfils when the query finds the book.
struct Condition {
  std::string sql;
  std::vector<core::SqlValue> values;  // their texts lie in the query
};
Condition condition(const model::query::Query& query);

}  // namespace cache::shelf
