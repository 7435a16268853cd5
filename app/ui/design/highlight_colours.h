#pragma once
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

#include "app/ui/design/tokens.h"

namespace app {

// Highlights in five colours are offered; purple and red of other programs are drawn too.
struct HighlightColour {
  std::string_view name;
  std::uint32_t rgb = 0;
  std::string title() const;  // "Yellow"
};
extern const std::vector<HighlightColour> offeredHighlightColours;
HighlightColour highlightColour(std::string_view name);  // in any letter case; yellow for an unknown one

// On the page of a book, which has a theme of its own.
double highlightOpacity(bool dark);
Color highlightTint(std::string_view name, bool dark);

Color highlightFill(std::string_view name);  // behind a passage elsewhere, in whichever theme the window has

}  // namespace app
