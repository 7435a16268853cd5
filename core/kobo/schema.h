#pragma once
#include <map>
#include <set>
#include <string>
#include <string_view>

#include "core/base/sqlite.h"

namespace kobo {

// The tables and columns that one reader's database has; they come and go with the firmware. Names are compared
// exactly, with their case.
class Schema {
 public:
  Schema() = default;  // has nothing
  explicit Schema(core::Database& database);

  bool has_table(std::string_view table) const { return tables_.contains(table); }
  bool has(std::string_view table, std::string_view column) const;
  // For a statement: the column's name, or `otherwise` where the table lacks it.
  std::string column_or(std::string_view table, std::string_view column, std::string_view otherwise = "NULL") const;

 private:
  std::map<std::string, std::set<std::string, std::less<>>, std::less<>> tables_;
};

}  // namespace kobo
