/*
 * Answers questions about the highlights in the cache's SQLite database, decoding the JSON in a
 * row's "doc" into a model. A list is made in two steps: a query becomes joins, conditions, an
 * order and bound texts, and these become one statement whose rows are read. A search first asks
 * the full-text index and, if that finds nothing, compares the letters of all texts. Lists, counts
 * and the review session read under `lists_`, a single highlight under `lookups_`, and hiding one
 * goes through `writer_`. A row's `live` is 1 while lists show it and 2 while it is hidden.
 */
#include <algorithm>
#include <ranges>
#include <utility>

#include "core/base/folded.h"
#include "core/base/log.h"
#include "core/base/text.h"
#include "core/cache/cache.h"
#include "core/cache/text.h"
#include "core/sync/highlight.h"
#include "core/sync/review.h"

namespace cache {
namespace {

using model::Highlight;
using model::HighlightOrder;

// One damaged document must not cost the reader the whole list.
std::optional<Highlight> parse_highlight(std::string_view document) {
  // The value exists before the reading starts, because the reader writes straight into it. After
  // a failure it may be half filled, so an empty optional is returned instead.
  std::optional<Highlight> highlight(std::in_place);
  json::Error error;
  if (json::read_whole(document, json::TypeOf<Highlight>::get(), &*highlight, error)) return highlight;
  core::log(core::Level::warn, "qvl_cache", "skipping unreadable highlight", {{"error", error.message}});
  return {};
}

// A highlight outlives its book, and is of none until that comes back.
const std::string is_of_no_book = "NOT EXISTS (SELECT 1 FROM books b WHERE b.id = h.book_id AND b.deleted = 0)";
// Both parts name the table as "h", so a query that uses these columns must call its highlights
// "h" too.
const std::string highlight_columns = "h.doc, " + is_of_no_book;

// The row must begin with `highlight_columns`: the document is column 0, and column 1 is 1 if no
// undeleted book stands behind the highlight. The book's id is then taken from the result only;
// the row keeps it, so the highlight has its book again once that is back.
std::optional<Highlight> read_row(const core::Statement& row) {
  auto highlight = parse_highlight(row.text(0));
  if (highlight && row.integer(1)) highlight->book_id.reset();
  return highlight;
}

// Unreadable rows are passed over after SQLite has applied a LIMIT, so a limited list can come out
// shorter than its limit although more rows would match.
std::vector<Highlight> read_all(core::Statement rows) {
  std::vector<Highlight> highlights;
  while (rows.next()) {
    if (auto highlight = read_row(rows)) highlights.push_back(std::move(*highlight));
  }
  return highlights;
}

// Also a deleted or hidden one.
std::optional<Highlight> find(core::Database& database, std::string_view id) {
  // A row can exist before its highlight does: without a creation stamp, or with '{}' for a
  // document, there is nothing yet to show.
  core::Statement row = database.query(
      "SELECT " + highlight_columns + " FROM highlights h WHERE id = ? AND created_hlc IS NOT NULL AND doc <> '{}'",
      id);
  return row.next() ? read_row(row) : std::nullopt;
}

// What follows "FROM highlights h", with the values for its "?".
struct Selection {
  // The "?" are filled by position. Those in `joins` stand before those in `conditions`, so
  // `texts` must get the values of the joins first. `conditions` is put behind "WHERE" as it is
  // and must not be empty; `select` sees to that by starting with `live`.
  std::string joins, conditions, order;
  std::vector<std::string> texts;
  std::vector<core::SqlValue> values() const { return {texts.begin(), texts.end()}; }
};

// `is_search` may only be true if the statement joins something with a rank as "x". Each order
// ends with the id, so rows that are equal in all else still come in the same order every time.
// For shuffled lists the id is the whole order, since `list` sorts them itself.
std::string_view order_of(const model::HighlightQuery& query, bool is_search) {
  // Descending, SQLite puts null last by itself.
  constexpr std::string_view newest = "h.highlighted_at DESC, h.created_hlc DESC, h.id";
  switch (query.order) {
    case HighlightOrder::automatic:
      if (is_search) return "x.rank, h.id";
      if (query.due_by) return "h.due NULLS LAST, h.created_hlc, h.id";
      return query.book_id ? "h.loc_sort NULLS LAST, h.created_hlc, h.id" : newest;
    case HighlightOrder::newest: return newest;
    case HighlightOrder::location:
      return "h.book_id NULLS LAST, h.source_title, h.loc_sort NULLS LAST, h.created_hlc, h.id";
    case HighlightOrder::shuffled: break;
  }
  return "h.id";
}

// The index takes accents from letters, but "ł" is no "l" to it, and "ß" no "ss". And it has the title that a book bore
// when it was marked. `by_letters` reads all texts instead, with the title and authors that the book has now.
Selection select(const model::HighlightQuery& query, bool by_letters) {
  Selection selection;
  const auto need = [&](std::string_view condition) {
    selection.conditions.append(selection.conditions.empty() ? "" : " AND ").append(condition);
  };
  // Condition and value are added together, so that the count and order of the "?" cannot drift
  // from `texts`.
  const auto need_text = [&](std::string_view condition, std::string text) {
    need(condition);
    selection.texts.push_back(std::move(text));
  };
  // The "+" keeps SQLite from walking through all highlights where a tag or a search finds few.
  std::string match = match_text(query.search.value_or(""));
  // A search text that yields no match expression counts as no search, and the other conditions
  // then decide alone.
  const bool is_search = !match.empty();
  need(is_search || query.tag ? "+h.live = 1" : "h.live = 1");
  // Here "x" is the table in which the index keeps its texts, so every highlight can be compared,
  // not only those that the index finds. "f" adds the rank where the index knows the highlight,
  // and is null elsewhere.
  if (is_search && by_letters) {
    selection.joins =
        " JOIN highlights_fts_content x ON x.c0 = h.id LEFT JOIN books own ON own.id = h.book_id AND own.deleted = 0 "
        "LEFT JOIN (SELECT id, min(rank) AS rank FROM highlights_fts WHERE highlights_fts MATCH ? GROUP BY id) f "
        "ON f.id = h.id";  // grouped, they are looked up by an index
    selection.texts.push_back(std::move(match));
    // Each word gets a condition of its own, so the words may stand in any order and in different
    // columns, such as one in the text and one in the author's name. Without a book, the joined
    // title is null and would make the whole text null; `ifnull` keeps the rest comparable.
    for (const auto word : std::views::split(core::collapse(*query.search), ' ')) {
      std::string letters = core::folded(std::string_view(word));
      if (letters.find_first_not_of("'\"-") == letters.npos) continue;  // a dash, or a quote whose words are to come
      need_text(
          "holds(lower(c1 || ' ' || c2 || ' ' || c3 || ' ' || c4 || ' ' || "
          "ifnull(own.title || ' ' || own.authors, '')), ?)",
          std::move(letters));
    }
  } else if (is_search) {
    // Behind them stand all of the books that are called so now.
    std::string called = "live = 1 AND book_id IN (SELECT id FROM books WHERE deleted = 0";
    // The match comes first, as its "?" stands before those of the words in the finished join.
    // `called` leaves the bracket of its inner SELECT open, and the text that is added behind it
    // closes it.
    selection.texts.push_back(std::move(match));
    for (const auto word : std::views::split(core::collapse(*query.search), ' ')) {
      called += " AND instr(' ' || folded(lower(title || ' ' || authors)), ?)";
      // The space in front lets a word match only where a word begins: " art" is found in " art of
      // war", but not in " smart". All words must be found in the title and authors of the same
      // book.
      selection.texts.push_back(' ' + core::folded(std::string_view(word)));
    }
    // Ranks of the index are below zero, the best being lowest, so the 0 given to highlights found
    // by their book sorts them last. One that is found both ways is kept once, and `min` leaves it
    // the better rank.
    selection.joins =
        " JOIN (SELECT id, min(rank) AS rank FROM (SELECT id, rank FROM highlights_fts WHERE highlights_fts MATCH ? "
        "UNION ALL SELECT id, 0 FROM highlights WHERE " +
        called + ")) GROUP BY id) x ON x.id = h.id";
  }
  if (query.book_id) need_text("h.book_id = ?", query.book_id->text());
  if (query.tag)
    need_text("h.id IN (SELECT highlight_id FROM highlight_tags WHERE tag_fold = ?)", core::lower(*query.tag));
  if (query.favourites_only) need("h.favourite = 1");
  if (query.unmatched_only) need(is_of_no_book);
  if (!query.include_bookmarks) need("h.kind <> 'bookmark'");
  // A highlight without a due time was never reviewed and counts as due. The brackets are needed
  // because AND binds tighter than OR.
  if (query.due_by) need_text("(h.due IS NULL OR h.due <= ?)", *query.due_by);
  // `json_extract` raises an error on malformed JSON, which would end the whole query, hence the
  // `json_valid`. A highlight without a colour compares as '', so an empty colour in the query
  // finds exactly those.
  if (query.colour)
    need_text("json_valid(h.doc) AND lower(trim(coalesce(json_extract(h.doc, '$.colour'), ''))) = ?",
              core::lower(core::trim(*query.colour)));
  // Unset asks nothing. A note that is null in the JSON counts as none, but an empty text counts
  // as a note.
  if (query.has_note)
    need(*query.has_note ? "json_valid(h.doc) AND json_extract(h.doc, '$.note') IS NOT NULL"
                         : "json_valid(h.doc) AND json_extract(h.doc, '$.note') IS NULL");
  // In the pass by letters "x" has no rank, so `order_of` is told that this is no search. With the
  // automatic order inside one book, the result is "f.rank NULLS LAST, h.loc_sort NULLS LAST,
  // h.created_hlc, h.id".
  selection.order = order_of(query, is_search && !by_letters);
  if (is_search && by_letters && query.order == HighlightOrder::automatic)
    selection.order.insert(0, "f.rank NULLS LAST, ");  // what the index knows, too, matches best
  return selection;
}

std::vector<Highlight> list(core::Database& database, const model::HighlightQuery& query, const Selection& selection) {
  const auto statement = [&](const std::string& wanted) {
    return "SELECT " + wanted + " FROM highlights h" + selection.joins + " WHERE " + selection.conditions +
           " ORDER BY " + selection.order;
  };
  if (query.order != HighlightOrder::shuffled) {
    const std::string first = query.limit ? " LIMIT " + std::to_string(*query.limit) : "";
    return read_all(database.start(statement(highlight_columns) + first, selection.values()));
  }

  // The order comes from a key of seed and id that SQLite does not know. So only the ids are read
  // at first, sorted by key and then by id, and documents are decoded just until the limit is
  // reached.
  std::vector<std::pair<std::uint64_t, std::string>> shuffled;
  for (core::Statement row = database.start(statement("h.id"), selection.values()); row.next();)
    shuffled.emplace_back(core::sync::shuffle_key(query.shuffle_seed, row.text(0)), row.text(0));
  std::ranges::sort(shuffled);
  std::vector<Highlight> highlights;
  for (const auto& [key, id] : shuffled) {
    // An unset limit equals no size, so the loop then runs to the end. Unreadable highlights do
    // not count here, so others take their places.
    if (highlights.size() == query.limit) break;
    if (auto highlight = find(database, id)) highlights.push_back(std::move(*highlight));
  }
  return highlights;
}

}  // namespace

std::optional<Highlight> Cache::highlight(const Id& id) const { return find(*lookups_.lock(), id.text()); }

// The slower pass runs if the text does not suit the index or the index found nothing under all
// conditions. A single hit from the index is enough to skip it. Both passes run under the same
// lock.
std::vector<Highlight> Cache::list_highlights(const model::HighlightQuery& query) const {
  auto database = lists_.lock();
  std::vector<Highlight> found;
  if (suits_text_index(query.search.value_or(""))) found = list(*database, query, select(query, false));
  if (found.empty() && query.search) found = list(*database, query, select(query, true));
  return found;
}

// `live` is not asked for, so hidden and deleted highlights are found as well. The lock is a
// temporary that lasts until the return statement ends, and so covers the reading of all rows.
std::vector<Highlight> Cache::highlights_with_key_prefix(std::string_view prefix) const {
  // No byte of a text is as great as the one that ends the range.
  return read_all(lists_.lock()->query("SELECT " + highlight_columns +
                                           " FROM highlights h WHERE created_hlc IS NOT NULL AND doc <> '{}' AND "
                                           "source_key >= ? AND source_key < ? ORDER BY created_hlc, id",
                                       prefix, std::string(prefix) + '\xFF'));
}

std::vector<model::DatedHighlight> Cache::highlight_summary_entries() const {
  std::vector<model::DatedHighlight> entries;
  auto database = lists_.lock();
  for (core::Statement row =
           database->query("SELECT " + highlight_columns + ", created_hlc FROM highlights h WHERE live = 1");
       row.next();) {
    auto highlight = read_row(row);
    // Column 2 follows the two of `highlight_columns`. Stamps count milliseconds and the entries
    // seconds; a stamp that cannot be parsed becomes 0.
    const auto created = model::Hlc::parse(row.text(2));
    if (highlight) entries.push_back({std::move(*highlight), created ? created->ms / 1000 : 0});
  }
  return entries;
}

// SQLite can hold any type in a column, so the query lets through only integers from 0 up, which
// the cast to an unsigned number keeps unchanged.
std::vector<std::uint64_t> Cache::review_times() const {
  std::vector<std::uint64_t> times;
  auto database = lists_.lock();
  for (core::Statement row =
           database->query("SELECT at FROM highlight_reviews WHERE typeof(at) = 'integer' AND at >= 0 ORDER BY at");
       row.next();)
    times.push_back(static_cast<std::uint64_t>(row.integer(0)));
  return times;
}

// Spellings that fold to the same text are one tag, shown by the smallest of them: "Poetry" and
// "poetry" become a single "Poetry" with the count of both. Bookmarks are counted here, unlike in
// `highlight_books`.
std::vector<model::Facet> Cache::highlight_tags() const {
  std::vector<model::Facet> tags;
  auto database = lists_.lock();
  for (core::Statement row =
           database->query("SELECT min(tag), count(*) FROM highlight_tags WHERE highlight_id NOT IN "
                           "(SELECT id FROM highlights WHERE live IN (0, 2)) GROUP BY tag_fold ORDER BY tag_fold");
       row.next();)
    tags.push_back({std::string(row.text(0)), static_cast<std::uint32_t>(row.integer(1))});
  return tags;
}

// The highlights are counted before the join, so each book is looked up once. Highlights without a
// book, or whose book is deleted, drop out in the join.
std::vector<std::pair<Id, std::uint32_t>> Cache::highlight_books() const {
  std::vector<std::pair<Id, std::uint32_t>> books;
  auto database = lists_.lock();
  for (core::Statement row = database->query(
           "SELECT h.book_id, h.number FROM (SELECT book_id, count(*) AS number FROM highlights WHERE live = 1 AND "
           "kind <> 'bookmark' GROUP BY book_id) h JOIN books b ON b.id = h.book_id AND b.deleted = 0 "
           "ORDER BY b.sort_title, h.book_id");
       row.next();)
    books.emplace_back(Id::parse(row.text(0)), static_cast<std::uint32_t>(row.integer(1)));
  return books;
}

// Lost is a book that has no row or whose `deleted` is 1. One with `deleted` 2 is not lost, though
// `is_of_no_book` does count its highlights as without a book.
std::vector<Id> Cache::lost_books() const {
  std::vector<Id> books;
  auto database = lists_.lock();
  for (core::Statement row = database->query(
           "SELECT h.book_id FROM (SELECT DISTINCT book_id FROM highlights WHERE live = 1 AND book_id IS NOT NULL) h "
           "WHERE NOT EXISTS (SELECT 1 FROM books b WHERE b.id = h.book_id AND b.deleted <> 1)");
       row.next();)
    books.push_back(Id::parse(row.text(0)));
  return books;
}

// Each group is counted once and multiplied by 0 or 1. A group of 3 favourites in a book and one
// of 2 others without a book give 5 in all, 3 favourites and 2 unmatched. The subquery must be
// called "h", as `is_of_no_book` refers to it.
model::HighlightCounts Cache::highlight_counts() const {
  auto database = lists_.lock();
  // In the order of an index, so that each book is looked up once or twice.
  core::Statement row = database->query(
      "SELECT ifnull(sum(number), 0), ifnull(sum(number * favourite), 0), ifnull(sum(number * (" + is_of_no_book +
      ")), 0) FROM (SELECT favourite, book_id, count(*) AS number FROM highlights WHERE live = 1 AND "
      "kind <> 'bookmark' GROUP BY kind, favourite, book_id) h");
  // A sum without GROUP BY always gives one row, even over no highlights. The sums are null then,
  // which `ifnull` turns into 0.
  row.next();
  const auto count = [&](int column) { return static_cast<std::uint32_t>(row.integer(column)); };
  return {count(0), count(1), count(2)};
}

model::ReviewSession Cache::review_session(std::uint64_t now_seconds, std::uint32_t daily_size) const {
  // `ids` and `candidates` grow together, so that a place in one is the same highlight in the
  // other. Whatever is added to one must be added to the other.
  std::vector<std::string> ids;
  std::vector<core::sync::ReviewCandidate> candidates;
  auto database = lists_.lock();
  for (core::Statement row = database->query(
           "SELECT id, favourite, due, json_extract(doc, '$.review.interval_days'), "
           "json_extract(doc, '$.review.retired') FROM highlights WHERE live = 1 AND due IS NOT NULL AND "
           "kind <> 'bookmark' AND json_valid(doc) ORDER BY due, created_hlc, id");
       row.next();) {
    ids.emplace_back(row.text(0));
    candidates.push_back(
        {model::ReviewState{
             .due = std::string(row.text(2)), .interval_days = row.real(3), .retired = row.integer(4) != 0},
         row.integer(1) != 0});
  }
  // Of those that were never reviewed, more than a day's cannot come up.
  for (core::Statement row = database->query(
           "SELECT id, favourite FROM highlights INDEXED BY highlights_unreviewed WHERE live = 1 AND due IS NULL AND "
           "kind <> 'bookmark' ORDER BY favourite DESC, created_hlc, id LIMIT ?",
           daily_size);
       row.next();) {
    // These follow the reviewed ones, favourites first, with an empty review state. INDEXED BY
    // makes the query fail, rather than run slowly, if that index is gone or no longer fits the
    // conditions.
    ids.emplace_back(row.text(0));
    candidates.push_back({{}, row.integer(1) != 0});
  }

  const auto choices = core::sync::choose_for_review(candidates, now_seconds, daily_size);
  model::ReviewSession session{{}, choices.done, choices.total};
  // `chosen` holds places in `candidates`. A highlight that cannot be read is left out of the
  // items, while `done` and `total` stay as they were counted.
  for (const std::size_t place : choices.chosen) {
    if (auto highlight = find(*database, ids[place])) session.items.push_back(std::move(*highlight));
  }
  return session;
}

// Only 1 and 2 are exchanged, and only from the opposite state. So a row whose `live` is 0 stays
// as it is, and hiding twice changes nothing.
void Cache::set_highlight_hidden(const Id& id, bool hidden) {
  writer_.lock()->database.run("UPDATE highlights SET live = ?3 WHERE id = ?1 AND live = ?2", id.text(), hidden ? 1 : 2,
                               hidden ? 2 : 1);
}

}  // namespace cache
