#include "view/qt/surface.h"

#include <QApplication>
#include <QDrag>
#include <QMenu>
#include <QMimeData>
#include <QMouseEvent>
#include <QPainter>
#include <QScreen>
#include <QStyleHints>
#include <QTimer>
#include <QUrl>
#include <QWindow>
#include <cmath>

#include "view/finger.h"
#include "view/input.h"
#include "view/layout.h"
#include "view/painting.h"
#include "view/present.h"
#include "view/qt/floating.h"
#include "view/qt/menus.h"
#include "view/qt/natives.h"
#include "view/qt/painter.h"
#include "view/qt/speech.h"
#include "view/qt/text.h"
#include "view/qt/veil.h"
#include "view/qt/window.h"
#include "view/theme.h"
#include "view/touch.h"

namespace view {

static constexpr double frame_seconds = 1.0 / 60;
static constexpr int most_parts = 8;  // painted one by one; more are painted as one

static Point pointOf(const QPointF& p) { return {p.x(), p.y()}; }

static Qt::WindowFlags flagsOf(SurfaceKind kind) {
  switch (kind) {
    case SurfaceKind::sheet: return Qt::Widget;
    case SurfaceKind::popover: return Qt::Popup | Qt::FramelessWindowHint;
    case SurfaceKind::window: break;
  }
  return Qt::Window;
}

SurfaceWidget::SurfaceWidget(QWidget* parent, SurfaceKind kind)
    : QWidget(parent, flagsOf(kind)),
      kind_(kind),
      speech_(std::make_unique<Speech>(*this)),
      natives_(std::make_unique<Natives>(*this)) {
  clock_.start();
  setMouseTracking(true);
  setFocusPolicy(Qt::TabFocus);  // a click on a button leaves the focus in a field; Input moves it otherwise
  setAcceptDrops(true);
  setAttribute(Qt::WA_AcceptTouchEvents);
  setAttribute(Qt::WA_OpaquePaintEvent);
  if (kind == SurfaceKind::popover) letShineThrough(*this);
  setAttribute(Qt::WA_InputMethodEnabled, false);
}

SurfaceWidget::~SurfaceWidget() {
  tree_ = nullptr;  // it has gone before
  // A popover tells that it loses the keys, with which Qt would ask Wayland for them, and GNOME's mouse wait for that.
  if (kind_ == SurfaceKind::popover && windowHandle()) windowHandle()->blockSignals(true);
  if (!veil_) return;
  veil_->lift();
  static_cast<SurfaceWidget*>(window())->semanticsChanged(nullptr);
}

SurfaceWidget* SurfaceWidget::uppermostSheet() const {
  return static_cast<SurfaceWidget*>(Veil::uppermostSheet(*this));
}

void SurfaceWidget::show(Tree& tree) {
  tree_ = &tree;
  if (kind_ == SurfaceKind::window) {
    tree.resize({double(width()), double(height())});
    return;
  }
  tree.resize({wanted_.w == Ideal       ? 320
               : wanted_.w == Unbounded ? room().width()
                                        : wanted_.w,
               wanted_.h == Ideal ? 480 : wanted_.h});
  if (veil_) {  // before the sheet says which of its views has the keys
    QWidget::resize(QSize(int(tree.size().w), int(tree.size().h)).boundedTo(room()));
    veil_->hold(*this);
  }
  tree.turn();
  fit();
  if (kind_ == SurfaceKind::popover) follow(beside_);
  QWidget::show();
}

double SurfaceWidget::floatingMargin() const { return view::floatingMargin(); }

// Without the shadow of a popover.
QRect SurfaceWidget::card() const {
  const int air = testAttribute(Qt::WA_TranslucentBackground) ? int(floatingMargin()) : 0;
  return rect().adjusted(air, air, -air, -air);
}

// On Wayland, what floats stays where it came up, and would take along what has opened above it.
static void moveTo(QWidget& popover, QPoint place) {
  const bool anew = QApplication::activePopupWidget() == &popover && popover.pos() != place &&
                    QGuiApplication::platformName().startsWith("wayland");
  if (anew) popover.hide();
  popover.move(place);
  if (anew) popover.show();
}

void SurfaceWidget::follow(const Rect& beside) {
  beside_ = beside;
  if (!opener_ || opener_->menu_) return;  // the preview of a menu stands above that
  const QSize size = card().size();
  const QPoint below =
      opener_->mapToGlobal(QPoint(int(beside_.x + (beside_.w - size.width()) / 2), int(beside_.bottom() + 4)));
  const QWidget& window = outermostWindow(*opener_);
  QRect room = opener_->screen()->availableGeometry();
  // On Wayland only the desktop knows where windows are, and keeps popovers on the screen.
  if (QGuiApplication::platformName().startsWith("wayland")) room.moveCenter(window.geometry().center());
  const int air = std::max(4, int(floatingMargin()));
  const QRect inside =
      room & window.geometry().adjusted(air, air, -air, -air);  // where it fits, it stays in its window
  if (size.width() <= inside.width()) room.setLeft(inside.left()), room.setRight(inside.right());
  if (size.height() <= inside.height() &&
      opener_->mapToGlobal(QPoint(0, int(beside_.y))).y() - size.height() > inside.top())
    room.setBottom(inside.bottom());
  const int above = opener_->mapToGlobal(QPoint(0, int(beside_.y - 4))).y() - size.height();
  QPoint at(std::clamp(below.x(), room.left(), std::max(room.left(), room.right() - size.width())), below.y());
  if (at.y() + size.height() > room.bottom())  // a phone that lies on its side has room for neither
    at.setY(above >= room.top() ? above : std::max(room.top(), room.bottom() - size.height()));
  moveTo(*this, at - card().topLeft());
}

bool SurfaceWidget::lower(double by) { return veil_ && veil_->lower(int(by)); }

QSize SurfaceWidget::room() const {
  if (!veil_) return screen()->availableSize() * 0.9;
  const QSize most = Veil::room(*window()).expandedTo({40, 20});
  return wanted_.w == Unbounded ? most.expandedTo({window()->width(), 0}) : most;
}

// Sheets and popovers are as large as their contents ask, while the window or the screen has room.
void SurfaceWidget::fit() {
  if (!tree_ || kind_ == SurfaceKind::window) return;
  const QSize room = this->room();
  Size size = wanted_;
  if (size.w == Ideal) size.w = std::ceil(measure(tree_->root(), {Ideal, Ideal}).w);
  size.w = std::clamp(size.w, 40.0, double(room.width()));
  if (size.h == Ideal) size.h = std::ceil(measure(tree_->root(), {size.w, Ideal}).h);
  size.h = std::clamp(size.h, 20.0, double(room.height()));
  if (QWidget::size() != QSize(int(size.w), int(size.h))) QWidget::resize(int(size.w), int(size.h));
  tree_->resize({double(width()), double(height())});
}

// --- Turns and frames

Typesetter& SurfaceWidget::typesetter() { return letters(); }

void SurfaceWidget::wake() {
  if (std::exchange(woken_, true)) return;
  QMetaObject::invokeMethod(this, [this] { turn(); }, Qt::QueuedConnection);
}

void SurfaceWidget::turn() {
  if (!std::exchange(woken_, false) || !tree_) return;
  tree_->turn();
  fit();
  natives_->cover();
}

void SurfaceWidget::nextFrame() {
  if (std::exchange(frame_due_, true)) return;
  const double wait = std::max(0.0, last_frame_ + frame_seconds - now());
  QTimer::singleShot(int(wait * 1000), Qt::PreciseTimer, this, [this] {
    frame_due_ = false;
    last_frame_ = now();
    if (!tree_) return;
    tree_->frame();
    natives_->cover();
  });
}

double SurfaceWidget::now() { return double(clock_.nsecsElapsed()) * 1e-9; }

void SurfaceWidget::after(double seconds, Action f) { QTimer::singleShot(int(seconds * 1000), this, std::move(f)); }

// --- Painting

void SurfaceWidget::setPixels(double scale) { scale_ = scale; }

QRect SurfaceWidget::pixels(const Rect& r) const {
  const double s = kept_.devicePixelRatio();
  const int x = int(std::floor(r.x * s)) - 1, y = int(std::floor(r.y * s)) - 1;
  return QRect(QPoint(x, y), QPoint(int(std::ceil(r.right() * s)), int(std::ceil(r.bottom() * s)))) & kept_.rect();
}

void SurfaceWidget::repaint(const Rect& r) {
  const Rect seen{std::max(r.x, -1.0), std::max(r.y, -1.0), std::min(r.right(), width() + 1.0) - std::max(r.x, -1.0),
                  std::min(r.bottom(), height() + 1.0) - std::max(r.y, -1.0)};
  if (seen.empty()) return;
  if (!kept_.isNull()) dirty_ += pixels(seen);
  const QRect changed = QRectF(seen.x - 1, seen.y - 1, seen.w + 2, seen.h + 2).toAlignedRect();
  update(changed);
  natives_->repaint(changed);
}

// Moves the pixels that stay in sight, and paints only the strip that comes in and what stands still above.
void SurfaceWidget::scrolled(const Rect& area, double dx, double dy) {
  if (kept_.isNull() || !tree_) return;
  const double s = kept_.devicePixelRatio(), px = std::round(dx * s), py = std::round(dy * s);
  const QRect all = snapped(area, s) & kept_.rect();
  const bool whole = std::abs(px - dx * s) < 1e-6 && std::abs(py - dy * s) < 1e-6;
  const auto still = whole ? standsAbove(*tree_, area) : std::nullopt;
  const QPoint by{int(std::clamp(px, -1e6, 1e6)), int(std::clamp(py, -1e6, 1e6))};
  const QRect to = all.translated(by) & all;
  if (!still || to.isEmpty()) return repaint(area);

  const QRect from = to.translated(-by);
  for (int i = 0; i < to.height(); ++i) {
    const int line = by.y() > 0 ? to.height() - 1 - i : i;
    std::memmove(kept_.scanLine(to.y() + line) + to.x() * 4, kept_.constScanLine(from.y() + line) + from.x() * 4,
                 size_t(to.width()) * 4);
  }
  const QRegion waiting = (dirty_ & all).translated(by) & all;
  dirty_ += waiting;
  dirty_ += QRegion(all) - to;
  for (const Rect& r : *still) {
    const QRect above = pixels(r) & all;
    dirty_ += above;
    dirty_ += above.translated(by) & all;
  }
  const QRect changed = QRectF(area.x, area.y, area.w, area.h).toAlignedRect();
  update(changed);
  natives_->repaint(changed);
}

void SurfaceWidget::refresh() {
  const double scale = scale_ > 0 ? scale_ : devicePixelRatioF();
  const QSize size(int(std::ceil(width() * scale)), int(std::ceil(height() * scale)));
  const bool is_clear = testAttribute(Qt::WA_TranslucentBackground);
  if (kept_.size() != size || kept_.devicePixelRatio() != scale) {
    kept_ = QImage(size, is_clear ? QImage::Format_ARGB32_Premultiplied : QImage::Format_RGB32);
    kept_.setDevicePixelRatio(scale);
    dirty_ = kept_.rect();
  }
  if (dirty_.isEmpty() || !tree_) return;
  const Wearing colours(*tree_);
  const QRegion parts = dirty_.rectCount() > most_parts ? QRegion(dirty_.boundingRect()) : dirty_;
  dirty_ = {};
  kept_.setDevicePixelRatio(1);
  for (const QRect& part : parts) {
    if (is_clear) {
      QPainter clear(&kept_);
      clear.setCompositionMode(QPainter::CompositionMode_Clear);
      clear.fillRect(part, Qt::black);
    }
    PainterCanvas canvas(kept_, scale, part);
    if (!is_clear) canvas.fill({}, {0, 0, double(width()) + 1, double(height()) + 1}, ColorRole::paper);
    paint(*tree_, canvas);
  }
  kept_.setDevicePixelRatio(scale);
}

const QImage& SurfaceWidget::picture() {
  refresh();
  return kept_;
}

void SurfaceWidget::showEvent(QShowEvent*) {
  if (kind_ == SurfaceKind::window) turn();  // or it would be painted empty first
}

void SurfaceWidget::paintEvent(QPaintEvent* e) {
  refresh();
  QPainter painter(this);
  painter.setClipRegion(e->region());
  painter.drawImage(QPointF(), kept_);
}

void SurfaceWidget::resizeEvent(QResizeEvent* e) {
  if (menu_ && e->size().width() != e->oldSize().width()) menu_->close();  // the screen was turned
  if (tree_) tree_->resize({double(width()), double(height())});
  if (kind_ == SurfaceKind::window)
    for (SurfaceWidget* sheet : findChildren<SurfaceWidget*>()) sheet->wake();  // to fit anew
}

// --- Mouse and keys

static unsigned modifiersOf(Qt::KeyboardModifiers m) {
  unsigned held = NoModifier;
  if (m & Qt::ControlModifier) held |= Ctrl;
  if (m & Qt::ShiftModifier) held |= Shift;
  if (m & Qt::AltModifier) held |= Alt;
  return held;
}

constexpr double of_a_pinch = 300;  // points of a wheel that are worth as much as twice the distance

// How far apart the two of a double click may be. A finger comes down only near where it was.
static double doubleClickReach(bool finger) { return finger ? 20 : 5; }

// The second click of a double one is not meant for what has come up there, or lay behind the sheet, the menu or the
// button that the first one has closed.
bool SurfaceWidget::isMeant(QPointF at, const QWidget* native) const {
  LastClick& last = last_click;
  const QWidget* const on = native ? native : this;
  const bool again = last.mayBeDouble() && (at - last.at).manhattanLength() < doubleClickReach(finger_ >= 0);
  if (!again) last.on = on;
  last.at = at;
  last.since.start();
  return last.on == on;
}

void SurfaceWidget::pointer(PointerEvent::Kind kind, QMouseEvent* e) {
  if (!tree_) return;
  if (e->button() == Qt::BackButton && kind == PointerEvent::press) tree_->input().key({"Left", Alt});
  if (e->button() > Qt::MiddleButton) return;  // further ones click on nothing
  if (kind == PointerEvent::press) finger_ = -1;
  if (kind == PointerEvent::press && !isMeant(e->globalPosition())) return;
  const uint8_t button = e->button() == Qt::RightButton ? 2 : e->button() == Qt::MiddleButton ? 3 : 1;
  tree_->input().pointer(counted(kind, pointOf(e->position()), button, e->modifiers()));
}

// The first finger counts. Fields and pages get theirs as the mouse events that Qt makes of what is refused here.
bool SurfaceWidget::touch(const QTouchEvent& e) {
  if (!tree_ || e.device()->type() == QInputDevice::DeviceType::TouchPad) return false;
  if (e.type() == QEvent::TouchCancel || e.points().empty()) return tree_->input().touch({.kind = PointerEvent::leave});
  const QEventPoint& first = e.points().front();
  const QPointF at = mapFromGlobal(first.globalPosition());
  if (e.type() == QEvent::TouchBegin) {
    if (childAt(at.toPoint()) || !rect().contains(at.toPoint())) return false;
    finger_ = first.id();
    apart_ = 0;
    if (!isMeant(first.globalPosition())) return true;
  }
  if (e.points().size() > 1 || apart_ > 0) return pinch(e), true;
  if (first.id() != finger_) return true;
  const bool lifts = first.state() == QEventPoint::Released;
  if (findChild<QDrag*>({}, Qt::FindDirectChildrenOnly)) {  // its loop follows the mouse only, and would never end
    QMouseEvent mouse(lifts ? QEvent::MouseButtonRelease : QEvent::MouseMove, first.scenePosition(),
                      first.globalPosition(), lifts ? Qt::LeftButton : Qt::NoButton,
                      lifts ? Qt::NoButton : Qt::LeftButton, e.modifiers());
    QCoreApplication::sendEvent(window()->windowHandle(), &mouse);
    return !lifts || tree_->input().touch({.kind = PointerEvent::leave});
  }
  const auto kind = e.type() == QEvent::TouchBegin ? PointerEvent::press
                    : lifts                        ? PointerEvent::release
                                                   : PointerEvent::move;
  tree_->input().touch(counted(kind, pointOf(at), 1, e.modifiers()));
  return true;
}

// What the first finger had begun is not meant any more.
void SurfaceWidget::pinch(const QTouchEvent& e) {
  const QList<QEventPoint>& fingers = e.points();
  if (fingers.size() < 2) return;
  const double apart = std::max(QLineF(fingers[0].globalPosition(), fingers[1].globalPosition()).length(), 1.0);
  const double before = std::exchange(apart_, apart);
  before == 0 ? void(tree_->input().touch({.kind = PointerEvent::leave})) : zoom(of_a_pinch * (apart / before - 1));
}

// As everywhere, the wheel with Ctrl is the same as Ctrl with plus and minus. So are two fingers that part or close.
void SurfaceWidget::zoom(double points) {
  zoomed_ = zoomed_ * points < 0 ? points : zoomed_ + points;
  if (std::abs(zoomed_) >= 60) tree_->input().key({std::exchange(zoomed_, 0) > 0 ? "+" : "-", Ctrl});
}

PointerEvent SurfaceWidget::counted(PointerEvent::Kind kind, Point at, uint8_t button, Qt::KeyboardModifiers held) {
  if (kind == PointerEvent::press) {
    const bool again = now() - last_click_ < QGuiApplication::styleHints()->mouseDoubleClickInterval() / 1000.0 &&
                       std::hypot(at.x - last_place_.x, at.y - last_place_.y) < doubleClickReach(finger_ >= 0);
    clicks_ = again ? clicks_ + 1 : 1;
    last_click_ = now(), last_place_ = at;
  }
  return {kind, at, button, uint8_t(std::clamp(clicks_, 1, 3)), modifiersOf(held)};
}

void SurfaceWidget::mousePressEvent(QMouseEvent* e) {
  // A popover gets all clicks of its program.
  if (kind_ == SurfaceKind::popover && !card().contains(e->position().toPoint()) && opener_ && opener_->tree_)
    opener_->tree_->presenter().wantsToClose();
  else
    pointer(PointerEvent::press, e);
}
void SurfaceWidget::mouseDoubleClickEvent(QMouseEvent* e) { pointer(PointerEvent::press, e); }
void SurfaceWidget::mouseReleaseEvent(QMouseEvent* e) {
  ++releases_;
  pointer(PointerEvent::release, e);
}
void SurfaceWidget::mouseMoveEvent(QMouseEvent* e) {
  pointer(e->buttons() ? PointerEvent::move : PointerEvent::hover, e);
}
void SurfaceWidget::leaveEvent(QEvent*) {
  if (tree_) tree_->input().pointer({.kind = PointerEvent::leave, .at = {-1, -1}});
}

bool SurfaceWidget::wheel(const QWheelEvent& e) {
  if (!tree_) return false;
  // On X11 the drivers of touchpads and wheels mean something else by pixels.
  QPointF by = QGuiApplication::platformName() == "xcb" ? QPoint() : e.pixelDelta();
  if (by.isNull()) by = e.angleDelta() / 2.0;  // 60 points a notch, and whole ones
  if (e.modifiers() & Qt::ControlModifier) return zoom(by.y()), true;
  if (e.modifiers() & Qt::ShiftModifier && by.x() == 0) by = by.transposed();
  return tree_->input().wheel(pointOf(mapFromGlobal(e.globalPosition())), -by.x(), -by.y());
}
void SurfaceWidget::wheelEvent(QWheelEvent* e) {
  if (wheel(*e)) e->accept();
}

// Shortcuts are Latin letters, which a Russian, Greek, Hebrew or Arabic keyboard has in their usual places, and digits,
// for which a French or Czech one wants Shift.
int latinKey(const QKeyEvent& e) {
  constexpr int first_foreign = 0x370, first_special = 0x1000000;
  static constexpr struct {
    quint32 code;  // of the first, on X11 and Wayland
    std::string_view keys;
  } rows[] = {{10, "1234567890-="}, {24, "QWERTYUIOP[]"}, {38, "ASDFGHJKL;'`"}, {52, "ZXCVBNM,./"}};
  const bool is_digit = e.nativeScanCode() - rows[0].code < 10 && !(e.modifiers() & Qt::ShiftModifier);
  const bool zooms = e.modifiers() & Qt::ControlModifier &&
                     (e.key() == Qt::Key_Plus || e.key() == Qt::Key_Minus || e.key() == Qt::Key_Equal);
  if (e.key() >= first_special || (e.key() < first_foreign && (!is_digit || zooms))) return e.key();
  for (const auto& [code, keys] : rows)
    if (const quint32 at = e.nativeScanCode() - code; e.nativeScanCode() >= code && at < keys.size()) return keys[at];
  return e.key();
}

KeyPress keyPress(const QKeyEvent& e) {
  static const std::pair<int, const char*> names[] = {
      {Qt::Key_Escape, "Escape"},     {Qt::Key_Enter, "Return"},  {Qt::Key_Backtab, "Tab"},  {Qt::Key_PageUp, "PageUp"},
      {Qt::Key_PageDown, "PageDown"}, {Qt::Key_Delete, "Delete"}, {Qt::Key_Insert, "Insert"}};
  KeyPress press{.modifiers = modifiersOf(e.modifiers()), .text = e.text().toStdString(), .repeated = e.isAutoRepeat()};
  for (const auto& [key, name] : names)
    if (e.key() == key) press.key = name;
  if (press.key.empty()) press.key = QKeySequence(latinKey(e)).toString(QKeySequence::PortableText).toStdString();
  if (e.key() == Qt::Key_Backtab) press.modifiers |= Shift;
  return press;
}

// Who types on without a pause, as after Ctrl+F, means the field that only this turn gives the keys.
bool SurfaceWidget::handsOn(QKeyEvent& key) {
  const QWidget* const before = QApplication::focusWidget();
  turn();
  QWidget* const now = QApplication::focusWidget();
  const bool is_letter = !key.text().isEmpty() && key.text()[0].isPrint();
  if (!is_letter || !now || now == before || dynamic_cast<SurfaceWidget*>(now)) return false;
  QCoreApplication::sendEvent(now, &key);
  return true;
}

bool SurfaceWidget::event(QEvent* e) {
  for (const auto type : {QEvent::MouseButtonPress, QEvent::MouseButtonRelease, QEvent::MouseButtonDblClick,
                          QEvent::TouchBegin, QEvent::TouchEnd, QEvent::Drop})
    if (e->type() == type) turn();
  if (e->type() == QEvent::KeyPress) {  // before Qt moves its own focus with Tab
    auto& key = *static_cast<QKeyEvent*>(e);
    if (!handsOn(key)) keyPressEvent(&key);
    return e->isAccepted();
  }
  if (auto* const pad = dynamic_cast<QNativeGestureEvent*>(e); pad && pad->gestureType() == Qt::ZoomNativeGesture) {
    if (tree_) zoom(of_a_pinch * pad->value());
    e->accept();
    return true;
  }
  for (const auto type : {QEvent::TouchBegin, QEvent::TouchUpdate, QEvent::TouchEnd, QEvent::TouchCancel})
    if (e->type() == type) {
      e->setAccepted(touch(*static_cast<QTouchEvent*>(e)));
      return e->isAccepted();
    }
  // Qt makes the window anew when its first web page comes, and forgets that it was maximised, and from what size.
  if (e->type() == QEvent::WinIdChange && windowHandle() && (isMaximized() || isFullScreen())) {
    if (normalGeometry().isValid()) windowHandle()->setGeometry(normalGeometry());
    windowHandle()->setWindowStates(windowState() & ~Qt::WindowActive);
  }
  return QWidget::event(e);
}

void SurfaceWidget::keyPressEvent(QKeyEvent* e) {
  e->accept();
  if (!tree_) return;
  const KeyPress key = keyPress(*e);
  const bool offered = focusWidget() && focusWidget() != this;  // a native widget has let it pass
  if (!offered && tree_->input().key(key)) return;
  if (key.key == "Escape" && opener_ && opener_->tree_) {
    opener_->tree_->presenter().wantsToClose();
    return;
  }
  // A sheet keeps all keys but the one that quits the program.
  if (veil_ && key.key == "Q" && key.modifiers == Ctrl) {
    static_cast<SurfaceWidget*>(window())->tree_->input().key(key);
    return;
  }
  e->ignore();
}

void SurfaceWidget::contextMenuEvent(QContextMenuEvent* e) {
  if (!tree_) return;
  const bool key = e->reason() == QContextMenuEvent::Keyboard;
  e->setAccepted(key ? tree_->input().key({"Menu"}) : tree_->input().contextMenu(pointOf(e->pos())));
}

void SurfaceWidget::closeEvent(QCloseEvent* e) {
  SurfaceWidget* const sheet = uppermostSheet();
  if (sheet && !tree_->presenter().topStays()) {  // it may hold what was typed
    sheet->closeEvent(e);
  } else if (opener_ && opener_->tree_) {
    e->ignore();  // the presenter destroys this surface when it agrees
    opener_->tree_->presenter().wantsToClose();
  } else if (closing) {
    e->ignore();
    closing();
  }
}

// --- Drag and drop

// Browsers also give the address of a link as that of a file.
bool mayBeFiles(const QMimeData& data) { return data.hasUrls() && !data.hasFormat("text/x-moz-url"); }

static Drop dropOf(const QDropEvent& e, bool released) {
  const QMimeData& data = *e.mimeData();
  Drop drop{.at = pointOf(e.position())};
  drop.type = mayBeFiles(data) ? "files" : "text";
  if (released) {
    for (const QUrl& url : data.urls())
      if (url.isLocalFile()) drop.files.push_back(url.toLocalFile().toStdString());
    drop.text = data.text().toStdString();
    if (drop.files.empty()) drop.type = "text";
  }
  for (const QString& format : data.formats())
    if (format.startsWith("application/x-view-")) {
      drop.type = format.mid(19).toStdString();
      drop.text = data.data(format).toStdString();
    }
  return drop;
}

static bool hasPlaceForDrops(const Element& e) {
  return e.find<DropAttribute>() ||
         std::ranges::any_of(e.children, [](const auto& in) { return hasPlaceForDrops(*in); });
}

// GNOME's Wayland ends a program in which a drag has gone straight from one window that takes it to the next.
void SurfaceWidget::dragEnterEvent(QDragEnterEvent* e) {
  dragMoveEvent(e);
  if (!e->isAccepted()) e->setAccepted(veil_ || (tree_ && hasPlaceForDrops(tree_->root())));  // it may move there
}
void SurfaceWidget::dragMoveEvent(QDragMoveEvent* e) {
  e->setDropAction(Qt::CopyAction);
  e->setAccepted(tree_ && tree_->input().drop(dropOf(*e, false), false));
}
void SurfaceWidget::dragLeaveEvent(QDragLeaveEvent*) {
  if (tree_) tree_->input().dropLeft();
}
void SurfaceWidget::dropEvent(QDropEvent* e) { e->setAccepted(tree_ && tree_->input().drop(dropOf(*e, true), true)); }

void SurfaceWidget::startDrag(const Drag& drag, const Rect& picture_of, Point held) {
  auto* data = new QMimeData;
  if (drag.type != "text" && drag.type != "files")
    data->setData("application/x-view-" + QString::fromStdString(drag.type), QByteArray::fromStdString(drag.text));
  else if (!drag.text.empty())
    data->setText(QString::fromStdString(drag.text));
  QList<QUrl> urls;
  for (const std::string& file : drag.files) urls.push_back(QUrl::fromLocalFile(QString::fromStdString(file)));
  if (!urls.isEmpty()) data->setUrls(urls);
  const double scale = kept_.isNull() ? 1 : kept_.devicePixelRatio();
  QImage under;
  QPoint hold;  // a picture of its own hangs below the pointer: what can take it stays in sight
  if (drag.picture) {
    under = drawView(drag.picture, {.size = {Ideal, Ideal}, .scale = scale, .paper = false});
  } else {  // lies as it did, and lets what is below it shine through
    constexpr double solid = 0.6;
    const QImage whole = picture().copy(pixels(picture_of));
    under = QImage(whole.size(), QImage::Format_ARGB32_Premultiplied);
    under.setDevicePixelRatio(scale);
    under.fill(Qt::transparent);
    QPainter painter(&under);
    painter.setOpacity(solid);
    painter.drawImage(0, 0, whole);
    hold = QPoint(int(held.x - picture_of.x), int(held.y - picture_of.y));
  }
  // The handler that asked for this has to end first: dragging runs a loop of its own.
  QMetaObject::invokeMethod(
      this,
      [this, data, under, hold, by_finger = tree_->input().finger().isDown(), releases = releases_] {
        const bool lifted = by_finger && !(tree_ && tree_->input().finger().isDown());
        if (lifted || releases != releases_) return delete data;  // or it would hang on the mouse until the next click
        QDrag dragging(this);
        dragging.setMimeData(data);
        dragging.setPixmap(QPixmap::fromImage(under));
        dragging.setHotSpot(hold);
        dragging.exec(Qt::CopyAction);
      },
      Qt::QueuedConnection);
}

// --- What stands above

void SurfaceWidget::placeNatives(const std::vector<NativePlace>& places) { natives_->place(places); }
QWidget* SurfaceWidget::nativeOf(const Element& e) const { return natives_->widgetOf(e); }
void SurfaceWidget::focusNative(Element* e, bool selects) { natives_->focus(e, selects); }
bool SurfaceWidget::canUndo(const Element& field, bool redo) const { return natives_->canUndo(field, redo); }
void SurfaceWidget::setCursor(Cursor cursor) {
  constexpr Qt::CursorShape shapes[] = {Qt::ArrowCursor, Qt::PointingHandCursor, Qt::IBeamCursor};
  QWidget::setCursor(shapes[int(cursor)]);
}
double SurfaceWidget::textSize() const {
  if (!tree_) return 1;
  Tree::Scope scope(tree_->root());
  return textScale;
}

// A preview and its menu stand in the middle of the window; where that is too low, the menu covers the preview's foot.
QPoint SurfaceWidget::placeAbove(QSize menu, const QRect& window) {
  constexpr int gap = 8;
  const QRect card = this->card();
  const int top = window.top() + std::max(gap, (window.height() - card.height() - gap - menu.height()) / 2);
  moveTo(*this, QPoint(window.center().x() - card.width() / 2, top) - card.topLeft());
  return {window.center().x() - menu.width() / 2,
          std::min(top + card.height() + gap, window.bottom() - shadow_reach - menu.height())};
}

static void dimBehind(QMenu& menu, QWidget& window) {
  auto* shade = new QWidget(&window);
  shade->setAttribute(Qt::WA_TransparentForMouseEvents);
  shade->setPalette(QPalette(QColor(0, 0, 0, 110), QColor(0, 0, 0, 110)));
  shade->setAutoFillBackground(true);
  shade->setGeometry(window.rect());
  shade->show();
  QObject::connect(&menu, &QMenu::aboutToHide, shade, &QObject::deleteLater);
}

void SurfaceWidget::openMenu(Point at, std::vector<MenuItem> items, Action closed) {
  if (menu_) menu_->close();
  auto* menu = menu_ = new QMenu(this);
  menu_is_pressed_ = false;
  menu->setProperty(for_finger, *touchMode);
  styleMenu(*menu, textSize());
  fillMenu(*menu, items, textSize());
  // Qt hides a menu before it tells what was chosen.
  connect(menu, &QMenu::aboutToHide, this, [this, menu, closed = std::move(closed)] {
    if (menu_ == menu) menu_ = nullptr;
    QMetaObject::invokeMethod(
        this,
        [this, menu, closed] {
          closed();
          menu->deleteLater();
          if (!menu_) speech_->focusCame();
        },
        Qt::QueuedConnection);
  });
  menu->installEventFilter(this);
  auto* const preview = qobject_cast<SurfaceWidget*>(QApplication::activePopupWidget());
  const bool previewed = preview && preview->opener_ == this;
  if (previewed) dimBehind(*menu, *window());
  popUp(*menu, previewed ? preview->placeAbove(menu->sizeHint().shrunkBy(menu->contentsMargins()), window()->geometry())
                         : mapToGlobal(QPoint(int(at.x), int(at.y))));
  if (!tree_ || !tree_->input().showsFocus()) return;
  for (QAction* action : menu->actions())  // opened by a key: Return does the first thing
    if (action->isEnabled() && !action->isSeparator() && !action->menu()) return menu->setActiveAction(action);
}

// An open menu gets all keys and moves of the mouse, also those that mean its neighbours in a menu bar.
bool SurfaceWidget::eventFilter(QObject* menu, QEvent* e) {
  if (menu != menu_ || !tree_) return false;
  if (e->type() == QEvent::KeyPress) {
    const auto& key = *static_cast<QKeyEvent*>(e);
    if (key.key() == Qt::Key_Alt) return true;  // a letter may follow
    const bool goes_down = key.key() == Qt::Key_Right && menu_->activeAction() && menu_->activeAction()->menu();
    return !goes_down && tree_->presenter().menuKey(keyPress(key));
  }
  if (e->type() != QEvent::MouseMove && e->type() != QEvent::MouseButtonPress) return false;
  const QPointF at = static_cast<QMouseEvent*>(e)->globalPosition();
  if (menu_->geometry().contains(at.toPoint())) {  // the finger that opened it may still lie there
    menu_is_pressed_ |= e->type() == QEvent::MouseButtonPress;
    return menu_->property(for_finger).toBool() && !menu_is_pressed_;
  }
  const bool on_title = tree_->presenter().menuPointer(pointOf(mapFromGlobal(at)));
  if (menu == menu_) menu_->setAttribute(Qt::WA_NoMouseReplay, on_title);  // or the click that closes it opens it
  return menu != menu_;
}

void SurfaceWidget::updateMenu(std::vector<MenuItem> items) {
  if (menu_ && items.empty())
    menu_->close();
  else if (menu_)
    fillMenu(*menu_, items, textSize());
}

void SurfaceWidget::tooltip(Point at, const std::string& text) {
  if (tooltip_) tooltip_->hide();
  if (text.empty()) return;  // perhaps as the window ends and has no content left
  if (!tooltip_) tooltip_ = new Tooltip(*this);
  tooltip_->tell(mapToGlobal(QPoint(int(at.x), int(at.y))), text, textSize());
}

std::unique_ptr<Surface> SurfaceWidget::open(SurfaceKind kind, const Rect& beside, Size size) {
  SurfaceWidget* window = this;
  while (window->opener_) window = window->opener_;
  Veil* const veil = kind == SurfaceKind::sheet ? new Veil(*window) : nullptr;
  auto surface = std::make_unique<SurfaceWidget>(veil ? static_cast<QWidget*>(veil) : this, kind);
  surface->veil_ = veil;
  surface->opener_ = this;
  surface->wanted_ = size;
  surface->beside_ = beside;
  return surface;
}

void SurfaceWidget::setTitle(const std::string& title) {
  // Qt puts a star in the place of a single [*] while a window has changes.
  setWindowTitle(shownText(title).replace("[*]", "[*][*]"));
}
void SurfaceWidget::semanticsChanged(Element*) { speech_->changed(); }
void SurfaceWidget::announce(const std::string& text) { speech_->announce(text); }

}  // namespace view
