// A club's page as the core puts it together, for a reader with very many books beside one with ten.
#include "bench/bench.h"
#include "core/features/features.h"
#include "core/interface/clubs.h"
#include "core/model/account/session.h"
#include "core/sync/op.h"
#include "tests/support/folder.h"
#include "tests/support/loop.h"
#include "tests/support/scripted_server.h"
#include "tests/support/token_store.h"

namespace {

using core::Id;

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

  support::TestLoop loop;
  support::ScriptedServer server([text = json::encode(page)](support::Visit& visit) { visit.answer(200, text); });
  const core::SystemClock clock;
  const support::Folder folder;
  support::MemoryStore tokens;
  const model::TokenSet token{.access_token = "token", .expires_at = clock.unix_ms() / 1'000 + 86'400};
  tokens.session = json::encode(model::StoredSession{token, {}, Id::random()});
  service::Core core({server.url(), server.url(), folder.path, false}, clock, tokens);
  features::Features features(core);

  std::vector<model::SyncOp> ops;
  for (std::uint32_t i = 0; i < books; ++i) {
    ops.push_back(core::sync::create(
        "book", Id::random().text(),
        json::Value::Object{{"title", "Tale " + std::to_string(i)},
                            {"catalog_link", json::Value::Object{{"work_id", (i ? Id::random() : work).text()}}}}));
    ops.back().op_id = Id::random();
    ops.back().hlc = model::Hlc{clock.unix_ms(), i, "service"}.text();
  }
  core.accounts.current()->cache->apply_remote(ops, "");

  const auto load = [&] {
    for (int i = 0; i < 20; ++i)
      if (!loop.result(features.clients().clubs->clubPage(page.club.id, "2025-03-07", {})).value().pick->local_book_id)
        throw std::logic_error("the reader's copy was not found");
  };
  const double time = bench::best(load, 100);
  core.finish();
  return time;
}

}  // namespace

int main() { bench::report("a club's page, 50,000 books beside 10", twenty_loads(50'000), twenty_loads(10), 1.2); }
