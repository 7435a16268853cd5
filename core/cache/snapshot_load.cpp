/*
 * Fills an empty cache from a snapshot. The entities are folded into one state each, then written
 * field by field and element by element, followed by the entity's own row and its projection. All
 * of this, the newest stamp and the snapshot's cursor belong to one transaction that is committed
 * last. A database that already holds something is left alone, and the caller gets nothing instead
 * of a count.
 */
#include <algorithm>
#include <utility>

#include "core/base/log.h"
#include "core/cache/cache.h"
#include "core/cache/entity_rows.h"
#include "core/cache/meta.h"
#include "core/cache/projection.h"
#include "core/sync/state.h"

namespace cache {
namespace {

// Applied operations count too, so a database is not empty merely because they left no rows in the
// other tables.
bool holds_nothing(core::Database& database) {
  core::Statement row = database.query(
      "SELECT NOT EXISTS(SELECT 1 FROM books) AND NOT EXISTS(SELECT 1 FROM highlights) AND "
      "NOT EXISTS(SELECT 1 FROM reading_events) AND NOT EXISTS(SELECT 1 FROM settings) AND "
      "NOT EXISTS(SELECT 1 FROM applied_ops)");
  return row.next() && row.integer(0);
}

// Gives the newest stamp of the entity's fields, or nothing.
std::optional<model::Hlc> load(core::Database& database, std::string_view entity, const std::string& id,
                               const model::EntityState& state) {
  const std::string table(entity_table(entity));
  std::optional<model::Hlc> oldest, newest;
  for (const auto& [name, field] : state.fields) {
    const std::string hlc = field.hlc.text();
    write_field(database, id, name, field.value, hlc, field.op_id.text());
    if (entity == "highlight" && name == "review") record_review(database, field.op_id.text(), hlc, field.value);
    if (!oldest || field.hlc < *oldest) oldest = field.hlc;
    if (!newest || field.hlc > *newest) newest = field.hlc;
  }
  for (const auto& [name, elements] : state.sets) {
    for (const auto& [element, tags] : elements) {
      for (const Id& tag : tags.adds) write_add(database, id, name, element, tag.text());
      // A removed tag is written as an add first: write_removal is not given the element, so the
      // add is what ties the tag to it.
      for (const Id& tag : tags.removed) {
        write_add(database, id, name, element, tag.text());
        write_removal(database, id, name, tag.text());
      }
    }
  }
  // Books and the like are there with their first field; highlights and what reading leaves behind must be created.
  const bool needs_create = entity == "highlight" || entity == "reading_event" || entity == "reading_session";
  // Without fields there is no oldest stamp, and created_hlc stays NULL. It also does for a
  // highlight that has fields but was never created, while a book with the same fields gets its
  // oldest stamp.
  const bool is_created = oldest && (state.created || !needs_create);
  database.run("INSERT OR REPLACE INTO " + table + "(id, deleted, created_hlc) VALUES (?, ?, ?)", id,
               state.deleted.has_value(), is_created ? std::optional(oldest->text()) : std::nullopt);
  // This is given only the kind and id, so the fields, sets and row must be in the database by
  // now.
  project(database, entity, id);
  return newest;
}

}  // namespace

bool Cache::is_empty() const { return holds_nothing(*lookups_.lock()); }

std::optional<std::uint32_t> Cache::load_snapshot(model::Snapshot snapshot) {
  // Folding needs no database and is done before the writer is locked. Only the entities are moved
  // out; the cursor is still read below.
  const core::sync::LibraryState library = core::sync::fold(std::move(snapshot.entities));
  auto writer = writer_.lock();
  core::Database& database = writer->database;
  core::Transaction transaction(database);
  // Tested again under the writer's lock, since an earlier answer of is_empty may be out of date
  // by now.
  if (!holds_nothing(database)) return {};

  std::uint32_t count = 0;
  std::optional<model::Hlc> newest;
  for (const auto& [key, state] : library) {
    const auto& [entity, id] = key;
    // load builds its SQL with the table's name and so must not see a kind without one. Skipped
    // entities are not counted and do not affect the newest stamp.
    if (entity_table(entity).empty()) {
      core::log(core::Level::warn, "qvl_cache", "snapshot entity kind not understood by this build; skipped",
                {{"entity", entity}, {"id", id}});
      continue;
    }
    // An empty optional compares as less than any stamp, so an entity without fields leaves the
    // newest one as it is.
    newest = std::max(newest, load(database, entity, id, state));
    ++count;
  }
  if (newest) {
    raise_meta(database, meta::newest_stamp, newest->text());
    raise_meta(database, meta::newest_from_service, newest->text());
    write_meta(database, meta::newest_in_snapshot, newest->text());
    writer->stamps.observe(*newest, clock_.unix_ms());
  }
  // Written in the same transaction as the entities, so the cursor cannot be stored without the
  // data that it stands for.
  write_meta(database, meta::cursor, snapshot.cursor);
  transaction.commit();
  return count;
}

}  // namespace cache
