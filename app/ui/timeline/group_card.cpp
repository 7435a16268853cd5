/*
 * Builds the card of an entry that covers several books: a line of linked titles, texts on what
 * the books have in common where the entry has them, and a fan of covers. The text and the fan are
 * put together twice, side by side and stacked, and the first that fits is shown, wide before
 * narrow. Large text goes straight to the stacked one.
 */
#include <algorithm>

#include "app/ui/timeline/card_parts.h"

namespace app {

using Books = std::vector<model::TimelineGroupBook>;

static View titles(TimelineModel& model, const Books& books) {
  std::vector<Run> runs;
  for (const model::TimelineGroupBook& book : books) {
    // Compares addresses, not titles, so a repeated title cannot be taken for the last one. Three
    // books give "A, B and C", two give "A and B".
    if (!runs.empty()) runs.push_back({.text = &book == &books.back() ? " and " : ", "});
    runs.push_back(
        {.text = book.title, .color = QvlColor::ink, .action = openingWork(model, book.work_id, book.title)});
  }
  return Text(std::move(runs)).serif(Heading).color(QvlColor::inkSecondary).fixed(false, true);
}

static View fan(const Books& books, double width, double step) {
  // Shows four covers at most. Four are turned by -9, -3, 3 and 9 around their lower edge, and a
  // single one stands upright.
  const int count = int(std::min<std::size_t>(books.size(), 4));
  const double height = width / QvlTokens::coverAspect;
  Views covers;
  for (int i = 0; i < count; ++i)
    covers.push_back(View(BookCover{.work = books[i].work_id, .title = books[i].title, .width = width})
                         .frame(width, height)
                         .shadow({.color = Black.opacity(0.18), .radius = 6, .y = 4})
                         .rotation((i - (count - 1) / 2.0) * 6, Bottom)
                         .offset(step * i, 8));
  // With no books, `count - 1` would be negative and narrow the frame, hence the lower bound of 0.
  // Four covers of width 64 at step 30 take 3 * 30 + 64 + 24 = 178.
  return ZStack(TopLeading, covers)
      .padding(Leading, 10)
      .frame(std::max(count - 1, 0) * step + width + 24, height + 18, TopLeading)
      .silent();
}

View GroupCard(const EntryParts& card) {
  const model::TimelineEntry& entry = card.entry;
  // Dereferences both optionals, so it is handed to If as a function, under a condition that asks
  // for both.
  const auto inCommon = [&] {
    return Group({Text(*entry.in_common)
                      .font(Caption, Weight::semibold)
                      .color(QvlColor::accent)
                      .padding(Horizontal, 10)
                      .padding(Vertical, 4)
                      .background(QvlColor::accent.opacity(0.14), capsule()),
                  Text(*entry.in_common_line).font(Subheadline).color(QvlColor::inkSecondary).fixed(false, true)});
  };
  const View text = VStack({.gap = 12, .align = Leading}, {titles(card.model, entry.group_books),
                                                           If(entry.in_common && entry.in_common_line, inCommon)});
  const View narrow = VStack({.gap = 16, .align = Leading}, {text, fan(entry.group_books, 64, 30)});
  const View wide =
      HStack({.gap = 24}, {text.limit({.min_w = 260, .ideal_w = 300, .max_w = Unbounded, .align = Leading}),
                           fan(entry.group_books, 76, 36)});
  return VStack({.gap = 16, .align = Leading},
                {card.who, qvlLargeText() ? narrow : FirstThatFits(Axis::horizontal, {wide, narrow})});
}

}  // namespace app
