#pragma once
// One window, sheet or popover: a widget that keeps a picture of its tree and paints only what has changed.

#include <QElapsedTimer>
#include <QImage>
#include <QRegion>
#include <QWidget>

#include "view/canvas.h"
#include "view/tree.h"

class QMenu;
class QMimeData;
class QTouchEvent;

namespace view {

class Natives;
class Speech;
class Tooltip;
class Veil;

// What is still dragged is not read: that means to wait for the other program.
bool mayBeFiles(const QMimeData&);

class SurfaceWidget final : public QWidget, public Surface {
  Q_OBJECT
 public:
  explicit SurfaceWidget(QWidget* parent = nullptr, SurfaceKind = SurfaceKind::window);
  ~SurfaceWidget() override;

  Tree* tree() const { return tree_; }
  SurfaceKind kind() const { return kind_; }
  void setPixels(double scale);  // for pictures; else those of the screen
  bool idle() const { return !woken_; }
  const QImage& picture();  // up to date
  Action closing;           // in place of hiding
  Speech& speech() { return *speech_; }
  SurfaceWidget* uppermostSheet() const;  // in this window; null: none, or this is no window
  QWidget* nativeOf(const Element&) const;
  bool wheel(const QWheelEvent&);                                   // also above a native widget
  bool isMeant(QPointF at, const QWidget* native = nullptr) const;  // a click there
  // At once if something has changed. What is pressed meets the views as the models are now: they read their rows from
  // these by number.
  void turn();
  bool handsOn(QKeyEvent&);  // after a turn: whether the key was meant for another field

  // Surface
  Typesetter& typesetter() override;
  void wake() override;
  void nextFrame() override;
  double now() override;
  void after(double seconds, Action) override;
  void repaint(const Rect&) override;
  void scrolled(const Rect& area, double dx, double dy) override;
  void placeNatives(const std::vector<NativePlace>&) override;
  void focusNative(Element*, bool selects) override;
  bool canUndo(const Element& field, bool redo) const override;
  void setCursor(Cursor) override;
  void openMenu(Point, std::vector<MenuItem>, Action closed) override;
  void updateMenu(std::vector<MenuItem>) override;
  void tooltip(Point, const std::string&) override;
  void startDrag(const Drag&, const Rect& picture_of, Point held) override;
  std::unique_ptr<Surface> open(SurfaceKind, const Rect& beside, Size) override;
  void show(Tree&) override;
  double floatingMargin() const override;
  void follow(const Rect& beside) override;
  bool lower(double by) override;
  void setTitle(const std::string&) override;
  void semanticsChanged(Element*) override;
  void announce(const std::string&) override;

  using QWidget::show;
  using QWidget::update;

 protected:
  bool event(QEvent*) override;
  bool eventFilter(QObject* menu, QEvent*) override;
  void showEvent(QShowEvent*) override;
  void paintEvent(QPaintEvent*) override;
  void resizeEvent(QResizeEvent*) override;
  void closeEvent(QCloseEvent*) override;
  void mousePressEvent(QMouseEvent*) override;
  void mouseMoveEvent(QMouseEvent*) override;
  void mouseReleaseEvent(QMouseEvent*) override;
  void mouseDoubleClickEvent(QMouseEvent*) override;
  void leaveEvent(QEvent*) override;
  void wheelEvent(QWheelEvent*) override;
  void keyPressEvent(QKeyEvent*) override;
  void contextMenuEvent(QContextMenuEvent*) override;
  void dragEnterEvent(QDragEnterEvent*) override;
  void dragMoveEvent(QDragMoveEvent*) override;
  void dragLeaveEvent(QDragLeaveEvent*) override;
  void dropEvent(QDropEvent*) override;

 private:
  double textSize() const;
  void refresh();
  QSize room() const;
  void fit();
  void pointer(PointerEvent::Kind, QMouseEvent*);
  bool touch(const QTouchEvent&);
  void pinch(const QTouchEvent&);
  void zoom(double points);                                                                // of a wheel
  PointerEvent counted(PointerEvent::Kind, Point, uint8_t button, Qt::KeyboardModifiers);  // with its clicks
  QRect pixels(const Rect&) const;
  QRect card() const;
  QPoint placeAbove(QSize menu, const QRect& window);  // a preview; gives the place of its menu

  Tree* tree_ = nullptr;
  SurfaceKind kind_;
  SurfaceWidget* opener_ = nullptr;
  Veil* veil_ = nullptr;  // of a sheet; belongs to the window
  Size wanted_{Ideal, Ideal};
  Rect beside_;
  double scale_ = 0;  // 0: as the screen
  bool woken_ = false, frame_due_ = false;
  QElapsedTimer clock_;
  double last_frame_ = 0;
  double zoomed_ = 0;  // since the last step

  QImage kept_;
  QRegion dirty_;  // in pixels of `kept_`

  int finger_ = -1;
  double apart_ = 0;  // two fingers; 0: there is only one
  int clicks_ = 0;
  double last_click_ = -1;
  Point last_place_;
  std::unique_ptr<Speech> speech_;
  std::unique_ptr<Natives> natives_;  // goes first: a field that ends may hand the focus on, which is told
  QMenu* menu_ = nullptr;
  Tooltip* tooltip_ = nullptr;
  bool menu_is_pressed_ = false;
  unsigned releases_ = 0;  // of the mouse
};

int latinKey(const QKeyEvent&);
KeyPress keyPress(const QKeyEvent&);

}  // namespace view
