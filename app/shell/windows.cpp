#include "app/shell/windows.h"

#include <QApplication>
#include <QScreen>
#include <QTimer>
#include <QWidget>
#include <map>

#include "app/shell/menu_bar.h"
#include "app/shell/system_log.h"
#include "app/shell/web_page.h"
#include "app/ui/account/settings.h"
#include "app/ui/phone/screens.h"
#include "app/ui/program/views.h"
#include "app/ui/reader/model.h"
#include "app/ui/social/model.h"
#include "core/base/version.h"
#include "view/qt/window.h"
#include "view/tree.h"

namespace shell {

using namespace app;

namespace {

// Covers are as sharp as the screen that their window is on.
class Sharpness final : public QObject {
 public:
  explicit Sharpness(Window& window) : QObject(window.widget()), widget_(*window.widget()), tree_(window.tree()) {
    tell();
    widget_.installEventFilter(this);
  }

 private:
  void tell() { tree_.environment(pixelsPerPoint, widget_.devicePixelRatioF()); }
  bool eventFilter(QObject*, QEvent* event) override {
    if (event->type() == QEvent::Paint) tell();  // on another screen all is painted anew
    return false;
  }

  QWidget& widget_;
  view::Tree& tree_;
};

// Tells when the reader comes back to this window, also from another one of the program.
class Return final : public QObject {
 public:
  Return(QWidget& window, Action come) : QObject(&window), come_(std::move(come)) { window.installEventFilter(this); }

 private:
  bool eventFilter(QObject*, QEvent* event) override {
    if (event->type() == QEvent::WindowActivate) come_();
    return false;
  }

  const Action come_;
};

// Who clicks a cover twice, where once would do, means the book and not the page that comes up under the mouse.
class SecondClick final : public QObject {
 public:
  explicit SecondClick(QWidget& window) : QObject(&window), window_(window) {
    qApp->installEventFilter(this);
    QTimer::singleShot(QApplication::doubleClickInterval(), this, &QObject::deleteLater);
  }

 private:
  bool eventFilter(QObject* to, QEvent* event) override {
    const bool click = event->type() == QEvent::MouseButtonPress || event->type() == QEvent::MouseButtonDblClick;
    return click && to->isWidgetType() && static_cast<QWidget*>(to)->window() == &window_;
  }

  QWidget& window_;
};

}  // namespace

struct Windows::Inside {
  struct Reader {
    std::shared_ptr<ReaderModel> model;
    std::unique_ptr<Window> window;
    std::string seen{};  // in the library, of where the reader is
  };

  // A window of this kind is where the last one was.
  std::unique_ptr<Window> make(const std::string& kind, const View& content, Size size, Size least = {}) const {
    size = view::onScreen(is_phone() ? phone_size : size), least = view::onScreen(least);
    // Some desktops give a window half of the screen, however much it asks for, and there Qt draws the rest outside.
    if (QGuiApplication::platformName().startsWith("wayland")) least.w = std::min(least.w, 640.0);
    const View all = content.shortcut("Ctrl+Q", quit).environment(desktop, &computer.desktop);
    auto window = std::make_unique<Window>(is_phone() ? onPhone(all) : all, size);
    new Sharpness(*window);
    dress(*window);
    if (is_phone()) return fill_phone(*window->widget()), std::move(window);
    if (least.w > 0) window->widget()->setMinimumSize(int(least.w), int(least.h));
    const std::string place = computer.preferences.get("window-" + kind);
    if (!place.empty()) {
      QWidget& there = *window->widget();
      there.restoreGeometry(QByteArray::fromBase64(QByteArray::fromStdString(place)));
      there.setWindowState(there.windowState() & ~Qt::WindowFullScreen);  // which was for that book or evening
      keep_inside(there);
    }
    return window;
  }
  void dress(Window& window) const {
    window.tree().environment(textScale, text_scale);
    window.tree().environment(reducedMotion, is_still);
  }
  // With larger letters a screen has less room than when the window was left there.
  static void keep_inside(QWidget& window) {
    const QRect room = window.screen()->availableVirtualGeometry().adjusted(0, 0, 0, -view::titleBar());
    const QSize fitting = window.size().boundedTo(room.size());
    if (fitting == window.size() || window.windowState() != Qt::WindowNoState) return;
    window.resize(fitting);
    window.move(room.topLeft());
  }
  bool is_phone() const { return layout != Layout::desktop; }
  void fill_phone(QWidget& window) const {
    if (layout == Layout::phone) {
      window.setGeometry(QGuiApplication::primaryScreen()->availableGeometry());
      window.setWindowState(Qt::WindowMaximized);
    } else if (main) {
      window.setGeometry(main->widget()->geometry());
    }
  }
  void keep_place(const std::string& kind, Window& window) const {
    if (is_phone()) return;
    computer.preferences.set("window-" + kind, window.widget()->saveGeometry().toBase64().toStdString());
  }
  // A second book opens where it hides the least of the first.
  void put_beside(const QWidget& first, QWidget& second) const {
    const QRect room = first.screen()->availableGeometry(), there = first.frameGeometry();
    const int right = std::min(there.right() + 1, room.right() + 1 - second.width());
    const int left = std::max(there.left() - second.width(), room.left());
    second.move(right - there.left() > there.right() - left - second.width() ? right : left, there.top());
  }
  // Later, since one of its own buttons may have asked for this.
  void remove(const std::string& kind, std::unique_ptr<Window> window) const {
    if (!window) return;  // a second Escape had been waiting
    keep_place(kind, *window);
    window->hide();
    closed->push_back(std::move(window));
    computer.after({}, [closed = std::weak_ptr(closed)] {
      if (const auto all = closed.lock()) std::exchange(*all, {});
    });
  }

  LibraryModel* library() const { return root.peek() ? root.peek()->library.peek().get() : nullptr; }

  void reader_is_in_settings(bool now) const {
    if (library() && library()->clients.social) library()->get<SocialModel>().isInSettings = now;
  }

  // Who looks up in the library what stands in an open book finds it as far as that has been read.
  void show_places() {
    for (auto& [id, reader] : readers) {
      const auto& place = reader.model->position.peek();
      const auto& book = reader.model->book.peek();
      if (!book || !place || std::exchange(reader.seen, place->label) == place->label) continue;
      if (!reader.model->saveNow()) continue;
      saving.run(book->flush(), [this](const auto&) {  // which comes after that
        if (library()) library()->sync.background(std::chrono::seconds(3), [] {});
      });
    }
  }

  const Surroundings& computer;
  const PageMakers makers;
  Updates& updates;
  const Layout layout;
  const Action quit;
  Prop<AppModel*> root{nullptr};
  WidgetRefresher* widgets = nullptr;
  Prop<std::string> problem{};
  double text_scale = 1;
  bool is_still = false, is_quitting = false;
  std::unique_ptr<Window> main{}, settings{};
  std::map<core::Id, Reader> readers{};
  // They go with this when the program ends before that step: later, Qt would wait for itself for ever.
  using Closed = std::vector<std::unique_ptr<Window>>;
  const std::shared_ptr<Closed> closed = std::make_shared<Closed>();
  core::Workers diagnostics{core::Workers::Order::as_asked};
  const LogFiles log{log_folder(),
                     [this](bool detailed) -> core::Call<LogFiles::Archive> {
                       const auto now = std::uint64_t(computer.desktop.wallClock());
                       return {diagnostics, [=](const core::Stop&) { return export_diagnostics(detailed, now); }};
                     },
                     &diagnostics};
  Job saving;
};

namespace {

struct MainWindow {
  const Prop<AppModel*>& root;
  WidgetRefresher* const& widgets;  // there before the root
  const Prop<std::string>& problem;
  Updates& updates;
  Action settings, quit;

  View body() const {
    if (AppModel* const model = root)
      return VStack({.gap = 0}, {qvlPhone ? View() : MenuBar{*model, updates, settings, quit}, LibraryWindow{*model}})
          .environment(widgetSettings, widgets ? WidgetSettings{*widgets} : View());
    if (problem->empty()) return Spinner().label("Opening your library").fill().background(QvlColor::paper);
    return EmptyState("exclamationmark.triangle", "Quarrendel can't start", problem, Button("Quit", quit))
        .fill()
        .background(QvlColor::paper);
  }
};

struct Reading {
  std::shared_ptr<ReaderModel> model;
  PageMakers makers;
  Action renamed, closed;

  View body() const {
    return View(ReaderWindow{model, makers})
        .onChange(model->title.get(), renamed)
        .onChange(model->isClosed.get(), closed);
  }
};

}  // namespace

Windows::Windows(const Surroundings& computer, PageMakers makers, Updates& updates, Layout layout)
    : inside_(new Inside{computer, std::move(makers), updates, layout, [this] { quit(); }}) {
  Inside& all = *inside_;
  const MainWindow content{all.root, all.widgets, all.problem, updates, [this] { open_settings(); }, all.quit};
  all.main = all.make("main", View(content).environment(logFiles, &all.log), {1100, 760}, {820, 480});
  all.main->setTitle("Quarrendel");
  new Return(*all.main->widget(), [&all] {
    all.reader_is_in_settings(false);
    all.show_places();
  });
  // Who puts the library away reads on, and ends the program with the last book.
  all.main->onClose([&all] { all.readers.empty() ? all.quit() : all.main->hide(); });
}

Windows::~Windows() = default;

void Windows::set_look(double text_scale, bool is_still) {
  Inside& all = *inside_;
  all.text_scale = text_scale;
  all.is_still = is_still;
  for (Window* window : {all.main.get(), all.settings.get()})
    if (window) all.dress(*window);
  for (auto& [book, reader] : all.readers)
    if (reader.window) all.dress(*reader.window);
}

void Windows::show() { inside_->main->show(); }

// A window manager keeps back a window that was used before the one in front. Qt learns the time from this refusal, and
// with that a second request is let through. So it is on Wayland when the first came with a token that has expired.
void Windows::come_forward() {
  show();
  const int answered = QGuiApplication::platformName() == "xcb" ? 200 : 500;  // Wayland may make the window anew first
  QTimer::singleShot(answered, inside_->main->widget(), [this] {
    if (inside_->main->widget()->isVisible()) show();  // else the reader has closed it by now
  });
}

void Windows::open(AppModel& root, WidgetRefresher* widgets) {
  inside_->widgets = widgets;
  inside_->root = &root;
  root.comeForward = [this] { show(); };
}
void Windows::fail(const std::string& why) { inside_->problem = why; }

void Windows::open_reader(const core::Id& book) {
  Inside& all = *inside_;
  const auto model = all.library() ? all.library()->reader(book) : nullptr;
  if (!model) return;
  Inside::Reader& reader = all.readers[book];
  if (reader.model != model) {  // else it is open
    if (reader.window) all.remove("reader", std::move(reader.window));
    const auto renamed = [&all, book] {
      if (const auto at = all.readers.find(book); at != all.readers.end())
        at->second.window->setTitle(at->second.model->title.peek());
    };
    const auto closed = [&all, book, gone = std::weak_ptr(model)] {
      const auto at = all.readers.find(book);
      if (at == all.readers.end() || at->second.model != gone.lock()) return;
      all.remove("reader", std::move(at->second.window));
      all.readers.erase(at);
      if (all.readers.empty() && !all.main->widget()->isVisible()) all.quit();
    };
    reader = {model, all.make("reader", View(Reading{model, all.makers, renamed, closed}), {720, 900}, {420, 520})};
    prepareForPages(*reader.window->widget());
    for (const auto& [other, open] : all.readers)
      if (other != book && open.window && !all.is_phone())
        all.put_beside(*open.window->widget(), *reader.window->widget());
    renamed();
    new SecondClick(*reader.window->widget());
    reader.window->onClose([gone = std::weak_ptr(model)] {
      if (const auto open = gone.lock()) open->close();
    });
  }
  reader.window->show();
}

void Windows::open_settings() {
  Inside& all = *inside_;
  AppModel* const root = all.root.peek();
  if (!root) return;
  if (!all.settings) {
    const std::string version = std::string(core::program_version) + " (" + std::string(program_build) + ")";
    const SettingsWindow content{*root, all.log, UpdateSettings{all.updates, version},
                                 If(all.widgets, [](WidgetRefresher& widgets) { return WidgetSettings{widgets}; })};
    const auto close = [&all] {
      all.reader_is_in_settings(false);
      all.remove("settings", std::move(all.settings));
    };
    all.settings = all.make("settings", View(content).shortcut("Ctrl+W", close).shortcut("Escape", close), {560, 680});
    all.settings->setTitle("Settings");
    all.settings->onClose(close);
    new Return(*all.settings->widget(), [&all] { all.reader_is_in_settings(true); });
  }
  all.settings->show();
}

void Windows::quit() {
  Inside& all = *inside_;
  const auto end = [&all] {
    all.keep_place("main", *all.main);
    if (all.settings) all.keep_place("settings", *all.settings);
    for (const auto& [book, reader] : all.readers)  // which have closed a moment ago
      if (reader.window) all.keep_place("reader", *reader.window);
    QApplication::exit();  // `quit` would ask all windows again
  };
  AppModel* const root = all.root.peek();
  if (!root) return end();
  if (std::exchange(all.is_quitting, true)) return root->isAsking() ? show() : void();
  root->quit([&all, end](bool may_quit) {
    all.is_quitting = false;
    may_quit ? end() : all.main->show();
  });
}

}  // namespace shell
