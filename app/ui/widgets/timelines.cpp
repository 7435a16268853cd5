/*
 * Turns a snapshot into what the three widgets show at a given moment, and fills gaps with samples
 * for the gallery. A caller asks entriesAt for the entries and nextTurn for the moment from which
 * another review day may apply. The samples go in afterwards, through previews, so entriesAt
 * itself deals in real data alone.
 */
#include "app/ui/widgets/timelines.h"

#include <algorithm>

#include "core/base/time.h"

namespace widgets {

std::size_t ReadingEntry::more(std::size_t showing) const {
  // The smallest of the three numbers is taken off, so the unsigned result cannot wrap: with a
  // count of 5, room for 3 and 2 books at hand, 3 more remain.
  return count - std::min({count, showing, books ? books->size() : 0});
}

Entries entriesAt(const Snapshot& snapshot, Covers covers, std::uint64_t now) {
  if (!snapshot) return {};
  return {{snapshot->reading, snapshot->reading_count, std::move(covers), snapshot->lock_screen},
          {review_day_at(*snapshot, now), snapshot->lock_screen},
          {snapshot->goal, snapshot->lock_screen}};
}

std::optional<std::uint64_t> nextTurn(const Snapshot& snapshot, std::uint64_t now) {
  if (!snapshot) return {};
  std::optional<std::uint64_t> next;
  // The days may come in any order, as the earliest start wins. A start equal to now is passed
  // over, so asking again at the returned moment moves on to a later one.
  for (const model::WidgetReviewDay& day : snapshot->review)
    if (const auto start = core::parse_time(day.starts_at); start > now && (!next || start < next)) next = start;
  return next;
}

static model::WidgetBook sampleBook(const std::string& title, const std::string& author, std::uint8_t percent) {
  const std::string progress = std::to_string(percent) + "%";
  return {{}, title, author, percent, progress, {}, "quarrendel://review", title + ", " + progress};
}

Entries previews(Entries entries) {
  constexpr auto open = model::LockScreenPrivacy::show_all;
  const std::vector books{sampleBook("Middlemarch", "George Eliot", 42), sampleBook("Persuasion", "Jane Austen", 18),
                          sampleBook("Walden", "Henry David Thoreau", 76)};
  // Each entry is judged by itself. Only a replaced one gets the open privacy; real entries keep
  // the reader's own setting.
  if (!entries.reading.books || entries.reading.books->empty()) entries.reading = {books, books.size(), {}, open};
  // A day without a highlight is replaced whole, its counts included.
  if (!entries.highlight.day || !entries.highlight.day->highlight) {
    const model::WidgetHighlight highlight{
        .text = "What do we live for, if it is not to make life less difficult to each other?",
        .title = books[0].title,
        .authors = books[0].authors,
        .accessibility_label = "Highlight from " + books[0].title + " by " + books[0].authors};
    entries.highlight = {
        model::WidgetReviewDay{"2026-01-01T00:00:00Z", highlight, 3, 5, "3 left today", "quarrendel://review"}, open};
  }
  if (!entries.goal.goal)
    entries.goal = {model::WidgetGoal{2026, 7, 12, 58, "7 of 12 books", "On track", "quarrendel://goal",
                                      "Reading goal 2026: 7 of 12 books, on track"},
                    open};
  return entries;
}

}  // namespace widgets
