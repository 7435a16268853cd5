/*
 * Runs book queries and keeps smart shelves, which are stored queries with a name, a sort order
 * and a position. The query is stored as text and parsed again whenever the shelf's books are
 * read; creating or updating a shelf parses it first, so that an invalid one throws before
 * anything is written. A query then becomes an SQL condition that is run over the books not
 * deleted. Shelf reads, book lists and writes each go through a locked member of their own.
 */
#include <algorithm>
#include <iterator>
#include <utility>

#include "core/base/enumeration.h"
#include "core/base/text.h"
#include "core/cache/book_rows.h"
#include "core/cache/cache.h"
#include "core/cache/error.h"
#include "core/cache/shelf_sql.h"
#include "core/model/library/query.h"

namespace cache {
namespace {

// The order must be that of model::SortKey, because a key's place here is cast to the enumerator.
// The words are also stored with the shelves, so a renamed one would no longer be recognised in
// rows already written.
constexpr std::string_view keys[] = {"title", "author", "series", "added", "published", "modified"};

// "-added": the newest first.
std::string text_of(model::BookSort sort) {
  return (sort.ascending ? "" : "-") + std::string(core::row_of(keys, sort.key));
}

// An unknown word does not fail: it keeps the default key of BookSort along with the direction
// that was read. "-added" gives a descending sort with the key at place 3.
model::BookSort read_sort(std::string_view text) {
  model::BookSort sort;
  sort.ascending = !text.starts_with('-');
  if (!sort.ascending) text.remove_prefix(1);
  const auto* found = std::ranges::find(keys, text);
  if (found != std::end(keys)) sort.key = static_cast<model::SortKey>(found - keys);
  return sort;
}

// Takes the columns by place, so each SELECT passed in must list id, name, query, sort and
// position in this order.
std::vector<model::SmartShelf> read_shelves(core::Statement rows) {
  std::vector<model::SmartShelf> shelves;
  while (rows.next())
    shelves.push_back({Id::parse(rows.text(0)), std::string(rows.text(1)), std::string(rows.text(2)),
                       read_sort(rows.text(3)), rows.integer(4)});
  return shelves;
}

model::query::Query parse_query(std::string_view text) {
  auto query = model::query::parse(text);
  if (!query) throw CacheError::invalid_query(query.error().message, query.error().position);
  return std::move(*query);
}

}  // namespace

std::vector<model::BookSummary> Cache::query_books(std::string_view query, model::BookSort sort) const {
  // The parsed query is a temporary that lives until this statement ends, which is long enough for
  // the bound values that point into it.
  return find_books(parse_query(query), sort);
}

std::vector<model::BookSummary> Cache::find_books(const model::query::Query& query, model::BookSort sort) const {
  // The placeholders in the condition count from ?1, so the statement around it must not bind
  // values of its own ahead of them.
  const shelf::Condition condition = shelf::condition(query);
  // The "+" lets SQLite begin with the few books of a tag; it would read all in the order of their titles.
  return read_books(*lists_.lock(), "WHERE +b.deleted = 0 AND " + condition.sql + " ORDER BY " + order_by(sort),
                    condition.values);
}

std::vector<model::SmartShelf> Cache::shelves() const {
  // The lock is held until the end of the whole expression, so all rows are read before another
  // caller gets the connection.
  return read_shelves(
      lookups_.lock()->query("SELECT id, name, query, sort, position FROM smart_shelves ORDER BY position, name"));
}

std::optional<model::SmartShelf> Cache::shelf(const Id& id) const {
  auto found = read_shelves(
      lookups_.lock()->query("SELECT id, name, query, sort, position FROM smart_shelves WHERE id = ?", id.text()));
  return found.empty() ? std::nullopt : std::optional(std::move(found.front()));
}

std::vector<model::BookSummary> Cache::shelf_books(const Id& id) const {
  const auto found = shelf(id);
  if (!found) throw CacheError::not_found("shelf", id);
  return query_books(found->query, found->sort);
}

model::SmartShelf Cache::create_shelf(std::string_view name, std::string_view query, model::BookSort sort) {
  // The result is dropped: the call is here to throw for an invalid query.
  parse_query(query);
  model::SmartShelf shelf{Id::at(clock_.unix_ms()), std::string(core::trim(name)), std::string(query), sort};
  // Held from the reading of the highest position to the insert, so that two shelves created at
  // once do not get the same place.
  auto writer = writer_.lock();
  {
    // In an empty table max is NULL, so the first shelf gets -1 + 1 = 0; after positions 0 to 2
    // the next is 3. The block ends the statement before the insert runs.
    core::Statement row = writer->database.query("SELECT coalesce(max(position), -1) + 1 FROM smart_shelves");
    if (row.next()) shelf.position = row.integer(0);
  }
  writer->database.run("INSERT INTO smart_shelves(id, name, query, sort, position) VALUES (?, ?, ?, ?, ?)",
                       shelf.id.text(), shelf.name, shelf.query, text_of(sort), shelf.position);
  return shelf;
}

void Cache::update_shelf(const Id& id, std::string_view name, std::string_view query, model::BookSort sort) {
  parse_query(query);
  // No changed row means that there is no shelf with this id. The position stays as it was.
  if (writer_.lock()->database.run("UPDATE smart_shelves SET name = ?2, query = ?3, sort = ?4 WHERE id = ?1", id.text(),
                                   core::trim(name), query, text_of(sort)) == 0)
    throw CacheError::not_found("shelf", id);
}

// An unknown id is not an error here, unlike in update_shelf.
void Cache::delete_shelf(const Id& id) {
  writer_.lock()->database.run("DELETE FROM smart_shelves WHERE id = ?", id.text());
}

// Puts the shelf back with its old id and position, replacing a row that has the same id. The
// query is not parsed here.
void Cache::restore_shelf(const model::SmartShelf& shelf) {
  writer_.lock()->database.run(
      "INSERT OR REPLACE INTO smart_shelves(id, name, query, sort, position) VALUES (?, ?, ?, ?, ?)", shelf.id.text(),
      shelf.name, shelf.query, text_of(shelf.sort), shelf.position);
}

}  // namespace cache
