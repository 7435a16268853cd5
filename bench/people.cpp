// A reader's page from a service that takes 50 ms for an answer, and how often a typed name is searched for.
#include <atomic>
#include <thread>

#include "bench/bench.h"
#include "core/features/features.h"
#include "core/interface/social.h"
#include "tests/support/folder.h"
#include "tests/support/loop.h"
#include "tests/support/scripted_server.h"
#include "tests/support/token_store.h"

int main() {
  using namespace std::chrono_literals;
  std::atomic<int> requests = 0;
  support::TestLoop loop;
  support::ScriptedServer server([&](support::Visit& visit) {
    ++requests;
    std::this_thread::sleep_for(50ms);
    const bool is_profile = visit.path.ends_with("/ann");
    visit.answer(200, is_profile ? json::encode(model::Profile{"ann", "Ann Lee"}) : R"({"items":[]})");
  });
  const core::SystemClock clock;
  const support::Folder folder;
  support::MemoryStore tokens;
  const model::TokenSet token{.access_token = "token", .expires_at = clock.unix_ms() / 1'000 + 86'400};
  tokens.session = json::encode(model::StoredSession{token, {}, core::Id::random()});
  service::Core core({server.url(), server.url(), folder.path, false}, clock, tokens);
  features::Features features(core);
  interface::SocialClient& client = *features.clients().social;

  const double page = bench::best([&] {
    if (!loop.result(client.profilePage("ann")).value().failed.empty()) throw std::logic_error("a section has failed");
  });
  bench::report("a reader's page beside one request", page,
                bench::best([&] { loop.result(client.profile("ann")).value(); }), 2.5);

  requests = 0;
  const std::string name = "marguerite";
  const auto caller = std::make_shared<core::Caller>(loop);
  std::size_t answers = 0;
  for (std::size_t letters = 1; letters <= name.size(); ++letters) {
    client.searchPeople(name.substr(0, letters)).start(caller, [&](const auto&) { ++answers; });
    std::this_thread::sleep_for(50ms);
  }
  loop.until([&] { return answers == name.size(); });
  std::printf("%-40s %10d requests  (wanted: 1)\n", "a name of 10 letters, 50 ms apart", requests.load());
  core.finish();
}
