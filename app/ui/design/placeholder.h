#pragma once
#include "app/ui/design/tokens.h"

namespace app {

// One of eight, always the same for a text. Also for other things without a picture that have a name.
int stablePaletteIndex(std::string_view text);
Color placeholderTint(std::string_view text);
Color cloth(std::uint32_t index);  // one of those eight

// A book without a picture, bound in cloth. As wide as the space, or as its height allows.
struct CoverPlaceholder {
  std::string title;
  std::optional<std::string> author{};
  bool showsTitle = true;  // else, and where it is narrow, the first letter
  View body() const;
  bool operator==(const CoverPlaceholder&) const = default;
};

// For what is drawn as a picture: no setting of the reader enlarges them.
Font letters(double size, Family, Weight = Weight::regular, double tracking = 0);

}  // namespace app
