#include "app/shell/start.h"

#include <unistd.h>

#include <QApplication>
#include <QIcon>
#include <QMessageBox>
#include <QProcess>
#include <QScreen>
#include <QStandardPaths>
#include <QUrl>
#include <QWidget>
#include <QWindow>
#include <cmath>
#include <cstdlib>
#include <filesystem>
#include <future>
#include <iostream>
#include <thread>

#include "app/shell/browser_sign_in.h"
#include "app/shell/configuration.h"
#include "app/shell/desktop.h"
#include "app/shell/end_requests.h"
#include "app/shell/layout.h"
#include "app/shell/main_loop.h"
#include "app/shell/pdf_pages.h"
#include "app/shell/system_log.h"
#include "app/shell/web_page.h"
#include "app/shell/widget_refresher.h"
#include "app/shell/windows.h"
#include "app/ui/account/settings.h"
#include "app/ui/design/icons.h"
#include "app/ui/design/texts.h"
#include "core/base/log.h"
#include "core/base/memory.h"
#include "core/base/version.h"
#include "core/features/features.h"
#include "view/icons.h"
#include "view/qt/services.h"
#include "view/qt/text.h"

namespace shell {
namespace {

// Not a child of the program: the browser stays when it ends.
void browse(const std::string& page, const std::function<void()>& failed) {
  auto* const browser = new QProcess;
  browser->setProcessChannelMode(QProcess::ForwardedChannels);
  browser->setStandardInputFile(QProcess::nullDevice());
  browser->setChildProcessModifier([] { ::setsid(); });  // nor is Ctrl+C in the terminal for it
  QObject::connect(browser, &QProcess::errorOccurred, browser, [=](QProcess::ProcessError) { failed(); });
  QObject::connect(browser, &QProcess::finished, browser, [=](int result, QProcess::ExitStatus) {
    if (result) failed();
    browser->deleteLater();
  });
  browser->start("xdg-open", {QString::fromStdString(page)});
}

// From the first window to the last.
class Program {
 public:
  Program(OneProgram& door, const service::Configuration& wanted, service::TokenStore& tokens,
          const features::DeviceBackend& readers, const std::string& update_feed, const core::Clock& clock,
          Layout layout)
      : door_(door),
        readers_(readers),
        layout_(layout),
        computer_(std::make_unique<Computer>(wanted.data_folder, clock)),
        updates_(computer_->surroundings(), {update_feed, wanted.requires_https}),
        windows_(std::make_unique<Windows>(computer_->surroundings(), app::PageMakers{makeBookPage, openPdf}, updates_,
                                           layout)) {
    start_system_log(preferences().get(app::verboseLogging) == "on");
    const auto desktop_changed = [this] {
      is_dark_ = view::darkDesktop();
      windows_->set_look(view::desktopTextScale(), view::stillDesktop());
      colour();
    };
    view::onDesktopLook(desktop_changed);
    desktop_changed();
    windows_->show();
    try {
      // On a worker, since the token store may ask the reader for a password.
      core::Call<std::unique_ptr<service::Core>> start(
          workers_, [configuration = checked(wanted), &tokens, &clock](const core::Stop&) {
            return std::make_unique<service::Core>(configuration, clock, tokens);
          });
      job_.run(std::move(start), [this](core::Result<std::unique_ptr<service::Core>> core) {
        if (core) return open(*std::move(core));
        core::log(core::Level::error, "app", "core failed to start: " + core.error().message,
                  {{"category", "startup"}});
        fail("Quarrendel core failed to start: " + readable(core.error()));
      });
    } catch (const core::Failure& misconfigured) { fail(readable(misconfigured.error())); }
  }

  // Windows first, then models, then all work that still uses the core.
  ~Program() {
    if (unlisten_) unlisten_();
    windows_.reset();
    root_.reset();
    if (widgets_) widgets_->write_last();
    widgets_.reset();
    if (core_) finish();
    if (core_ || has_failed_) return;
    computer_.reset();
    std::_Exit(0);  // the token store may wait for ever
  }

  int result() const { return has_failed_ ? 1 : 0; }

  // Addresses and files, of this start or another.
  void receive(const std::vector<std::string>& arguments) {
    if (!root_) return void(early_.insert(early_.end(), arguments.begin(), arguments.end()));
    std::vector<std::string> files, links;
    for (const std::string& argument : arguments) {
      if (argument.starts_with('/'))
        files.push_back(argument);
      else if (!browser_.returned(argument))
        links.push_back(argument);
    }
    root_->open(files, links);
  }

  void come_forward() {
    if (root_) root_->stay();
    windows_->come_forward();
  }

  void listen(EndRequests& others) {
    others.quit = [this] { windows_->quit(); };
    others.save = [this](auto then) { root_ ? root_->save(std::move(then)) : then(true); };
  }

 private:
  // No stop reaches a thread in a file of a disk that has stalled. Without it the program ends as it is, with all
  // changes of the reader stored, while who starts it anew still waits.
  void finish() {
    constexpr std::chrono::seconds patience{8};
    std::promise<void> ended;
    std::thread finishing([&] {
      core_->finish();
      ended.set_value();
    });
    if (ended.get_future().wait_for(patience) == std::future_status::ready) return finishing.join();
    core::log(core::Level::error, "app", "a job hangs and is left behind", {{"category", "quit"}});
    try {
      core_->leave(core_->accounts.current());
    } catch (const std::exception&) {
      // No account is open.
    }
    computer_.reset();
    // That thread would keep their locks until its disk answers.
    std::destroy_at(&core_->data_folder);
    std::destroy_at(&door_);
    std::_Exit(1);
  }

  app::Preferences& preferences() const { return computer_->surroundings().preferences; }

  // Not before the sign-in has ended, which puts all errors away.
  void tell_damage() {
    if (root_->shownLibrary() && !untold_.empty())
      root_->presentError({core::ErrorCategory::internal, std::exchange(untold_, {})});
  }

  void fail(const std::string& why) {
    has_failed_ = true;
    std::cerr << why << '\n';
    windows_->fail(why);
  }

  void open(std::unique_ptr<service::Core> core) {
    core_ = std::move(core);
    features_ = std::make_unique<features::Features>(*core_, readers_);
    const interface::Clients clients = features_->clients();
    const app::Surroundings& computer = computer_->surroundings();
    const char* const wanted = std::getenv("QVL_WIDGETS");
    if (clients.widgets && !(wanted && std::string_view(wanted) == "0"))
      widgets_ = std::make_unique<WidgetRefresher>(*clients.widgets, core_->data_folder.path / "Widgets", computer);

    app::ShellHooks hooks{.web = &browser_,
                          .openReader = [this](const core::Id& book) { windows_->open_reader(book); },
                          .notice = UpdateNotice{updates_},
                          .isPhone = layout_ != Layout::desktop};
    if (widgets_) hooks.writeWidgets = [this](bool now) { now ? widgets_->flush() : widgets_->set_needs_write(); };
    root_ = std::make_unique<app::AppModel>(clients, computer, hooks);
    if (widgets_) {
      widgets_->set_needs_write();
      widgets_->follow(*clients.covers);
    }
    if (core_->session.is_unreadable())
      root_->presentError({core::ErrorCategory::internal,
                           "This computer's password store can't be read, so Quarrendel doesn't know who is "
                           "signed in. Unlock it, or install one such as GNOME Keyring or KWallet if there is none. "
                           "Then start Quarrendel again, or sign in."});
    damage_ = core_->accounts.damage.listen(
        [this](std::string words) {
          untold_ = std::move(words);
          tell_damage();
        },
        core_->accounts.last_damage());
    root_->phase.react([this] {
      tell_damage();
      if (widgets_) widgets_->show(root_->phase.peek() == app::AppModel::Phase::ready);
    });
    if (root_->settings) {
      root_->settings->theme.react([this] { colour(); });
      root_->settings->darkPalette.react([this] { colour(); });
      colour();
    }
    unlisten_ = computer.desktop.onEvent([this](view::Desktop::Event event) {
      if (const auto& library = root_->library.peek()) {
        happened(event, QGuiApplication::applicationState() == Qt::ApplicationActive, library->sync);
        if (event == view::Desktop::Event::inactive && library->covers) library->covers->dropUnseen();
      }
      if (event == view::Desktop::Event::inactive)
        workers_.run({}, [](const core::Stop&) { core::give_back_freed_memory(); });
    });
    windows_->open(*root_, widgets_.get());
    receive(std::exchange(early_, {}));
  }

  // As it was left, until the library is open.
  void colour() const {
    const app::SettingsModel* const chosen = root_ ? root_->settings.get() : nullptr;
    const auto theme = chosen ? chosen->theme.peek() : app::themeOf(preferences().get("qvl.theme"));
    const auto palette = chosen ? chosen->darkPalette.peek() : app::paletteOf(preferences().get("qvl.palette"));
    app::useTheme(theme.value_or(app::QvlTheme::system), palette.value_or(app::QvlPalette::standard), is_dark_);
  }

  OneProgram& door_;
  const features::DeviceBackend& readers_;
  const Layout layout_;
  std::unique_ptr<Computer> computer_;
  Updates updates_;
  core::Workers workers_;
  std::unique_ptr<service::Core> core_;
  std::unique_ptr<features::Features> features_;
  BrowserSignIn browser_{[this, &loop = *core::Loop::current()](const std::string& page) {
    loop.post([this, page] { browse(page, [this, page] { browser_.failed(page); }); });
  }};
  std::unique_ptr<WidgetRefresher> widgets_;
  std::unique_ptr<app::AppModel> root_;
  std::unique_ptr<Windows> windows_;
  std::vector<std::string> early_;  // what came before the library was open
  bool has_failed_ = false, is_dark_ = false;
  app::Action unlisten_;
  core::Feed<std::string>::Listening damage_;
  std::string untold_;  // of it
  app::Job job_;
};

// To who asks in a terminal; else nothing.
std::string answer(std::string_view option) {
  if (option == "--version") return "Quarrendel " + std::string(core::program_version) + '\n';
  if (option != "--help" && option != "-h") return {};
  return "Usage: quarrendel [OPTION] [FILE]...\n"
         "Opens your library, and adds the books in these files to it.\n\n"
         "  --phone     the layout for phones\n"
         "  --version   which version this is\n"
         "  --help      these lines\n";
}

// On X11 a desktop shows a start as busy until a window of it appears.
void end_of_start() {
  if (QGuiApplication::platformName() != "xcb") return;
  QWindow unseen;
  unseen.setFlags(Qt::ToolTip);
  unseen.setGeometry(-1, -1, 1, 1);
  unseen.show();
}

int open(std::vector<std::string> arguments, const service::Configuration& configuration, service::TokenStore& tokens,
         const features::DeviceBackend& readers, const std::string& update_feed) {
  const QScreen& screen = *QGuiApplication::primaryScreen();
  const Layout layout = choose_layout({double(screen.size().width()), double(screen.size().height())},
                                      {screen.physicalSize().width(), screen.physicalSize().height()},
                                      std::erase(arguments, "--phone") > 0);
  arguments = absolute(std::move(arguments));
  OneProgram program(configuration.data_folder);
  if (!program.is_first()) {
    if (program.hand_over(arguments)) return end_of_start(), 0;
    throw core::Failure(core::ErrorCategory::conflict, "Quarrendel is already open.");
  }
  const core::SystemClock clock;
  MainLoop loop;
  EndRequests others;
  Program all(program, configuration, tokens, readers, update_feed, clock, layout);
  all.listen(others);
  program.received = [&all](const std::vector<std::string>& more) {
    all.receive(more);
    all.come_forward();
  };
  all.receive(arguments);
  QApplication::exec();
  program.close();
  program.received = {};
  others.quit = {}, others.save = {};
  return all.result();
}

// When a screen on Wayland gets another scale, Qt 6.4 paints its windows in the old one and tells widgets the new one:
// an open book's page had another size than its window. This makes Qt tell the window's own, rounded up, so it is only
// for whole ones.
static void take_scale_of_windows() {
  const double scale = qGuiApp->devicePixelRatio();
  const bool is_old = QT_VERSION < QT_VERSION_CHECK(6, 5, 0);  // newer ones know scales between
  if (!is_old || !QGuiApplication::platformName().startsWith("wayland") || scale != std::round(scale)) return;
  constexpr auto name = "QT_WIDGETS_HIGHDPI_DOWNSCALE";
  qputenv(name, "1");
  (void)QWidget().devicePixelRatio();  // reads it, once for all
  qunsetenv(name);                     // which is not for the programs that this one starts
}

// With it Qt asks for files as the desktop does. Empty where Qt knows by itself.
static QByteArray theme_for_dialogs() {
  if (!qEnvironmentVariableIsEmpty("QT_QPA_PLATFORMTHEME")) return {};
  const QByteArray platform = qgetenv("QT_QPA_PLATFORM");
  if (!platform.isEmpty() && !platform.startsWith("xcb") && !platform.startsWith("wayland"))
    return {};  // there GTK finds no screen, and ends the program
  // On desktops that Qt doesn't know, as sway, it would ask in looks of its own.
  if (!qgetenv("XDG_CURRENT_DESKTOP").contains("KDE")) return "gtk3";
  // KDE 5 has its dialog only for Qt 5, and for others that ask the portal. On Wayland it would fall behind the window.
  const bool has_portal =
      !QStandardPaths::locate(QStandardPaths::GenericDataLocation, "xdg-desktop-portal/portals/kde.portal").isEmpty();
  const bool is_old = qgetenv("KDE_SESSION_VERSION") == "5" && qEnvironmentVariableIsEmpty("WAYLAND_DISPLAY");
  return is_old && has_portal ? "xdgdesktopportal" : "";
}

int start(int count, char** words, const service::Configuration& configuration, service::TokenStore& tokens,
          const features::DeviceBackend& readers, const std::string& update_feed) {
  prepareWebEngine();
  // Before GTK takes the token of this start away, for which an older GNOME has another name.
  if (qEnvironmentVariableIsEmpty("XDG_ACTIVATION_TOKEN"))
    qputenv("XDG_ACTIVATION_TOKEN", qgetenv("DESKTOP_STARTUP_ID"));
  const QByteArray theme = theme_for_dialogs();
  if (!theme.isEmpty()) qputenv("QT_QPA_PLATFORMTHEME", theme);
  QApplication application(count, words);
  if (!theme.isEmpty()) qunsetenv("QT_QPA_PLATFORMTHEME");  // which is not for the programs that this one starts
  take_scale_of_windows();
  // X11 has a token of its own, and a browser that is opened later would take this one for its own.
  if (QGuiApplication::platformName() == "xcb") qunsetenv("XDG_ACTIVATION_TOKEN");
  // On Wayland the keys may come to a dialog that has just closed. Qt takes each window that has them for one with a
  // handle, and would end at the next change of focus.
  QObject::connect(&application, &QGuiApplication::focusWindowChanged, [](QWindow* window) {
    if (window && !window->handle()) window->create();
    // Where Qt draws the titles, one stays grey after a menu has given the keys back, until something else is drawn.
    QWidget* const active = QApplication::activeWindow();
    if (active && active->windowHandle() == window) active->update(0, 0, 1, 1);
  });
  QApplication::setApplicationName("Quarrendel");
  QApplication::setDesktopFileName(QString::fromUtf8(program_id.data(), qsizetype(program_id.size())));
  QApplication::setWindowIcon(QIcon::fromTheme("quarrendel"));  // some desktops find it only so
  QApplication::setQuitOnLastWindowClosed(false);
  view::setIcons(app::icon);
  try {
    return open({words + 1, words + count}, configuration, tokens, readers, update_feed);
  } catch (const std::exception& error) {  // most readers see no terminal
    std::cerr << error.what() << '\n';
    QMessageBox::critical(nullptr, "Quarrendel can't start", view::plainText(error.what()));
    return 1;
  }
}

}  // namespace

std::vector<std::string> absolute(std::vector<std::string> arguments) {
  for (std::string& argument : arguments) {
    const QUrl address(QString::fromStdString(argument));
    if (address.isLocalFile()) argument = address.path(QUrl::FullyDecoded).toStdString();
    if (argument.find(':') == argument.npos || std::filesystem::exists(argument))
      argument = std::filesystem::absolute(argument);
  }
  return arguments;
}

int run(int count, char** words, const service::Configuration& configuration, service::TokenStore& tokens,
        const features::DeviceBackend& readers, const std::string& update_feed) {
  if (const std::string text = answer(count > 1 ? words[1] : ""); !text.empty()) return std::cout << text, 0;
  core::keep_freed_memory();
  if (!std::getenv("DISPLAY") && !std::getenv("WAYLAND_DISPLAY") && !std::getenv("QT_QPA_PLATFORM")) {
    std::cerr << "Quarrendel needs a graphical desktop, and there is none here.\n";
    return 1;
  }
  try {
    return start(count, words, configuration, tokens, readers, update_feed);
  } catch (const std::exception& error) {
    std::cerr << error.what() << '\n';
    return 1;
  }
}

}  // namespace shell
