#pragma once
// Draws a tree, or what is dirty of it, through the backend's Canvas.

#include "view/tree.h"

namespace view {

void paint(Tree&, Canvas&);

// From an element's own coordinates to the canvas and back, through scrolls, offsets, scales and turns. Where the
// mouse hits follows the same way that painting takes.
Point toCanvas(const Element&, Point);
Point fromCanvas(const Element&, Point);
// The last step of these: between an element's own coordinates and those its parent places its children in.
Point outward(const Element&, Point);
Point inward(const Element&, Point);

// Where a text that has the place `own` is painted. A single letter may be wider than the room, and the lines higher.
Rect textPlace(const Element& text, const Rect& own);

// All that an element shows on the canvas, with shadows and what sticks out, cut by what clips it.
Rect paintedPlace(const Element&);

// The pixels of a scrolled area may be moved when all that stands behind it is one colour. Gives the places that lie
// above and stand still, which have to be painted again; nothing when the pixels must not be moved.
std::optional<std::vector<Rect>> standsAbove(Tree&, const Rect& area);

// A native widget hides what is painted, also what should lie above it. Where that is, and painting it alone.
std::vector<Rect> coversOf(const Element& native);
void paintAbove(const Element& native, Canvas&);

}  // namespace view
