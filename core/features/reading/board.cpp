/*
 * Builds the reading board and the log of one book for display. Each work becomes a card with keys
 * to sort by and goes to the column of its status; the columns are sorted before the cards move
 * into the result. The timeline turns stored events into lines of text and drops repeats. Both
 * take the names of sources from source_name.
 */
#include "core/features/reading/board.h"

#include <algorithm>
#include <map>
#include <tuple>
#include <utility>

#include "core/base/folded.h"
#include "core/base/time.h"
#include "core/features/reading/reading.h"
#include "core/sync/reading.h"

namespace features {
namespace {

struct SortedCard {
  model::BoardCard card;
  std::optional<std::uint64_t> activity;  // milliseconds since 1970
  std::string title, author;              // as they are sorted
};

// Title and then id break ties, so the order comes out the same each time although the sort isn't
// stable.
void sort(std::vector<SortedCard>& cards, model::BoardSort by) {
  std::ranges::sort(cards, [by](const SortedCard& a, const SortedCard& b) {
    // The latest comes first. An empty optional is less than any value, so cards without activity
    // come last.
    if (by == model::BoardSort::recent_activity && a.activity != b.activity) return a.activity > b.activity;
    // Cards without an author come last: none against "adams" gives false, "adams" against none
    // gives true.
    if (by == model::BoardSort::author && a.author != b.author)
      return !a.author.empty() && (b.author.empty() || a.author < b.author);
    return std::tie(a.title, a.card.id) < std::tie(b.title, b.card.id);
  });
}

}  // namespace

std::vector<model::BoardColumn> reading_board(const service::Account& account, model::BoardSort by) {
  return reading_board(account, by, reading_works(account));
}

std::vector<model::BoardColumn> reading_board(const service::Account& account, model::BoardSort by,
                                              std::vector<ReadingEntry> works) {
  std::vector<model::BoardColumn> columns = model::reading_columns();
  std::vector<std::vector<SortedCard>> cards(columns.size());
  // A source's name is looked up once and reused for its other cards; an empty entry means that it
  // wasn't looked up yet.
  std::map<std::pair<std::string, std::optional<std::string>>, std::string> names;
  for (ReadingEntry& entry : works) {
    SortedCard sorted;
    model::BoardCard& card = sorted.card;
    card = {.id = entry.id, .work_id = entry.work_id, .in_library = entry.in_library, .title = std::move(entry.title)};
    card.authors = std::move(entry.authors);
    card.status = entry.reading.status;
    sorted.activity = entry.status_ms;
    if (const auto& progress = entry.reading.progress) {
      // Cut down to a whole number, so 99.9 shows as 99 and not as 100.
      card.percent = static_cast<std::uint8_t>(std::clamp(progress->percent, 0.0, 100.0));
      card.approximate = progress->approximate;
      card.progress_label = progress_label(*progress);
      std::string& name = names[{progress->source, progress->source_kind}];
      if (name.empty()) name = source_name(account, *progress);
      card.source_name = name;
      // The later of the two times. One that can't be read is an empty optional and loses to any
      // value.
      sorted.activity = std::max(sorted.activity, core::parse_time(progress->updated_at));
    }
    if (sorted.activity) card.last_activity = core::utc_text(*sorted.activity / 1000);
    sorted.title = std::move(entry.sort_title);
    if (by == model::BoardSort::author && !card.authors.empty()) sorted.author = core::folded(card.authors.front());

    const auto column = std::ranges::find(columns, card.status, &model::BoardColumn::status);
    // A status without a column gives the end of the list and lands in the last one: of five
    // columns, index 5 becomes 4.
    cards[std::min<std::size_t>(column - columns.begin(), columns.size() - 1)].push_back(std::move(sorted));
  }
  for (std::size_t i = 0; i < columns.size(); ++i) {
    sort(cards[i], by);
    for (SortedCard& sorted : cards[i]) columns[i].cards.push_back(std::move(sorted.card));
  }
  return columns;
}

std::vector<model::ReadingTimelineItem> reading_timeline(const service::Account& account, const core::Id& book) {
  std::vector<model::ReadingTimelineItem> items;
  for (const model::ReadingEvent& event : account.cache->reading_events(book)) {
    // Holds just what source_name and progress_label need of the event. As it has no source kind,
    // a source without a stored name reads "a reader".
    model::ReadingProgress progress;
    progress.percent = event.percent.value_or(0);
    progress.approximate = event.approximate;
    progress.source = event.source;
    const std::string source = source_name(account, progress);
    if (event.kind == "progress") {
      items.push_back({event.at, progress_label(progress) + " on " + source, event.percent});
      continue;
    }
    std::string label = event.kind == "started"    ? "Started reading"
                        : event.kind == "finished" ? "Finished"
                        : event.status             ? "Moved to " + std::string(model::reading_title(event.status))
                                                   : "Status cleared";
    if (event.origin.value_or("").starts_with("auto:")) label += " (automatically, " + source + ")";
    items.push_back({event.at, std::move(label), {}});
  }
  // unique drops only equal neighbours, so two entries that differ in time, text or percent both
  // stay.
  items.erase(std::ranges::unique(items).begin(), items.end());  // two computers may have read it from one e-reader
  return items;
}

}  // namespace features
