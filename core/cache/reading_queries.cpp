/*
 * Reads books, shelves, works and reading sessions for lists and statistics. Many queries return
 * the fields of entities as rows sorted by id, which are gathered into states and, for sessions,
 * decoded further. A `Part` narrows some of these queries to certain ids, and `reading_part` works
 * out such a part for a shelf and a year.
 */
#include <algorithm>
#include <tuple>
#include <utility>

#include "core/base/log.h"
#include "core/base/text.h"
#include "core/cache/cache.h"
#include "core/cache/entity_rows.h"
#include "core/json/codec.h"
#include "core/sync/op.h"
#include "core/sync/order.h"
#include "core/sync/session.h"

namespace cache {

// What is read of a book's document where only its title is shown.
struct TitledMetadata {
  std::string title;
  std::vector<model::Author> authors;
};
JSON_DECLARE(TitledMetadata);
JSON_DOCUMENT(TitledMetadata, F(title), F(authors))
struct TitledDocument {
  TitledMetadata metadata;
  std::optional<Id> work_id;
};
JSON_DECLARE(TitledDocument);
JSON_DOCUMENT(TitledDocument, F(metadata), F(work_id))

namespace {

// The fields that the query finds, gathered by their entities. Its rows are sorted by them.
Cache::Entities read_fields(core::Statement row) {
  Cache::Entities entities;
  while (row.next()) {
    // A new entity begins whenever the id changes. Rows in another order would give the same
    // entity several times, so each query for this function must sort by its first column.
    if (entities.empty() || entities.back().first.text() != row.text(0)) {
      entities.emplace_back(Id::parse(row.text(0)), model::EntityState());
      entities.back().second.created = true;
    }
    model::FieldState field;
    json::Error unread;
    auto hlc = model::Hlc::parse(row.text(3));
    // Only the damaged field is left out; its entity stays, even if no field remains.
    if (!hlc || !json::decode(row.text(2), field.value, unread)) continue;
    field.hlc = std::move(*hlc);
    field.op_id = Id::parse(row.text(4));
    entities.back().second.fields.emplace(row.text(1), std::move(field));
  }
  return entities;
}

// States that do not make up a session are dropped without a word, and the rest are put in order,
// since the rows came sorted by id.
std::vector<model::ReadingSession> read_sessions(core::Statement row) {
  std::vector<model::ReadingSession> sessions;
  for (const auto& [id, state] : read_fields(std::move(row))) {
    if (auto session = core::sync::read_session(id, state)) sessions.push_back(std::move(*session));
  }
  core::sync::sort_sessions(sessions);
  return sessions;
}

// Behind conditions; the ids are the value for its "?".
core::Statement query_part(core::Database& database, std::string sql, std::string_view id, const Cache::Part& part,
                           std::string_view order = {}) {
  // No part means all rows, but an empty part means none, since an empty JSON array gives no ids.
  // The ids travel as one JSON text, so their number is not bound by SQLite's limit on values.
  // `sql` must end within a WHERE to which " AND " can be added.
  if (!part) return database.query(sql.append(order));
  json::Value::List ids;
  for (const Id& one : *part) ids.emplace_back(one.text());
  sql.append(" AND ").append(id).append(" IN (SELECT value FROM json_each(?))").append(order);
  return database.query(sql, json::encode(json::Value(std::move(ids))));
}

// `row` stays open while each entity is read, so both must use the connection whose lock the
// caller holds.
Cache::Entities read_entities(core::Database& database, core::Statement row) {
  Cache::Entities entities;
  while (row.next()) entities.emplace_back(Id::parse(row.text(0)), read_entity(database, row.text(0)));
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

std::vector<TitledBook> Cache::titled_books(const Part& part) const {
  std::vector<TitledBook> books;
  {
    // As the rows lie in the file: in any other order SQLite looks up each.
    auto database = lists_.lock();
    for (core::Statement row =
             query_part(*database, "SELECT id, sort_title, doc FROM books WHERE +deleted = 0", "id", part);
         row.next();) {
      TitledDocument document;
      json::Error damaged;
      // A failed read may have filled some members, so the document is emptied. The book is still
      // listed, with its id and sort title from the columns but no title or authors.
      if (!json::read_whole(row.text(2), json::TypeOf<TitledDocument>::get(), &document, damaged)) document = {};
      TitledBook& book = books.emplace_back(TitledBook{Id::parse(row.text(0)), std::move(document.work_id),
                                                       std::move(document.metadata.title), std::string(row.text(1))});
      for (model::Author& author : document.metadata.authors) book.authors.push_back(std::move(author.name));
    }
  }
  // Sorted after the lock is released, so that others need not wait for it. The id settles equal
  // titles.
  std::ranges::sort(books, {}, [](const TitledBook& book) { return std::tie(book.sort_title, book.id); });
  return books;
}

// Books that have none of these fields do not appear at all, as the join gives no row for them.
Cache::Entities Cache::reading_fields(const Part& part) const {
  // Without a condition on "deleted", both tables are read in the order of their ids.
  auto database = lists_.lock();
  return read_fields(query_part(
      *database,
      "SELECT b.id, f.field, f.value, f.hlc, f.op_id FROM books b JOIN fields f ON f.entity_id = b.id "
      "WHERE b.id NOT IN (SELECT id FROM books WHERE deleted <> 0) AND (f.field IN ('edition', 'finished_at', "
      "'private_note', 'read_edition', 'reading_status', 'shelved_on', 'started_at') "
      "OR f.field GLOB 'reading_progress_*')",
      "b.id", part, " ORDER BY b.id"));
}

model::EntityState Cache::settings_state() const { return entity_state(core::sync::settings_id); }

std::optional<model::EntityState> Cache::shelved_work(const Id& work) const {
  // The check and the reading share one lock.
  auto database = lookups_.lock();
  if (!database->query("SELECT 1 FROM shelved_works WHERE id = ? AND deleted = 0", work.text()).next()) return {};
  return read_entity(*database, work.text());
}

Cache::Entities Cache::shelved_works(const Part& part) const {
  auto database = lists_.lock();
  return read_entities(
      *database, query_part(*database, "SELECT id FROM shelved_works WHERE deleted = 0", "id", part, " ORDER BY id"));
}

Cache::Entities Cache::collection_entities() const {
  auto database = lists_.lock();
  return read_entities(*database, database->query("SELECT id FROM collections WHERE deleted = 0 ORDER BY id"));
}

std::map<std::string, std::uint32_t> Cache::shelf_counts() const {
  // All books are counted, those of each shelf from one index. Then the few are taken out that do not count as books:
  // deleted ones, and copies of a work that has another copy or stands on a shelf itself. They count by their works.
  constexpr std::string_view sql = R"(
WITH works(id) AS (SELECT value FROM json_each(?) UNION SELECT id FROM shelved_works WHERE deleted = 0),
copies(id, work, deleted) AS MATERIALIZED (
  SELECT b.id, w.id, b.deleted FROM works w
  CROSS JOIN books b ON json_valid(b.doc) AND json_extract(b.doc, '$.work_id') = w.id),
members(shelf, work) AS (
  SELECT s.element, c.work FROM copies c CROSS JOIN book_sets s ON s.book_id = c.id
  WHERE c.deleted = 0 AND s.field = 'collections'
  UNION
  SELECT a.element, a.entity_id FROM shelved_works w CROSS JOIN set_adds a ON a.entity_id = w.id
  WHERE w.deleted = 0 AND a.field = 'collections' AND NOT EXISTS (
    SELECT 1 FROM set_removes r WHERE r.entity_id = a.entity_id AND r.field = a.field AND r.tag = a.tag))
SELECT element, count(*) FROM book_sets WHERE field = 'collections' GROUP BY element_fold, element
UNION ALL
SELECT s.element, -1 FROM (SELECT id FROM books WHERE deleted <> 0 UNION SELECT id FROM copies) b
  CROSS JOIN book_sets s ON s.book_id = b.id WHERE s.field = 'collections'
UNION ALL
SELECT shelf, 1 FROM members)";
  // With two copies of one work and a single other book on a shelf, the three parts give 3, then
  // -1 twice, then 1 for the work: 2 in all. UNION names a deleted copy only once among those
  // taken out, and names a work once for a shelf, however many of its copies stand there.
  auto database = lists_.lock();
  json::Value::List works;  // with several copies
  std::string last;
  for (core::Statement work =
           database->query("SELECT json_extract(doc, '$.work_id') FROM books WHERE json_valid(doc) "
                           "AND json_extract(doc, '$.work_id') > '' ORDER BY json_extract(doc, '$.work_id')");
       work.next(); last = work.text(0)) {
    // Equal works stand side by side because of the order. Three copies add the work twice, which
    // the UNION in `works` evens out. Empty ids are left out by the query, so the first one cannot
    // equal the empty `last`.
    if (work.text(0) == last) works.emplace_back(last);
  }
  // The -1 becomes the greatest unsigned number, and adding it wraps around to one less, so the
  // sums come out right in whatever order the rows arrive.
  std::map<std::string, std::uint32_t> counts;
  for (core::Statement row = database->query(sql, json::encode(json::Value(std::move(works)))); row.next();)
    counts[std::string(row.text(0))] += static_cast<std::uint32_t>(row.integer(1));
  std::erase_if(counts, [](const auto& shelf) { return shelf.second == 0; });  // of deleted books only
  return counts;
}

// The fold alone would also find shelves that differ only in case, so the exact name is compared
// as well. Books whose `deleted` is 2 are listed here, while `shelf_counts` takes them out.
std::vector<Id> Cache::books_on_shelf(std::string_view shelf) const {
  std::vector<Id> books;
  auto database = lists_.lock();
  for (core::Statement row = database->query(
           "SELECT book_id FROM book_sets WHERE field = 'collections' AND element_fold = ? AND element = ? "
           "AND book_id NOT IN (SELECT id FROM books WHERE deleted <> 0 AND deleted <> 2) ORDER BY book_id",
           core::lower(shelf), shelf);
       row.next();)
    books.push_back(Id::parse(row.text(0)));
  return books;
}

// A read belongs to the book that was read, whatever work that is matched to by now. Without that book, to its work.
constexpr const char* owned_sessions = R"(
WITH owned(id, work) AS (
  SELECT s.id, coalesce((
    SELECT coalesce(json_extract(b.doc, '$.work_id'), b.id) FROM fields read JOIN books b ON b.id = read.value ->> '$'
    WHERE read.entity_id = s.id AND read.field = 'book_id' AND b.deleted = 0 AND json_valid(b.doc)), w.value ->> '$')
  FROM reading_sessions s CROSS JOIN fields w ON w.entity_id = s.id AND w.field = 'work_id'
  WHERE s.deleted = 0 AND s.created_hlc IS NOT NULL))";
// The work that was worked out above replaces the session's own "work_id", quoted because `fields`
// holds JSON. A book without a work stands under its own id. Whoever uses this text must add an
// order by "o.id", on which `read_fields` relies.
const std::string sessions_sql = std::string(owned_sessions) + R"(
SELECT o.id, f.field, iif(f.field = 'work_id', json_quote(o.work), f.value), f.hlc, f.op_id
FROM owned o JOIN fields f ON f.entity_id = o.id )";

std::vector<model::ReadingSession> Cache::all_reading_sessions() const {
  return read_sessions(lists_.lock()->query(sessions_sql + "ORDER BY o.id"));
}

// Also true for a deleted session, as `deleted` is not asked for; `sessions` includes those as
// well.
bool Cache::is_session(const Id& id) const {
  return lookups_.lock()->query("SELECT 1 FROM reading_sessions WHERE id = ?", id.text()).next();
}

std::unordered_set<Id> Cache::sessions() const {
  std::unordered_set<Id> ids;
  const auto database = lists_.lock();
  for (core::Statement row = database->query("SELECT id FROM reading_sessions"); row.next();)
    ids.insert(Id::parse(row.text(0)));
  return ids;
}

std::vector<model::ReadingSession> Cache::reading_sessions(std::span<const Id> works) const {
  // The condition on `o.work` decides; the one on `o.id` only narrows the search. A session that
  // names the work itself, but whose book now belongs to another, passes the second and is dropped
  // by the first. Without works, nothing is found.
  json::Value::List ids;
  for (const Id& work : works) ids.emplace_back(work.text());
  // Only those are looked at that name a work or a copy of it.
  return read_sessions(lookups_.lock()->query(sessions_sql + R"(
WHERE o.work IN (SELECT value FROM json_each(?1)) AND o.id IN (
  SELECT entity_id FROM fields WHERE (field = 'work_id' OR field = 'book_id') AND value IN (
    SELECT json_quote(value) FROM json_each(?1) UNION ALL SELECT json_quote(id) FROM books
    WHERE json_valid(doc) AND json_extract(doc, '$.work_id') IN (SELECT value FROM json_each(?1))))
ORDER BY o.id)",
                                              json::encode(json::Value(std::move(ids)))));
}

Cache::Part Cache::reading_part(model::Shelf shelf, int year, std::vector<Id> others) const {
  // Days and times of the year are texts between these two. The "+" lets SQLite find the copies by their index.
  const std::string begin = std::to_string(year) + '-', end = std::to_string(year) + '.';
  // `said` gathers books and works with that status or a date in the year, and the ids in
  // `others`. Then the works of those books are added, and at last all copies of these works. So a
  // work comes with all its copies, even if only one of them matched.
  const std::string sql = owned_sessions + std::string(R"(,
said(id) AS (
  SELECT entity_id FROM fields WHERE (field = 'reading_status' OR field = 'finished_at') AND value = json_quote(?1)
  UNION SELECT entity_id FROM fields
  WHERE (field = 'reading_status' OR field = 'finished_at') AND value > '"' || ?2 AND value < '"' || ?3
  UNION SELECT o.work FROM owned o CROSS JOIN fields f ON f.entity_id = o.id
  WHERE f.field = 'finished_on' AND f.value > '"' || ?2 AND f.value < '"' || ?3
  UNION SELECT value FROM json_each(?4)),
works(id) AS (
  SELECT id FROM said
  UNION SELECT json_extract(b.doc, '$.work_id') FROM said s CROSS JOIN books b ON b.id = s.id
  WHERE json_valid(b.doc) AND json_extract(b.doc, '$.work_id') > '')
SELECT id FROM works
UNION SELECT b.id FROM works w CROSS JOIN books b ON json_valid(b.doc) AND json_extract(b.doc, '$.work_id') = +w.id)");
  json::Value::List ids;
  for (const Id& id : others) ids.emplace_back(id.text());
  std::vector<Id> part;
  auto database = lists_.lock();
  for (core::Statement row =
           database->query(sql, model::status_word(shelf), begin, end, json::encode(json::Value(std::move(ids))));
       row.next();)
    part.push_back(Id::parse(row.text(0)));
  // The part is set even when it holds no ids, and `query_part` then finds nothing instead of
  // everything.
  return part;
}

}  // namespace cache
