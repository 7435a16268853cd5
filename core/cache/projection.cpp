#include "core/cache/projection.h"

#include <string>
#include <vector>

namespace cache {

namespace {

// Read before anything is projected, which writes into the same tables.
std::vector<std::string> ids(core::Statement rows) {
  std::vector<std::string> ids;
  while (rows.next()) ids.emplace_back(rows.text(0));
  return ids;
}

}  // namespace

void project(core::Database& database, std::string_view entity, std::string_view id) {
  if (entity == "book") project_book(database, id);
  if (entity == "highlight") project_highlight(database, id);
  if (entity == "reading_event") project_reading_event(database, id);
  if (entity == "shelved_work") {
    constexpr std::string_view copies =
        "SELECT id FROM books WHERE json_valid(doc) AND json_extract(doc, '$.work_id') = ?";
    for (const std::string& copy : ids(database.query(copies, id))) project_book(database, copy);
  }
}

void project_all(core::Database& database) {
  for (const std::string table : {"books", "highlights"})  // what stays the same would be passed over
    database.run("UPDATE " + table + " SET doc = '{}'");
  for (const std::string& id : ids(database.query("SELECT id FROM books"))) project_book(database, id);
  for (const std::string& id : ids(database.query("SELECT id FROM highlights"))) project_highlight(database, id);
  for (const std::string& id : ids(database.query("SELECT id FROM reading_events")))
    project_reading_event(database, id);
}

}  // namespace cache
