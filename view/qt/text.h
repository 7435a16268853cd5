#pragma once
// Texts: measured, broken into lines and drawn.

#include <QFont>
#include <QPainterPath>

#include "view/canvas.h"

class QPainter;

namespace view {

Typesetter& letters();  // one for all windows; it remembers what was measured last
QFont fontOf(const Font&);

// For what Qt itself or the desktop shows, such as menus: they measure a text to its end, for seconds if it is very
// long.
QString shownText(const std::string&);  // ends early then
// The same for tooltips and messages: Qt takes what looks like HTML for that, and loads its pictures.
QString plainText(const std::string&);

// `at`: the pixel of the block's upper left corner. All lines stand on whole pixels.
void drawText(QPainter&, const TextBlock&, QPointF at, double scale);

// The same as shapes, for turned texts.
struct TextShape {
  QPainterPath path;
  Color color;
};
const std::vector<TextShape>& shapesOf(const TextBlock&);

}  // namespace view
