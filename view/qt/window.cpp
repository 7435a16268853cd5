#include "view/qt/window.h"

#include <QApplication>
#include <QImage>
#include <QScreen>
#include <QSignalBlocker>
#include <QWindow>
#include <cmath>

#include "view/layout.h"
#include "view/painting.h"
#include "view/qt/painter.h"
#include "view/qt/services.h"
#include "view/qt/surface.h"

namespace view {

Window::Window(View content, Size size) : widget_(std::make_unique<SurfaceWidget>()) {
  widget_->QWidget::resize(int(size.w), int(size.h));
  tree_ = std::make_unique<Tree>(std::move(content), *widget_);
  widget_->show(*tree_);
}
Window::Window(Window&&) noexcept = default;
// In sight, it would ask Wayland for the keys again as its field with them goes, and GNOME's mouse would wait for that.
Window::~Window() {
  if (widget_) hide();
  tree_.reset();
}

void Window::show() {
  if (!widget_->focusWidget()) widget_->setFocus();  // or Qt would give it to the first field
  widget_->setWindowState(widget_->windowState() & ~Qt::WindowMinimized);
  // GNOME's Wayland keeps back a window that asks to come before another one, and brings a new one by itself.
  const bool only_new = QGuiApplication::platformName().startsWith("wayland") &&
                        qgetenv("XDG_CURRENT_DESKTOP").contains("GNOME") &&
                        qEnvironmentVariableIsEmpty("XDG_ACTIVATION_TOKEN");  // which lets it through
  const QWidget* const before = only_new ? QApplication::activeWindow() : nullptr;
  if (only_new && before != widget_.get() && widget_->isVisible()) widget_->hide();
  widget_->QWidget::show();
  widget_->raise();
  if (!before) widget_->activateWindow();
}
// A book's page tells that it loses the keys while its window is still in sight, with which Qt would ask for them too.
void Window::hide() {
  const QSignalBlocker quiet(widget_->windowHandle());
  widget_->hide();
}
void Window::setTitle(const std::string& title) { widget_->setTitle(title); }
void Window::onClose(Action f) { widget_->closing = std::move(f); }
Tree& Window::tree() { return *tree_; }
QWidget* Window::widget() { return widget_.get(); }

// With the desktop's own bar on Wayland, where Qt counts that as room.
int titleBar() { return QGuiApplication::platformName().startsWith("wayland") ? 68 : 40; }
Size onScreen(Size wanted) {
  const QSize room = QGuiApplication::primaryScreen()->availableSize();
  return {std::min(wanted.w, double(room.width())), std::min(wanted.h, double(room.height() - titleBar()))};
}

QImage drawView(const View& view, const PictureOptions& options) {
  if (options.theme && *options.theme != theme()) {
    const Theme before = theme();
    setTheme(*options.theme);
    const QImage picture = drawView(view, options);
    setTheme(before);
    return picture;
  }
  Size size = options.size;
  Window window(view, {size.w == Ideal ? 1000 : size.w, size.h == Ideal ? 1000 : size.h});
  auto& widget = static_cast<SurfaceWidget&>(*window.widget());
  widget.setPixels(options.scale);
  if (options.text != 1) window.tree().environment(textScale, options.text);
  const auto settle = [&] {
    for (int turns = 0; turns < 100 && !window.tree().resting(); ++turns) window.tree().turn();
  };
  settle();
  while (decoding()) {  // pictures that the view has asked for
    QCoreApplication::processEvents(QEventLoop::ExcludeUserInputEvents | QEventLoop::WaitForMoreEvents);
    settle();
  }
  if (size.w == Ideal || size.h == Ideal) {
    const Size own = measure(window.tree().root(), {size.w, size.h});
    size = {std::clamp(std::ceil(own.w), 1.0, 4000.0), std::clamp(std::ceil(own.h), 1.0, 4000.0)};
    widget.QWidget::resize(int(size.w), int(size.h));
    window.tree().resize(size);
    settle();
  }
  QImage picture(int(size.w * options.scale), int(size.h * options.scale),
                 options.paper ? QImage::Format_RGB32 : QImage::Format_ARGB32_Premultiplied);
  if (!options.paper) {
    picture.fill(Qt::transparent);
    PainterCanvas canvas(picture, options.scale, picture.rect());
    paint(window.tree(), canvas);
  }
  picture.setDevicePixelRatio(options.scale);
  if (options.paper) widget.render(&picture);
  return picture;
}

bool savePicture(const std::string& png, const View& view, const PictureOptions& options) {
  return drawView(view, options).save(QString::fromStdString(png), "png");
}

}  // namespace view
