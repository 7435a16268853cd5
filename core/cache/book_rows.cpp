#include "core/cache/book_rows.h"

#include <algorithm>
#include <cstdint>
#include <utility>

#include "core/model/library/texts.h"

namespace cache {
namespace {

core::Statement select(core::Database& database, std::string_view rest, const std::vector<core::SqlValue>& values) {
  const std::string sql =
      "SELECT b.id, b.doc, b.created_hlc, b.modified_hlc, "
      "EXISTS (SELECT 1 FROM pending_ops p WHERE p.entity_id = b.id) FROM books b " +
      std::string(rest);
  return database.start(sql, values);
}

// Straight into its place: whole libraries are read here.
void read(const core::Statement& row, model::BookSummary& book) {
  auto& document = static_cast<model::BookDocument&>(book);
  json::Error damaged;
  if (!json::read_whole(row.text(1), json::TypeOf<model::BookDocument>::get(), &document, damaged)) document = {};
  book.metadata.title = model::unwrapped(std::move(book.metadata.title));
  book.id = model::Id::parse(row.text(0));
  book.created_hlc = row.optional_text(2);
  book.modified_hlc = row.optional_text(3);
  book.has_pending = row.integer(4);
}

}  // namespace

std::vector<model::BookSummary> read_books(core::Database& database, std::string_view rest,
                                           const std::vector<core::SqlValue>& values) {
  std::vector<model::BookSummary> books;
  for (core::Statement row = select(database, rest, values); row.next();) read(row, books.emplace_back());
  return books;
}

std::vector<model::BookSummary> read_all_books(core::Database& database, model::BookSort sort) {
  // While a row stands, SQLite shows the same state of the library to all that follows.
  core::Statement state = database.query("SELECT count(*) FROM meta");
  state.next();
  std::vector<std::pair<std::int64_t, std::size_t>> places;  // in the list, by the book's row
  for (core::Statement row =
           database.query("SELECT b.rowid FROM books b WHERE b.deleted = 0 ORDER BY " + order_by(sort));
       row.next();)
    places.emplace_back(row.integer(0), places.size());
  std::ranges::sort(places);

  // The documents in the order of the file: in any other, each would be looked for alone.
  std::vector<model::BookSummary> books(places.size());
  auto place = places.begin();
  for (core::Statement row = select(database, "WHERE +b.deleted = 0 ORDER BY b.rowid", {}); row.next(); ++place)
    read(row, books[place->second]);
  return books;
}

// Many files name their author only as it is read. Such a book stands where the library has the author's others.
constexpr const char* author_sort = R"(nullif(coalesce((
  SELECT folded(lower(coalesce(
    (SELECT min(sort) FROM book_authors WHERE sort <> name AND sort > '' AND name_fold = a.name_fold),
    author_to_sort_by(a.name))))
  FROM book_authors a WHERE a.book_id = b.id AND a.position = 0 AND a.sort = a.name), b.author_sort), ''))";

std::string order_by(model::BookSort sort) {
  using Key = model::SortKey;
  // Descending, SQLite puts null last by itself. Titles are never null, and say so to it: it then reads them in the
  // order of their index.
  const std::string way = sort.ascending ? " ASC" : " DESC", or_last = sort.ascending ? " ASC NULLS LAST" : " DESC";
  std::string order;
  switch (sort.key) {
    case Key::title: break;
    case Key::author: order = author_sort + or_last + ", "; break;
    case Key::series: order = "folded(b.series_fold)" + or_last + ", b.series_index" + or_last + ", "; break;
    case Key::published: order = "b.published_fold" + or_last + ", "; break;
    case Key::added: return "b.created_hlc" + or_last + ", b.id" + way;
    case Key::modified: return "b.modified_hlc" + or_last + ", b.id" + way;
  }
  return order + "b.sort_title" + way + ", b.id" + way;
}

}  // namespace cache
