#pragma once
#include <string_view>
#include <vector>

#include "view/icons.h"

namespace app {

// The drawings behind the names in icons.txt, for view::setIcons. A line there is a name, the drawing's file, and for
// some a mark: + ! v at the lower right, / for a line across. The build takes in the drawings that are named.
view::IconDrawing icon(std::string_view symbol);
std::vector<std::string_view> icons();  // all names

}  // namespace app
