// 200 models that ask who is signed in, all at once, of a service that takes 20 ms for its answer.
#include <thread>
#include <vector>

#include "app/ui/account/account_model.h"
#include "bench/bench.h"
#include "core/features/features.h"
#include "tests/support/folder.h"
#include "tests/support/loop.h"
#include "tests/support/scripted_server.h"
#include "tests/support/token_store.h"

int main() {
  using namespace std::chrono_literals;
  const auto delay = 20ms;
  support::TestLoop loop;
  support::ScriptedServer server([&](support::Visit& visit) {
    std::this_thread::sleep_for(delay);
    visit.answer(200, R"({"id":"0190a6e0-0000-7000-8000-000000000001","subject":"sample-reader"})");
  });
  const core::SystemClock clock;
  const support::Folder folder;
  support::MemoryStore tokens;
  service::Core core({server.url(), server.url(), folder.path, false}, clock, tokens);
  features::Features features(core, [](core::Stop) { return api_client::Bearer{"token"}; });
  interface::CoreClient& client = *features.clients().core;

  for (const int count : {1, 50, 200}) {
    std::vector<double> times;
    auto caller = std::make_shared<core::Caller>(loop);
    for (int round = 0; round < 2; ++round) {  // the first opens the connections
      times.clear();
      const auto start = std::chrono::steady_clock::now();
      for (int i = 0; i < count; ++i)
        client.me().start(caller, [&](core::Result<model::Me>) {
          times.push_back(std::chrono::duration<double, std::milli>(std::chrono::steady_clock::now() - start).count());
        });
      loop.until([&] { return times.size() == static_cast<std::size_t>(count); });
    }
    std::nth_element(times.begin(), times.begin() + count / 2, times.end());
    bench::report(("me, " + std::to_string(count) + " at once, median").c_str(), times[count / 2],
                  std::chrono::duration<double, std::milli>(delay).count(), 1.5);
  }
  core.finish();
}
