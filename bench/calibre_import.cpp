// What an import of a calibre library costs: its summary, the details of its books, and the main thread meanwhile.
#include "core/features/library/calibre_import.h"

#include <sqlite3.h>

#include <atomic>

#include "bench/bench.h"
#include "core/base/files.h"
#include "core/interface/calibre.h"
#include "core/interface/library.h"
#include "local/sample/calibre.h"
#include "tests/core/features/desk.h"

namespace {

std::atomic<int> commits;

int count_commits(sqlite3* database, const char**, const void*) {
  sqlite3_commit_hook(database, [](void*) { return ++commits, 0; }, nullptr);
  return SQLITE_OK;
}

void summary() {
  support::Desk desk;
  const auto library = local::sample::write_calibre(desk.folder.path, 1);
  core::Database(library / "metadata.db", core::Database::Access::foreign).script(R"(
    WITH RECURSIVE n(i) AS (SELECT 2 UNION ALL SELECT i + 1 FROM n WHERE i < 20000)
    INSERT INTO books(id, title, path) SELECT i, 'The book number ' || i, 'Book (1)' FROM n;
    INSERT INTO data(book, format, name) SELECT id, 'EPUB', 'Book 1' FROM books WHERE id > 1;
    INSERT INTO books_authors_link(book, author) SELECT id, 1 FROM books WHERE id > 1;
    INSERT INTO books_tags_link(book, tag) SELECT books.id, tags.id FROM books, tags WHERE books.id > 1;
    INSERT INTO comments(book, text) SELECT id, hex(zeroblob(400)) FROM books WHERE id > 1;)");
  const double open = bench::best([&] { bench::keep(calibre::open(library, desk.folder / "scratch", {})); });
  const double ours = bench::best([&] { bench::keep(desk.get(desk.clients.calibre->calibreLibraryInfo(library))); });
  bench::report("summary of 20,000 calibre books", ours, open, 1.5);
}

void details() {
  constexpr int count = 1000;
  support::Desk desk;
  std::vector<core::Id> books;
  for (int i = 0; i < count; ++i) books.push_back(desk.add_book({{"title", "From the file"}}));
  calibre::Book from{.metadata = {.title = "From calibre", .authors = {{"Ann Lee"}}}, .values = {{"read", true}}};
  for (int i = 0; i < 10; ++i) from.metadata.tags.push_back("Tag " + std::to_string(i));
  commits = 0;
  for (const core::Id& book : books)
    features::apply_calibre(*desk.core.accounts.current(), desk.clock, from, book, {"read"});
  std::printf("%-40s %10.2f transactions a book  (wanted: at most 2)\n", "details of 1,000 read books, 10 tags",
              commits / double(count));
}

// At each report the main thread looks up what a window would.
void main_thread() {
  support::Desk desk;
  const core::Id shown = desk.add_book({{"title", "Emma"}});
  double longest = 0;
  const auto turn = [&] {
    const double start = bench::passed_here();
    bench::keep(desk.clients.core->book(shown));
    bench::keep(desk.clients.core->pendingSummary());
    longest = std::max(longest, bench::passed_here() - start);
  };
  bool has_ended = false;
  int turns = 0;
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

}  // namespace

int main() {
  sqlite3_auto_extension(reinterpret_cast<void (*)()>(count_commits));
  summary();
  details();
  main_thread();
}
