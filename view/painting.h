#pragma once
// Draws a tree, or what is dirty of it, through the backend's Canvas.

#include "view/tree.h"

namespace view {

void paint(Tree&, Canvas&);

// From an element's own coordinates to the canvas and back, through scrolls, offsets, scales and turns. Where the
// mouse hits follows the same way that painting takes.
Point toCanvas(const Element&, Point);
Point fromCanvas(const Element&, Point);

}  // namespace view
