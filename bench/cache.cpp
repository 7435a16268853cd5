// A reader's library, beside plain SQLite on the same data. bench_cache [BOOKS]: there are four highlights to a book.
#include <atomic>
#include <cstdlib>
#include <random>
#include <string>
#include <thread>
#include <vector>

#include "bench/bench.h"
#include "core/base/time.h"
#include "core/cache/cache.h"
#include "core/sync/op.h"
#include "core/sync/review.h"
#include "tests/support/clock.h"
#include "tests/support/folder.h"

namespace {

using core::Id;
using core::sync::add_to_set;
using core::sync::create;
using core::sync::set_field;
using json::Value;
using Ops = std::vector<model::SyncOp>;

// Milliseconds since 1970; `now / 1000` below gives seconds. It is fixed, so that ids and dates
// don't depend on the day of the run.
constexpr std::uint64_t now = 1'700'000'000'000;
constexpr std::size_t page_size = 500;

// Makes the operations that the service's log would hold, always the same ones.
class Log {
 public:
  // Adds five fields, 0 to 3 tags and four highlights, of which about half bring a tag operation:
  // some 12 or 13 operations a book, so about 125,000 for 10,000 books. The id joins `books_`
  // first, because the highlights choose their book from there. They may choose any book so far,
  // so four to a book is an average.
  void add_book(Ops& ops) {
    const std::string id = books_.emplace_back(new_id()).text();
    add(ops, set_field("book", id, "metadata", metadata()));
    add(ops, set_field("book", id, "status", "ready"));
    add(ops, set_field("book", id, "blake3", std::string(64, 'a')));
    add(ops, set_field("book", id, "size", pick(10'000'000)));
    add(ops, set_field("book", id, "media_type", "application/epub+zip"));
    for (int tags = pick(4); tags-- > 0;) add(ops, add_to_set("book", id, "tags", tag()));
    for (int i = 0; i < 4; ++i) add_highlight(ops);
  }

  // What happens in a library that stands.
  void add_edit(Ops& ops) {
    // Both lists must hold something by now, as `any` takes a remainder by their size: `add_book`
    // has to come first.
    const std::string &book = any(books_), &highlight = any(highlights_);
    // Eight equally likely edits. The last one makes a new highlight and may add two operations,
    // the others add one.
    switch (pick(8)) {
      case 0: return add(ops, set_field("book", book, "title", words(3)));
      case 1: return add(ops, set_field("book", book, "reading_status", pick(2) ? "reading" : "read"));
      case 2: return add(ops, set_field("book", book, "metadata", metadata()));
      case 3: return add(ops, add_to_set("book", book, "tags", tag()));
      case 4: return add(ops, set_field("highlight", highlight, "note", words(10)));
      case 5: return add(ops, set_field("highlight", highlight, "favourite", pick(2) == 0));
      case 6: return add(ops, add_to_set("highlight", highlight, "tags", tag()));
      default: return add_highlight(ops);
    }
  }

  // The reference points into `books_`, so it holds only until the next `add_book`.
  const std::string& any_book() { return any(books_); }

 private:
  void add_highlight(Ops& ops) {
    const std::string id = highlights_.emplace_back(new_id()).text();
    // Entries in braces are evaluated from left to right, so the random draws come in the same
    // order on each run. The dates reach back up to 100,000,000 seconds, a little over three
    // years.
    Value::Object fields{{"source", "kobo"},
                         {"source_key", "kobo:d1:" + id},
                         {"kind", "highlight"},
                         {"text", words(35)},
                         {"book_id", any(books_)},
                         {"colour", pick(2) ? "yellow" : "blue"},
                         {"highlighted_at", core::utc_text(now / 1000 - pick(100'000'000))},
                         {"location", Value::Object{{"scheme", "page"}, {"start", pick(900)}}}};
    if (pick(3) == 0) fields["note"] = words(10);
    if (pick(40) == 0) fields["review"] = review();  // a few a day are, of many
    add(ops, create("highlight", id, fields));
    if (pick(2)) add(ops, add_to_set("highlight", id, "tags", tag()));
  }

  void add(Ops& ops, model::SyncOp op) {
    // Sets what `set_field` and its like leave to the sender. The timestamps begin a billion
    // milliseconds, some 11.6 days, before `now` and go up by one with each operation. So a later
    // operation is newer than all before it, and none comes from the future unless there are a
    // billion of them.
    op.op_id = new_id();
    op.hlc = model::Hlc{now - 1'000'000'000 + ++count_, 0, "service"}.text();
    ops.push_back(std::move(op));
  }

  Value metadata() {
    return Value::Object{{"title", words(3)},
                         {"authors", Value::List{Value::Object{{"name", words(2)}}}},
                         {"language", "en"},
                         {"publisher", words(2)},
                         {"published", std::to_string(1900 + pick(126))},
                         {"description", words(50)},
                         {"subjects", Value::List{pick(2) ? "Fantasy" : "History", words(1)}}};
  }
  Value review() {
    // Reviewed at a moment 0 to 19 whole days before `now`.
    return json::to_value(core::sync::schedule({}, model::ReviewChoice::less_often, now / 1000 - 86'400 * pick(20)));
  }

  Id new_id() {  // as all programs make them: later ones sort behind
    core::Digest digest{};
    // The first six bytes are the time in milliseconds, highest byte first: the shift goes from 40
    // for byte 0 to 0 for byte 5. `count_` moves that time on with each operation. Ids made
    // between two counts, as a book's own and that of its first operation, share these bytes and
    // differ in the ten random ones.
    for (std::size_t i = 0; i < 16; ++i)
      digest[i] = static_cast<std::uint8_t>(i < 6 ? (now + count_) >> (40 - 8 * i) : random_());
    return Id::from_digest(digest);
  }
  // From 0 to `below` - 1; `below` must be positive.
  int pick(int below) { return static_cast<int>(random_() % static_cast<unsigned>(below)); }
  const std::string& any(const std::vector<Id>& ids) { return ids[random_() % ids.size()].text(); }
  std::string tag() { return "tag " + std::to_string(pick(300)); }
  std::string words(int count) {  // some are common, most are rare
    std::string text;
    while (count-- > 0) {
      // The range is a power of two from 1 to 8192, each equally likely, and the number is drawn
      // below it. "word0" is in all 14 ranges and makes up about one word in seven, "word1" about
      // one in fourteen. "word8000" is only in the largest and comes about once in 115,000 words.
      const int range = 1 << pick(14);
      (text += text.empty() ? "" : " ") += "word" + std::to_string(pick(range));
    }
    return text;
  }

  std::mt19937 random_{1};
  std::uint64_t count_ = 0;
  std::vector<Id> books_, highlights_;
};

// One run instead of the best of many, for work that changes the cache and would find another
// state the second time. The default clock counts the work of all threads.
template <class Body>
double once(const Body& body, bench::Clock clock = bench::work<>) {
  const double start = clock();
  body();
  return clock() - start;
}

// The longest that one book takes to read while `write` runs.
template <class Write>
double slowest_look_up(const cache::Cache& cache, Log& log, const Write& write) {
  double slowest = 0;
  std::atomic<bool> is_done = false;
  // The flag is set when `write` has returned. The look-ups stay on the calling thread, because
  // `passed_here` reads the schedule of the thread that calls it; only they touch `log`, so
  // `write` must not.
  const std::jthread writer([&] { write(), is_done = true; });
  while (!is_done) {
    const Id id = Id::parse(log.any_book());
    // This clock counts the time spent waiting for the writer, which is the point here. A clock of
    // processor time would hide it.
    slowest = std::max(slowest, once([&] { bench::keep(cache.book(id)); }, bench::passed_here));
  }
  return slowest;
}

}  // namespace

int main(int argument_count, char** arguments) {
  const int books = argument_count > 1 ? std::atoi(arguments[1]) : 10'000;
  const support::Folder folder;
  const support::ManualClock clock(now);
  cache::Cache cache(folder.path, clock);
  // A second connection to the cache's own file. The statements below use its tables without
  // making them, so the cache has to be opened first.
  core::Database plain(folder / "library.sqlite3");
  Log log;

  // The first load, page after page
  std::vector<double> fifths;
  for (int fifth = 0; fifth < 5; ++fifth) {
    // The operations are made before the clock starts, so only applying them counts.
    Ops ops;
    for (int book = 0; book < books / 5; ++book) log.add_book(ops);
    fifths.push_back(once([&] {
      // The last page takes what is left: 1,200 operations go as 500, 500 and 200.
      for (std::size_t at = 0; at < ops.size(); at += page_size)
        cache.apply_remote({&ops[at], std::min(page_size, ops.size() - at)}, "c");
    }));
  }
  // The load is its own baseline: 2,000 books on top of 8,000 may take at most 1.6 times as long
  // as the first 2,000.
  bench::report("first load: last fifth, first fifth", fifths.back(), fifths.front(), 1.6);

  // Changes of a library that stands
  const auto pages = [&] {
    std::vector<Ops> pages(20);
    // A page may end with 501 operations, when the edit after the 499th is a highlight with a tag.
    for (Ops& page : pages)
      while (page.size() < page_size) log.add_edit(page);
    return pages;
  };
  // Each pays for all that it wrote: SQLite carries its log into the file only from time to time.
  const auto empty_log = [&] { plain.run("PRAGMA wal_checkpoint"); };
  // Otherwise the first measurement would also pay for what the load left in the log.
  empty_log();
  const auto changes = pages();
  const double applied = once([&] {
    for (const Ops& page : changes) cache.apply_remote(page, "c");
    empty_log();
  });
  // Fresh operations, so that the plain inserts bring ids that the file doesn't hold yet.
  const auto others = pages();
  const double stored = once([&] {
    for (const Ops& page : others) {
      // One transaction a page, so the baseline doesn't pay for a commit with each operation.
      core::Transaction transaction(plain);
      for (const model::SyncOp& op : page) {
        plain.run("INSERT INTO applied_ops(op_id) VALUES (?)", op.op_id.text());
        // No operation of the log sets a field called 'plain', so these rows replace only one
        // another.
        plain.run("INSERT OR REPLACE INTO fields(entity_id, field, value, hlc, op_id) VALUES (?, 'plain', ?, ?, ?)",
                  op.entity_id, json::encode(op.value), op.hlc, op.op_id.text());
      }
      transaction.commit();
    }
    empty_log();
  });
  bench::report("apply 20 pages of 500 operations", applied, stored, 12);

  const auto scan = [&](const char* sql) {
    // `sql` is captured by value, since the inner function runs after `scan` has returned. Each
    // query gives at least two columns, and both are read as text.
    return [&plain, sql] {
      std::size_t bytes = 0;
      for (core::Statement row = plain.query(sql); row.next();) bytes += row.text(0).size() + row.text(1).size();
      bench::keep(bytes);
    };
  };
  // Decodes each document as well, where `scan` only reads the text.
  const auto read_books = [&] {  // no list does without
    std::vector<model::BookDocument> books;
    json::Error damaged;
    for (core::Statement row = plain.query("SELECT doc FROM books"); row.next();)
      bench::keep(json::decode(row.text(0), books.emplace_back(), damaged));
    bench::keep(books);
  };
  bench::report("list all books", [&] { bench::keep(cache.list_books()); }, read_books, 1.5);
  bench::report(
      "tags of books with their numbers", [&] { bench::keep(cache.set_facets("tags")); },
      scan("SELECT book_id, element FROM book_sets"), 2);
  bench::report(
      "search for a common word", [&] { bench::keep(cache.search("word1")); },
      scan("SELECT id, rank FROM books_fts WHERE books_fts MATCH '\"word1\"*' ORDER BY rank"), 3);
  bench::report(
      "shelf with free text", [&] { bench::keep(cache.query_books("word12", {})); }, scan("SELECT id, doc FROM books"),
      4);
  // Below 1: a session may take at most 0.3 of the time of reading all highlights, so it can't go
  // through them all.
  bench::report(
      "review session", [&] { bench::keep(cache.review_session(now / 1000, 5)); },
      scan("SELECT id, doc FROM highlights"), 0.3);

  // From here on the limits are milliseconds, for answers that should not cost a pass over the
  // library.
  bench::report("the best 8 of all books, for one letter", bench::best([&] { bench::keep(cache.search("w", 8)); }),
                100);
  bench::report("first 100 books", bench::best([&] { bench::keep(cache.list_books({}, 100)); }), 2);
  bench::report("newest 100 highlights", bench::best([&] { bench::keep(cache.list_highlights({.limit = 100})); }), 2);
  bench::report("highlights with a tag", bench::best([&] { bench::keep(cache.list_highlights({.tag = "tag 7"})); }),
                10);
  bench::report("shelf tag=x", bench::best([&] { bench::keep(cache.query_books("tag=\"tag 7\"", {})); }), 10);

  // Reading while the service's changes come in
  const auto page = pages();
  double slowest = 1e9;  // for whichever page other programs disturb least
  for (const Ops& ops : page)
    slowest = std::min(slowest, slowest_look_up(cache, log, [&] { cache.apply_remote(ops, "c"); }));
  bench::report("one book while a page is applied", slowest, 20);

  // Taken from the filled cache and made of books only; the highlights stay out.
  model::Snapshot snapshot{.cursor = "c"};
  for (const model::BookSummary& book : cache.list_books())
    snapshot.entities.push_back({"book", book.id.text(), cache.entity_state(book.id.text())});
  slowest = 1e9;
  for (int run = 0; run < 3; ++run) {
    // A new folder for each run, so that the snapshot always meets an empty cache. The ids from
    // `log` name books that the snapshot brings.
    const support::Folder second_folder;
    cache::Cache second(second_folder.path, clock);
    slowest = std::min(slowest, slowest_look_up(second, log, [&] { second.load_snapshot(snapshot); }));
  }
  bench::report("one book while a library is loaded", slowest, 20);
}
