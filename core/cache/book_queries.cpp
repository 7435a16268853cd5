/*
 * Answers questions about the books in the cache and hides or shows them. Most methods hand
 * read_books the end of an SQL statement and get summaries back; the facets are counted in SQL.
 * Short questions use the connection behind lookups_, longer lists one from lists_, and changes go
 * through writer_ in a transaction. They share the meaning of books.deleted: 0 is a book to be
 * shown, 2 one that was hidden here, and any value but 0 keeps a book out of the usual lists.
 */
#include <algorithm>
#include <ranges>
#include <set>
#include <tuple>

#include "core/base/ascii.h"
#include "core/base/folded.h"
#include "core/base/text.h"
#include "core/cache/book_rows.h"
#include "core/cache/cache.h"
#include "core/cache/entity_rows.h"
#include "core/cache/text.h"
#include "core/json/codec.h"
#include "core/model/library/query.h"
#include "core/sync/op.h"

namespace cache {
namespace {

std::optional<model::BookSummary> first(std::vector<model::BookSummary> books) {
  return books.empty() ? std::nullopt : std::optional(std::move(books.front()));
}

// Expects the name in the first column and the count in the second.
std::vector<model::Facet> read_facets(core::Statement rows) {
  std::vector<model::Facet> facets;
  while (rows.next()) facets.push_back({std::string(rows.text(0)), static_cast<std::uint32_t>(rows.integer(1))});
  return facets;
}

}  // namespace

std::optional<model::BookSummary> Cache::book(const Id& id) const {
  // The lock is a temporary that lives to the end of the statement, by which time all rows have
  // been copied out.
  return first(read_books(*lookups_.lock(), "WHERE b.id = ? AND b.deleted = 0", {id.text()}));
}

std::optional<model::EntityState> Cache::book_entity(const Id& id) const {
  auto database = lookups_.lock();
  // The fields are read only for a book that is shown; a hidden or deleted one gives nothing, just
  // as in book().
  if (!database->query("SELECT 1 FROM books WHERE id = ? AND deleted = 0", id.text()).next()) return {};
  return read_entity(*database, id.text());
}

std::vector<model::BookSummary> Cache::books_of_work(const Id& work) const {
  // The "+" keeps SQLite from reading all books in the order of their titles.
  return read_books(*lookups_.lock(),
                    "WHERE json_valid(b.doc) AND json_extract(b.doc, '$.work_id') = ? AND +b.deleted = 0 "
                    "ORDER BY b.sort_title, b.id",
                    {work.text()});
}

std::vector<model::BookSummary> Cache::books_suggested(const Id& work) const {
  // Suggestions are looked up in the fields themselves, because the document's work_id comes from
  // catalog_link alone.
  return read_books(*lookups_.lock(),
                    "WHERE b.id IN (SELECT entity_id FROM fields WHERE field = 'catalog_suggestion' "
                    "AND json_valid(value) AND json_extract(value, '$.work_id') = ?) AND +b.deleted = 0 "
                    "ORDER BY b.sort_title, b.id",
                    {work.text()});
}

// Unlike the lists, this includes hidden books, marked by the second member: deleted = 2 passes
// "<> 1" and gives true. The second SELECT adds the book whose own id is the work's, and UNION
// drops it if the first has found it already.
std::vector<Copy> Cache::copies(const Id& work) const {
  std::vector<Copy> copies;
  auto database = lookups_.lock();
  for (core::Statement row = database->query("SELECT id, deleted, sort_title FROM books "
                                             "WHERE json_valid(doc) AND json_extract(doc, '$.work_id') = ?1 "
                                             "AND +deleted <> 1 "
                                             "UNION SELECT id, deleted, sort_title FROM books WHERE id = ?1 "
                                             "AND +deleted <> 1 ORDER BY sort_title, id",
                                             work.text());
       row.next();)
    copies.push_back({Id::parse(row.text(0)), row.integer(1) != 0});
  return copies;
}

std::vector<model::BookSummary> Cache::books_of_file(std::string_view blake3) const {
  // INDEXED BY makes the statement fail if books_links cannot serve it, so these conditions must
  // keep fitting that index.
  return read_books(*lookups_.lock(),
                    "WHERE b.id IN (SELECT id FROM books INDEXED BY books_links WHERE json_valid(doc) AND deleted = 0 "
                    "AND blake3 = ?)",
                    {blake3});
}

// The full-text index knows the words of ASCII names exactly. It may split other names elsewhere than our keys do, so
// those have indexes of their own, which are read through.
std::vector<model::BookSummary> Cache::books_with(const BookClues& clues) const {
  std::string match = R"("")";  // finds nothing
  // Appends one column filter: "herbert" for the authors adds ` OR authors:"herbert"`. Words with
  // other characters are left out here and are sought only by the reading of names below.
  const auto add_word = [&](const std::string& column, const std::string& word) {
    if (std::ranges::all_of(word, [](char c) { return core::is_letter(c) || core::is_digit(c); }))
      match += " OR " + column + ":\"" + word + '"';
  };
  for (const std::string& word : clues.in_author) add_word("authors", word);
  if (clues.in_series) add_word("series", *clues.in_series);

  // Three ways to find a book, joined by UNION so that each id comes once: by its work, by the
  // full-text index, and by pieces of names. length() counts characters, but bytes for a BLOB, so
  // "żuk" with 3 and 4 passes as not ASCII, while "dune" with 4 and 4 does not.
  std::string ids =
      "SELECT id FROM books WHERE json_valid(doc) AND json_extract(doc, '$.work_id') IN (SELECT value FROM "
      "json_each(?)) UNION SELECT id FROM books_fts WHERE books_fts MATCH ? "
      "UNION SELECT book_id FROM json_each(?) piece CROSS JOIN book_authors INDEXED BY book_authors_not_ascii "
      "WHERE length(name_fold) < length(CAST(name_fold AS BLOB)) AND instr(name_fold, piece.value)";
  const std::string works = json::encode(clues.works), in_author = json::encode(clues.in_author);
  // In the order of the question marks above. The one for the series is appended after them,
  // together with its part of the statement.
  std::vector<core::SqlValue> values{works, match, in_author};
  if (clues.in_series) {
    ids +=
        " UNION SELECT id FROM books INDEXED BY books_series_not_ascii "
        "WHERE length(series_fold) < length(CAST(series_fold AS BLOB)) AND instr(series_fold, ?)";
    values.emplace_back(*clues.in_series);
  }
  return read_books(*lists_.lock(), "WHERE +b.deleted = 0 AND b.id IN (" + ids + ") ORDER BY " + order_by({}), values);
}

std::vector<model::BookSummary> Cache::list_books(model::BookSort sort, std::optional<std::uint32_t> limit) const {
  auto database = lists_.lock();
  // The whole list is read in the order of the file and then put in place, which does not pay for
  // a few rows; with a limit SQLite sorts by itself.
  if (!limit) return read_all_books(*database, sort);
  return read_books(*database, "WHERE b.deleted = 0 ORDER BY " + order_by(sort) + " LIMIT " + std::to_string(*limit));
}

std::vector<model::BookSummary> Cache::deleted_books() const {
  // Takes in the hidden books too, as 2 is not 0. No order is asked for, so none may be relied on.
  return read_books(*lists_.lock(), "WHERE b.deleted <> 0");
}

std::vector<model::BookSummary> Cache::hidden_books() const {
  return read_books(*lists_.lock(), "WHERE b.deleted = 2");
}

// With 1,000 rows of which 30 are deleted or hidden, this gives 970.
std::size_t Cache::count_books() const {
  auto database = lists_.lock();
  // Both are read from the smallest index, not from all that it takes to find those that are there.
  core::Statement row = database->query(
      "SELECT (SELECT count(*) FROM books) - (SELECT count(*) FROM books INDEXED BY books_gone WHERE deleted <> 0)");
  // A SELECT of two counts gives exactly one row, even for an empty library, so the result needs
  // no check.
  row.next();
  return static_cast<std::size_t>(row.integer(0));
}

// Gathers books in up to three steps, best first: those whose names hold the words, then if need
// be a search through the books without the index, then those found only with the help of other
// columns. A book keeps the place of the step that found it first.
std::vector<model::BookSummary> Cache::search(std::string_view words, std::optional<std::uint32_t> limit) const {
  const std::string match = match_text(words);
  if (match.empty()) return {};
  std::vector<model::BookSummary> found;
  std::set<Id> listed;
  // Drops what an earlier step has listed and stops at the limit. The limit is tested first, so a
  // book that no longer fits is not marked as listed.
  const auto add = [&](std::vector<model::BookSummary> more) {
    for (model::BookSummary& book : more)
      if ((!limit || found.size() < *limit) && listed.insert(book.id).second) found.push_back(std::move(book));
  };
  const bool has_spaces = !is_written_without_spaces(words);
  const std::string title = sort_key(words);  // "Dune" comes before "Dune Messiah"
  // `sought` is a full-text expression. Deleted and hidden books are taken out before the ranks
  // are compared; otherwise they would use up places within the limit. bm25 gives lower numbers to
  // better matches, so ascending order puts the best first.
  const auto add_indexed = [&](const std::string& sought) {
    // In the order of the index: id, title, authors, series, tags, description.
    std::string hits = R"(
JOIN (
  WITH hits AS MATERIALIZED (
    SELECT rowid AS text, bm25(books_fts, 0, 100, 50, 20, 20, 1) AS rank
    FROM books_fts WHERE books_fts MATCH ?1 AND rowid NOT IN (
      SELECT t.id FROM books d CROSS JOIN books_fts_content t ON t.c0 = d.id WHERE d.deleted <> 0))
  SELECT c0 AS id, rank FROM hits JOIN books_fts_content t ON t.id = text)";
    // The comparison is 0 for the very title and 1 for others, which puts exact titles ahead of
    // all ranks.
    std::string order = ") f ON f.id = b.id ORDER BY b.sort_title <> ?2, f.rank, b.sort_title, b.id";
    std::vector<core::SqlValue> values{sought, title};
    // With a limit of 20 the OFFSET is 19, so the rank of the twentieth hit is the bar. With fewer
    // hits there is no such row, and coalesce sets the bar at 0, which lets all of them through,
    // since ranks are not above 0.
    if (limit) {
      // One letter finds most of a library: all but the best are left out by their ranks alone. "Dune" may have a worse
      // one than all of its sequels.
      hits += R"( WHERE rank <= coalesce((SELECT rank FROM hits ORDER BY rank LIMIT 1 OFFSET ?3 - 1), 0) OR text IN (
        SELECT t.id FROM books d CROSS JOIN books_fts_content t ON t.c0 = d.id
        WHERE d.deleted = 0 AND d.sort_title = ?2))";
      // Still needed, because equal ranks and exact titles can let more rows past the bar than the
      // limit.
      order += " LIMIT ?3";
      values.emplace_back(*limit);
    }
    // Text written without spaces is not sought in the index at all and is left to find_books. A
    // full list saves the query.
    if (has_spaces && (!limit || found.size() < *limit)) add(read_books(*lists_.lock(), hits + order, values));
  };

  // Most words of a title, and its volume's number, stand in many descriptions, too.
  const std::string in_names = "({title authors series tags} : (" + match + "))";
  add_indexed(in_names);
  if (found.empty() || !suits_text_index(words)) {
    // The index takes accents from letters, but "ł" is no "l" to it, and "ß" no "ss".
    model::query::And all;
    // Each word becomes a condition of its own, and a book must meet all of them.
    for (const auto word : std::views::split(core::collapse(words), ' '))
      all.members.emplace_back(model::query::Text{core::lower(std::string_view(word))});
    add(find_books(all, {}));
  }
  // NOT leaves out what the first step covered, so books that need their description to match come
  // last.
  add_indexed("(" + match + ") NOT " + in_names);
  return found;
}

// Names that differ only in case are one, shown as the smallest of them.
std::vector<model::Facet> Cache::authors() const {
  // `sort` and `fold` only serve the order; `fold` decides between names whose sort keys are
  // equal.
  struct Author {
    std::string sort, fold;
    model::Facet facet;
  };
  std::vector<Author> authors;
  {
    // The inner block gives the connection back before the sorting starts.
    auto database = lists_.lock();
    // A sort that is empty or equal to the name counts as missing. If one book has "Frank Herbert"
    // for both and another gives "Herbert, Frank", the latter is used for all; only if no book
    // gives one is it derived from the name. DISTINCT counts a book once even if it lists the name
    // twice.
    for (core::Statement row = database->query(
             "SELECT coalesce(min(nullif(nullif(a.sort, a.name), '')), author_to_sort_by(min(a.name))), "
             "a.name_fold, min(a.name), count(DISTINCT a.book_id) FROM book_authors a "
             "WHERE a.book_id NOT IN (SELECT id FROM books WHERE deleted <> 0) GROUP BY a.name_fold");
         row.next();)
      authors.push_back({core::folded(row.text(0)),
                         std::string(row.text(1)),
                         {std::string(row.text(2)), static_cast<std::uint32_t>(row.integer(3))}});
  }
  std::ranges::sort(authors, {}, [](const Author& author) { return std::tie(author.sort, author.fold); });
  std::vector<model::Facet> facets;
  for (Author& author : authors) facets.push_back(std::move(author.facet));
  return facets;
}

std::vector<model::Facet> Cache::series() const {
  // Grouped by the folded name, so spellings that differ in case are counted together under the
  // smallest of them.
  return read_facets(lists_.lock()->query(
      "SELECT min(b.series), count(*) FROM books b WHERE b.deleted = 0 AND "
      "b.series_fold IS NOT NULL GROUP BY b.series_fold ORDER BY folded(b.series_fold), b.series_fold"));
}

// Any name but "genres" and "collections" is answered with the tags.
std::vector<model::Facet> Cache::set_facets(std::string_view set) const {
  auto database = lists_.lock();
  return read_facets(
      database->query("SELECT min(s.element), count(DISTINCT s.book_id) FROM book_sets s WHERE s.field = ? AND "
                      "s.book_id NOT IN (SELECT id FROM books WHERE deleted <> 0) GROUP BY s.element_fold ORDER BY "
                      "folded(s.element_fold), s.element_fold",
                      set == "genres" || set == "collections" ? set : "tags"));
}

std::vector<LegacyTag> Cache::legacy_tag_adds(const Id& book) const {
  auto database = lookups_.lock();
  // A single row in either table, even a removal, means that the tags are already kept as a set,
  // and the list in the metadata no longer counts.
  for (const char* table : {"set_adds", "set_removes"}) {
    if (database->query("SELECT 1 FROM " + std::string(table) + " WHERE entity_id = ? AND field = 'tags'", book.text())
            .next())
      return {};
  }
  std::vector<LegacyTag> adds;
  core::Statement row =
      database->query("SELECT value, op_id FROM fields WHERE entity_id = ? AND field = 'metadata'", book.text());
  json::Value metadata;
  json::Error unread;
  // A book without metadata, or with metadata that cannot be decoded, has no such tags.
  if (!row.next() || !json::decode(row.text(0), metadata, unread)) return adds;
  for (const std::string& tag : core::sync::metadata_tags(metadata))
    adds.push_back({tag, core::sync::seed_tag(row.text(1), tag)});
  return adds;
}

// Each book moves only from the opposite state: hiding takes 0 to 2, showing takes 2 to 0. Books
// deleted otherwise keep their value, and a repeated call changes nothing. The single transaction
// makes it all or none.
void Cache::set_books_hidden(std::span<const Id> books, bool hidden) {
  auto writer = writer_.lock();
  core::Transaction transaction(writer->database);
  for (const Id& id : books)
    writer->database.run("UPDATE books SET deleted = ?3 WHERE id = ?1 AND deleted = ?2", id.text(), hidden ? 0 : 2,
                         hidden ? 2 : 0);
  transaction.commit();
}

std::uint32_t Cache::unhide_all() {
  auto writer = writer_.lock();
  core::Transaction transaction(writer->database);
  // Highlights count the other way round: live = 1 is shown and 2 hidden. Both results are added,
  // so 3 books and 5 highlights give 8.
  const auto shown = writer->database.run("UPDATE books SET deleted = 0 WHERE deleted = 2") +
                     writer->database.run("UPDATE highlights SET live = 1 WHERE live = 2");
  transaction.commit();
  return static_cast<std::uint32_t>(shown);
}

}  // namespace cache
