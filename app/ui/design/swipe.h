#pragma once

#include "view/view.h"

namespace app {

// Offers the removal of a row to screen readers, and shows nothing:  row.with(SwipeToRemove{"Delete", "trash", remove})
struct SwipeToRemove {
  std::string title, systemImage;
  view::Action action;
  view::View operator()(const view::View& row) const { return row.action(title, action); }
};

}  // namespace app
