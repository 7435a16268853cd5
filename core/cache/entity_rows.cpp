/*
 * Keeps the state of entities as rows that single operations add up to, and puts it together again
 * on reading. The write functions store a field's winning value, an add or a removal through the
 * connection that the caller passes in. `read_entity` folds these rows into one `EntityState`,
 * which the projections use to fill their tables and `Cache::entity_state` hands out.
 */
#include "core/cache/entity_rows.h"

#include <utility>

#include "core/base/log.h"
#include "core/cache/cache.h"

namespace cache {
namespace {

// Text that does not decode becomes an empty value, so one damaged row does not stop the rest of
// the entity from being read.
json::Value parsed(std::string_view text) {
  json::Value value;
  json::Error unread;
  return json::decode(text, value, unread) ? value : json::Value();
}

}  // namespace

// The views point at string literals, so they stay valid after the call.
std::string_view entity_table(std::string_view entity) {
  constexpr std::pair<std::string_view, std::string_view> tables[] = {
      {"book", "books"},
      {"highlight", "highlights"},
      {"reading_event", "reading_events"},
      {"reading_session", "reading_sessions"},
      {"collection", "collections"},
      {"shelved_work", "shelved_works"},
      {"settings", "settings"},
  };
  for (const auto& [kind, table] : tables)
    if (kind == entity) return table;
  return {};
}

// A single upsert compares stamps first and operation ids on a tie. The same operation written
// again is equal, not greater, so it changes no row and, its stamp being the one kept, logs
// nothing.
void write_field(core::Database& database, std::string_view id, std::string_view field, const json::Value& value,
                 std::string_view hlc, std::string_view op_id) {
  const std::string text = json::encode(value);
  const auto write = [&](std::string_view sql) { return database.run(sql, id, field, text, hlc, op_id) > 0; };
  // As core::sync::is_newer: the texts sort like the stamps and ids.
  if (write("INSERT INTO fields(entity_id, field, value, hlc, op_id) VALUES (?, ?, ?, ?, ?) "
            "ON CONFLICT(entity_id, field) DO UPDATE SET value = excluded.value, hlc = excluded.hlc, "
            "op_id = excluded.op_id WHERE (excluded.hlc, excluded.op_id) > (hlc, op_id)"))
    return;
  // Copied out, because the statement ends with the block, before the row may be replaced.
  std::string kept;
  {
    core::Statement row = database.query("SELECT hlc FROM fields WHERE entity_id = ? AND field = ?", id, field);
    if (row.next()) kept = row.text(0);
  }
  if (!model::Hlc::parse(kept)) {  // a stamp that was damaged must not hold the field for ever
    write("INSERT OR REPLACE INTO fields(entity_id, field, value, hlc, op_id) VALUES (?, ?, ?, ?, ?)");
  } else if (kept != hlc) {
    core::log(core::Level::debug, "qvl_cache", "an older value loses",
              {{"entity_id", id}, {"field", field}, {"hlc", hlc}, {"newer", kept}});
  }
}

void write_add(core::Database& database, std::string_view id, std::string_view set, std::string_view element,
               std::string_view tag) {
  database.run("INSERT OR IGNORE INTO set_adds(entity_id, field, element, tag) VALUES (?, ?, ?, ?)", id, set, element,
               tag);
}

// A removal names the tag of an add, not the element, so the same element added under another tag
// stays.
void write_removal(core::Database& database, std::string_view id, std::string_view set, std::string_view tag) {
  database.run("INSERT OR IGNORE INTO set_removes(entity_id, field, tag) VALUES (?, ?, ?)", id, set, tag);
}

model::EntityState read_entity(core::Database& database, std::string_view id) {
  model::EntityState state;
  state.created = true;
  for (core::Statement row = database.query("SELECT field, value, hlc, op_id FROM fields WHERE entity_id = ?", id);
       row.next();) {
    // A field whose stamp cannot be read is left out, as if it had never been written; the next
    // write to it replaces the row.
    auto hlc = model::Hlc::parse(row.text(2));
    if (!hlc) continue;
    state.fields[std::string(row.text(0))] = {parsed(row.text(1)), std::move(*hlc), model::Id::parse(row.text(3))};
  }
  // The join sorts each add by whether its tag was removed. With "x" added under tags 1 and 2 and
  // tag 1 removed, `removed` holds 1 and `adds` holds 2.
  for (core::Statement row = database.query(
           "SELECT a.field, a.element, a.tag, r.tag IS NOT NULL FROM set_adds a "
           "LEFT JOIN set_removes r ON r.entity_id = a.entity_id AND r.field = a.field AND r.tag = a.tag "
           "WHERE a.entity_id = ?",
           id);
       row.next();) {
    const model::Id tag = model::Id::parse(row.text(2));
    if (!tag) continue;
    model::SetElement& element = state.sets[std::string(row.text(0))][std::string(row.text(1))];
    (row.integer(3) ? element.removed : element.adds).insert(tag);
  }
  // A set is known from its removals on, also when the adds that they name are still to come.
  for (core::Statement row = database.query("SELECT DISTINCT field FROM set_removes WHERE entity_id = ?", id);
       row.next();)
    state.sets.try_emplace(std::string(row.text(0)));
  return state;
}

// The lock is a temporary that lives to the end of the return expression, so it is held through
// all the queries.
model::EntityState Cache::entity_state(std::string_view id) const { return read_entity(*lookups_.lock(), id); }

}  // namespace cache
