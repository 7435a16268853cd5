// The reader's place in a series of 20 books, of which only the first is read, in a very large library and a small one.
#include "bench/bench.h"
#include "bench/desk.h"
#include "core/interface/lore.h"
#include "core/sync/op.h"

namespace {

using core::Id;

// Loads the overview of a series 20 times from a library of `books` records, so that two sizes
// show whether finding the reader's place slows down as the library grows. The server answers a
// request without a query with a guessed place at chapter 0, and one with a query with a place
// that has no chapter. A result without a chapter therefore proves that the second question was
// asked, and anything else throws.
double twenty_loads(std::uint32_t books) {
  model::LoreOverview guessed{true, {model::ScopeKind::series, Id::random(), "Saga"}};
  for (int i = 0; i < 20; ++i) guessed.books.push_back({Id::random(), "Tale", 30});
  guessed.position = {guessed.books[0].work_id, 0, model::PositionSource::default_};
  model::LoreOverview asked = guessed;
  asked.position->chapter.reset();

  bench::Desk desk(
      [&](support::Visit& visit) { visit.answer(200, json::encode(visit.query.empty() ? guessed : asked)); });

  std::vector<model::SyncOp> ops;
  for (std::uint32_t i = 0; i < books; ++i) {
    // The first 20 records belong to the books of the series, the rest to works outside it.
    const Id work = i < guessed.books.size() ? guessed.books[i].work_id : Id::random();
    ops.push_back(
        core::sync::create("book", Id::random().text(),
                           json::Value::Object{{"title", "Tale " + std::to_string(i)},
                                               {"reading_status", i ? "want_to_read" : "read"},
                                               {"catalog_link", json::Value::Object{{"work_id", work.text()}}}}));
    ops.back().op_id = Id::random();
    // The index is the counter, so operations made in the same millisecond still differ and keep
    // their order.
    ops.back().hlc = model::Hlc{desk.clock.unix_ms(), i, "service"}.text();
  }
  desk.core.accounts.current()->cache->apply_remote(ops, "");

  const double time = bench::best([&] {
    for (int i = 0; i < 20; ++i)
      if (desk.loop.result(desk.clients.lore->lore({true, guessed.scope.id}, {})).value().position->chapter)
        throw std::logic_error("the reader's progress was not found");
  });
  return time;
}

}  // namespace

int main() { bench::report("position in a series, 50,000 beside 50", twenty_loads(50'000), twenty_loads(50), 2); }
