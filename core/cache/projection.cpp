/*
 * Chooses the function that makes an entity's rows anew, and finds the tables whose rows were made
 * for another shape of their records. For this, a digest of all names in a record's JSON is kept
 * in the meta table for each table.
 */
#include "core/cache/projection.h"

#include <set>
#include <string>
#include <vector>

#include "core/base/digest.h"
#include "core/cache/meta.h"
#include "core/json/codec.h"
#include "core/model/highlights/highlight.h"
#include "core/model/library/book.h"
#include "core/model/reading/status.h"

namespace cache {

namespace {

// Read before anything is projected, which writes into the same tables.
std::vector<std::string> ids(core::Statement rows) {
  std::vector<std::string> ids;
  while (rows.next()) ids.emplace_back(rows.text(0));
  return ids;
}

// All names in the JSON of a type, with those of its members.
void add_names(std::string& to, const json::Type& type, std::set<const json::Type*>& seen) {
  // A type that contains itself would never end, so each is written out once, where it is met
  // first.
  if (!seen.insert(&type).second) return;
  for (const std::string_view word : type.words) (to += word) += ' ';
  // The braces keep the nesting in the digest: "a{b{}}" and "a{}b{}" have the same names but are
  // different records.
  for (const json::Field& field : type.fields) {
    (to += field.key) += '{';
    add_names(to, field.type(), seen);
    to += '}';
  }
  for (const json::TypeGetter inner : type.inner) add_names(to, inner(), seen);
}

// Changes with names, words and nesting only. If a projection fills the same members differently,
// the digest stays, and `project_all` is needed to renew the rows.
std::string digest_of(const json::Type& record) {
  std::string names;
  std::set<const json::Type*> seen;
  add_names(names, record, seen);
  return core::hex(core::blake3(names));
}

}  // namespace

void project(core::Database& database, std::string_view entity, std::string_view id) {
  if (entity == "book") project_book(database, id);
  if (entity == "highlight") project_highlight(database, id);
  if (entity == "reading_event") project_reading_event(database, id);
  if (entity == "shelved_work") {
    constexpr std::string_view copies =
        "SELECT id FROM books WHERE json_valid(doc) AND json_extract(doc, '$.work_id') = ?";
    // The ids are all read first, as `project_book` writes into the table that the query walks
    // over.
    for (const std::string& copy : ids(database.query(copies, id))) project_book(database, copy);
  }
}

void project_all(core::Database& database) {
  for (const std::string table : {"books", "highlights"})  // what stays the same would be passed over
    database.run("UPDATE " + table + " SET doc = '{}'");
  // Without the notes no digest matches, so `project_outgrown` makes all three tables anew.
  database.run("DELETE FROM meta WHERE key LIKE 'projected.%'");
  project_outgrown(database);
}

void project_outgrown(core::Database& database) {
  const struct {
    std::string table;
    const json::Type& record;
    void (*project)(core::Database&, std::string_view id);
  } all[] = {
      {"books", json::TypeOf<model::BookDocument>::get(), project_book},
      {"highlights", json::TypeOf<model::Highlight>::get(), project_highlight},
      {"reading_events", json::TypeOf<model::ReadingEvent>::get(), project_reading_event},
  };
  for (const auto& [table, record, project] : all) {
    const std::string note = "projected." + table, digest = digest_of(record);
    // An absent note is unequal to any digest. The new one is written after the rows, so it stands
    // only for a finished table.
    if (read_meta(database, note) == digest) continue;
    for (const std::string& id : ids(database.query("SELECT id FROM " + table))) project(database, id);
    write_meta(database, note, digest);
  }
}

}  // namespace cache
