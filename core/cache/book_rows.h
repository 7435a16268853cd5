#pragma once
#include <string>
#include <string_view>
#include <vector>

#include "core/base/sqlite.h"
#include "core/model/library/book.h"
#include "core/model/library/lists.h"

namespace cache {

// The books that "SELECT ... FROM books b" gives with `rest` behind it: joins, conditions, order.
std::vector<model::BookSummary> read_books(core::Database& database, std::string_view rest,
                                           const std::vector<core::SqlValue>& values = {});

std::vector<model::BookSummary> read_all_books(core::Database& database, model::BookSort sort);

// What follows "ORDER BY" in `rest`. Books without a value come last in both directions.
std::string order_by(model::BookSort sort);

}  // namespace cache
