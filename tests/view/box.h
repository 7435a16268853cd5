/*
 * Makes a clear view of a fixed size that tests find by its tag.
 */
#pragma once
#include "view/controls.h"

namespace view {

inline View box(const char* tag, double w, double h) { return Filled({}, Clear).frame(w, h).tag(tag); }

}  // namespace view
