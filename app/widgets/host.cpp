/*
 * Puts widgets on a Linux desktop as Qt windows and tells their owner when to look again. The
 * owner shows and closes windows by number, and sets one timer through wakeAt. That timer, changes
 * in the watched folders and the end of a sleep all lead to lookAgain, while the session's lock
 * state arrives over D-Bus in isLocked. Closed windows pass through dismiss, which calls
 * `deserted` once neither a widget nor the gallery is left.
 */
#include "app/widgets/host.h"

#include <QApplication>
#include <QDBusConnection>
#include <QDBusMessage>
#include <QDBusObjectPath>
#include <QDBusReply>
#include <QFile>
#include <QFileSystemWatcher>
#include <QMouseEvent>
#include <QPainterPath>
#include <QProcess>
#include <QScreen>
#include <QTimer>
#include <QWidget>

#include "view/input.h"
#include "view/qt/floating.h"
#include "view/qt/window.h"

namespace widgets {
namespace {

constexpr int gap = 24;                            // two small widgets and a medium one end together
constexpr std::uint64_t longestWait = 86'400'000;  // milliseconds; a timer holds few days
constexpr int busPatience = 1000;                  // milliseconds
constexpr view::Point nowhere{-1e6, -1e6};         // on no screen: the next session on X11 looks where there is room
const QString login = "org.freedesktop.login1", loginPath = "/org/freedesktop/login1",
              properties = "org.freedesktop.DBus.Properties";

view::Point pointOf(QPoint at) { return {double(at.x()), double(at.y())}; }

// Moves a window that has no frame. A drag is no click.
class Dragging final : public QObject {
 public:
  Dragging(view::Window& window, std::function<void(view::Point)> moved)
      : QObject(window.widget()), widget_(*window.widget()), tree_(window.tree()), moved_(std::move(moved)) {
    // The filter sees the mouse before the widget does, and its result decides whether the widget
    // sees it at all.
    widget_.installEventFilter(this);
  }

 private:
  bool eventFilter(QObject*, QEvent* event) override {
    const auto* const mouse = dynamic_cast<QMouseEvent*>(event);
    if (!mouse) return false;
    const QPoint at = mouse->globalPosition().toPoint();
    // Where in the window it was grabbed: pressed at (500, 300) with the window at (480, 290), the
    // grip is (20, 10). Subtracting it from later positions keeps that point under the pointer.
    if (mouse->isBeginEvent() && mouse->button() == Qt::LeftButton) grip_ = at - widget_.pos();
    if (!grip_) return false;
    if (mouse->isEndEvent()) {
      grip_.reset();
      // A press and release without a drag go through, so that the content gets its click.
      if (!std::exchange(is_moving_, false)) return false;
      // The content has seen the press but will not see this release. One at a point outside ends
      // the press without a click.
      tree_.input().pointer({.kind = view::PointerEvent::release, .at = {-1, -1}});
      moved_(pointOf(widget_.pos()));
      return true;
    }
    // Once begun, a drag goes on even when the pointer comes back to its start. With a start
    // distance of 10, moving 3 right and 1 down makes 4 and is none yet.
    is_moving_ |= (at - *grip_ - widget_.pos()).manhattanLength() >= QApplication::startDragDistance();
    if (is_moving_) widget_.move(at - *grip_);
    return is_moving_;
  }

  QWidget& widget_;
  view::Tree& tree_;
  const std::function<void(view::Point)> moved_;
  std::optional<QPoint> grip_;
  bool is_moving_ = false;
};

// D-Bus signals are connected to its slots by name, which needs Q_OBJECT and the host.moc at the
// end.
class DesktopHost final : public QObject, public WidgetHost {
  Q_OBJECT
 public:
  DesktopHost(const std::filesystem::path& data_folder, const core::Clock& clock, view::Action deserted)
      : folder_(QString::fromStdString(data_folder / "Widgets")), clock_(clock), deserted_(std::move(deserted)) {
    // Does nothing until the owner sets its own, so the signals below can call it unchecked. They
    // read it when they fire, and so find the later one.
    lookAgain = [] {};
    timer_.setSingleShot(true);
    timer_.setTimerType(Qt::PreciseTimer);
    connect(&timer_, &QTimer::timeout, this, [this] { lookAgain(); });

    watcher_.addPath(QString::fromStdString(data_folder));  // for the day on which the folder is made
    watchFolder();
    connect(&watcher_, &QFileSystemWatcher::directoryChanged, this, [this] {
      watchFolder();
      lookAgain();
    });

    QDBusConnection bus = QDBusConnection::systemBus();
    bus.connect(login, loginPath, login + ".Manager", "PrepareForSleep", this, SLOT(sleeping(bool)));
    const QDBusReply<QDBusObjectPath> session =
        bus.call(QDBusMessage::createMethodCall(login, loginPath, login + ".Manager", "GetSession") << "auto",
                 QDBus::Block, busPatience);
    // Without an answer about the session the host works on, but does not follow the lock.
    if (!session.isValid()) return;
    session_ = session.value().path();
    // The signal's content is not read; askLock fetches the value anew, here and once at the
    // start.
    bus.connect(login, session_, properties, "PropertiesChanged", this, SLOT(askLock()));
    askLock();
  }

  // Returns where the window stands, so that its owner can keep the place, or `nowhere` if the
  // desktop decides that.
  view::Point show(int number, Window wanted) override {
    auto window = std::make_shared<view::Window>(wanted.content, wanted.size);
    QWidget& widget = *window->widget();
    window->setTitle(wanted.title);
    widget.setFixedSize(widget.size());
    widget.setAttribute(Qt::WA_ShowWithoutActivating);
    // That is no "Remove": some desktops close all windows at the session's end, and the next one shows them again.
    window->onClose([this, number] { close(number); });
    const bool isPlaced = !QGuiApplication::platformName().startsWith("wayland");  // there only the desktop does that
    if (isPlaced) {
      // Flags and place are set before show(), as Qt hides a visible window when its flags change.
      widget.setWindowFlags(Qt::Window | Qt::FramelessWindowHint | Qt::WindowStaysOnBottomHint);
      view::keepOffTaskbar(widget);
      view::letShineThrough(widget, 0);  // at its round corners
      if (!widget.testAttribute(Qt::WA_TranslucentBackground)) {
        // Where nothing shines through they are cut off, if with jags.
        QPainterPath shape;
        shape.addRoundedRect(widget.rect(), cornerRadius, cornerRadius);
        widget.setMask(QRegion(shape.toFillPolygon().toPolygon()));
      }
      widget.move(placeFor(widget.size(), wanted.at));
      // Its parent is the window's widget, which deletes it.
      new Dragging(*window, wanted.moved);
    }
    widget.show();
    // Added after placeFor has run, which would otherwise count the window as its own neighbour.
    windows_[number] = std::move(window);
    return isPlaced ? pointOf(widget.pos()) : nowhere;
  }

  void close(int number) override {
    // Taken out of the map first, since dismiss looks whether the map is empty. An unknown number
    // does nothing.
    if (auto found = windows_.extract(number)) dismiss(std::move(found.mapped()));
  }

  void showGallery(view::View content) override {
    // A gallery that is open already is shown as it is, and the new content is dropped.
    if (!gallery_) {
      gallery_ = std::make_shared<view::Window>(std::move(content), view::onScreen({1010, 760}));
      gallery_->setTitle("Quarrendel Widgets");
      gallery_->widget()->setMinimumSize(430, 300);
      gallery_->onClose([this] { dismiss(std::exchange(gallery_, {})); });
    }
    gallery_->show();
  }

  void open(const std::string& address) override {
    QProcess::startDetached("xdg-open", {QString::fromStdString(address)});
  }

  std::uint64_t now() const override { return clock_.unix_ms(); }

  void wakeAt(std::optional<std::uint64_t> moment) override {
    if (!moment) return timer_.stop();
    // The inner min keeps the unsigned difference from wrapping: for 5000 at a time of 7000 it is
    // 5000 - 5000 = 0, so the timer fires at once. A wait beyond a day is cut, and lookAgain then
    // runs before the moment has come.
    timer_.start(int(std::min(*moment - std::min(*moment, now()), longestWait)));
  }

 private Q_SLOTS:
  // The signal comes with true before the sleep and with false after it.
  void sleeping(bool before) {
    if (!before) lookAgain();
  }
  void askLock() {
    const QDBusReply<QVariant> locked = QDBusConnection::systemBus().call(
        QDBusMessage::createMethodCall(login, session_, properties, "Get") << login + ".Session" << "LockedHint",
        QDBus::Block, busPatience);
    // A failed call leaves the last known state.
    if (locked.isValid()) isLocked = locked.value().toBool();
  }

 private:
  void watchFolder() {
    // Qt stops watching a folder that is deleted. The watch on its parent leads back here once it
    // exists again.
    if (!watcher_.directories().contains(folder_) && QFile::exists(folder_)) watcher_.addPath(folder_);
  }

  // It goes in a later step, since it is mostly the one that asks.
  void dismiss(std::shared_ptr<view::Window> window) {
    if (!window) return;  // a second click on its close button had been waiting
    window->widget()->hide();
    // The empty function works through its capture, which holds the window until the event loop
    // comes round.
    QTimer::singleShot(0, this, [window] {});
    if (windows_.empty() && !gallery_) deserted_();
  }

  // New ones fill the screen from its upper right corner downwards.
  QPoint placeFor(QSize size, std::optional<view::Point> wanted) const {
    // A kept place counts if it touches some screen, even where it overlaps other widgets.
    // Otherwise a new one is sought, as when that screen is gone.
    if (wanted) {
      const QRectF place({wanted->x, wanted->y}, size);
      for (const QScreen* screen : QGuiApplication::screens())
        if (place.intersects(screen->geometry())) return place.topLeft().toPoint();
    }
    const QRect room = QGuiApplication::primaryScreen()->availableGeometry().adjusted(gap, gap, -gap, -gap);
    for (int x = room.right() - size.width(); x >= room.left(); --x)
      for (int y = room.top(); y + size.height() <= room.bottom(); y += 2) {
        // Widened by the gap, so that neighbours stay that far apart. A widget 170 high at y 24
        // covers 24 to 193, and the next one below it fits from 218.
        const QRect around = QRect({x, y}, size).adjusted(-gap, -gap, gap, gap);
        const auto is_there = [&](const auto& other) { return other.second->widget()->geometry().intersects(around); };
        if (std::ranges::none_of(windows_, is_there)) return {x, y};
      }
    // No room is left, so it overlaps others in the upper left corner.
    return room.topLeft();
  }

  const QString folder_;
  const core::Clock& clock_;
  const view::Action deserted_;
  QString session_;
  QTimer timer_;
  QFileSystemWatcher watcher_;
  std::map<int, std::shared_ptr<view::Window>> windows_;
  std::shared_ptr<view::Window> gallery_;
};

}  // namespace

std::unique_ptr<WidgetHost> makeHost(const std::filesystem::path& data_folder, const core::Clock& clock,
                                     view::Action deserted) {
  return std::make_unique<DesktopHost>(data_folder, clock, std::move(deserted));
}

}  // namespace widgets

#include "host.moc"
