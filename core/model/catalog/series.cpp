/*
 * Builds the page of a series from the catalog's record and the reader's copies, and draws from it
 * the block that shows where one book stands. merge_series first sorts the works into entries and
 * counts them; the progress line and the gaps then need those totals, and the choice of the next
 * book needs the order. Main books drive totals, progress and gaps, while shorter works are listed
 * and counted apart. series_block takes a finished page and relies on its entries still being
 * sorted.
 */
#include "core/model/catalog/series.h"

#include <algorithm>
#include <cmath>
#include <limits>
#include <set>

#include "core/base/words.h"
#include "core/model/library/texts.h"

namespace model {
namespace {

using std::to_string;
using Entries = std::vector<const SeriesEntry*>;

// `copy` may be null, for a work the reader doesn't own. A status on the copy wins over the
// catalog's viewer_shelf, which also steps in when the copy has none.
SeriesEntry entry_of(const SeriesWork& work, const OwnedCopy* copy) {
  SeriesEntry entry{.work_id = work.id,
                    .title = work.title,
                    .position = work.position,
                    .position_label = work.label,
                    .year = leading_year(work.first_published),
                    .authors = work.authors,
                    .library_book_id = copy ? std::optional(copy->book_id) : std::nullopt,
                    .status = copy && copy->status ? copy->status : work.viewer_shelf,
                    .is_main = is_main_position(work.position),
                    .pending = is_pending(work.enrichment)};
  // The "#" marks a label made from the number; headline looks for it to tell such a label from
  // one that the catalog wrote.
  if (!work.label && work.position) entry.position_label = "#" + core::number_text(*work.position);
  if (work.rating)
    entry.rating = work.rating->mean_half_stars.transform(stars_of), entry.rating_count = work.rating->count;
  return entry;
}

std::vector<SeriesEntry> entries_of(std::vector<SeriesWork> works, std::span<const OwnedCopy> copies) {
  // Works without a position get infinity and so go last. The sort is stable, which keeps the
  // catalog's order among them and among equal positions.
  std::ranges::stable_sort(works, {}, [](const SeriesWork& work) {
    return work.position.value_or(std::numeric_limits<double>::infinity());
  });
  std::vector<SeriesEntry> entries;
  for (const SeriesWork& work : works) {
    // With several copies of one work the first in `copies` is taken. A copy without a work_id
    // matches nothing.
    const auto copy = std::ranges::find(copies, work.id, &OwnedCopy::work_id);
    entries.push_back(entry_of(work, copy == copies.end() ? nullptr : &*copy));
  }
  return entries;
}

std::string books_line(std::uint32_t books, std::size_t shorter) {
  if (shorter == 0) return core::counted(books, "book");
  return (books == 0 ? "" : core::counted(books, "book") + " · ") + core::counted(shorter, "shorter work");
}

// Expects a total of at least 1, or an empty series would count as read. With a total of 5: 5 read
// gives "All 5 read", 2 read gives "2 of 5 read", and none read with book 3 begun gives "Reading
// book 3 of 5". With nothing read or begun there is no line.
std::optional<std::string> progress_line(const Entries& main, std::uint32_t read, std::uint32_t total) {
  const std::string of = " of " + to_string(total);
  if (read >= total) return total < 2 ? "Read" : "All " + to_string(total) + " read";
  if (read > 0) return to_string(read) + of + " read";
  const auto reading = std::ranges::find(main, Shelf::reading, &SeriesEntry::status);
  if (reading == main.end()) return {};
  const auto& position = (*reading)->position;
  return (position ? "Reading book " + core::number_text(*position) : "Reading 1") + of;
}

std::optional<NextUp> next_up(const Entries& main) {
  // The search runs backwards to the last book read, and base() turns the result into the entry
  // after it, or into begin() when none is read. Unread books before that point are passed over:
  // for unread, read, abandoned, unread the fourth is next.
  const auto after_read = std::ranges::find(main.rbegin(), main.rend(), Shelf::read, &SeriesEntry::status).base();
  const auto next =
      std::find_if(after_read, main.end(), [](const SeriesEntry* entry) { return entry->status != Shelf::abandoned; });
  if (next == main.end()) return {};
  const Id& work = (*next)->work_id;
  if ((*next)->status == Shelf::reading) return NextUp{work, "Continue", NextUpKind::continue_};
  return after_read == main.begin() ? NextUp{work, "Start with", NextUpKind::start}
                                    : NextUp{work, "Next up", NextUpKind::next};
}

// Books without a position are taken to be the last ones.
void add_gaps(SeriesPage& page, const Entries& main) {
  constexpr std::uint64_t beyond_the_last = 50, most_kept = 1'000;
  std::set<std::uint64_t> known;
  // The total must already be set on the page and be no smaller than `main`, or the subtraction
  // below would wrap round. merge_series ensures both.
  std::uint64_t placed = page.total.value_or(0);
  for (const SeriesEntry* entry : main) {
    if (entry->position)
      known.insert(static_cast<std::uint64_t>(std::min<double>(*entry->position, UINT32_MAX)));
    else
      --placed;
  }
  if (known.empty()) return;
  // Example: total 5, books 1 and 3 and one without a number. `placed` is 4, `last` 3, so `end` is
  // 4 and `count` 4 - 2 = 2: books 2 and 4 are missing. `end` never falls below the last known
  // number nor goes more than 50 past it. The set holds distinct whole numbers from 1 to `last`,
  // so `count` can't go below zero.
  const std::uint64_t last = *known.rbegin(), end = std::clamp(placed, last, last + beyond_the_last),
                      count = end - known.size();
  // Stops at 1,000 numbers, whereas the line below states the full count.
  for (std::uint32_t number = 1; page.gaps.size() < std::min(count, most_kept); ++number)
    if (!known.contains(number)) page.gaps.push_back(number);
  if (count == 1) page.gaps_line = "Book " + to_string(page.gaps[0]) + " isn't in the catalog yet.";
  if (count == 2)
    page.gaps_line =
        "Books " + to_string(page.gaps[0]) + " and " + to_string(page.gaps[1]) + " aren't in the catalog yet.";
  if (count > 2) page.gaps_line = to_string(count) + " books aren't in the catalog yet.";
}

// Gives "Book 2 of 5 in" and the name for a main book. A shorter work uses the catalog's own label
// if it has one, else "Book 1.5 in" and the name.
std::string headline(const SeriesPage& page, const SeriesEntry& entry) {
  if (!entry.position) return "In " + page.name;
  const std::string book = "Book " + core::number_text(*entry.position), in = " in " + page.name;
  if (page.total && entry.is_main) return book + " of " + to_string(*page.total) + in;
  return (entry.position_label && !entry.position_label->starts_with('#') ? *entry.position_label : book) + in;
}

}  // namespace

// No position counts as main; 1 and 2 do too, but 0, 1.5 and negative numbers do not.
bool is_main_position(std::optional<double> position) {
  return !position || (*position >= 1 && *position == std::floor(*position));
}

SeriesPage merge_series(const CatalogSeries& series, std::span<const OwnedCopy> copies) {
  SeriesPage page{.id = series.id,
                  .name = series.name,
                  .description = paragraphs(series.description.value_or("")),
                  .entries = entries_of(series.works, copies),
                  .pending = is_pending(series.enrichment)};
  for (const CatalogAuthor& author : series.authors)
    if (author.role == "aut") page.author_links.push_back({author.name, author.id});
  if (!series.attributions.empty()) page.attribution = "Series from " + series.attributions[0].text;

  // Holds pointers into page.entries, so that vector must not grow or be reordered while `main` is
  // in use.
  Entries main;
  for (const SeriesEntry& entry : page.entries) {
    if (entry.is_main) main.push_back(&entry);
    // Only main books count as read, but any entry can count as owned.
    page.read_count += entry.is_main && entry.status == Shelf::read;
    page.owned_count += entry.library_book_id.has_value();
    page.pending |= entry.pending;
  }
  // Four main books outweigh a stated total of 3. `whole` is at least 1, so the division below has
  // no zero, and since read books are among the main ones the progress stays within 1.
  const std::uint32_t books = std::max<std::uint32_t>(series.total.value_or(0), main.size()),
                      whole = std::max(books, 1u);
  if (series.total || !main.empty()) page.total = books;
  page.books_line = books_line(books, page.entries.size() - main.size());
  page.progress_line = progress_line(main, page.read_count, whole);
  page.progress = static_cast<float>(page.read_count) / static_cast<float>(whole);
  page.next_up = next_up(main);
  add_gaps(page, main);
  return page;
}

std::optional<SeriesBlock> series_block(const SeriesPage& page, const std::optional<Id>& work,
                                        const std::optional<Id>& book) {
  auto here = std::ranges::find(page.entries, work, &SeriesEntry::work_id);
  // The test of `book` is needed: an empty id would equal the empty library_book_id of the first
  // entry that isn't owned.
  if (here == page.entries.end() && book) here = std::ranges::find(page.entries, book, &SeriesEntry::library_book_id);
  if (here == page.entries.end()) return {};

  SeriesBlock block{.series_id = page.id,
                    .name = page.name,
                    .headline = headline(page, *here),
                    .progress_line = page.progress_line,
                    .progress = page.progress,
                    .see_all = page.entries.size() < 2 ? "See series" : "See all " + to_string(page.entries.size())};
  for (const SeriesEntry& entry : page.entries) {
    if (!entry.is_main || !entry.position || !here->position) continue;
    // Entries ascend by position, so the last smaller one and the first larger one are the
    // neighbours. For a work at 1.5 these are books 1 and 2; shorter works are never neighbours,
    // and a work without a position has none.
    if (entry.position < here->position) block.previous = entry;
    if (entry.position > here->position && !block.next) block.next = entry;
  }
  const auto& up = page.next_up;
  // Left out when it would repeat this book or the neighbour already shown as next.
  if (!up || up->work_id == here->work_id || (block.next && up->work_id == block.next->work_id)) return block;
  block.next_up = up;
  if (const auto entry = std::ranges::find(page.entries, up->work_id, &SeriesEntry::work_id);
      entry != page.entries.end())
    block.next_up_entry = *entry;
  return block;
}

// `kind` decides what `id` is compared with: the works on the page or the series itself. Other
// kinds give false.
bool series_update_affects(std::string_view kind, const Id& id, const Id& series, std::span<const Id> works) {
  return kind == "work" ? std::ranges::count(works, id) > 0 : kind == "series" && id == series;
}

}  // namespace model
