/*
 * Lists the table of contents of the open book and has the model open the entry that is pressed.
 * Rows are known by their index in toc(): `at` holds the focused one and `shown` the one to scroll
 * to. The keys move both together, starting from the current chapter while no row has the focus.
 */
#include <algorithm>

#include "app/ui/reader/window.h"

namespace app {

View ReaderContents::body() const {
  const std::shared_ptr<interface::ReaderBook> book = model->book;
  if (!book) return {};
  const auto now = *model->position ? model->position->chapter : std::nullopt;
  // Rows are made lazily, after body() has returned, so the closure holds the model and the book
  // by value.
  const auto row = [model = model, book, now, at = at.bind()](std::size_t i) {
    const model::TocEntry& entry = book->toc()[i];
    const bool isCurrent = i == now;
    return Button(Text(entry.label)
                      .font(Body, isCurrent ? Weight::semibold : Weight::automatic)
                      .color(isCurrent ? QvlColor::accent : QvlColor::ink)
                      .padding(Leading, 16 * std::min(entry.depth, 4u))
                      .padding(Vertical, qvlPhone ? 14 : 8)
                      .fillWidth(Leading),
                  [model, book, i] { model->open(book->toc()[i]); })
        .buttonLook(PlainButton)
        .focus(at, i)
        .selected(isCurrent);
  };
  const View rows =
      LazyList(0, {.n = book->toc().size(), .id = [](std::size_t i) { return std::to_string(i); }, .make = row});
  // Needs at least one entry, as `last` is an unsigned size less one. From row 4, "Down" leads to
  // 5 and "Up" to 3; at either end the row stays, since 0 has nothing subtracted.
  const auto move = [this, now, last = book->toc().size() - 1](const KeyPress& key) {
    const std::optional<std::size_t> from = at.get() ? at.get() : now;
    std::size_t to = 0;
    if (key.key == "End")
      to = last;
    else if (key.key == "Down")
      to = from ? std::min(*from + 1, last) : 0;
    else if (key.key == "Up")
      to = from.value_or(0) - (from.value_or(0) > 0);
    else if (key.key != "Home")
      return false;
    // Scrolling is asked for along with the focus, since a row far away may not have been made
    // yet.
    shown = std::to_string(to);
    at = to;
    return true;
  };
  return VStack({.gap = 0},
                {HStack({Text("Contents").serif(Title2).heading(), Spacer(),
                         Button("Done", dismiss, ButtonRole::standard)})
                     .padding(24)
                     .with(qvlRule()),
                 Scroll(Axis::vertical, rows.padding(Horizontal, 24).padding(Vertical, 12), {.to = shown.bind()})})
      .onKey(move)
      .onAppear([this, now] {
        if (now) shown = std::to_string(*now);
      });
}

}  // namespace app
