#include <algorithm>
#include <utility>

#include "core/base/log.h"
#include "core/cache/cache.h"
#include "core/cache/entity_rows.h"
#include "core/sync/op.h"
#include "core/sync/order.h"
#include "core/sync/session.h"

namespace cache {
namespace {

// The fields that the query finds, gathered by their entities. Its rows are sorted by them.
Cache::Entities read_fields(core::Statement row) {
  Cache::Entities entities;
  while (row.next()) {
    if (entities.empty() || entities.back().first.text() != row.text(0)) {
      entities.emplace_back(Id::parse(row.text(0)), model::EntityState());
      entities.back().second.created = true;
    }
    model::FieldState field;
    json::Error unread;
    auto hlc = model::Hlc::parse(row.text(3));
    if (!hlc || !json::decode(row.text(2), field.value, unread)) continue;
    field.hlc = std::move(*hlc);
    field.op_id = Id::parse(row.text(4));
    entities.back().second.fields.emplace(row.text(1), std::move(field));
  }
  return entities;
}

std::vector<model::ReadingSession> read_sessions(core::Statement row) {
  std::vector<model::ReadingSession> sessions;
  for (const auto& [id, state] : read_fields(std::move(row))) {
    if (auto session = core::sync::read_session(id, state)) sessions.push_back(std::move(*session));
  }
  core::sync::sort_sessions(sessions);
  return sessions;
}

Cache::Entities read_entities(core::Database& database, std::string_view ids) {
  Cache::Entities entities;
  for (core::Statement row = database.query(ids); row.next();)
    entities.emplace_back(Id::parse(row.text(0)), read_entity(database, row.text(0)));
  return entities;
}

}  // namespace

std::vector<model::ReadingEvent> Cache::reading_events(const Id& book) const {
  std::vector<model::ReadingEvent> events;
  auto database = lookups_.lock();
  for (core::Statement row =
           database->query("SELECT id, doc FROM reading_events WHERE live = 1 AND book_id = ?", book.text());
       row.next();) {
    model::ReadingEvent event;
    json::Error unread;
    if (json::decode(row.text(1), event, unread))
      events.push_back(std::move(event));
    else
      core::log(core::Level::warn, "qvl_cache", "skipping unreadable reading event",
                {{"id", row.text(0)}, {"error", unread.message}});
  }
  core::sync::sort_newest_first(events);
  return events;
}

Cache::Entities Cache::reading_fields() const {
  // Without a condition on "deleted", both tables are read in the order of their ids.
  auto database = lists_.lock();
  return read_fields(database->query(
      "SELECT b.id, f.field, f.value, f.hlc, f.op_id FROM books b JOIN fields f ON f.entity_id = b.id "
      "WHERE b.id NOT IN (SELECT id FROM books WHERE deleted <> 0) AND (f.field IN ('edition', 'finished_at', "
      "'private_note', 'read_edition', 'reading_status', 'shelved_on', 'started_at') "
      "OR f.field GLOB 'reading_progress_*') ORDER BY b.id"));
}

model::EntityState Cache::settings_state() const { return entity_state(core::sync::settings_id); }

std::optional<model::EntityState> Cache::shelved_work(const Id& work) const {
  auto database = lookups_.lock();
  if (!database->query("SELECT 1 FROM shelved_works WHERE id = ? AND deleted = 0", work.text()).next()) return {};
  return read_entity(*database, work.text());
}

Cache::Entities Cache::shelved_works() const {
  return read_entities(*lists_.lock(), "SELECT id FROM shelved_works WHERE deleted = 0 ORDER BY id");
}

Cache::Entities Cache::collection_entities() const {
  return read_entities(*lists_.lock(), "SELECT id FROM collections WHERE deleted = 0 ORDER BY id");
}

std::vector<ShelfMember> Cache::shelf_members() const {
  std::vector<ShelfMember> members;
  auto database = lists_.lock();
  // Two passes side by side, both in the order of the books' ids: looking up each book would take many times as long.
  core::Statement member =
      database->query("SELECT book_id, element FROM book_sets WHERE +field = 'collections' ORDER BY book_id");
  core::Statement book = database->query(
      "SELECT id, json_extract(doc, '$.work_id') FROM books INDEXED BY books_links "
      "WHERE json_valid(doc) AND deleted = 0 ORDER BY id");
  bool has_book = book.next();
  while (has_book && member.next()) {
    while (has_book && book.text(0) < member.text(0)) has_book = book.next();
    if (!has_book || book.text(0) != member.text(0)) continue;
    members.push_back({std::string(member.text(1)), Id::parse(book.text(0)), {}});
    if (!book.is_null(1)) members.back().work = Id::parse(book.text(1));
  }
  return members;
}

std::vector<model::ReadingSession> Cache::all_reading_sessions() const {
  auto database = lists_.lock();
  return read_sessions(
      database->query("SELECT s.id, f.field, f.value, f.hlc, f.op_id FROM reading_sessions s "
                      "JOIN fields f ON f.entity_id = s.id "
                      "WHERE s.deleted = 0 AND s.created_hlc IS NOT NULL ORDER BY s.id"));
}

std::vector<model::ReadingSession> Cache::reading_sessions(std::span<const Id> works) const {
  json::Value::List ids;
  for (const Id& work : works) ids.emplace_back(work.text());
  auto database = lookups_.lock();
  return read_sessions(
      database->query("SELECT s.id, f.field, f.value, f.hlc, f.op_id FROM reading_sessions s "
                      "JOIN fields w ON w.entity_id = s.id AND w.field = 'work_id' "
                      "JOIN fields f ON f.entity_id = s.id "
                      "WHERE s.deleted = 0 AND s.created_hlc IS NOT NULL "
                      "AND w.value IN (SELECT json_quote(value) FROM json_each(?)) ORDER BY s.id",
                      json::encode(json::Value(std::move(ids)))));
}

}  // namespace cache
