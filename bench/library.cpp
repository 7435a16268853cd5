// What a reader does with a large library, beside plain ways to the same data. bench_library [BOOKS]: there are four
// highlights to a book. By hand, try 50000.
#include <cstdlib>
#include <random>
#include <string>
#include <vector>

#include "bench/bench.h"
#include "core/base/files.h"
#include "core/features/features.h"
#include "core/features/library/covers.h"
#include "core/features/reader/anchor.h"
#include "core/features/reader/highlights.h"
#include "core/features/reader/position.h"
#include "core/features/reading/board.h"
#include "core/features/reading/shelves.h"
#include "core/features/reading/year.h"
#include "core/interface/library.h"
#include "core/interface/widgets.h"
#include "core/model/account/session.h"
#include "core/sync/op.h"
#include "tests/core/convert/small_epub.h"
#include "tests/support/clock.h"
#include "tests/support/folder.h"
#include "tests/support/loop.h"
#include "tests/support/token_store.h"

namespace {

using core::Id;
using json::Value;

// Fills a cache with 10,000 books, or as many as the first argument says, and times what the
// program's screens ask of it beside plain SQL, direct calls to the cache or simple text searches.
// Library makes the sample data as sync operations; main then opens the same database file a
// second time for the plain queries. One more book, with 200 marks in its middle chapter, serves
// the reader's measurements at the end. What a measurement needs beyond that is set up just before
// it and kept out of its time.
constexpr int highlights_of_book = 4, marks_in_chapter = 200, chapters = 40;

// Goes through apply_remote and not through SQL, so the cache fills its tables with its own code.
// Operations wait in `ops_` until there are 10,000 of them or the object ends.
class Library {
 public:
  explicit Library(cache::Cache& cache) : cache_(cache) {}
  // Writes the last, incomplete batch. With 10,000 books there are 60,201 operations: six for each
  // book, one for the open book and 200 for its marks. Six batches go out on the way and the last
  // 201 here.
  ~Library() { store(); }

  Id add(const char* entity, Value::Object fields, const std::vector<std::string>& shelves = {}) {
    const Id id = Id::random();
    push(core::sync::create(entity, id.text(), std::move(fields)));
    for (const std::string& shelf : shelves) push(core::sync::add_to_set(entity, id.text(), "collections", shelf));
    return id;
  }
  // `count_` grows with every operation pushed, so each highlight gets a source key of its own.
  Id add_highlight(const Id& book, std::string text) {
    return add("highlight", {{"source", "kobo"},
                             {"source_key", "kobo:" + std::to_string(count_)},
                             {"book_id", book.text()},
                             {"kind", "highlight"},
                             {"text", std::move(text)}});
  }
  void add_book() {
    Value::Object fields{{"metadata", Value::Object{{"title", words(3)},
                                                    {"authors", Value::List{Value::Object{{"name", words(2)}}}},
                                                    {"description", words(50)}}},
                         {"status", "ready"},
                         {"blake3", hash()},
                         {"cover", Value::Object{{"blake3", hash()}}}};
    // True for two books in three; the others have no reading status at all.
    if (pick(3)) {
      // Of 10,000 books about 6,667 get here: some 13 are being read, and the rest are split about
      // evenly between read and wanted.
      fields["reading_status"] = pick(500) == 0 ? "reading" : pick(2) ? "read" : "want_to_read";
      // Years run from 2000 to 2023, so about one in 24 of these dates falls in the year that is
      // asked for below.
      fields["finished_at"] = std::to_string(2000 + pick(24)) + "-05-11T12:00:00Z";
      fields["reading_progress_kobo"] =
          Value::Object{{"percent", pick(100)}, {"source", "kobo"}, {"updated_at", "2023-10-11T12:00:00Z"}};
    }
    // Each book stands on one of 100 shelves, which makes about 100 books to a shelf at the
    // default size.
    const Id book = add("book", std::move(fields), {"shelf " + std::to_string(pick(100))});
    for (int i = 0; i < highlights_of_book; ++i) add_highlight(book, words(35));
  }

  // Draws from 10,000 different words, so that they recur: the four highlights of 35 words in each
  // of 10,000 books hold any given word about 140 times.
  std::string words(int count) {
    std::string text;
    while (count-- > 0) (text += text.empty() ? "" : " ") += "word" + std::to_string(pick(10'000));
    return text;
  }

 private:
  void push(model::SyncOp op) {
    op.op_id = Id::random();
    // The time goes up by one with each operation, so no two have the same and a later one is
    // always newer.
    op.hlc = model::Hlc{1'600'000'000'000 + ++count_, 0, "service"}.text();
    ops_.push_back(std::move(op));
    if (ops_.size() == 10'000) store();
  }
  void store() {
    cache_.apply_remote(ops_, "c");
    ops_.clear();
  }
  // Gives 0 to below - 1. `below` must be above zero, as it is the divisor.
  int pick(int below) { return static_cast<int>(random_() % static_cast<unsigned>(below)); }
  std::string hash() { return core::hex(core::blake3(std::to_string(random_()))); }

  cache::Cache& cache_;
  // A fixed seed gives the same words and choices in every run; the ids still differ.
  std::mt19937 random_{1};
  std::uint64_t count_ = 0;
  std::vector<model::SyncOp> ops_;
};

}  // namespace

int main(int argument_count, char** arguments) {
  const int books = argument_count > 1 ? std::atoi(arguments[1]) : 10'000;
  support::TestLoop loop;
  const support::Folder folder;
  const support::ManualClock clock;
  support::MemoryStore store;
  // Must be in the store before the core is made: the current account is dereferenced below
  // without a check.
  store.session = json::encode(model::StoredSession{{"token", {}, {}, 2'000'000'000, "Bearer"}, {}, Id::random()});
  service::Core core({"http://127.0.0.1:9", "http://127.0.0.1:9", folder / "data", false}, clock, store);
  const auto nobody = [](auto&, auto&) { return api_client::Bearer{"token"}; };
  const features::Features features(core, nobody);
  const features::Context context(core, nobody);
  service::Account& account = *core.accounts.current();
  cache::Cache& cache = *account.cache;
  // A second connection to the file the cache uses, so that the baselines read the same rows
  // without the cache's code.
  core::Database plain(account.folder / "library.sqlite3");

  // A book to read, with marks from an e-reader that stand in one of its chapters.
  std::vector<std::string> pages;
  std::vector<std::string> quotes;
  Id open_book;
  {
    // Lives only in this block. Its destructor writes the last batch, so the block has to end
    // before anything is measured.
    Library library(cache);
    for (int i = 0; i < books; ++i) library.add_book();
    open_book = library.add("book", {{"title", "Emma"}});
    for (int i = 0; i < chapters; ++i) pages.push_back("<html><body><p>" + library.words(5'000) + "</p></body></html>");
    for (int i = 0; i < marks_in_chapter; ++i) {
      // Mark i starts at 20 + 100 * i and is 80 long, so marks never overlap: the first starts
      // after the 15 characters of tags and the last ends at 20,000. A page is always longer, as
      // its 5,000 words take at least six characters each with their spaces.
      quotes.push_back(pages[chapters / 2].substr(20 + 100 * i, 80));
      library.add_highlight(open_book, quotes.back());
    }
  }

  // Gives back a function that keeps the pointer to the query, not a copy, so pass a literal.
  // Every column's text is taken, so that the values are really fetched.
  const auto scan = [&](const char* sql, int columns) {
    return [&plain, sql, columns] {
      std::size_t bytes = 0;
      for (core::Statement row = plain.query(sql); row.next();)
        for (int column = 0; column < columns; ++column) bytes += row.text(column).size();
      bench::keep(bytes);
    };
  };

  bench::report(
      "list of all books, by its interface", [&] { bench::keep(loop.result(features.clients().core->listBooks({}))); },
      [&] { bench::keep(cache.list_books()); }, 2);

  // As right after the start.
  const auto search = [&] { bench::keep(cache.search("word12")); };
  double beside = std::numeric_limits<double>::max();
  for (int run = 0; run < 5; ++run) {
    const auto summary = core.workers.start([&](const core::Stop&) { bench::keep(cache.highlight_summary_entries()); });
    // Gives the worker time to get into the summary; a search started at once could be over before
    // it.
    core::SystemClock().sleep(std::chrono::milliseconds(5), {});
    const double start = bench::passed();
    search();
    beside = std::min(beside, bench::passed() - start);
    // Ends the summary before the next round, so that a search never runs beside two of them.
    summary.wait({});
  }
  bench::report("search while highlights are summed up", beside, bench::best(search, 20, bench::passed), 3);

  const auto reading_fields = [&] { bench::keep(cache.reading_fields()); };
  bench::report("reading board", [&] { bench::keep(features::reading_board(account, {})); }, reading_fields, 2.5);
  const core::Day today{std::chrono::days(19'000)};
  bench::report(
      "reading year", [&] { bench::keep(features::reading_year(account, 2023, today)); }, reading_fields, 2.5);
  bench::report(
      "snapshot for the widgets", bench::best([&] {
        bench::keep(loop.result(features.clients().widgets->writeWidgetSnapshot(folder / "Widgets", true)).value());
      }),
      20);
  bench::report(
      "custom shelves", [&] { bench::keep(features::custom_shelves(account)); },
      scan("SELECT book_id, element FROM book_sets", 2), 3);

  // Every book has its thumbnail.
  plain.script(R"(
CREATE TEMP TABLE versions AS SELECT id, json_extract(doc, '$.cover_version') AS version FROM books WHERE version <> '';
INSERT INTO blobs(hash, kind, size, book_id, last_access) SELECT version, 'thumbnail', 1, id, 0 FROM versions;
INSERT INTO meta(key, value) SELECT 'cover.thumbnail.' || version, version FROM versions)");
  // The rows inserted above mark every cover version as present, so this times finding out that
  // there is nothing to fetch.
  bench::report(
      "prefetch of no thumbnail", [&] { features::prefetch_thumbnails(context, 48, {}); },
      scan("SELECT id, doc FROM books", 2), 3);

  core::write_file(folder / "book.epub", small_epub(pages));
  const auto epub = std::make_shared<features::EpubFile>(folder / "book.epub");
  const features::ReaderSession session({open_book, "Emma", folder / "book.epub", model::ReaderFormat::epub, epub},
                                        "Desk");
  // Where marks stand is remembered: each run looks at the chapter for the first time.
  std::vector<features::ReaderSession::Texts> texts;
  for (int run = 0; run < 20; ++run) {
    texts.push_back(core.workers.start(
        [&](const core::Stop& stop) { return std::make_shared<features::SegmentTexts>(session, stop); }));
    // Waits here, so that taking the chapters' texts apart is not counted in the marks' time.
    texts.back().wait({});
  }
  std::string text;
  for (const std::string& page : pages) text += page;
  const std::string chapter = features::xhtml_text(pages[chapters / 2]);
  bench::report("marks of a chapter",
                bench::best(
                    [&] {
                      *session.texts.lock() = texts.back();
                      // Each run uses up one of the 20 prepared texts, and the count passed below
                      // is their number. With one run more, back() would be called on an empty
                      // vector.
                      texts.pop_back();
                      bench::keep(features::reader_marks(account, session, chapters / 2, chapter, {}));
                    },
                    int(texts.size())),
                bench::best([&] {
                  std::size_t found = 0;
                  // Starts again one character after the first match. The quotes are random words
                  // that hardly ever recur, so this second search mostly runs to the end of the
                  // book.
                  for (const std::string& quote : quotes) found += text.find(quote, text.find(quote) + 1);
                  bench::keep(found);
                }),
                2);

  double progression = 0;
  bench::report("page turn", bench::best([&] {
                  // Each run moves on a little, so none saves the same place as the one before.
                  const model::PagePosition position{.spine = 1, .progression = progression += 0.009};
                  bench::keep(session.describe(session.locator(position)));
                  bench::keep(features::save_reader_position(account, clock, session, position, true));
                }),
                5);
  core.finish();
}
