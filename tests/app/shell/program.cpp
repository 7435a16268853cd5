// The whole program as a reader has it: windows, a browser beside it, further starts, a signal that ends it.
#include <gtest/gtest.h>

#include <QApplication>
#include <QClipboard>
#include <QElapsedTimer>
#include <QKeyEvent>
#include <QLineEdit>
#include <QMenu>
#include <QMimeData>
#include <QPainter>
#include <QPdfWriter>
#include <QProcess>
#include <QTimer>
#include <atomic>
#include <csignal>
#include <cstdlib>
#include <source_location>

#include "app/shell/start.h"
#include "app/ui/design/covers.h"
#include "core/base/files.h"
#include "core/features/features.h"
#include "core/interface/library.h"
#include "core/interface/reader.h"
#include "local/file_store.h"
#include "local/readers/hub.h"
#include "local/service.h"
#include "tests/support/folder.h"
#include "tests/support/loop.h"
#include "tests/support/settings.h"
#include "view/input.h"
#include "view/qt/surface.h"
#include "view/semantics.h"

namespace {

// --- The reader's eyes and hands, within the program's own loop

struct Seen {
  view::SurfaceWidget* window;
  // A copy from the moment of the look: its label doesn't follow later changes, so look again
  // after the screen has changed.
  view::Spoken thing;
  void press() const { window->tree()->input().press(*thing.element, thing.run); }
  // Runs the first action of exactly this name. A missing one is recorded as a failure and the
  // hands go on, whereas a thing that never appears throws out of await.
  void act(std::string_view name) const {
    for (const view::SpokenAction& action : thing.actions)
      if (action.name == name) return action.run();
    ADD_FAILURE() << thing.label << " has no " << name;
  }
};

// A closed window may still exist as a widget; asking for visible ones makes window() and see()
// treat it as gone. One without a tree is left out, since callers use the tree unasked.
std::vector<view::SurfaceWidget*> windows() {
  std::vector<view::SurfaceWidget*> all;
  for (QWidget* widget : QApplication::allWidgets())  // sheets and alerts lie inside their window
    if (auto* window = dynamic_cast<view::SurfaceWidget*>(widget); window && window->isVisible() && window->tree())
      all.push_back(window);
  return all;
}

view::SurfaceWidget* window(const char* title) {
  for (auto* each : windows())
    if (each->windowTitle() == title) return each;
  return nullptr;
}

// Takes the first enabled thing whose label begins with the words or whose tag equals them, a
// parent before its children. "Page 1 of 3" would thus also find "Page 1 of 30". A disabled thing
// is passed over, but its children are still searched.
std::optional<Seen> see(const std::string& label) {
  const auto look = [&](const auto& self, view::SurfaceWidget* where, const view::Spoken& from) -> std::optional<Seen> {
    if ((from.label.starts_with(label) || from.tag == label) && from.enabled) return Seen{where, from};
    for (const view::Spoken& child : from.children)
      if (auto found = self(self, where, child)) return found;
    return {};
  };
  for (auto* each : windows())
    if (auto found = look(look, each, view::semantics(each->tree()->root()))) return found;
  return {};
}

// Asks again after each round of events until the answer counts as true, be it a pointer, a filled
// optional or a bool, and returns that answer. The program's loop goes on meanwhile, nested in the
// call that runs the hands. After 60 seconds it throws, which run turns into a failure.
template <class F>
auto await(const F& there, std::source_location asked = std::source_location::current()) {
  QElapsedTimer time;
  time.start();
  QTimer wake;  // for what tells no loop, and for the end of patience
  wake.start(20);
  for (;;) {
    if (auto found = there()) return found;
    if (time.hasExpired(60'000)) {
      std::string screen;
      for (auto* each : windows()) screen += view::describe(view::semantics(each->tree()->root())) + '\n';
      throw std::runtime_error("line " + std::to_string(asked.line()) + " waits in vain; there is\n" + screen);
    }
    QCoreApplication::processEvents(QEventLoop::WaitForMoreEvents);
  }
}
// Hands on its caller's place, so that a failure names the line in the test and not the one below.
Seen await_sight(const std::string& label, std::source_location asked = std::source_location::current()) {
  return *await([&] { return see(label); }, asked);
}

void key(view::SurfaceWidget* window, const char* keys) { window->tree()->input().key(view::keyPress(keys)); }

// Picks the first entry that begins with the words, by making it active and sending Return to the
// popup. It waits until no popup is open, so that the next call can't take hold of the old menu.
void choose(const Seen& menu, const char* item) {
  menu.press();
  auto* const open = await([] { return qobject_cast<QMenu*>(QApplication::activePopupWidget()); });
  for (QAction* action : open->actions())
    if (action->text().startsWith(item)) {
      EXPECT_TRUE(action->isEnabled()) << item;
      open->setActiveAction(action);
      QKeyEvent enter(QEvent::KeyPress, Qt::Key_Return, Qt::NoModifier);
      QApplication::sendEvent(open, &enter);
      await([&] { return !QApplication::activePopupWidget(); });
      return;
    }
  ADD_FAILURE() << "no " << item;
}

// Runs once the application stands.
std::function<void()> reader;
// Qt calls this while the application is being built, too early for windows, so the hands are
// queued for its loop. The exchange empties reader, and a further call does nothing.
void begin() {
  if (reader) QMetaObject::invokeMethod(qApp, std::exchange(reader, {}), Qt::QueuedConnection);
}

// One application a process: Qt keeps fonts of the first.
int run(const service::Configuration& configuration, const std::function<void()>& hands,
        const features::DeviceBackend& readers = {}) {
  // Catches what the hands throw, since an exception must not pass through Qt's event loop, which
  // calls this. The hands are held by reference and outlive the loop, as run returns only after
  // it.
  reader = [&] {
    try {
      hands();
    } catch (const std::exception& failure) {
      ADD_FAILURE() << failure.what();
      std::fputs(failure.what(), stderr);  // a test in a process of its own shows nothing else
      QApplication::exit(1);
    }
  };
  qAddPreRoutine(begin);
  local::FileStore tokens(configuration.data_folder);
  // argv has to be writable and to end with a null, hence a string of its own and two entries for
  // one argument.
  std::string name = "quarrendel";
  char* words[] = {name.data(), nullptr};
  const int result = shell::run(1, words, configuration, tokens, readers);
  return testing::Test::HasFailure() ? 1 : result;  // a process of its own tells no more than this
}

// Call it before the application is built, for Qt chooses its platform then; processes started
// later inherit the folders. At a scale factor of 2 the screen has 1080 by 800 points.
void live_in(const std::filesystem::path& folder, support::Settings& variables) {
  for (const char* name : {"HOME", "XDG_DATA_HOME", "XDG_CONFIG_HOME", "XDG_DATA_DIRS", "XDG_CONFIG_DIRS"})
    variables.set(name, folder);
  // A desktop's screen also where a point has two pixels.
  core::write_file(folder / "screen.json", R"({"screens": [{"name": "desk", "width": 2160, "height": 1600}]})");
  variables.set("QT_QPA_PLATFORM", "offscreen:configfile=" + (folder / "screen.json").string());
}

// The writer begins with a page already there, so newPage comes only before Two and Three, and
// three texts make three pages. The painter is declared after the book and so ends before it.
void write_book(const std::filesystem::path& file) {
  QPdfWriter book(QString::fromStdString(file));
  book.setTitle("A Walk by the Sea");
  QPainter page(&book);
  for (const char* text : {"One", "Two", "Three"}) {
    if (text != std::string_view("One")) book.newPage();
    page.drawText(1000, 1000, text);
  }
}

// For Linux: the link leads to the running test, and the program is expected beside it.
std::filesystem::path program_file() {
  return std::filesystem::read_symlink("/proc/self/exe").parent_path() / "quarrendel-local";
}

// As of another program, which may be slow to answer.
struct Copied final : QMimeData {
  QStringList formats() const override { return {"text/plain"}; }
  QVariant retrieveData(const QString&, QMetaType) const override {
    is_read = true;
    return "Emma";
  }
  // Static, because the clipboard owns the object and retrieveData is const. Asking for the
  // formats alone leaves it false.
  static inline bool is_read = false;
};

// By a second start, as a file manager does.
void open_book(const std::filesystem::path& folder) {
  const std::filesystem::path book = folder / "sea.pdf";
  write_book(book);
  QProcess second;
  // The copy carries the folders from live_in, but the token goes into the copy alone. If this
  // process has it afterwards, the second start must have passed it on.
  auto variables = QProcessEnvironment::systemEnvironment();
  variables.insert("DESKTOP_STARTUP_ID", "of a double click");
  second.setProcessEnvironment(variables);
  second.start(QString::fromStdString(program_file()),
               {"--data", QString::fromStdString(folder / "library"), QString::fromStdString(book)});
  // Waiting in await keeps this application's loop going, so it can answer the second start; a
  // blocking wait would stop it.
  await([&] { return second.state() == QProcess::NotRunning; });
  std::cerr << second.readAllStandardError().toStdString();  // a test that ends by itself shows nothing else
  EXPECT_EQ(second.exitCode(), 0);
  EXPECT_EQ(qgetenv("XDG_ACTIVATION_TOKEN"), "of a double click");  // or the window stays behind on Wayland
}

}  // namespace

// Goes the whole way in one run: a book handed over before the sign-in, keys and menus, then a
// signal on page 2. Once the program has ended, a new core over the same folder looks for the book
// and its place.
TEST(Program, ASignalFindsTheReaderSignedInByTheBrowserAndKeepsThePage) {
  const support::Folder folder;
  const std::filesystem::path data = folder / "library";
  const core::SystemClock clock;
  const local::LocalService service(folder / "state", clock);
  support::Settings variables;
  live_in(folder.path, variables);
  variables.set("XDG_CURRENT_DESKTOP", "X-Generic");  // whose xdg-open obeys BROWSER
  variables.set("BROWSER", std::filesystem::absolute("tests/app/shell/browser.py"));
  variables.set("DISPLAY", ":none");
  variables.set("QT_SCALE_FACTOR", "2");
  // This path and the browser's are relative, so the test must run from the folder that holds
  // them. It follows live_in so that the script gets the test's folder as its home.
  ASSERT_EQ(std::system(("script/open-links " + program_file().string() + " --data " + data.string()).c_str()), 0);
  std::filesystem::create_directories(data);
  core::write_file(
      data / "preferences",  // 1300 points wide, on a screen that had as many
      "window-main AdnQywADAAAAAAAAAAAAAAAABRMAAAK7AAAAAAAAAAAAAAUTAAACuwAAAAAAAAAABRQAAAAAAAAAAAAABRMAAAK7\n");

  const auto hands = [&] {
    await_sight("Sign In");
    // Nobody is signed in yet. That exactly one book is listed at the end shows that this one was
    // kept through the sign-in.
    open_book(folder.path);
    await_sight("Sign In").press();
    await_sight("Continue with Google").press();
    await_sight("Up to date");
    await_sight("onboarding-skip").press();  // it comes when the service has told of passkeys, and dims the window

    view::SurfaceWidget* const main = window("Quarrendel");
    // The kept 1300 points exceed the 1080 that 2160 pixels make at factor 2, so the window must
    // have been narrowed.
    EXPECT_LE(main->width(), main->screen()->availableSize().width());
    {
      const view::Tree::Scope scope(main->tree()->root());
      EXPECT_EQ(app::pixelsPerPoint, 2);
    }
    key(main, "Ctrl+,");
    key(await([] { return window("Settings"); }), "Escape");
    // Nothing waits between the key and this look: Escape has to hide the window within the call.
    EXPECT_FALSE(window("Settings"));

    main->activateWindow();  // which the desktop does where there is one
    // The keys that follow are meant for the window itself, so no sheet may lie over it.
    await([main] { return !main->uppermostSheet(); });
    key(main, "Ctrl+1");
    await_sight("Layout");
    key(main, "Ctrl+F");
    auto* const search = await([] { return qobject_cast<QLineEdit*>(QApplication::focusWidget()); });
    search->insert("sea");
    // Put there before Edit first opens: the menu may ask which formats there are, but fetching
    // the text could make it wait for the other program.
    QApplication::clipboard()->setMimeData(new Copied);
    choose(await_sight("Edit"), "Select All");
    EXPECT_EQ(search->selectedText(), "sea");
    EXPECT_FALSE(Copied::is_read) << "though nobody has pasted it";
    choose(await_sight("Edit"), "Cut");
    EXPECT_EQ(search->text(), "");
    choose(await_sight("Edit"), "Undo");
    EXPECT_EQ(search->text(), "sea");

    key(main, "Ctrl+,");
    view::SurfaceWidget* const settings = await([] { return window("Settings"); });
    choose(await_sight("Theme"), "Ink");
    const QColor paper(0x0F, 0x12, 0x16);
    // A grabbed image counts pixels, two to a point. The main window's width in points is
    // therefore the middle of its image, 10 lies five points from the left edge of Settings, and
    // height * 2 - 20 lies ten points above the bottom.
    for (const auto& [each, x] : {std::pair(main, main->width()), {settings, 10}})  // where nothing stands
      await([&, x] { return each->grab().toImage().pixelColor(x, each->height() * 2 - 20) == paper; });
    EXPECT_EQ(search->text(), "sea");
    settings->close();

    await_sight("A Walk by the Sea").act("Open Book");
    await_sight("read-book").press();
    view::SurfaceWidget* const pages = await([] { return window("A Walk by the Sea"); });
    await_sight("Page 1 of 3");
    key(pages, "PageDown");
    // Page 2 must be on the screen before the signal, or the place kept might still be page 1.
    await_sight("Page 2 of 3");
    ::raise(SIGTERM);
  };
  const service::Configuration configuration{service.url(), service.issuer(), data, false};
  // By default the signal would kill this test's process; 0 means the program took it as an
  // ordinary end.
  EXPECT_EQ(run(configuration, hands), 0);
  EXPECT_TRUE(core::read_file(data / "preferences", 1 << 20).contains("qvl.theme ink\n"));  // for the next start

  support::TestLoop loop;
  // The same folder as during the run, so the sign-in kept there serves again without a browser.
  local::FileStore tokens(data);
  service::Core core(configuration, clock, tokens);
  const features::Features features(core);
  const auto books = loop.result(features.clients().core->listBooks({}));
  ASSERT_TRUE(books && books->size() == 1);
  const auto open = loop.result(features.clients().reader->openReader(books->front().id, "", {}));
  ASSERT_TRUE(open);
  const auto place = (*open)->resume(3);
  ASSERT_TRUE(place && std::holds_alternative<model::ResumeHere>(*place));
  EXPECT_TRUE(std::get<model::ResumeHere>(*place).at.label.starts_with("Page 2 of 3"));
  core.finish();
}

// Signs in by the browser, and does the rest.
static int live(const support::Folder& folder, const std::function<void(local::LocalService&)>& hands,
                const features::DeviceBackend& readers = {}) {
  const std::filesystem::path data = folder / "library";
  const core::SystemClock clock;
  local::LocalService service(folder / "state", clock);
  support::Settings variables;
  live_in(folder.path, variables);
  variables.set("XDG_CURRENT_DESKTOP", "X-Generic");
  variables.set("BROWSER", std::filesystem::absolute("tests/app/shell/browser.py"));
  variables.set("DISPLAY", ":none");
  if (std::system(("script/open-links " + program_file().string() + " --data " + data.string()).c_str())) return 1;
  // The hands begin when the Google button is gone, which may be before the library is up to date;
  // they have to await whatever else they need.
  const auto signed_in = [&] {
    await_sight("Sign In").press();
    await_sight("Continue with Google").press();
    await([] { return !see("Continue with Google"); });
    hands(service);
  };
  return run({service.url(), service.issuer(), data, false}, signed_in, readers);
}

// The program runs in a child process, of which only the exit code comes back, so is_told is
// turned into 0 or 1. What live returns is ignored: a run that ends early leaves is_told false and
// fails.
TEST(Program, SaysThatALibraryWasDamagedWhenTheSignInMeetsIt) {
  const auto sign_in = [] {
    const support::Folder folder;
    core::make_private_folder(folder / "library/accounts/legacy");  // which the first reader claims
    // A SQLite file begins with a fixed header, which 5000 times x lacks. It must lie there before
    // the program starts.
    core::write_file(folder / "library/accounts/legacy/library.sqlite3", std::string(5000, 'x'));
    bool is_told = false;
    live(folder, [&](auto&) {
      await_sight("The library on this computer was damaged");
      is_told = true;
      QApplication::exit(0);
    });
    return is_told ? 0 : 1;
  };
  // This style starts the test binary afresh for the child, which so gets the one application it
  // may have, and none of this process's threads.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(std::_Exit(sign_in()), testing::ExitedWithCode(0), "");
}

TEST(Program, EndsAlthoughTheDiskOfAnEReaderHangs) {
  const support::Folder folder;
  support::Settings variables;
  variables.set("TMPDIR", folder.path);  // the process that ends leaves its own folder there
  const auto end = [&] {
    // Atomic, because the thread stuck in the hook sets it while the loop's thread reads it.
    std::atomic<bool> hangs = false;
    local::Hub hub(folder / "readers");
    features::DeviceBackend readers = hub.backend();
    readers.step_hook = [&](const std::string&) {
      // Never returns: pause comes back after a handled signal, so it is called again. A thread
      // caught here can't be joined, and the program has to end without that.
      return [&](devices::FileStep, std::string_view) -> int {
        hangs = true;
        for (;;) ::pause();
      };
    };
    hub.plug("kobo");
    live(
        folder,
        [&](auto&) {
          // Leaving any earlier might end the program before a step hangs, and the test would show
          // nothing.
          await([&] { return hangs.load(); });
          QApplication::exit(0);
        },
        readers);
    return 2;  // the program ends by itself, as it is
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  // Whatever live returns, even its 1 for a failed script, becomes 2 above. A 1 therefore comes
  // from the process ending while live still runs.
  EXPECT_EXIT(std::_Exit(end()), testing::ExitedWithCode(1), "");
}

// The key comes from Settings here; KeepsThePlaceOfABookThatIsOpenAtTheEnd sends it from the
// book's window, and the last test from the main one. No service is started, as the way leads no
// further than the Sign In button.
TEST(Program, EndsByItsKeyFromEachWindow) {
  const auto end_from_settings = [] {
    const support::Folder folder;
    support::Settings variables;
    live_in(folder.path, variables);
    return run({"http://localhost:1", "http://localhost:1", folder / "library", false}, [] {
      await_sight("Sign In");
      key(window("Quarrendel"), "Ctrl+,");
      key(await([] { return window("Settings"); }), "Ctrl+Q");
    });
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");  // in a process of its own
  EXPECT_EXIT(std::_Exit(end_from_settings()), testing::ExitedWithCode(0), "");
}

// The alarm kills the child after 30 seconds, so a hang at the end fails the test. The patience of
// await couldn't help there, since it counts only while the hands run.
TEST(Program, EndsThoughAWindowWasClosedJustBefore) {
  const auto close_and_end = [] {
    const support::Folder folder;
    support::Settings variables;
    live_in(folder.path, variables);
    ::alarm(30);
    return run({"http://localhost:1", "http://localhost:1", folder / "library", false}, [] {
      await_sight("Sign In");
      key(window("Quarrendel"), "Ctrl+,");
      view::SurfaceWidget* const settings = await([] { return window("Settings"); });
      // No events are handled between these presses and the exit, so whatever closing has put off
      // is still pending when the loop is told to end.
      for (int presses = 0; presses < 2; ++presses) key(settings, "Escape");  // while the program was busy
      QApplication::exit();
    });
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(std::_Exit(close_and_end()), testing::ExitedWithCode(0), "");
}

// Needs a signed-in program whose onboarding is still to come, so it serves once in a run.
// Afterwards the library and the book, on page 1, both stand open.
static view::SurfaceWidget* begin_to_read(const std::filesystem::path& folder) {
  await_sight("onboarding-skip").press();
  open_book(folder);
  await_sight("A Walk by the Sea").act("Open Book");
  await_sight("read-book").press();
  view::SurfaceWidget* const pages = await([] { return window("A Walk by the Sea"); });
  await_sight("Page 1 of 3");
  return pages;
}

// Nothing here calls exit. Closing the library must leave the book able to turn its page, and
// closing the book, the last window, must end the program with 0.
TEST(Program, GoesOnWithoutTheLibraryAsLongAsABookIsOpen) {
  const auto read_to_the_end = [] {
    const support::Folder folder;
    return live(folder, [&](auto&) {
      view::SurfaceWidget* const pages = begin_to_read(folder.path);
      window("Quarrendel")->close();
      EXPECT_FALSE(window("Quarrendel"));
      key(pages, "PageDown");
      await_sight("Page 2 of 3");
      pages->close();
    });
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(std::_Exit(read_to_the_end()), testing::ExitedWithCode(0), "");
}

TEST(Program, KeepsThePlaceOfABookThatIsOpenAtTheEnd) {
  const auto look_and_quit = [] {
    const support::Folder folder;
    // The preferences are read only after live has returned, because the window's entry may be
    // written as late as the end, and before folder goes out of scope.
    const int ended = live(folder, [&](auto&) { key(begin_to_read(folder.path), "Ctrl+Q"); });
    const std::string kept = core::read_file(folder / "library/preferences", 1 << 20);
    return ended || !kept.contains("window-reader") ? 1 : 0;
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(std::_Exit(look_and_quit()), testing::ExitedWithCode(0), "");
}

TEST(Program, ABookFillsTheScreenOnlyUntilItCloses) {
  const auto read_twice = [] {
    const support::Folder folder;
    // Begins as true, so hands that break off before the second look count as a failure; the
    // result of live is ignored.
    bool is_full = true;
    live(folder, [&](auto&) {
      view::SurfaceWidget* const pages = begin_to_read(folder.path);
      pages->showFullScreen();
      pages->close();
      // Without this wait the later look could find the old window, still in full screen, and take
      // it for the new one.
      await([] { return !window("A Walk by the Sea"); });
      await_sight("read-book").press();
      is_full = await([] { return window("A Walk by the Sea"); })->isFullScreen();
      QApplication::exit();
    });
    return is_full ? 1 : 0;
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(std::_Exit(read_twice()), testing::ExitedWithCode(0), "");
}

// Follows one import that can't finish: the library stays closed while a book is read, the
// question comes when the book closes, another book takes the question away, and leaving by key
// asks again.
TEST(Program, ShowsWhatItAsksAtTheEndAndStaysForWhoOpensABookMeanwhile) {
  const auto read_and_leave = [] {
    const support::Folder folder;
    return live(folder, [&](local::LocalService& service) {
      view::SurfaceWidget* const pages = begin_to_read(folder.path);
      // Only after the first book is open, which needed the service. The next import then stays at
      // 0 of 1 and gives the end something to ask about.
      service.go_away();
      open_book(folder.path);
      await_sight("Importing 0 of 1");
      window("Quarrendel")->close();
      bool is_settled = false;  // a window that comes forward asks for it twice
      QTimer::singleShot(1000, [&] { is_settled = true; });
      // Lets the loop run for a full second, so that a library coming back late would be seen by
      // the check that follows.
      await([&] { return is_settled; });
      EXPECT_FALSE(window("Quarrendel"));
      pages->close();
      await_sight("Keep Importing");

      open_book(folder.path);
      // The second start must withdraw the question by itself, as nobody has answered it. The
      // count of 2 shows that the first import still waits beside the new one, and the library's
      // window is back to take the key.
      await([] { return !see("Keep Importing"); });
      await_sight("Importing 0 of 2");
      key(window("Quarrendel"), "Ctrl+Q");
      await_sight("Leave Anyway").press();
    });
  };
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  EXPECT_EXIT(std::_Exit(read_and_leave()), testing::ExitedWithCode(0), "");
}
