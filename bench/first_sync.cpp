// A reader signs in on a second computer: when the first books are in sight, and when all are. bench_first_sync
// [BOOKS]: there are four highlights to a book. By hand, try 50000.
#include <cstdlib>
#include <random>

#include "bench/bench.h"
#include "bench/desk.h"
#include "bench/slow_line.h"
#include "core/interface/library.h"
#include "core/sync/op.h"

namespace {

using core::Id;
using json::Value;

// Measures a first sync of a whole library: the time until a first book can be listed, and until
// all have come, both directly and over a slow line. Log builds the service's answers beforehand,
// as pages of ops and as one snapshot of the same state. A scripted server hands them out and a
// fresh core syncs from it. The direct run is set beside writing the same ops into a plain SQLite
// database, the slow one beside fetching the pages one after the other.
constexpr int highlights_of_book = 4;
constexpr std::size_t page_size = 500;

// What the service has to say: in pages, and at once.
class Log {
 public:
  // The order counts: the open page is closed first, then the snapshot takes the number of pages
  // as its cursor, then an empty last page is added. With 115 pages so far the cursor is 115, the
  // index of that empty page, so whoever had the snapshot finds nothing more to fetch.
  explicit Log(int books) {
    for (int i = 0; i < books; ++i) add_book();
    end_page(true);
    all_.cursor = std::to_string(pages_.size());
    end_page(false);
    snapshot_ = json::encode(std::exchange(all_, {}));
  }
  const std::string& page(std::string_view query) const {
    const auto cursor = query.find("cursor=");
    // The cursor is an index into the pages, and without one the first page is given. The 7 is the
    // length of "cursor=", and strtoul stops at the first character that is no digit, so
    // "cursor=3&x=1" gives 3.
    return pages_[cursor == query.npos ? 0 : std::strtoul(query.data() + cursor + 7, nullptr, 10)];
  }
  const std::vector<std::string>& pages() const { return pages_; }
  const std::string& snapshot() const { return snapshot_; }

 private:
  // Makes 11 or 12 ops to a book: its creation, six fields, a reading status for about half of
  // them, and four highlights. A page of 500 thus holds some 40 books, and one book may be split
  // between two pages.
  void add_book() {
    const std::string book = Id::random().text();
    push(core::sync::create("book", book, Value::Object{}));
    const auto set = [&](const char* field, Value value) {
      push(core::sync::set_field("book", book, field, std::move(value)));
    };
    set("status", "ready");
    set("blake3", hash());
    set("size", 1'000'000);
    set("media_type", "application/epub+zip");
    set("metadata", Value::Object{{"title", words(3)},
                                  {"authors", Value::List{Value::Object{{"name", words(2)}}}},
                                  {"description", words(50)}});
    set("cover", Value::Object{{"blake3", hash()}});
    if (random_() % 2) set("reading_status", "read");
    for (int i = 0; i < highlights_of_book; ++i)
      push(core::sync::create("highlight", Id::random().text(),
                              Value::Object{{"source", "kobo"},
                                            {"source_key", "kobo:" + std::to_string(count_)},
                                            {"book_id", book},
                                            {"kind", "highlight"},
                                            {"text", words(35)}}));
  }
  void push(model::SyncOp op) {
    op.op_id = Id::random();
    // The count goes up before use, so each op is stamped a millisecond after the one before. It
    // also makes the source keys of highlights unique, as every push moves it on.
    op.hlc = model::Hlc{1'600'000'000'000 + ++count_, 0, "api"}.text();
    add_to_snapshot(op);
    page_.ops.push_back(std::move(op));
    if (page_.ops.size() == page_size) end_page(true);
  }
  void add_to_snapshot(const model::SyncOp& op) {  // all of an entity comes in a row
    // Fields go to the entity created last, so the ops of one entity have to come before the next
    // creation. That is why a book's fields are set before its highlights are made.
    if (op.kind == model::OpKind::create) all_.entities.push_back({op.entity, op.entity_id, {.created = true}});
    const auto set = [&](const std::string& field, const Value& value) {
      all_.entities.back().state.fields[field] = {value, model::Hlc::parse(op.hlc).value(), op.op_id};
    };
    // An op that sets a field names it. A creation names none and carries an object instead, empty
    // for a book and with all five fields for a highlight.
    if (op.field) return set(*op.field, op.value);
    for (const auto& [field, value] : *op.value.object()) set(field, value);
  }
  void end_page(bool has_more) {
    // Points to the page after this one: the page at index 0 names "1".
    page_.next_cursor = std::to_string(pages_.size() + 1);
    page_.has_more = has_more;
    pages_.push_back(json::encode(std::exchange(page_, {})));
  }
  std::string words(int count) {
    std::string text;
    while (count-- > 0) (text += text.empty() ? "" : " ") += "word" + std::to_string(random_() % 10'000);
    return text;
  }
  std::string hash() { return core::hex(core::blake3(std::to_string(random_()))); }

  // The fixed seed gives the same words, hashes and reading states on each run; the ids are random
  // all the same.
  std::mt19937 random_{1};
  std::uint64_t count_ = 0;
  model::SyncPage page_;
  model::Snapshot all_;
  std::vector<std::string> pages_;
  std::string snapshot_;
};

struct Times {
  double first = 0, all = 0;
  double received = 0;  // bytes
};

auto answering(const Log& log) {
  // Holds the log by reference, so the log has to outlive the server.
  return [&](support::Visit& visit) {
    if (visit.path == "/v1/sync/snapshot") return visit.answer(200, log.snapshot());
    visit.path == "/v1/sync/ops" ? visit.answer(200, log.page(visit.query)) : visit.answer(404);
  };
}

Times sync(const Log& log, std::size_t books, bool is_slow) {
  support::ScriptedServer server(answering(log));
  // Set up in both cases, but the core goes through it only if its address is chosen below.
  bench::SlowLine line(*net::Url::parse(server.url())->port);
  const std::string url = is_slow ? line.url() : server.url();
  const core::SystemClock clock;
  const support::Folder folder;
  support::TestLoop loop;
  bench::SignedIn tokens{clock};
  service::Core core({url, url, folder.path, false}, clock, tokens);
  const features::Features features(core);
  interface::CoreClient& client = *features.clients().core;

  Times times;
  const double start = bench::passed();
  const auto list_first = [&](model::Progress step) {  // as the window does
    // Zero means that no book has been seen yet. Once a time is set, later steps skip the listing.
    if (!times.first && step.done && !loop.result(client.libraryStart({}))->books.empty())
      times.first = bench::passed() - start;
  };
  bool has_ended = false;
  // Posted to the loop instead of done in the callback, since list_first itself waits on that loop
  // for its result.
  client.sync([&](model::Progress step) { loop.post([&, step] { list_first(step); }); })
      .start(std::make_shared<core::Caller>(loop), [&](const auto&) { has_ended = true; });
  while (!has_ended) {
    loop.run_steps();
    // A short sleep keeps the wait from taking a processor for itself; it can add about a
    // millisecond to the times.
    clock.sleep(std::chrono::milliseconds(1), {});
  }
  // Without this check a sync that ended early would pass for a fast one.
  if (loop.result(client.listBooks({}))->size() != books) throw std::runtime_error("not all books have come");
  times.all = bench::passed() - start;
  times.received = line.received();
  core.finish();
  return times;
}

// The same bytes into a plain database, with an index for searches.
double plain(const Log& log) {
  return bench::best(
      [&] {
        const support::Folder folder;
        core::Database database(folder / "plain");
        database.script(
            "PRAGMA journal_mode = WAL; CREATE TABLE fields(entity, field, value, PRIMARY KEY(entity, field));"
            "CREATE VIRTUAL TABLE texts USING fts5(entity UNINDEXED, text)");
        // One transaction for the whole log, so the baseline does not pay for a commit with each
        // op.
        core::Transaction transaction(database);
        for (const std::string& bytes : log.pages()) {
          model::SyncPage page;
          json::Error unread;
          if (!json::decode(bytes, page, unread)) std::abort();
          for (const model::SyncOp& op : page.ops) {
            // A creation has no field name, so its whole value is stored under an empty one.
            const std::string value = json::encode(op.value), field = op.field.value_or("");
            database.run("INSERT OR REPLACE INTO fields VALUES (?, ?, ?)", op.entity_id, field, value);
            if (field == "metadata" || op.entity == "highlight")
              database.run("INSERT INTO texts VALUES (?, ?)", op.entity_id, value);
          }
        }
        transaction.commit();
      },
      1, bench::passed);
}

// One page after the other, as each names the next, over the slow line.
double bare(const Log& log) {
  support::ScriptedServer server(answering(log));
  const bench::SlowLine line(*net::Url::parse(server.url())->port);
  const core::SystemClock clock;
  net::Network network(clock);
  const net::Client client(network);
  const auto all = [&] {
    // The pages are numbered from 0 and each names the next number, so counting follows the same
    // path without reading the answers.
    for (std::size_t page = 0; page < log.pages().size(); ++page)
      bench::keep(
          client.send({.url = line.url() + "v1/sync/ops?cursor=" + std::to_string(page), .takes_gzip = true}, {})
              .all({}));
  };
  return bench::best(all, 1, bench::passed);
}

}  // namespace

int main(int argument_count, char** arguments) {
  const int books = argument_count > 1 ? std::atoi(arguments[1]) : 5'000;
  const Log log(books);
  const double baseline = plain(log);
  const Times near = sync(log, static_cast<std::size_t>(books), false);
  bench::report("first sync, until a book is in sight", near.first, 1'500);
  bench::report("first sync, until all is there", near.all, baseline, 6);
  const Times far = sync(log, static_cast<std::size_t>(books), true);
  bench::report("the same over a slow line", far.all, bare(log), 2);
  double bytes = 0;
  for (const std::string& page : log.pages()) bytes += double(page.size());
  std::printf("%-40s %10.1f MB  unpacked %10.1f MB\n", "    what came along it", far.received / 1e6, bytes / 1e6);
}
