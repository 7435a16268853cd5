// Matching a reader's books with the library, and taking in its clippings. bench_capture [BOOKS]: 50000.
#include "core/features/highlights/capture.h"

#include <cstdlib>

#include "bench/bench.h"
#include "core/sync/op.h"
#include "core/sync/stamp.h"
#include "tests/support/clock.h"
#include "tests/support/folder.h"

namespace {

// Times two jobs on a library of many books. The first builds a match index and looks up 2,000
// books of a reader in it, beside a bare listing of the library; the second takes in 10,000
// clippings beside 1,000. The same number always gives the same metadata, so a reader's book and a
// library book made from one number agree in title, author and identifier. The library has to be
// filled before either job, as both indexes are built from it.
model::BookMetadata book(int number) {
  const std::string text = std::to_string(number);
  return {.title = "The Winter of " + text + ": A Novel",
          .authors = {{"Émile Writer" + std::to_string(number % 5000)}},
          .identifiers = {{{}, "978-0-" + text}}};
}

void fill(cache::Cache& cache, const core::Clock& clock, int books) {
  std::vector<model::SyncOp> ops;
  for (int i = 0; i < books; ++i) {
    ops.push_back(core::sync::create("book", core::Id::random().text(),
                                     json::Value::Object{{"metadata", json::to_value(book(i))}}));
    ops.back().op_id = core::Id::random();
    // Stamps climb by a millisecond per book and end just short of now: of 50,000 books the first
    // lies 50,000 ms back and the last 1 ms.
    ops.back().hlc = model::Hlc{clock.unix_ms() - books + i, 0, "service"}.text();
  }
  cache.apply_remote(ops, "filled");
}

}  // namespace

int main(int count, char** arguments) {
  const int books = count > 1 ? std::atoi(arguments[1]) : 50'000;
  const support::Folder folder;
  const support::ManualClock clock;
  service::Accounts accounts(clock);
  accounts.open(folder / "large", {});
  const auto account = accounts.current();
  fill(*account->cache, clock, books);

  std::vector<model::BookMetadata> on_reader;
  // The numbers run 0, 37, 74 up to 73,963. In a library of 50,000 those from i = 1,352 (number
  // 50,024) on have no book of the same number.
  for (int i = 0; i < 2'000; ++i) on_reader.push_back(book(i * 37));
  // Every second book is left with title and author as all there is to match by.
  for (std::size_t i = 0; i < on_reader.size(); i += 2) on_reader[i].identifiers.clear();
  bench::report(
      "matching 2,000 books, with the index",
      [&] {
        const auto index = features::KeptMatchIndex().of(*account, {});
        for (const model::BookMetadata& one : on_reader) bench::keep(index->match(one));
      },
      [&] { bench::keep(account->cache->list_books()); }, 5);

  // All in one book, each sharing a location with the next. Every run has an empty library of its own.
  const features::MatchIndex index(account->cache->list_books());
  core::Workers edits(core::Workers::Order::as_asked);
  const auto capturing = [&](int clippings) {
    features::HighlightCapture capture{model::Vendor::amazon, {"kindle"}};
    for (int i = 0; i < clippings; ++i)
      capture.annotations.push_back({.title = book(1).title,
                                     .location = "loc:" + std::to_string(2 * i) + "-" + std::to_string(2 * i + 2),
                                     .text = "Sentence " + std::to_string(i) + " of a book, which somebody liked."});
    std::vector<std::shared_ptr<service::Account>> empty;
    // Prepared ahead, so that opening an account is not timed. Their number is also the count
    // given to best, since each call uses up one and next does not wrap around.
    for (int run = 0; run < 8; ++run) empty.push_back(accounts.prepare(folder / core::Id::random().text(), {}));
    auto next = empty.begin();
    return bench::best([&] { bench::keep(features::capture_highlights(edits, **next++, clock, capture, index, {})); },
                       int(empty.size()));
  };
  capturing(10'000);  // so that both find memory that was used before
  bench::report("capturing 10,000 clippings, and 1,000", capturing(10'000), capturing(1'000), 20);
}
