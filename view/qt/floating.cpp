#include "view/qt/floating.h"

#include <xcb/xcb.h>

#include <QGuiApplication>
#include <QKeyEvent>
#include <QPainter>
#include <QPointer>
#include <QScreen>
#include <QWindow>
#include <utility>
#include <vector>

#include "view/qt/painter.h"
#include "view/qt/text.h"

namespace view {

static constexpr char own_shadow[] = "shadow";

static bool onWayland() { return QGuiApplication::platformName().startsWith("wayland"); }

static xcb_connection_t* x11() {
  if (QGuiApplication::platformName() != "xcb") return nullptr;
  return qGuiApp->nativeInterface<QNativeInterface::QX11Application>()->connection();
}

static xcb_atom_t atomOf(xcb_connection_t* to, std::string_view name) {
  const std::unique_ptr<xcb_intern_atom_reply_t, void (*)(void*)> atom(
      xcb_intern_atom_reply(to, xcb_intern_atom(to, false, uint16_t(name.size()), name.data()), nullptr), std::free);
  return atom ? atom->atom : xcb_atom_t(XCB_NONE);
}

// On X11 a program that puts the windows together says so by owning a selection.
static bool isComposited() {
  if (onWayland()) return true;
  xcb_connection_t* const to = x11();
  if (!to) return false;
  const std::unique_ptr<xcb_get_selection_owner_reply_t, void (*)(void*)> owner(
      xcb_get_selection_owner_reply(to, xcb_get_selection_owner(to, atomOf(to, "_NET_WM_CM_S0")), nullptr), std::free);
  return owner && owner->owner != XCB_NONE;
}

int floatingMargin() { return isComposited() ? shadow_reach : 0; }

// Some of those programs draw a shadow around every window but those that say how far their own reaches. Qt has made
// the window when it tells that it shows. Who asks a widget for its window earlier, by `winId()`, makes Qt give one to
// each widget beside it: a web page, and what lies above that and is never seen again.
class OwnShadow final : public QObject {
  bool eventFilter(QObject* object, QEvent* e) override {
    if (e->type() != QEvent::Show) return false;
    const auto& window = *static_cast<QWidget*>(object);
    if (!window.testAttribute(Qt::WA_TranslucentBackground)) return false;
    const int reach = window.property(own_shadow).toInt();
    const std::vector<uint32_t> sides(4, uint32_t(std::lround(reach * window.devicePixelRatioF())));
    xcb_change_property(x11(), XCB_PROP_MODE_REPLACE, xcb_window_t(window.internalWinId()),
                        atomOf(x11(), "_GTK_FRAME_EXTENTS"), XCB_ATOM_CARDINAL, 32, uint32_t(sides.size()),
                        sides.data());
    return false;
  }
};

// Qt adds to what stands there when it shows the window.
class OffTaskbar final : public QObject {
 public:
  using QObject::QObject;

 private:
  bool eventFilter(QObject* object, QEvent* e) override {
    if (e->type() != QEvent::Show) return false;
    const xcb_atom_t states[] = {atomOf(x11(), "_NET_WM_STATE_SKIP_TASKBAR"),
                                 atomOf(x11(), "_NET_WM_STATE_SKIP_PAGER")};
    xcb_change_property(x11(), XCB_PROP_MODE_REPLACE, xcb_window_t(static_cast<QWidget*>(object)->internalWinId()),
                        atomOf(x11(), "_NET_WM_STATE"), XCB_ATOM_ATOM, 32, 2, states);
    return false;
  }
};

void keepOffTaskbar(QWidget& window) {
  if (x11()) window.installEventFilter(new OffTaskbar(&window));
}

// Holds them until Qt knows of the focus, and gives them then. Keys of a popup that never gets the focus, as on sway,
// come by way of the window below, and only that is asked before whether a key is a shortcut.
class EarlyKeys final : public QObject {
 public:
  bool eventFilter(QObject* object, QEvent* e) override {
    if (e->type() == QEvent::Show && object->isWidgetType())
      static_cast<QWidget*>(object)->windowHandle()->installEventFilter(this);
    if (!object->isWindowType()) return false;
    if (e->type() == QEvent::ShortcutOverride && !awaits_focus_ && object != QGuiApplication::focusWindow()) {
      awaits_focus_ = true;
      connect(qGuiApp, &QGuiApplication::focusWindowChanged, this, &EarlyKeys::give,
              Qt::ConnectionType(Qt::QueuedConnection | Qt::SingleShotConnection));
    }
    if (!awaits_focus_ || (e->type() != QEvent::KeyPress && e->type() != QEvent::KeyRelease)) return false;
    held_.emplace_back(object, e->clone());
    return true;
  }

 private:
  void give() {
    awaits_focus_ = false;
    for (const auto& [window, key] : std::exchange(held_, {}))
      if (window) QCoreApplication::sendEvent(window, key.get());
  }
  std::vector<std::pair<QPointer<QObject>, std::unique_ptr<QEvent>>> held_;
  bool awaits_focus_ = false;
};

void holdEarlyKeys(QWidget& popup) {
  static EarlyKeys* const keys = new EarlyKeys;  // popups may outlive static objects
  popup.installEventFilter(keys);
}

void letShineThrough(QWidget& window, int shadow) {
  window.setProperty(own_shadow, shadow);
  window.setWindowFlag(Qt::NoDropShadowWindowHint);
  window.setAttribute(Qt::WA_TranslucentBackground, isComposited());
  static OwnShadow* const own = new OwnShadow;  // such windows may outlive static objects
  if (x11()) window.installEventFilter(own);
  if (onWayland()) holdEarlyKeys(window);
}

QImage floatingCard(const QWidget& window, const std::function<void(Canvas&)>& contents) {
  const double scale = window.devicePixelRatioF();
  QImage image((QSizeF(window.size()) * scale).toSize(), QImage::Format_ARGB32_Premultiplied);
  image.fill(0);
  {
    PainterCanvas canvas(image, scale, image.rect());
    const double by = window.testAttribute(Qt::WA_TranslucentBackground) ? shadow_reach : 0;
    const Shape shape = by > 0 ? rounded(floating_corner) : Shape{};
    const Rect card{by, by, window.width() - 2 * by, window.height() - 2 * by};
    if (by > 0) canvas.shadow(shape, card, {});
    canvas.fill(shape, card, ColorRole::surface);
    canvas.stroke(shape, {card.x + 0.5, card.y + 0.5, card.w - 1, card.h - 1}, ColorRole::rule, {});
    if (contents) contents(canvas);
  }
  image.setDevicePixelRatio(scale);
  return image;
}

const QWidget& outermostWindow(const QWidget& within) {
  const QWidget* window = within.window();
  while (window->parentWidget()) window = window->parentWidget()->window();
  return *window;
}

QRect roomFor(const QWidget& host, QPoint at, QSize card) {
  const QScreen* const there = onWayland() ? nullptr : QGuiApplication::screenAt(at);
  QRect room = (there ? there : host.screen())->availableGeometry();
  if (!onWayland()) return room;
  constexpr QMargins air(shadow_reach, shadow_reach, shadow_reach, shadow_reach);
  const QRect window = outermostWindow(host).geometry().marginsRemoved(air);
  room.moveCenter(window.center());
  if (card.width() <= window.width()) room.setLeft(window.left()), room.setRight(window.right());
  if (card.height() <= window.height()) room.setTop(window.top()), room.setBottom(window.bottom());
  return room;
}

// --- Tooltips

Tooltip::Tooltip(QWidget& host)
    : QWidget(&host, Qt::ToolTip | Qt::FramelessWindowHint | Qt::WindowTransparentForInput |
                         Qt::WindowStaysOnTopHint) {  // or Qt makes its window anew as it shows
  setObjectName("tooltip");
  setAttribute(Qt::WA_ShowWithoutActivating);
  setAttribute(Qt::WA_TransparentForMouseEvents);
  connect(qGuiApp, &QGuiApplication::focusWindowChanged, this, &QWidget::hide);
}

void Tooltip::tell(QPoint below, const std::string& text, double text_size) {
  constexpr int side = 8, above = 5, widest = 360, most_lines = 12, pointer = 24;
  Font font = sansFont(Callout);
  font.size *= text_size;
  const auto block = letters().set({{.text = text, .font = font, .color = ColorRole::ink}},
                                   {.width = widest * text_size, .lines = most_lines});
  const int air = floatingMargin();
  if (testAttribute(Qt::WA_TranslucentBackground) != (air > 0)) destroy();  // a window stays as opaque as it was made
  letShineThrough(*this);
  resize(int(block->size.w) + 2 * (side + air), int(block->size.h) + 2 * (above + air));
  picture_ =
      floatingCard(*this, [&](Canvas& canvas) { canvas.text(*block, {double(side + air), double(above + air)}); });
  const QRect room =
      roomFor(*parentWidget(), below, size().shrunkBy(QMargins(air, air, air, air))).adjusted(-air, -air, air, air);
  QPoint at = below - QPoint(air, air);
  if (at.y() + height() > room.bottom()) at.ry() -= height() - 2 * air + pointer;
  move(std::clamp(at.x(), room.left(), std::max(room.left(), room.right() - width())), at.y());
  show();
}

void Tooltip::paintEvent(QPaintEvent*) { QPainter(this).drawImage(0, 0, picture_); }

}  // namespace view
