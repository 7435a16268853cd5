#pragma once
// Native menus in the program's own look: theme colours, icons, second lines.

#include <QElapsedTimer>
#include <QMenu>

#include "view/canvas.h"

namespace view {

// A property of a menu, set before it is filled: its rows, and those of its submenus, are high enough for a finger.
inline constexpr char for_finger[] = "forFinger";

// The first of a double click, which may have closed what it was on.
struct LastClick {
  const QWidget* on = nullptr;
  QPointF at;
  QElapsedTimer since;
  bool mayBeDouble() const;  // another one now would be its second
};
inline LastClick last_click;

// `scale`: the reader's text size.
void styleMenu(QMenu&, double scale);
void popUp(QMenu&, QPoint corner);
// Again while it is open: items that stay keep their place and highlight.
void fillMenu(QMenu&, const std::vector<MenuItem>&, double scale);

}  // namespace view
