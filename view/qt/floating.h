#pragma once
// Menus, popovers and tooltips float above the windows. Where the desktop lets what lies behind them shine through,
// they have the corners and the shadow of cards; elsewhere they are square.

#include <QImage>
#include <QWidget>

#include "view/canvas.h"

namespace view {

inline constexpr int shadow_reach = 12;
int floatingMargin();  // around the card, within its window: room for the shadow. 0 where nothing shines through

// Before the window shows for the first time. `shadow`: how far the one that it paints itself reaches.
void letShineThrough(QWidget&, int shadow = shadow_reach);
// For one that always stays there, on X11. A Qt::Tool is in no taskbar either, but KWin hides those of a program that
// doesn't have the focus.
void keepOffTaskbar(QWidget& window);
// KWin gives a popup the focus only with the first key, and Qt hears of it after that key. Had the key closed the popup
// by then, Qt would take the program for left and close all other popups: the next menu, or what the menu belongs to.
void holdEarlyKeys(QWidget& popup);
// An empty one, as large as its window, in the theme of this moment.
QImage floatingCard(const QWidget&, const std::function<void(Canvas&)>& contents = {});

const QWidget& outermostWindow(const QWidget& within);
// Where a card of this size may stand: on the screen that has this place. On Wayland only the desktop knows where that
// is, and moves what would stand out of it, if only with its shadow; so there it is the outermost window, if that is
// large enough.
QRect roomFor(const QWidget& host, QPoint at, QSize card);

class Tooltip final : public QWidget {
 public:
  explicit Tooltip(QWidget& host);
  void tell(QPoint below, const std::string&, double text_size);  // the pointer

 protected:
  void paintEvent(QPaintEvent*) override;

 private:
  QImage picture_;
};

}  // namespace view
