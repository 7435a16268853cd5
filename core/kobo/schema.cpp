#include "core/kobo/schema.h"

namespace kobo {

Schema::Schema(core::Database& database) {
  for (auto tables = database.query("SELECT name FROM sqlite_master WHERE type = 'table'"); tables.next();) {
    auto& names = tables_[std::string(tables.text(0))];
    auto columns = database.query("SELECT name FROM pragma_table_info(?1)", tables.text(0));
    try {
      while (columns.next()) names.emplace(columns.text(0));
    } catch (const core::DatabaseError&) {
      // A virtual table of a module that only the firmware has must not hide the others.
    }
  }
}

bool Schema::has(std::string_view table, std::string_view column) const {
  const auto found = tables_.find(table);
  return found != tables_.end() && found->second.contains(column);
}

std::string Schema::column_or(std::string_view table, std::string_view column, std::string_view otherwise) const {
  return std::string(has(table, column) ? column : otherwise);
}

}  // namespace kobo
