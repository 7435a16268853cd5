// Asks who is signed in: one after the other beside the same requests from a worker without the program's floors
// between, and up to 200 at once of a service that takes 200 ms for its answer.
#include <atomic>
#include <thread>
#include <vector>

#include "bench/bench.h"
#include "bench/desk.h"
#include "core/interface/library.h"

int main() {
  using namespace std::chrono_literals;
  std::atomic<std::chrono::milliseconds> delay = 0ms;
  bench::Desk desk([&](support::Visit& visit) {
    std::this_thread::sleep_for(delay.load());
    visit.answer(200, R"({"id":"0190a6e0-0000-7000-8000-000000000001","subject":"sample-reader"})");
  });
  interface::CoreClient& client = *desk.clients.core;

  const auto calls = [](const auto& call) {
    return [call] {
      for (int i = 0; i < 300; ++i) call();
    };
  };
  const auto bare = calls([&] {
    desk.loop.result(core::Call<std::string>(desk.core.workers, [desk = &desk](const core::Stop& stop) {
      return desk->core.api.http().send({.url = desk->server.url("/v1/me")}, stop).all(stop);
    }));
  });
  bench::report("me, 300 one after the other", calls([&] { desk.loop.result(client.me()).value(); }), bare, 1.5);

  delay = 200ms;

  for (const int count : {1, 50, 200}) {
    std::vector<double> times;
    auto caller = std::make_shared<core::Caller>(desk.loop);
    for (int round = 0; round < 2; ++round) {  // the first opens the connections
      times.clear();
      const double start = bench::passed();
      for (int i = 0; i < count; ++i)
        client.me().start(caller, [&](core::Result<model::Me>) { times.push_back(bench::passed() - start); });
      desk.loop.until([&] { return times.size() == static_cast<std::size_t>(count); });
    }
    std::nth_element(times.begin(), times.begin() + count / 2, times.end());
    bench::report(("me, " + std::to_string(count) + " at once, median").c_str(), times[count / 2],
                  std::chrono::duration<double, std::milli>(delay.load()).count(), 1.5);
  }
}
