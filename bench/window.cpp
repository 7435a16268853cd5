// The library's window over the real core, with few books and with many.
#include <QApplication>
#include <QTimer>
#include <random>

#include "app/shell/desktop.h"
#include "app/shell/main_loop.h"
#include "app/ui/design/icons.h"
#include "app/ui/devices/model.h"
#include "app/ui/highlights/model.h"
#include "app/ui/library/phone_navigator.h"
#include "app/ui/program/views.h"
#include "app/ui/reading/board_model.h"
#include "app/ui/window/palette.h"
#include "bench/bench.h"
#include "core/base/files.h"
#include "core/features/features.h"
#include "core/interface/account.h"
#include "core/interface/library.h"
#include "core/interface/reading.h"
#include "core/interface/social.h"
#include "core/model/account/onboarding.h"
#include "core/model/account/session.h"
#include "core/sync/op.h"
#include "local/readers/hub.h"
#include "local/service.h"
#include "tests/core/convert/small_epub.h"
#include "tests/support/folder.h"
#include "tests/support/token_store.h"
#include "view/icons.h"
#include "view/input.h"
#include "view/qt/services.h"
#include "view/qt/surface.h"
#include "view/qt/window.h"

namespace {

constexpr int few = 500, many = 50'000, files = 100, covers = 1'500;

// The window and the core work at once, so this is the time that passes.
template <class Body>
double least(const Body& body) {
  return bench::best(body, 100, bench::passed);
}

// Runs from its creation; start() sets it back to zero.
struct Watch {
  double begin = bench::passed();
  void start() { begin = bench::passed(); }
};
double milliseconds(const Watch& since) { return bench::passed() - since.begin; }

// Knows how long the main loop was busy at a stretch.
class Application final : public QApplication {
 public:
  using QApplication::QApplication;
  // Grows until someone resets it, so callers set it to 0 right before the part they measure.
  double longest_turn = 0;  // ms

 private:
  // An event can send others while it is handled. Those inner calls pass straight through, and
  // their time counts for the outermost one: 12 ms with a nested event of 5 ms in it is one turn
  // of 12. The benchmarks call processEvents from main, outside of any event, so each event
  // delivered there is a turn of its own.
  bool notify(QObject* to, QEvent* event) override {
    if (is_within_) return QApplication::notify(to, event);
    is_within_ = true;
    const double begin = bench::passed_here();
    const bool taken = QApplication::notify(to, event);
    longest_turn = std::max(longest_turn, bench::passed_here() - begin);
    is_within_ = false;
    return taken;
  }
  bool is_within_ = false;
};

// Sleeps until the next event and then looks again. Whatever makes the condition true must
// therefore also wake the main loop, or this waits forever. A condition that already holds returns
// at once.
void until(const std::function<bool()>& there) {
  while (!there()) QApplication::processEvents(QEventLoop::WaitForMoreEvents);
}

// Makes a core call look synchronous while the main loop goes on turning, which also delivers the
// answer. A failed call is thrown as core::Failure.
template <class T>
T wait(core::Call<T> call) {
  std::optional<core::Result<T>> answer;
  // Declared after `answer`, so it is destroyed first: its callback writes into that variable.
  app::Job job;
  job.run(std::move(call), [&](core::Result<T> result) { answer = std::move(result); });
  until([&] { return answer.has_value(); });
  if (!*answer) throw core::Failure(answer->error());
  // The first star opens the optional, the second the result; the move spares a copy of long
  // lists.
  return **std::move(answer);
}

// A signed-in reader's data folder.
struct Reader {
  // Stores a session before any Core is opened, so the program starts signed in. Its token is the
  // same "token" that the service is told to accept in main.
  explicit Reader(const local::LocalService& service) : service(service) {
    store.session =
        json::encode(model::StoredSession{{"token", {}, {}, 2'000'000'000, "Bearer"}, {}, core::Id::random()});
  }

  void add_books(int count, const std::string& cover = {});  // by some 20,000 authors, when they are many

  // Only a reference: the service must outlive the reader.
  const local::LocalService& service;
  // The folder and the session store belong to the reader, not to the program, so one Program
  // after another opens the same books. Two should not be alive on it at once; the blocks in main
  // see to that.
  const support::Folder folder;
  const core::SystemClock clock;
  support::MemoryStore store;
  std::unique_ptr<local::Hub> hub;  // null: no e-readers
};

// The members build on each other in this order: the features take the core, and the client comes
// from the features. Whether the reader has a hub is decided here, once, so a hub must be set
// before a Core or a Program is made.
struct Core {
  explicit Core(Reader& reader)
      : core({reader.service.url(), reader.service.issuer(), reader.folder.path, false}, reader.clock, reader.store),
        features(reader.hub ? features::Features(core, reader.hub->backend())
                            : features::Features(core, [](auto&, auto&) { return api_client::Bearer{"token"}; })) {}
  // Runs before the members are destroyed, so the core is finished while the features still exist.
  ~Core() { core.finish(); }
  service::Core core;
  const features::Features features;
  interface::CoreClient& client = *features.clients().core;
};

// Puts the books into the cache as operations that seem to come from the service, without any
// traffic. It opens a Core of its own and closes it on return, so a Program can open the folder
// afterwards.
void Reader::add_books(int count, const std::string& cover) {
  Core open(*this);
  wait(open.features.clients().account->finishOnboarding(model::onboarding_version));  // or its sheet is measured too
  cache::Cache& cache = *open.core.accounts.current()->cache;
  // One picture is stored for all books; the rows in `meta` below point to it.
  if (!cover.empty()) cache.put_blob(cover, cache::BlobKind::thumbnail, {});
  // The fixed seed gives the same titles and authors in each run; the ids are random all the same.
  std::mt19937 random(1);
  // Joins `number` words, each one of `of` different ones. Two words out of 150 make 22,500
  // possible authors, and 50,000 draws hit some 20,000 of them. The texts are drawn in the order
  // in which the braces list them, so a reordering changes the data.
  const auto words = [&](int number, unsigned of) {
    std::string text;
    while (number-- > 0) (text += text.empty() ? "" : " ") += "word" + std::to_string(random() % of);
    return text;
  };
  std::vector<model::SyncOp> ops;
  core::Database plain(open.core.accounts.current()->folder / "library.sqlite3");
  // Holds for this connection alone. Each insert below is a transaction of its own, and would
  // otherwise wait for the disk.
  plain.script("PRAGMA synchronous = OFF");
  for (int i = 1; i <= count; ++i) {
    json::Value::Object fields{
        {"metadata", json::Value::Object{{"title", words(3, 10'000)},
                                         {"authors", json::Value::List{json::Value::Object{{"name", words(2, 150)}}}},
                                         {"description", words(50, 10'000)}}},
        {"status", "ready"}};
    // Each book gets a version of its own from its number, and the row in `meta` leads from that
    // version to the hash of the one shared picture. So 1,500 books have 1,500 different covers by
    // name, but one blob.
    if (!cover.empty()) {
      const std::string version = core::hex(core::blake3(std::to_string(i)));
      fields["blake3"] = version;
      fields["cover"] = json::Value::Object{{"blake3", version}};
      plain.run("INSERT INTO meta(key, value) VALUES (?, ?)", "cover.thumbnail." + version,
                core::hex(core::blake3(cover)));
    }
    // Moves the fields out, so everything that belongs to the book has to be set above.
    model::SyncOp op = core::sync::create("book", core::Id::random().text(), std::move(fields));
    op.op_id = core::Id::random();
    // The time grows by one with each book, so the operations have a definite order.
    op.hlc = model::Hlc{1'600'000'000'000 + std::uint64_t(i), 0, "service"}.text();
    ops.push_back(std::move(op));
    // Applies them in batches, so that not all are held in memory: 50,000 books go in five, 500 in
    // one by the second condition.
    if (ops.size() == 10'000 || i == count) {
      cache.apply_remote(ops, "0");
      ops.clear();
    }
  }
}

// Notes how much memory the pictures take that are still in use.
class Decoder final : public view::Decoder {
 public:
  // Passes the request on and counts the picture before the caller gets it. The callback keeps
  // `this`, so the decoder has to outlive the requests.
  std::function<void()> file(const std::string& path, view::Size most, double aspect, Answer answer) override {
    return inner_->file(path, most, aspect, [this, answer = std::move(answer)](const view::Decoded& decoded) {
      // Four bytes a pixel: a picture of 400 by 600 counts as 960,000.
      const double bytes = decoded.size.w * decoded.size.h * 4;
      all += bytes;
      // A weak pointer, because a strong one would keep alive the very pictures whose release is
      // measured.
      pictures_.emplace_back(decoded.picture, bytes);
      answer(decoded);
    });
  }
  // Pictures decoded from memory are passed on without being counted.
  std::function<void()> bytes(std::string data, view::Size most, Answer answer) override {
    return inner_->bytes(std::move(data), most, std::move(answer));
  }
  // Forgets the pictures that nobody holds any more, then adds up the rest.
  double in_use() {
    std::erase_if(pictures_, [](const auto& picture) { return picture.first.expired(); });
    double sum = 0;
    for (const auto& [picture, bytes] : pictures_) sum += bytes;
    return sum;
  }
  // Bytes of all pictures ever decoded from files. It never shrinks, and a picture decoded twice
  // counts twice; main scrolls until it stops growing.
  double all = 0;

 private:
  const std::unique_ptr<view::Decoder> inner_ = view::makeDecoder();
  std::vector<std::pair<std::weak_ptr<const view::Bitmap>, double>> pictures_;
};

// The program from its start.
struct Program {
  // By the time the body runs, the members below have opened the core and built the window. It
  // shows and draws the window, notes the work so far in `drawn`, and then waits for the books and
  // draws again.
  explicit Program(Reader& reader, bool at_timeline = false, bool on_phone = false)
      : computer(reader.folder.path, reader.clock), open(reader), at_timeline(at_timeline), on_phone(on_phone) {
    window.widget()->show();
    draw();
    drawn = bench::work_here() - before;
    // At the timeline nothing waits for the books; who needs them waits for them itself, as
    // scroll_on_phone does.
    if (at_timeline) return;
    // The version lets an empty library through, which never gets a first book. The import in main
    // starts with one.
    until([&] { return !library.browse.books->empty() || library.browse.version > 1; });
    draw();
  }
  view::SurfaceWidget& surface() { return static_cast<view::SurfaceWidget&>(*window.widget()); }
  // Waits until the surface has nothing left to do, so the picture shows the state after the last
  // change. Keeping the result makes sure that the drawing isn't optimized away.
  void draw() {
    until([&] { return surface().idle(); });
    bench::keep(surface().picture());
  }

  // Members are initialized in the order of their declaration, so this must stay first: the time
  // then covers all that follows, from opening the core to building the window.
  const Watch start = [] {
    QApplication::processEvents();  // frees the lists that an earlier one has left
    return Watch();
  }();
  const double before = bench::work_here();
  double drawn = 0;  // the main thread's work until there is a window, with or without books
  shell::Computer computer;
  Core open;
  const bool at_timeline, on_phone;
  Decoder decoder;
  // On the same clock as `time`, so the two can be subtracted.
  double asked = 0;  // when the last pause after typing ended
  Watch time;
  // Hands the app its timers and notes when a pause of 100 ms ends, the one that follows typing.
  // search() takes that moment off: a pause that ends at 100 ms and a list drawn at 130 ms give an
  // answer of 30 ms.
  const app::Surroundings surroundings{[this](std::chrono::milliseconds pause, const app::Action& step) {
                                         QTimer::singleShot(pause, [this, pause, step] {
                                           if (pause == std::chrono::milliseconds(100)) asked = milliseconds(time);
                                           step();
                                         });
                                       },
                                       computer.surroundings().clock, computer.surroundings().desktop, decoder,
                                       computer.surroundings().preferences};
  // Takes references to members above, so it must be declared after them; the window below shows
  // it and is destroyed before it.
  app::AppModel root{open.features.clients(), surroundings, {.isPhone = on_phone}};
  app::LibraryModel& library = *root.library.peek();
  // The navigation is set before the window is built, so the first drawing already shows the place
  // that is measured.
  view::Window window{[this] {
                        if (!at_timeline) library.navigation.goTo({});
                        return app::LibraryWindow{root};
                      }(),
                      on_phone ? view::Size{390, 844} : view::Size{1280, 820}};
};

// Compares the time from the end of the typing pause to the drawn list with that of the bare query
// in the core.
void search(Application& application, Program& program) {
  app::Browse& browse = program.library.browse;
  // Notes the version before it sets the query. Read afterwards, it could already be the new one,
  // and the wait would never end.
  const auto list = [&](const std::string& typed) {
    const int before = browse.version.peek();
    browse.query = typed;
    until([&] { return browse.version.peek() != before; });
    program.draw();
  };
  // Starts from the complete list, so that loading it doesn't run into the first search.
  until([&] { return browse.books->size() == browse.count; });
  program.time.start();
  for (const std::string typed : {"w", "word123 word4"}) {
    std::size_t found = 0;
    const double query = least([&] { found = wait(program.open.client.browse({}, typed, {})).size(); });
    // Larger than any time to be expected, so the first run always replaces it.
    double answer = 1e9, turn = 1e9;
    for (int run = 0; run < 3; ++run) {
      application.longest_turn = 0;
      list(typed);
      answer = std::min(answer, milliseconds(program.time) - program.asked);
      turn = std::min(turn, application.longest_turn);
      // Back to the whole list, so that each run really changes the query.
      list("");
      wait(program.open.client.browse({}, "", {}));  // until the core has rest
    }
    bench::report(("search for " + typed + ", " + std::to_string(found) + " found").c_str(), answer, query, 1.5);
    bench::report("    longest turn of the main loop", turn, 16);
  }
}

// The two numbers cover different spans: the longest turn is reset before the palette opens and
// includes that, while the watch starts once it is open and times the typing alone.
void palette(Application& application, Program& program) {
  app::Palette& palette = program.library.get<app::Palette>();
  const auto rest = [&] { until([&] { return program.surface().idle(); }); };
  // The label below states the number of authors, and the palette should search with all of them
  // loaded.
  until([&] { return !program.library.browse.authors->empty(); });
  const std::string typed = "w";
  const double query = least([&] { bench::keep(wait(program.open.client.search(typed))); });
  double answer = 1e9, turn = 1e9;
  for (int run = 0; run < 5; ++run) {
    application.longest_turn = 0;
    palette.shown = true;
    rest();
    program.time.start();
    palette.text = typed;
    until([&] { return !palette.books->empty(); });
    rest();
    answer = std::min(answer, milliseconds(program.time));
    turn = std::min(turn, application.longest_turn);
    palette.shown = false;
    rest();
  }
  const std::string authors = std::to_string(program.library.browse.authors->size());
  bench::report(("palette, " + authors + " authors").c_str(), answer, query, 1.5);
  bench::report("    longest turn, with its opening", turn, 16);
}

// Gives the library's books more highlights, and shows all of them.
app::HighlightsModel& show_highlights(Program& program, int count) {
  // Writes into the cache of the running program, in the way that add_books does for books, and
  // then has the model read it.
  cache::Cache& cache = *program.open.core.accounts.current()->cache;
  const auto books = wait(program.open.client.listBooks({}));
  std::mt19937 random(1);
  std::vector<model::SyncOp> ops;
  for (int i = 1; i <= count; ++i) {
    const std::string id = core::Id::random().text();
    std::string text;
    // Each text has 25 words, each one of 10,000.
    for (int word = 0; word < 25; ++word) text += "word" + std::to_string(random() % 10'000) + ' ';
    model::SyncOp& op = ops.emplace_back(
        core::sync::create("highlight", id,
                           json::Value::Object{{"source", "manual"},
                                               {"source_key", id},
                                               {"kind", "highlight"},
                                               {"text", text},
                                               {"book_id", books[random() % books.size()].id.text()}}));
    op.op_id = core::Id::random();
    op.hlc = model::Hlc{1'600'000'000'000 + std::uint64_t(i), 0, "service"}.text();
    // Hands over the full batch and leaves an empty vector for the next one. 49,800 highlights go
    // in four batches of 10,000 and one of 9,800.
    if (ops.size() == 10'000 || i == count) cache.apply_remote(std::exchange(ops, {}), "0");
  }
  app::HighlightsModel& model = program.library.get<app::HighlightsModel>();
  program.library.navigation.goTo(app::highlightsItem({}));
  program.draw();
  model.reload();
  // The total may exceed `count`, since highlights from an earlier call remain. The items must
  // have caught up with it too, or the scrolling would begin on a part of the list.
  until([&] { return model.summary->total >= std::size_t(count) && model.items->size() == model.summary->total; });
  program.draw();
  return model;
}

// Counts the element itself and everything below it, so a leaf gives 1.
double views_in(const view::Element& element) {
  double count = 1;
  for (const auto& child : element.children) count += views_in(*child);
  return count;
}

// Counts the views alive after the same scrolling with 200 and with 50,000 highlights, then times
// a search among the many. If every highlight kept its view, the first comparison would grow with
// the list.
void highlights(Application& application, Program& program) {
  const auto views_after_scrolling = [&] {
    // Draws after each step, as the user would see it, so that views come and go along the way
    // over 12,000 points.
    for (int step = 0; step < 20; ++step) program.window.tree().input().wheel({400, 400}, 0, 600), program.draw();
    return views_in(program.window.tree().root());
  };
  show_highlights(program, 200);
  const double with_few = views_after_scrolling();
  // Adds to the 200 that are already there, which makes 50,000.
  app::HighlightsModel& model = show_highlights(program, 50'000 - 200);
  std::printf("%-40s %10.0f     baseline %10.0f     (wanted: at most 2 x)\n", "views of 50,000 highlights beside 200",
              views_after_scrolling(), with_few);

  const std::string typed = "word12";
  std::size_t found = 0;
  // The core's own answer also tells how many items the wait below has to see.
  const double query = least([&] { found = wait(model.client.highlights({.search = typed})).size(); });
  double answer = 1e9, turn = 1e9;
  for (int run = 0; run < 3; ++run) {
    application.longest_turn = 0;
    program.time.start();
    model.search = typed;
    until([&] { return model.items->size() == found; });
    program.draw();
    answer = std::min(answer, milliseconds(program.time));
    turn = std::min(turn, application.longest_turn);
    // The texts consist of "word" and a number, so this finds none. Each later run starts from an
    // empty list and can't end on the items of the one before.
    model.search = "nothing";
    until([&] { return model.items->empty(); });
    program.draw();
  }
  bench::report(("highlights with " + typed + ", " + std::to_string(found)).c_str(), answer, query, 1.5);
  bench::report("    longest turn of the main loop", turn, 16);
}

// How many views are alive far down in the column "No status".
double scroll_board(Program& program) {
  program.library.navigation.selection = app::SidebarItem{app::boardKind};
  // At the usual width of 1280 the wheel's point at x = 1450 would lie outside of the window.
  program.window.widget()->resize(1700, 820);
  until([&] { return program.library.get<app::ReadingBoardModel>().isLoaded.peek(); });
  // Draws before each step, so the wheel meets a board that is already laid out; the last step is
  // drawn after the loop.
  for (int step = 0; step < 10; ++step) program.draw(), program.window.tree().input().wheel({1450, 400}, 0, 600);
  program.draw();
  return views_in(program.window.tree().root());
}

// Expects a library whose board has cards. It times the opening from another page, then the moving
// of a card, each as the least of five runs.
void board(Application& application, Program& program) {
  app::ReadingBoardModel& board = program.library.get<app::ReadingBoardModel>();
  interface::ReadingClient& client = *program.library.clients.reading;
  const double alone = least([&] { bench::keep(wait(client.readingBoard({}))); });
  double open = 1e9, turn = 1e9;
  for (int run = 0; run < 5; ++run) {
    // Leaves the board first; selecting it again below would otherwise change nothing.
    program.library.navigation.selection = app::SidebarItem{app::SidebarItem::suggestions};
    program.draw();
    wait(client.readingBoard({}));  // until the core has rest
    // Set back by hand, because it is still true from the last visit and the wait below would
    // return before the new answer.
    board.isLoaded = false;
    application.longest_turn = 0;
    program.time.start();
    program.library.navigation.selection = app::SidebarItem{app::boardKind};
    until([&] { return board.isLoaded.peek(); });
    program.draw();
    open = std::min(open, milliseconds(program.time));
    turn = std::min(turn, application.longest_turn);
  }
  bench::report("open the board", open, alone, 1.5);
  bench::report("    longest turn of the main loop", turn, 16);
  double moved = 1e9;
  for (int run = 0; run < 5; ++run) {
    program.time.start();
    // Takes whichever card is first in the last column at that moment.
    board.move(core::Id(board.columns.peek().back().cards.front().id), model::Shelf::read);
    program.draw();
    moved = std::min(moved, milliseconds(program.time));
  }
  bench::report("    until a moved card is drawn", moved, 16);
}

// What a step takes, drawn, on the phone's screen that `route` leads to.
double scroll_step(Program& program, const app::PhoneRoute& route) {
  // Ten steps down and ten back up, so each run of `best` begins where the last one ended; the sum
  // is divided by the steps.
  constexpr int steps = 20;
  app::PhoneNavigator& phone = *program.library.navigation.phone;
  // Cuts the tab's path before it shows the route, so the two routes measured on one program don't
  // pile up.
  phone.cut(app::PhoneTab::library, 0);
  phone.show(route, app::PhoneTab::library);
  program.draw();
  const auto scroll = [&](double by) { program.window.tree().input().wheel({200, 400}, 0, by), program.draw(); };
  return bench::best([&] {
           for (int step = 0; step < steps; ++step) scroll(step < steps / 2 ? 200 : -200);
         }) /
         steps;
}

// Runs the same steps in two programs, one after the other; the first is closed before the second
// opens. The numbers of authors are returned for the label.
void scroll_on_phone(Reader& hundred, Reader& large) {
  const auto steps = [](Reader& reader) {
    Program program(reader, true, true);
    const app::Browse& browse = program.library.browse;
    // The count must be above 0, since before the first answer an empty list would equal a count
    // of 0 and pass as complete.
    until([&] { return !browse.authors->empty() && browse.count > 0u && browse.books->size() == browse.count; });
    return std::tuple(scroll_step(program, app::route::Books{}),
                      scroll_step(program, app::route::Facets{app::PhoneFacetKind::authors}), browse.authors->size());
  };
  const auto [few_books, few_authors, few_names] = steps(hundred);
  const auto [books, authors, names] = steps(large);
  bench::report("phone's scroll step, 50,000 beside 100", books, few_books, 2);
  bench::report(("    " + std::to_string(names) + " authors beside " + std::to_string(few_names)).c_str(), authors,
                few_authors, 3);
}

// Each book has its number in the title and in the text, so no two files are the same.
std::vector<std::string> write_books(const std::filesystem::path& folder, int count) {
  std::vector<std::string> paths;
  for (int i = 0; i < count; ++i) {
    const std::string title = "Book " + std::to_string(i);
    paths.push_back(folder / (title + ".epub"));
    core::write_file(paths.back(), small_epub({"<html><body><p>" + title + "</p></body></html>"}, {},
                                              "<metadata><dc:title>" + title + "</dc:title></metadata>"));
  }
  return paths;
}

// Plugs in an e-reader with so many books, and waits until it is ready. Gives its id.
std::string plug(Reader& reader, interface::DeviceClient& client, int books) {
  local::ReaderKind kind = local::generic_reader();
  // Replaces what the kind would put on the reader, so it holds just the books written here.
  kind.fill = [](const std::filesystem::path&) {};
  // The books are written before the reader is plugged in, so the listing that makes it ready
  // finds all of them.
  std::filesystem::create_directories(reader.folder / "e-reader/main/Books");
  write_books(reader.folder / "e-reader/main/Books", books);
  app::Job job;
  job.run(client.start(), [](const auto&) {});
  const auto listening = client.onChange([](interface::DevicesChanged) {});  // wakes the loop
  const std::string id = reader.hub->readers.plug(kind, reader.folder / "e-reader");
  until([&] { return !client.devices().empty() && client.devices()[0].state == model::DeviceState::ready; });
  return id;
}

// With the inspector open, which says where the book is.
void click(Application& application, Reader& reader) {
  // Set before the program is made, because Core chooses its backend when it is constructed.
  reader.hub = std::make_unique<local::Hub>(reader.folder.path);
  Program program(reader);
  app::Browse& browse = program.library.browse;
  app::DevicesModel& devices = *app::devicesOf(program.library);
  until([&] { return browse.books->size() == browse.count; });
  program.library.navigation.showInspector = true;
  // Goes on counting from one round to the next, through the first eight books. A round of 20 ends
  // on index 3 and the next begins at 4, so each click selects another book.
  std::size_t next = 0;
  const auto twenty = [&] {
    for (int i = 0; i < 20; ++i) {
      browse.selectedBooks = app::Ids{(*browse.books)[next++ % 8].id.text()};
      program.draw();
    }
  };
  const auto clicks = [&] { return bench::best(twenty, 100, bench::work_here); };  // the core goes on listing the books
  // Measured before the reader is plugged in, in the same program, so the reader is the difference
  // between the two.
  const double without = clicks();
  const std::string id = plug(reader, *program.library.clients.devices, 2'000);
  // Otherwise the program could begin to copy the large library to the reader during the
  // measurement.
  devices.setAutoAddBooks(false, id);
  // Waits until the details of all 2,000 books are there and no transfer or sync is running, as
  // these would share the main loop with the clicks.
  until([&] { return devices.details->size() == 2'000 && !devices.running() && !program.library.sync.isSyncing; });
  bench::report("20 clicks, with an e-reader", clicks(), without, 1.5);

  const app::ReadingBoardModel& board = program.library.get<app::ReadingBoardModel>();
  double turn = 1e9, alone = 1e9;
  for (int run = 0; run < 5; ++run) {
    application.longest_turn = 0;
    twenty();
    // The longest turn of clicks with nothing else going on, as the baseline for those during a
    // reload.
    alone = std::min(alone, application.longest_turn);
    // Both numbers are noted before the reload. The wait below ends when the list and the board
    // have both been read again.
    const int list = browse.version.peek(), answer = board.answers.peek();
    application.longest_turn = 0;
    program.library.reload();
    twenty();
    until([&] { return browse.version.peek() != list && board.answers.peek() != answer; });
    program.draw();
    turn = std::min(turn, application.longest_turn);
  }
  bench::report("    longest turn, with all read anew", turn, alone, 4);
}

}  // namespace

int main(int count, char** arguments) {
  // Writes out each line as it is finished, even into a pipe or a file, so results appear during a
  // long run.
  std::setvbuf(stdout, nullptr, _IOLBF, 0);
  Application application(count, arguments);
  view::setIcons(app::icon);
  shell::MainLoop loop;
  const support::Folder folder;
  const core::SystemClock clock;
  // Gives each service a folder of its own below the common one, and has it accept the token that
  // the readers carry.
  const auto serve = [&](const std::string& name) {
    auto service = std::make_unique<local::LocalService>(folder / name, clock);
    service->accept_token("token");
    return service;
  };
  const auto service = serve("service");

  // The large library is used again further down and keeps what is added to it: after
  // highlights(), its later programs have 50,000 highlights too.
  Reader small(*service), large(*service);
  small.add_books(few);
  large.add_books(many);
  // Keeps the least of all runs. The program is closed at the end of again(), so the next one can
  // open the folder.
  struct Start {
    double window = 1e9, books = 1e9;
    void again(Reader& reader, bool at_timeline = false, bool on_phone = false) {
      const Program program(reader, at_timeline, on_phone);
      window = std::min(window, program.drawn);
      books = std::min(books, milliseconds(program.start));
    }
  };
  Start with_few, with_many, on_phone;
  // Takes the three kinds in turn, two rounds of three runs each, so a slow spell has to hit both
  // rounds of a kind to distort its result.
  for (int turn = 0; turn < 2; ++turn) {
    const auto each = [](const auto& again) {  // the first frees what another one has left
      for (int run = 0; run < 3; ++run) again();
    };
    each([&] { with_few.again(small); });
    each([&] { with_many.again(large); });
    each([&] { on_phone.again(large, true, true); });
  }
  bench::report("first window, 50,000 books", with_many.window, 40);
  bench::report("    with books in it, beside 500", with_many.books, with_few.books, 2);
  bench::report("    a phone's", on_phone.window, 40);

  Reader hundred(*service);
  hundred.add_books(100);
  scroll_on_phone(hundred, large);

  {
    // A service of its own, so the sample world doesn't mix with the readers above.
    const auto world = serve("timeline");
    world->add_sample_world();
    Reader follower(*world);
    follower.add_books(few);
    {
      // Fetches the feed once, so the follower's folder has a stored timeline. The block closes
      // this core before the programs below open the same folder.
      Core core(follower);
      interface::SocialClient& social = *core.features.clients().social;
      wait(social.saveProfile({"ada_king", "Ada King", "", model::AccountVisibility::public_}));
      for (const char* handle : {"mira_reads", "tomas_v"}) wait(social.follow(handle));
      wait(social.feed({}));
    }
    Start at_timeline;
    for (int run = 0; run < 10; ++run) {
      // Holds back the answer to the next feed request until the connection closes, so the window
      // can't get its timeline from the service. Set anew for each run, as it counts for one
      // request.
      world->answer_next("GET", "/v1/social/feed/all", [](auto& visit) { visit.wait_until_closed(); });
      at_timeline.again(follower, true);
    }
    bench::report("first window, stored timeline", at_timeline.window, 40);
  }

  {
    // One program serves all three. The highlights come last, since they fill the library further
    // and leave the list of books.
    Program program(large);
    search(application, program);
    palette(application, program);
    highlights(application, program);
  }

  click(application, large);

  {
    Reader short_board(*service);
    short_board.add_books(200);
    // The function wants a program it can change, which a plain temporary can't be bound to;
    // through the pointer it can. It is closed at the end of this line, before the large one
    // opens.
    const double with_200 = scroll_board(*std::make_unique<Program>(short_board));
    Program program(large);
    const double with_all = scroll_board(program);
    std::printf("%-40s %10.0f     with 200 cards %.0f  (wanted: at most 2 x)%s\n", "views of the board, 50,000 cards",
                with_all, with_200, with_all > 2 * with_200 ? "  MORE" : "");
    board(application, program);
  }

  const std::vector<std::string> books = write_books(folder.path, files);
  double alone = 1e9, with_window = 1e9;
  for (int run = 0; run < 3; ++run) {
    Watch time;
    {
      // A new service and an empty reader in each run, so no book is known from an earlier import.
      const auto empty = serve("without window " + std::to_string(run));
      Reader reader(*empty);
      Core core(reader);
      // Started again once the core is open, so that opening it doesn't count. The window's run
      // below does the same.
      time.start();
      for (const std::string& book : books) wait(core.client.importFile(book, [](const model::Progress&) {}));
      wait(core.client.sync([](const model::Progress&) {}));
      alone = std::min(alone, milliseconds(time));
    }
    const auto empty = serve("with window " + std::to_string(run));
    Reader reader(*empty);
    Program program(reader);
    time.start();
    program.library.imports.importFiles(books);
    // Ends when the list holds every imported book; the drawing after it is part of the time.
    until([&] { return program.library.browse.books->size() == books.size(); });
    program.draw();
    with_window = std::min(with_window, milliseconds(time));
  }
  bench::report("import of 100 files", with_window, alone, 1.5);

  QImage picture(400, 600, QImage::Format_RGB32);
  picture.fill(Qt::darkCyan);
  picture.save(QString::fromStdString(folder / "cover.png"));
  Reader collector(*service);
  // The file is read up to 1 MiB, and all 1,500 books share it as their cover.
  collector.add_books(covers, core::read_file(folder / "cover.png", 1 << 20));
  Program program(collector);
  double most = 0;
  // Starts at -1, so the loop runs at least once even if nothing has been decoded yet. It ends
  // after a step that adds nothing to `all`, which at the end of the list is the case.
  for (double before = -1; before != program.decoder.all;) {  // until nothing new comes into sight
    before = program.decoder.all;
    program.window.tree().input().wheel({800, 400}, 0, 600);
    program.draw();
    while (view::decoding()) QApplication::processEvents(QEventLoop::WaitForMoreEvents);
    program.draw();
    // The peak over all steps, taken once the decoding has finished and the pictures are drawn.
    most = std::max(most, program.decoder.in_use());
  }
  // For comparison, 1,500 covers kept at their full 400 by 600 would take 1,440,000,000 bytes,
  // about 1,373 MB in this unit.
  std::printf("%-40s %10.1f MB  all of them %10.1f MB  (wanted: at most 256 MB)%s\n", "pictures of 1,500 covers",
              most / (1 << 20), program.decoder.all / (1 << 20), most > 256 << 20 ? "  LARGER" : "");
}
