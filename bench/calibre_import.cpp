// What an import of a calibre library costs: its summary, the details of its books, the main thread meanwhile, and the
// whole of it over a slow line. bench_calibre_import [BOOKS]: so many go over that. By hand, try 320.
#include "core/features/library/calibre_import.h"

#include <sqlite3.h>

#include <atomic>

#include "bench/bench.h"
#include "bench/desk.h"
#include "bench/slow_line.h"
#include "core/base/files.h"
#include "core/interface/calibre.h"
#include "core/interface/library.h"
#include "local/sample/calibre.h"
#include "tests/core/features/desk.h"

namespace {

// Counts for all connections of the program together, whichever thread commits.
std::atomic<int> commits;

// SQLite calls this for each connection that is opened once `main` has registered it. The hook
// must return 0: any other value would turn the commit into a rollback.
int count_commits(sqlite3* database, const char**, const void*) {
  sqlite3_commit_hook(database, [](void*) { return ++commits, 0; }, nullptr);
  return SQLITE_OK;
}

void summary() {
  support::Desk desk;
  const auto library = local::sample::write_calibre(desk.folder.path, 1);
  // The sample brings the schema and book 1; the script adds books 2 to 20,000. They share one
  // folder and one file name, so no more files are needed. The join without a condition gives each
  // new book all tags of the sample.
  core::Database(library / "metadata.db", core::Database::Access::foreign).script(R"(
    WITH RECURSIVE n(i) AS (SELECT 2 UNION ALL SELECT i + 1 FROM n WHERE i < 20000)
    INSERT INTO books(id, title, path) SELECT i, 'The book number ' || i, 'Book (1)' FROM n;
    INSERT INTO data(book, format, name) SELECT id, 'EPUB', 'Book 1' FROM books WHERE id > 1;
    INSERT INTO books_authors_link(book, author) SELECT id, 1 FROM books WHERE id > 1;
    INSERT INTO books_tags_link(book, tag) SELECT books.id, tags.id FROM books, tags WHERE books.id > 1;
    INSERT INTO comments(book, text) SELECT id, hex(zeroblob(400)) FROM books WHERE id > 1;)");
  // Opening the library is the baseline: what the summary does beyond it may cost half as much
  // again.
  const double open = bench::best([&] { bench::keep(calibre::open(library, desk.folder / "scratch", {})); });
  const double ours = bench::best([&] { bench::keep(desk.get(desk.clients.calibre->calibreLibraryInfo(library))); });
  bench::report("summary of 20,000 calibre books", ours, open, 1.5);
}

// Counts transactions instead of time. With 10 tags and a read mark to a book, a commit for each
// single change would go far beyond the 2 that are wanted.
void details() {
  constexpr int count = 1000;
  support::Desk desk;
  std::vector<core::Id> books;
  for (int i = 0; i < count; ++i) books.push_back(desk.add_book({{"title", "From the file"}}));
  calibre::Book from{.metadata = {.title = "From calibre", .authors = {{"Ann Lee"}}}, .values = {{"read", true}}};
  for (int i = 0; i < 10; ++i) from.metadata.tags.push_back("Tag " + std::to_string(i));
  // Set back after the books were added, so that their own commits don't count.
  commits = 0;
  for (const core::Id& book : books)
    features::apply_calibre(*desk.core.accounts.current(), desk.clock, features::calibre_copy("", from, {"read"}),
                            book);
  std::printf("%-40s %10.2f transactions a book  (wanted: at most 2)\n", "details of 1,000 read books, 10 tags",
              commits / double(count));
}

// At each report the main thread looks up what a window would.
void main_thread() {
  support::Desk desk;
  const core::Id shown = desk.add_book({{"title", "Emma"}});
  double longest = 0;
  // Two look-ups, timed as one turn. `passed_here` includes the time for which the import makes
  // them wait.
  const auto turn = [&] {
    const double start = bench::passed_here();
    bench::keep(desk.clients.core->book(shown));
    bench::keep(desk.clients.core->pendingSummary());
    longest = std::max(longest, bench::passed_here() - start);
  };
  bool has_ended = false;
  int turns = 0;
  // The report is posted to the loop, so `turn` runs there and not inside the import's callback.
  // The loop below goes on until the import has ended, which keeps the captured locals alive for
  // it.
  desk.clients.calibre
      ->importCalibreLibrary(local::sample::write_calibre(desk.folder.path, 500), {"read", "date_read"}, false,
                             [&](interface::CalibreProgress) { desk.loop.post([&] { turn(), ++turns; }); })
      .start(std::make_shared<core::Caller>(desk.loop), [&](auto report) {
        if (desk.get(report).added != 500) throw std::runtime_error("not all books were imported");
        has_ended = true;
      });
  while (!has_ended) desk.loop.until([&, seen = turns] { return has_ended || turns > seen; });
  bench::report("longest turn in an import of 500 books", longest, 16);
}

// The service reads each book for a while, as a real one does. Beside the same files in bare requests.
void slow_line(int count) {
  using namespace std::chrono_literals;
  const core::SystemClock clock;
  const support::Folder folder;
  support::TestLoop loop;
  const auto library = local::sample::write_calibre(folder.path, count);
  local::LocalService service(folder / "service", clock);
  service.accept_token("token");
  // The names that the sample gives its files; the baseline below finds them by it as well.
  const auto name = [](int book) { return "Book " + std::to_string(book) + ".epub"; };
  for (int book = 1; book <= count; ++book) service.leave_book(name(book), model::BookStatus::pending);
  core::Workers reading;
  std::atomic<int> sent;
  // Goes around each request to the service, which is served first. After a "/complete" a worker
  // waits 1.5 seconds and then marks a book as ready, so the waiting holds up no answer.
  service.door = [&](local::Visit& visit, const std::function<void()>& serve) {
    serve();
    if (!visit.path.ends_with("/complete")) return;
    reading.start([&, book = ++sent](const core::Stop& stop) {
      clock.sleep(1500ms, stop);
      service.leave_book(name(book), model::BookStatus::ready);
    });
  };
  // The core knows only the address of the line, so all its requests take the slow way.
  const bench::SlowLine line(service.port());
  bench::SignedIn tokens{clock};
  service::Core core({line.url(), line.url(), folder / "data", false}, clock, tokens);
  const features::Features features(core);

  const double start = bench::passed();
  std::optional<std::uint32_t> added;
  // A failed import sets 0, so that the loop below ends then too and the check after it throws.
  features.clients()
      .calibre->importCalibreLibrary(library, {"read", "date_read"}, false, [](const interface::CalibreProgress&) {})
      .start(std::make_shared<core::Caller>(loop), [&](const auto& report) { added = report ? report->added : 0; });
  for (; !added; clock.sleep(1ms, {})) loop.run_steps();
  if (*added != static_cast<std::uint32_t>(count)) throw std::runtime_error("not all books were imported");
  // Taken before `finish`, so that closing down isn't part of it.
  const double ours = bench::passed() - start;
  core.finish();

  support::ScriptedServer storage([](support::Visit& visit) {
    // The body is read to its end before the answer, so that the whole file has to cross the line.
    std::ignore = visit.body();
    visit.answer(200);
  });
  const bench::SlowLine bare(*net::Url::parse(storage.url())->port);
  net::Network network(clock);
  const net::Client client(network);
  // Wall time, as most of this is waiting for the line, and one run only, because each takes long.
  // The files go one after another.
  const double plain = bench::best(
      [&] {
        for (int book = 1; book <= count; ++book) {
          const auto file = library / ("Book (" + std::to_string(book) + ")") / name(book);
          bench::keep(client.send({.method = "PUT", .url = bare.url(), .body = core::read_file(file, 1 << 24)}, {}));
        }
      },
      1, bench::passed);
  // The baseline gets the 1500 ms of one book's reading on top, since no import can end before
  // that. It is added once, not for each book: the readings may overlap.
  bench::report("calibre's books over a slow line", ours, plain + 1500, 4);
}

}  // namespace

int main(int argument_count, char** arguments) {
  // Must come before the first database is opened, as SQLite runs it only for connections opened
  // later. Without it `details` would count no commits.
  sqlite3_auto_extension(reinterpret_cast<void (*)()>(count_commits));
  summary();
  details();
  main_thread();
  slow_line(argument_count > 1 ? std::atoi(arguments[1]) : 40);
}
