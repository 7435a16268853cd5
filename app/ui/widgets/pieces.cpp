/*
 * The parts that the widgets share: colours for day and night, sizes, covers, progress bar, links
 * and the outer frame. The views name colours by role, and widgetTheme() gives those roles their
 * values, so a change from light to dark needs another theme but no other views.
 */
#include "app/ui/widgets/pieces.h"

#include <algorithm>

#include "core/base/text.h"

namespace widgets {

using namespace WidgetPalette;

Theme widgetTheme(bool dark) {
  Theme theme{.dark = dark};
  const auto set = [&](std::initializer_list<ColorRole> roles, Rgba byDay, Rgba byNight) {
    for (const ColorRole role : roles) theme.roles[int(role)] = dark ? byNight : byDay;
  };
  using Part = ColorRole;
  set({Part::paper, Part::onAccent, Part::raised}, {0xF7F4EE}, {0x161513});
  set({Part::surface, Part::well}, {0xEFEAE1}, {0x2A2724});
  set({Part::ink}, {0x1F1C18}, {0xF2EEE7});
  set({Part::inkSecondary, Part::inkTertiary}, {0x645D54}, {0xADA59B});
  set({Part::accent, Part::blue}, {0xA6492A}, {0xE79A72});
  set({Part::coverEdge, Part::edge, Part::rule}, {0x000000, 0.10}, {0xFFFFFF, 0.14});
  return theme;
}

Size sizeOf(WidgetFamily family) {
  return {family == WidgetFamily::small ? 170.0 : 364.0, family == WidgetFamily::large ? 382.0 : 170.0};
}

View WidgetSignedOut(const std::string& symbol) {
  return VStack({.gap = 6}, {Icon(symbol).font(Title2).color(accent),
                             Text("Open Quarrendel").font(Caption, Weight::medium).color(inkSecondary)})
      .fill()
      .combine();
}

View WidgetHeader(const std::string& title, const std::string& symbol) {
  return Label(title, symbol).font(Caption, Weight::semibold).color(accent).lines(1);
}

View WidgetCover(const Picture& picture, const std::string& title, double width, bool hidden) {
  const Shape shape = rounded(width < 90 ? 3 : 5);
  const Font letter{.size = 0.42 * width, .weight = Weight::medium, .family = Family::serif};
  // While hidden, neither the picture nor the letter is shown, as even a letter would tell
  // something of the title. At a width of 84 the cover is 126 high and its letter 35.28 in size.
  const View content = picture && !hidden
                           ? Image(picture, width, 1.5 * width)
                           : Text(hidden ? "" : std::string(core::cut(title, 1))).font(letter).color(inkSecondary);
  return content.frame(width, 1.5 * width).background(surface).clip(shape).border(edge, 0.5, shape).silent();
}

View WidgetProgressBar(double fraction) {
  static constexpr double height = 4, sliver = 3;
  return Geometry([fraction](Size room) {
           // In a room 200 wide a fraction of 0.01 would give 2 and is raised to 3, so that a book
           // just begun still shows; anything above 1 fills the bar, and 0 draws only the track.
           const double width = std::max(room.w * std::min(fraction, 1.0), sliver);
           return If(fraction > 0, [&] { return Filled(capsule(), accent).frame(width, height); });
         })
      .frame(Ideal, height)
      .background(track, capsule())
      .silent();
}

View WidgetLink(const Stage& stage, const std::string& link, View content) {
  if (!stage.open) return content;
  // open and link are copied, as the stage may be a local of the caller and gone before the tap.
  return content.onTap([open = stage.open, link] { open(link); }).role(Role::link);
}

View spokenAs(const std::string& label, bool hidden, View content) {
  // Redaction covers what is drawn; the spoken label needs this substitute of its own.
  return content.combine().label(hidden ? "Hidden while the screen is locked" : label);
}

View widgetBackground(const Stage& stage, View content) {
  const Size size = sizeOf(stage.family);
  // The padding goes inside the frame: of a small widget's 170 the content gets 170 - 2 × 16 =
  // 138.
  return content.color(ink).padding(16).frame(size.w, size.h).background(paper);
}

}  // namespace widgets
