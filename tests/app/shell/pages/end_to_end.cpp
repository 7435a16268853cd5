// What a reader does on their first days: models, views, core and web engine, with the local service beside them.
#include <gtest/gtest.h>

#include <QApplication>
#include <QDeadlineTimer>
#include <QTimer>
#include <QWidget>
#include <atomic>

#include "app/shell/desktop.h"
#include "app/shell/web_page.h"
#include "app/ui/program/views.h"
#include "app/ui/reader/window.h"
#include "core/base/files.h"
#include "core/features/features.h"
#include "local/service.h"
#include "tests/core/convert/small_epub.h"
#include "tests/support/folder.h"
#include "tests/support/scripted_server.h"
#include "tests/support/token_store.h"
#include "view/probe.h"

namespace {

using app::ReaderModel;
using view::Probe;

constexpr const char *email = "ada@example.org", *password = "a long walk by the sea";

// The program from its start to its end. Its windows stand on probes.
class Program {
 public:
  // The data folder and the store belong to the caller and outlive the program, so a second one
  // made with them finds what the first has left.
  Program(const local::LocalService& service, const core::Clock& clock, const std::filesystem::path& data,
          support::MemoryStore& store)
      : computer_(data, clock), core_({service.url(), service.issuer(), data, false}, clock, store) {
    pages_.resize(700, 900);
    pages_.show();
  }
  // Quitting goes through the root model, which answers when it may happen, and the loop turns
  // meanwhile. until() throws after a minute, and an exception that left a destructor would end
  // the process, hence EXPECT_NO_THROW.
  ~Program() {
    bool may_quit = false;
    root.quit([&](bool may) { may_quit = may; });
    EXPECT_NO_THROW(until([&] { return may_quit; }));
  }

  std::function<void()> between;  // the turns of the loop
  // Turns the event loop until the condition holds. Both probes settle first, so that it is asked
  // about views that are up to date, and `between` runs just before it in each turn. After a
  // minute it throws, with a dump of the probe as the message.
  void until(Probe& probe, const std::function<bool()>& there) {
    const QDeadlineTimer patience(std::chrono::minutes(1));
    QTimer wake;  // for what posts no event
    wake.start(20);
    for (;;) {
      window.settle(), probe.settle();
      if (between) between();
      if (there()) return;
      if (patience.hasExpired()) throw std::runtime_error("waits in vain; there is\n" + probe.dump());
      // Blocks until an event comes. The ticks of the timer, 20 ms apart, see to it that one does,
      // so that the condition and the deadline are looked at again.
      QApplication::processEvents(QEventLoop::WaitForMoreEvents);
    }
  }
  void until(const std::function<bool()>& there) { until(window, there); }
  void see(const std::string& name) {  // among the books
    if (library().navigation.selection != app::SidebarItem{}) library().navigation.goTo({});
    until([&] { return window.has(name); });
  }

  // Fills in the form as a reader would and waits for the ready phase. A new reader then meets the
  // onboarding sheet, which is skipped; a known one does not wait for it.
  void sign_in(bool is_new, const std::string& name = "Ada", const std::string& address = email) {
    app::AuthModel& auth = *root.auth;
    auth.show(is_new ? app::AuthModel::Screen::createAccount : app::AuthModel::Screen::signIn);
    auth.displayName = name, auth.email = address, auth.password = password, auth.acceptedTerms = true;
    auth.submit();
    until([&] { return root.phase == app::AppModel::Phase::ready; });
    if (!is_new) return;
    until([&] { return window.hasSheet(); });
    window.sheet().press("onboarding-skip");
  }

  // A book in its window. `page` is that of the web engine.
  struct Reader {
    // The members go in reverse order: first the probe of the window, then the page in it, then
    // the model.
    std::shared_ptr<ReaderModel> model;
    std::shared_ptr<app::BookPage> page{};
    std::unique_ptr<Probe> window{};
    std::string place() const {  // the first words on the page
      const auto& now = model->position.peek();
      return now && now->locator.text ? now->locator.text->highlight : "";
    }
  };
  // Opens the book in a probe of 700 x 900 whose page is one of the real web engine, with its
  // widget inside pages_. It returns once place() has words, so callers can rely on a first
  // position.
  std::unique_ptr<Reader> read(const core::Id& book) {
    auto reader = std::make_unique<Reader>(library().reader(book));
    // Captures the bare pointer, since the Reader lives on the heap and keeps its address when the
    // unique_ptr goes to the caller. The page is kept there for run() and ask().
    const auto make = [this, reader = reader.get()](std::shared_ptr<interface::ReaderBook> opened) {
      reader->page = shell::makeBookPage(std::move(opened));
      auto* const widget = static_cast<QWidget*>(reader->page->makeWidget(&pages_));
      widget->resize(pages_.size());
      widget->show();
      return reader->page;
    };
    reader->window = std::make_unique<Probe>(app::ReaderWindow{reader->model, {.epub = make}}, view::Size{700, 900});
    until(*reader->window, [&] { return !reader->place().empty(); });
    return reader;
  }
  // Evaluates a script in the page and returns the result as JSON, so a string comes with its
  // quotes; "nothing" stands for a missing result.
  std::string ask(Reader& reader, const std::string& command) {
    std::optional<std::string> answer;
    reader.page->ask(command, [&](std::optional<std::string> json) { answer = json.value_or("nothing"); });
    until(*reader.window, [&] { return answer.has_value(); });
    return *answer;
  }
  // Takes the Reader over and holds it until the library has no open readers left; it is destroyed
  // on return.
  void close(std::unique_ptr<Reader> reader) {
    reader->window->press("Close Book");
    until([&] { return library().readers().empty(); });
  }

 private:
  shell::Computer computer_;
  service::Core core_;
  features::Features features_{core_};
  // Its place among the members matters: the probes, the models and pages_ are declared later and
  // thus go first, then the core is finished, and only after that are features_ and core_
  // destroyed.
  struct End {
    service::Core& core;
    ~End() { core.finish(); }
  } end_{core_};
  QWidget pages_;

 public:
  app::AppModel root{features_.clients(), computer_.surroundings()};
  app::LibraryModel& library() const { return *root.library.peek(); }
  Probe window{app::LibraryWindow{root}, {1200, 800}};
};

// Each paragraph opens with the name of the chapter and a number, as in "Highbury 7: it was", so
// the first words on a page tell where in the book it is.
std::string chapter(const std::string& name) {
  std::string text = "<html xmlns='http://www.w3.org/1999/xhtml'><body><h1>" + name + "</h1>";
  for (int i = 1; i <= 60; ++i)
    text += "<p>" + name + " " + std::to_string(i) + ": it was a delightful visit, and everybody spoke at once.</p>";
  return text + "</body></html>";
}

struct EndToEnd : testing::Test {
  support::Folder folder;
  core::SystemClock clock;
  local::LocalService service{folder / "service", clock};
  support::MemoryStore here, elsewhere;

  // Each call uses the same folder and store and so stands for the same computer.
  // start_elsewhere() has others of both and shares just the service.
  std::unique_ptr<Program> start() { return std::make_unique<Program>(service, clock, folder / "here", here); }
  std::unique_ptr<Program> start_elsewhere() {
    return std::make_unique<Program>(service, clock, folder / "elsewhere", elsewhere);
  }
  // Into the library of a new reader.
  core::Id import(Program& program) {
    core::write_file(folder / "emma.epub",
                     small_epub({chapter("Hartfield"), chapter("Highbury"), chapter("Randalls")}, {},
                                "<metadata><dc:title>Emma</dc:title><dc:creator>Jane Austen</dc:creator></metadata>"));
    program.sign_in(true);
    program.library().imports.importFiles({folder / "emma.epub"});
    program.see("Emma, Jane Austen");
    return program.library().browse.books->front().id;
  }
};

}  // namespace

TEST_F(EndToEnd, AnImportedBookIsGivenATitleThatStays) {
  auto program = start();
  import(*program);
  program->library().navigation.showInspector = true;
  program->window.press("Emma, Jane Austen").type("Title", "Emma Woodhouse").press("inspector-save");
  program->see("Emma Woodhouse, Jane Austen");
  // The first program must end before start() is called: a plain assignment would make the second
  // one while the first still used the same folder and store.
  program.reset();

  program = start();
  program->see("Emma Woodhouse, Jane Austen");
  EXPECT_FALSE(program->window.has("Emma, Jane Austen"));
}

TEST_F(EndToEnd, PlaceAndMarksAreFoundAgainHereAndElsewhereButNotByAnotherReader) {
  auto program = start();
  const core::Id book = import(*program);
  auto reader = program->read(book);
  reader->model->go({.spine = 1});
  program->until(*reader->window, [&] { return reader->place().starts_with("Highbury"); });
  // The page answers a key later, so this waits for other first words; without that, a second turn
  // could begin before the first had ended.
  const auto turn = [&] {
    const std::string before = reader->place();
    reader->window->key("PageDown");
    program->until(*reader->window, [&] { return reader->place() != before; });
  };
  turn(), turn();
  const std::string place = reader->place();

  // The second paragraph that begins on this page.
  reader->page->run(
      "getSelection().selectAllChildren([...document.querySelectorAll('p')].filter("
      "(p) => p.getBoundingClientRect().left >= 0)[1]); dispatchEvent(new MouseEvent('mouseup'))");
  program->until(*reader->window, [&] { return reader->window->has("reader-selection-bar"); });
  // This and the painted ranges below both come through ask() as JSON strings with quotes, so they
  // can be compared as they are.
  const std::string marked = program->ask(*reader, "getSelection().toString()");
  reader->window->press("Note");
  program->until(*reader->window, [&] { return reader->window->hasSheet(); });
  reader->window->sheet().type("Note", "Poor Miss Bates").press("Done");
  program->until(*reader->window, [&] { return !reader->window->hasSheet(); });

  // Opens the book anew and expects the old place, then the old mark: the text of the ranges
  // painted as notes must be the text that was selected.
  const auto is_as_left = [&](Program& program) {
    const auto reader = program.read(book);
    program.until(*reader->window, [&] { return reader->place() == place; });
    const char* const painted = "[...(CSS.highlights.get('qvl-hl-note') ?? [])].map(String).join()";
    program.until(*reader->window, [&] { return program.ask(*reader, painted) == marked; });
  };
  program->close(std::move(reader));
  is_as_left(*program);
  program.reset();
  program = start();
  program->see("Emma, Jane Austen");
  is_as_left(*program);
  program.reset();

  program = start_elsewhere();
  program->sign_in(false);
  program->see("Emma, Jane Austen");
  is_as_left(*program);

  // Somebody else has the computer, and the service is silent about their books.
  std::atomic<bool> is_asked = false;
  // Keeps up to ten requests for each path open until they are closed, so that the second reader's
  // library is still being fetched while the window is examined.
  for (const char* path : {"/v1/sync/ops", "/v1/sync/snapshot"})
    for (int i = 0; i < 10; ++i)
      service.answer_next("GET", path, [&](support::Visit& visit) {
        is_asked = true;
        visit.wait_until_closed();
      });
  program->library().account.signOut();
  program->until([&] { return program->root.phase == app::AppModel::Phase::signedOut; });
  // Runs in each turn of the loop from here on, so even a view that shows the first reader's name
  // or book for a moment fails the test.
  program->between = [&] {
    for (const char* text : {"Emma", "Austen", "Ada"})
      EXPECT_EQ(program->window.text().find(text), std::string::npos) << program->window.dump();
  };
  program->until([&] { return !program->root.auth->busy; });
  program->sign_in(true, "Ben", "ben@example.org");
  program->until([&] { return is_asked && program->library().account.user; });
  program->see("Fetching your library…");
}
