#pragma once

#include "view/view.h"

namespace view {

// The menus of a menu bar. F10 opens the first. While one is open, Left and Right go to its neighbours, and the pointer
// opens the one that it comes to. Give each a shortcut such as "Alt+F".
View MenuRow(Views menus);

}  // namespace view
