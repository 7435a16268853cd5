#pragma once
// Shapes and icons as painter paths.

#include <QPainterPath>

#include "view/style.h"

namespace view {

QPainterPath outline(const Shape&, const QRectF&, double scale);  // scale: of radii and paths, in points
const QPainterPath& iconPath(const std::string& symbol);          // on a field of 256 x 256

}  // namespace view
