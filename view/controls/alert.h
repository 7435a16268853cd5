#pragma once

#include "view/view.h"

namespace view {

// The contents of an alert. `close` runs after the button's own action.
View AlertPanel(const Alert&, Action close);
// What Esc does: the button that cancels, if it does anything.
Action cancels(const Alert&);

}  // namespace view
