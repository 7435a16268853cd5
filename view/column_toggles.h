#pragma once
#include "view/view.h"

namespace view {

// The menu items that show and hide the columns of a Table, as its header has them. `kept` is TableOptions::columns.
View ColumnToggles(std::vector<Column>, Binding<std::string> kept);

}  // namespace view
