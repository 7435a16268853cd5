/*
 * Builds the query for a part of the library and sorts its books into titled groups. For groups,
 * each book is first turned into entries, one for each name, year or month it has under the chosen
 * key. Entries with equal keys then merge, and the merged groups are sorted by rank, text and key.
 * Books without entries are collected apart and put into a last group.
 */
#include "core/model/library/browse.h"

#include <algorithm>
#include <cstdint>
#include <tuple>
#include <unordered_map>
#include <utility>

#include "core/base/enumeration.h"
#include "core/base/folded.h"
#include "core/base/text.h"
#include "core/base/time.h"
#include "core/base/words.h"
#include "core/model/library/query.h"
#include "core/model/library/texts.h"
#include "core/model/reading/status.h"
#include "core/model/sync/stamp.h"

namespace model {
namespace {

std::string quoted(std::string_view text) {
  std::string phrase = "\"";
  for (const char c : text) {
    // A bare quote would end the phrase and a backslash would change what follows, so each gets a
    // backslash: a"b becomes "a\"b".
    if (c == '"' || c == '\\') phrase += '\\';
    phrase += c;
  }
  return phrase + '"';
}

// One group that a book belongs to. Groups stand in the order of rank, then text, then key.
struct Entry {
  std::string key, title;
  // Ranks are compared before texts, and the lower stands first. Kinds without a natural number
  // leave it at 0 and sort by text.
  std::int64_t rank = 0;
  std::string text;

  auto order() const { return std::tie(rank, text, key); }
};

// Names that differ in case and blanks at their ends only make one group.
void add_name(std::vector<Entry>& entries, const char* kind, std::string_view name, std::string_view sort_name = {}) {
  name = core::trim(name);
  if (name.empty()) return;
  const std::string_view sorted = core::trim(sort_name);
  entries.push_back(
      {kind + (":" + core::lower(name)), std::string(name), 0, core::folded(sorted.empty() ? name : sorted)});
}

void add_names(std::vector<Entry>& entries, const char* kind, const std::vector<std::string>& names) {
  for (const std::string& name : names) add_name(entries, kind, name);
}

void add_status(std::vector<Entry>& entries, Shelf status) {
  constexpr std::int64_t ranks[] = {1, 0, 2, 3};  // what is being read stands first
  entries.push_back(
      {"status:" + status_word(status), std::string(reading_title(status)), core::row_of(ranks, status), {}});
}

void add_year(std::vector<Entry>& entries, std::string_view published) {
  published = core::trim(published);
  // Takes the leading digits: "1997-05" gives 1997, while "19970501" gives eight digits and so no
  // year. The negative rank puts later years first.
  const std::string year(published.substr(0, published.find_first_not_of("0123456789")));
  if (year.size() == 4) entries.push_back({"year:" + year, std::to_string(std::stoi(year)), -std::stoi(year), {}});
}

void add_month(std::vector<Entry>& entries, std::string_view created) {
  const auto stamp = Hlc::parse(created);
  if (!stamp) return;
  const std::string month = core::day_text(core::local_day(stamp->ms)).substr(0, 7);  // "2024-03"
  const int year = std::stoi(month), number = std::stoi(month.substr(5));
  const std::string title = std::string(core::month_name(static_cast<unsigned>(number))) + " " + month.substr(0, 4);
  // Months count on from year to year, negated for newest first: 2024-01 ranks -24289 and 2023-12
  // ranks -24288, so January stands before December.
  entries.push_back({"added:" + month, title, -(year * 12 + number), {}});
}

std::vector<Entry> entries_of(const BookSummary& book, GroupKey by, const std::map<Id, Shelf>& statuses) {
  std::vector<Entry> entries;
  switch (by) {
    case GroupKey::none: entries.push_back({"all", "All Books", 0, {}}); break;
    case GroupKey::author:
      for (const Author& author : book.metadata.authors)
        add_name(entries, "author", author.name,
                 core::trim(author.sort.value_or("")).empty() || author.sort == author.name
                     ? core::author_to_sort_by(author.name)
                     : *author.sort);
      break;
    case GroupKey::reading_status:
      if (const auto status = statuses.find(book.id); status != statuses.end()) add_status(entries, status->second);
      break;
    case GroupKey::genre: add_names(entries, "genre", book.genres); break;
    case GroupKey::tag: add_names(entries, "tag", book.metadata.tags); break;
    case GroupKey::series:
      if (book.metadata.series) add_name(entries, "series", book.metadata.series->name);
      break;
    case GroupKey::collection:  // shelves in another case are other shelves
      for (const std::string& name : book.collections)
        entries.push_back({"collection:" + name, name, 0, core::folded(name)});
      break;
    case GroupKey::format:
      if (book.media_type) add_name(entries, "format", format_label(*book.media_type));
      break;
    case GroupKey::published: add_year(entries, book.metadata.published.value_or("")); break;
    case GroupKey::added: add_month(entries, book.created_hlc.value_or("")); break;
  }
  return entries;
}

}  // namespace

std::string browse_query(const BrowseScope& scope, std::string_view text) {
  constexpr const char* fields[] = {"", "author=", "series=", "tag=", "genre=", "collection="};
  std::string part;
  if (scope.kind == BrowseScope::query) {
    if (!core::trim(scope.text).empty()) part = scope.text;
  } else if (scope.kind != BrowseScope::all) {
    part = fields[scope.kind] + model::quoted(scope.text);
  }
  text = core::trim(text);
  if (text.empty()) return part;
  // check_query answers true for text that does not pass as a query; such text is then searched
  // for as a phrase.
  const std::string words = check_query(text) ? quoted(text) : std::string(text);
  if (part.empty()) return words;
  // Two parts can each pass and still fail together, so the whole is checked again and the typed
  // text quoted if need be. An author scope with dragon typed gives (author="Ann Lee") (dragon).
  const std::string both = "(" + part + ") (" + words + ")";
  return check_query(both) ? "(" + part + ") (" + quoted(text) + ")" : both;
}

std::vector<BookGroup> group_books(std::span<const BookSummary> books, GroupKey by,
                                   const std::map<Id, Shelf>& statuses) {
  struct Group {
    Entry entry;
    std::vector<Id> books;
  };
  std::unordered_map<std::string, Group> by_key;
  std::vector<Id> others;
  for (const BookSummary& book : books) {
    std::vector<Entry> entries = entries_of(book, by, statuses);
    if (entries.empty()) others.push_back(book.id);
    for (Entry& entry : entries) {
      Group& group = by_key[entry.key];
      if (group.books.empty()) group.entry = entry;
      group.entry.title = std::min(group.entry.title, entry.title);  // "Fantasy" before "fantasy"
      group.entry.text = std::min(group.entry.text, entry.text);
      // One book can bring the same key twice, as with the tags "War" and "war". Its entries come
      // one after another, so looking at the last id is enough.
      if (group.books.empty() || group.books.back() != book.id) group.books.push_back(book.id);
    }
  }

  std::vector<Group> sorted;
  for (auto& [key, group] : by_key) sorted.push_back(std::move(group));
  // The map has no order of its own. Keys are unique, so the order is fixed even where rank and
  // text agree.
  std::ranges::sort(sorted, {}, [](const Group& group) { return group.entry.order(); });
  std::vector<BookGroup> groups;
  for (Group& group : sorted)
    groups.push_back({std::move(group.entry.key), std::move(group.entry.title), std::move(group.books)});
  if (!others.empty()) {
    // Stands in the order of GroupKey. The first title only fills its place: without grouping,
    // each book has the entry "all".
    constexpr const char* titles[] = {"All Books", "No Author",     "No Status", "No Genre", "No Tags",
                                      "No Series", "No Collection", "No Format", "No Year",  "No Date Added"};
    groups.push_back({"none", titles[static_cast<int>(by)], std::move(others)});
  }
  return groups;
}

}  // namespace model
