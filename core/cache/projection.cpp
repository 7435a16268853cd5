#include "core/cache/projection.h"

#include <string>
#include <vector>

namespace cache {

void project(core::Database& database, std::string_view entity, std::string_view id) {
  if (entity == "book") project_book(database, id);
  if (entity == "highlight") project_highlight(database, id);
  if (entity == "reading_event") project_reading_event(database, id);
}

void project_all(core::Database& database) {
  const auto each = [&](std::string_view ids, void (*project_one)(core::Database&, std::string_view)) {
    std::vector<std::string> found;  // read first: projecting writes into the table
    for (core::Statement rows = database.query(ids); rows.next();) found.emplace_back(rows.text(0));
    for (const std::string& id : found) project_one(database, id);
  };
  for (const std::string table : {"books", "highlights"})  // what stays the same would be passed over
    database.run("UPDATE " + table + " SET doc = '{}'");
  each("SELECT id FROM books", project_book);
  each("SELECT id FROM highlights", project_highlight);
  each("SELECT id FROM reading_events", project_reading_event);
}

}  // namespace cache
