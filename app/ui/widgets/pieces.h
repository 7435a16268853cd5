#pragma once
// What the three widgets are made of.

#include "view/view.h"

namespace widgets {

using namespace view;

namespace WidgetPalette {
inline constexpr Color paper = ColorRole::paper, surface = ColorRole::surface, ink = ColorRole::ink,
                       inkSecondary = ColorRole::inkSecondary, accent = ColorRole::accent, edge = ColorRole::coverEdge,
                       track = ink.opacity(0.12);
}
Theme widgetTheme(bool dark);  // gives them their values

enum class WidgetFamily { small, medium, large };
Size sizeOf(WidgetFamily);

// Where a widget is shown.
struct Stage {
  WidgetFamily family = WidgetFamily::small;
  bool isLocked = false;
  std::function<void(const std::string& link)> open{};  // empty: a preview, which leads nowhere
};

View WidgetSignedOut(const std::string& symbol);
View WidgetHeader(const std::string& title, const std::string& symbol);
View WidgetCover(const Picture&, const std::string& title, double width, bool hidden);
View WidgetProgressBar(double fraction);
View WidgetLink(const Stage&, const std::string& link, View content);

// One element for screen readers, which says nothing of what the eye may not see.
View spokenAs(const std::string& label, bool hidden, View content);
// The whole widget, with its margin and its paper.
View widgetBackground(const Stage&, View content);

}  // namespace widgets
