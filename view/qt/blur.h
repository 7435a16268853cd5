#pragma once
// Soft edges: blurred pictures, and shadows kept by shape and size.

#include <QImage>

class QPainter;
class QPainterPath;

namespace view {

void blur(QImage&, double radius);  // Alpha8 or ARGB32_Premultiplied

// What falls outside of a rounded rectangle. All in pixels.
struct SoftShadow {
  int corner = 0;
  int radius = 0;
  int x = 0, y = 0;
  QRgb color = 0;
  bool operator==(const SoftShadow&) const = default;
};
void drawShadow(QPainter&, const QRect& host, const SoftShadow&);
void drawShadow(QPainter&, const QPainterPath& host, const SoftShadow&);  // of a turned one

}  // namespace view
