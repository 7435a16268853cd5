#pragma once
#include <optional>
#include <string>

#include "app/ui/design/tokens.h"

namespace app {

// A passage of a book, and where it is from.
struct QuoteBlock {
  bool spoiler = false;  // the passage is left out
  std::optional<std::string> text{}, location{};
  std::string attribution;
  Action openWork{};
  View body() const;
};

}  // namespace app
