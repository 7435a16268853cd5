/*
 * Lists each widget kind with a preview for every size it comes in and a button that adds it. The
 * previews use the same kind.view as the placed widgets, but their Stage has no open function, so
 * a tap on them follows no link.
 */
#include "app/ui/widgets/model.h"

namespace widgets {

using namespace WidgetPalette;

static View offer(WidgetsModel& model, const Entries& shown, const WidgetKind& kind, WidgetFamily family) {
  // Indexed by the enum's value, so the names must keep the order of WidgetFamily: medium is 1 and
  // gives "Medium".
  const std::string size = std::array{"Small", "Medium", "Large"}[std::size_t(family)];
  const Shape shape = rounded(cornerRadius);
  // The action may hold kind by reference because widgetKinds() returns a static list.
  return VStack({kind.view(shown, {family, model.isLocked()}).clip(shape).border(edge, 1, shape),
                 Button(Label(size, "plus"), [&model, &kind, family] { model.add(kind, family); })
                     .label("Add " + kind.name + ", " + size)})
      .padding(Trailing, 4);
}

View WidgetGallery::body() const {
  const Entries shown = previews(*model.entries);
  const View sections = ForEach(widgetKinds(), [&](const WidgetKind& kind) {
    return VStack(
        {.gap = 4, .align = Leading},
        {Text(kind.name).serif(Title).heading(), Text(kind.description).color(inkSecondary),
         Flow(16, {ForEach(kind.families, [&](WidgetFamily family) { return offer(model, shown, kind, family); })})
             .padding(Top, 10)});
  });
  return Scroll(VStack({.gap = 28, .align = Leading}, {sections}).fillWidth(Leading).padding(28)).background(surface);
}

}  // namespace widgets
