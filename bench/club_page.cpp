// A club's page as the core puts it together, for a reader with very many books beside one with ten.
#include "bench/bench.h"
#include "bench/desk.h"
#include "core/interface/clubs.h"
#include "core/sync/op.h"

namespace {

using core::Id;

// Times twenty loads of a club's page through the core, with a scripted service that gives the
// same page to every request. The reader's books go straight into the cache, and one of them links
// to the work the club has picked. Each load has to find that copy among the others, so the figure
// shows how the search grows with the library.
double twenty_loads(std::uint32_t books) {
  const Id work = Id::random();
  model::ClubPage page;
  page.club = {.id = Id::random(), .name = "Night Owls", .me = model::MyClubMembership{}};
  page.pick = {.id = Id::random(),
               .work = {work, "Emma"},
               .state = model::PickState::current,
               .starts_on = "2025-03-01",
               .finish_by = "2025-04-01",
               .sections = {{.id = Id::random(), .label = "All", .due_on = "2025-04-01", .thread_id = Id::random()}},
               .book_thread_id = Id::random()};

  bench::Desk desk([text = json::encode(page)](support::Visit& visit) { visit.answer(200, text); });

  std::vector<model::SyncOp> ops;
  for (std::uint32_t i = 0; i < books; ++i) {
    // Book 0 gets the picked work, the others a random one, so there is one copy to find.
    ops.push_back(core::sync::create(
        "book", Id::random().text(),
        json::Value::Object{{"title", "Tale " + std::to_string(i)},
                            {"catalog_link", json::Value::Object{{"work_id", (i ? Id::random() : work).text()}}}}));
    ops.back().op_id = Id::random();
    // The system clock may give the same millisecond to many books; the counter i still keeps
    // their stamps apart and in order.
    ops.back().hlc = model::Hlc{desk.clock.unix_ms(), i, "service"}.text();
  }
  desk.core.accounts.current()->cache->apply_remote(ops, "");

  const auto load = [&] {
    for (int i = 0; i < 20; ++i)
      if (!desk.loop.result(desk.clients.clubs->clubPage(page.club.id, "2025-03-07", {})).value().pick->local_book_id)
        throw std::logic_error("the reader's copy was not found");
  };
  const double time = bench::best(load, 100);
  return time;
}

}  // namespace

int main() { bench::report("a club's page, 50,000 books beside 10", twenty_loads(50'000), twenty_loads(10), 4); }
