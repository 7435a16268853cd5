#include "app/ui/design/highlight_colours.h"

#include <algorithm>

#include "core/base/text.h"

namespace app {

const std::vector<HighlightColour> offeredHighlightColours = {
    {"yellow", 0xF2C94C}, {"green", 0x7CC47F}, {"blue", 0x6FA8DC}, {"pink", 0xEE8FB5}, {"orange", 0xF2994A}};

std::string HighlightColour::title() const {
  std::string title(name);
  title[0] = char(title[0] - 'a' + 'A');
  return title;
}

HighlightColour highlightColour(std::string_view name) {
  const std::string wanted = core::lower(name);
  if (wanted == "purple") return {"purple", 0xB39DDB};
  const auto known =
      std::ranges::find(offeredHighlightColours, wanted == "red" ? "pink" : wanted, &HighlightColour::name);
  return known == offeredHighlightColours.end() ? offeredHighlightColours.front() : *known;
}

double highlightOpacity(bool dark) { return dark ? 0.38 : 0.45; }

Color highlightTint(std::string_view name, bool dark) {
  return Color::hex(highlightColour(name).rgb, highlightOpacity(dark));
}

// A colour has one opacity for both themes. On dark paper, a darker colour comes to the same as a thinner one.
Color highlightFill(std::string_view name) {
  constexpr double onLight = 0.38, onDark = 0.30;
  const std::uint32_t rgb = highlightColour(name).rgb;
  std::uint32_t darker = 0;
  for (const int shift : {16, 8, 0}) darker |= std::uint32_t((rgb >> shift & 0xFF) * onDark / onLight) << shift;
  return Color::pair(rgb, darker, onLight);
}

}  // namespace app
