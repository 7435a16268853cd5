/*
 * Draws the reading status as one capsule with two targets: the wide part opens the full sheet,
 * and the arrow opens a menu of statuses. Both work from the same PhoneShelfSheet value, so its
 * current status sets the title, the colors and the check mark. A choice in the menu goes straight
 * to the sheet's select action, without opening the sheet.
 */
#include "app/ui/book/phone/views.h"
#include "app/ui/book/views.h"

namespace app {

View PhoneShelfButton::body() const {
  const bool isShelved = sheet.current.has_value();
  const std::string title(model::reading_title(sheet.current));
  // The accent fill is thus left for a work that is on no shelf and has no library book.
  const bool isQuiet = isShelved || sheet.subject.book;  // a book of the library has "Read" above
  const Color ink = isQuiet ? QvlColor::ink : QvlColor::onAccent;

  const View name = isShelved ? Label(title, "bookmark.fill") : Label("Add to Shelf", "plus");
  const View open = Button(name.padding(Horizontal, 12).limit({.min_h = 44}).fillWidth(), [this] { shelving = true; })
                        .label("Reading status: " + (isShelved ? title : "none"))
                        .hint("Opens the shelf sheet: status, lists and progress");
  const auto item = [&](PhoneShelfSheet::Status option) {
    const std::string name(model::reading_title(option));
    // The action copies select, so it does not depend on this view staying alive.
    return Button(option == sheet.current ? Label(name, "checkmark") : Text(name),
                  [select = sheet.select, option] { select(option); });
  };
  const View arrow = Icon("chevron.down").frame(52, 44);
  // In static drawing the bare arrow takes the menu's place.
  const View choose = qvlStatic ? arrow : Menu(arrow, ForEach(sheet.options, item));

  return HStack({.gap = 0},
                {open, Filled({}, ink.opacity(0.3)).frame(1, 24).silent(), choose.label("Choose reading status")})
      .font(Body, Weight::semibold)
      .color(ink)
      .buttonLook(PlainButton)
      .background(isQuiet ? QvlColor::ink.opacity(0.07) : QvlColor::accent, QvlShape::capsule)
      .disabled(disabled)
      .limit({.max_w = phoneActionWidth})
      .sheet(shelving.bind(), [this] { return sheet; }, {.width = 440});
}

}  // namespace app
