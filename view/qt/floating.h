#pragma once
// Menus, popovers and tooltips float above the windows. Where the desktop lets what lies behind them shine through,
// they have the corners and the shadow of cards; elsewhere they are square.

#include <QImage>
#include <QWidget>

#include "view/canvas.h"

class QMenu;

namespace view {

int floatingMargin();  // around the card, within its window: room for the shadow. 0 where nothing shines through

// Before the window shows for the first time.
void letShineThrough(QWidget&);
// An empty one, as large as its window, in the theme of this moment.
QImage floatingCard(const QWidget&, const std::function<void(Canvas&)>& contents = {});

void popUp(QMenu&, QPoint corner);

class Tooltip final : public QWidget {
 public:
  explicit Tooltip(QWidget& host);
  void tell(QPoint below, const std::string&, double text_size);  // the pointer; "" ends it

 protected:
  void paintEvent(QPaintEvent*) override;

 private:
  QImage picture_;
};

}  // namespace view
