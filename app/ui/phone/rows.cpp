/*
 * Builds the pressable rows, the icons and the search field of the phone's lists from shared
 * design values, so that icons grow with the words beside them.
 */
#include "app/ui/phone/rows.h"

#include "app/ui/design/looks.h"

namespace app {

// At a text scale of 1 the column is 44.8 wide, against an icon height of 32. One width, whatever
// the symbol, lets the names line up.
double phoneIconWidth() { return 32 * 1.4 * textScale; }

View PhoneRowIcon(const std::string& symbol) {
  return Icon(symbol).color(QvlColor::accent).frame(phoneIconWidth(), 32 * textScale).silent();
}

View LibraryChevron() {
  return Icon("chevron.forward").font(Footnote, Weight::semibold).color(QvlColor::inkTertiary).silent();
}

// In large letters a detail with a space, such as "12 books", goes below the name, while a bare
// "12" stays beside it.
View PhoneRow::body() const {
  const View name = (label ? label : Text(title)).font(Body).color(QvlColor::ink).fillWidth(Leading);
  const View end =
      If(!detail.empty(), [&] { return Text(detail).font(Subheadline).equalDigits().color(detailColor).fixed(); });
  // Words in large letters would leave the name no room beside them.
  const View both =
      qvlLargeText() && detail.contains(' ') ? VStack({.gap = 2, .align = Leading}, {name, end}) : Group({name, end});
  return Button(HStack({.gap = 12}, {icon, both, LibraryChevron()}).padding(Vertical, 8).limit({.min_h = 44}), open)
      .buttonLook(PlainButton)
      .label(title)
      .value(detail)
      .with(qvlRule());
}

View listRow(const View& content, Action open) {
  // The rule comes before the side padding, so it stops short of the edges that the button itself
  // reaches.
  return Button(content.padding(Vertical, 10).with(qvlRule()).padding(Horizontal, QvlSpace::pageCompact),
                std::move(open))
      .buttonLook(PlainButton);
}

View PhoneSearchField(Binding<std::string> text, const std::string& hint) {
  return Field(std::move(text), {.hint = hint, .search = true})
      .label("Search")
      .padding(Horizontal, QvlSpace::pageCompact)
      .padding(Vertical, 8);
}

}  // namespace app
