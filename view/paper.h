#pragma once
// What a printed page needs that is shown as a picture.

#include "view/view.h"

namespace view {

// Darkens what lies below, as ink does: black letters under a mark stay black.
View inked(const View&);

// What the mouse looks like over a place within the view.
enum class Cursor : uint8_t { arrow, hand, text };
View cursor(const View&, std::function<Cursor(Point)>);

}  // namespace view
