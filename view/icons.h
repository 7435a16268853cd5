#pragma once
// Where drawing backends get an icon's outline. The design system sets the table at start-up.

#include <string_view>

namespace view {

struct IconDrawing {
  std::string_view path;  // the `d` of an SVG path on a field of 256 x 256; empty: unknown, a neutral mark is drawn
  char badge = 0;         // '+', '!' or 'v' (a check mark), small at the lower right
  bool crossed = false;
};
using IconTable = IconDrawing (*)(std::string_view symbol);

void setIcons(IconTable);
IconDrawing iconDrawing(std::string_view symbol);

}  // namespace view
