// A reader's page from a service that takes 50 ms for an answer, and how often a typed name is searched for.
#include <atomic>
#include <thread>

#include "bench/bench.h"
#include "bench/desk.h"
#include "core/interface/social.h"

int main() {
  using namespace std::chrono_literals;
  std::atomic<int> requests = 0;
  bench::Desk desk([&](support::Visit& visit) {
    ++requests;
    std::this_thread::sleep_for(50ms);
    // The profile is the only answer with content; each other request gets an empty list.
    const bool is_profile = visit.path.ends_with("/ann");
    visit.answer(200, is_profile ? json::encode(model::Profile{"ann", "Ann Lee"}) : R"({"items":[]})");
  });
  interface::SocialClient& client = *desk.clients.social;

  // Checks for failed sections, so that a page that gave up early can't pass for a fast one.
  const auto page = [&] {
    if (!desk.loop.result(client.profilePage("ann")).value().failed.empty())
      throw std::logic_error("a section has failed");
  };
  bench::report(
      "a reader's page beside one request", page, [&] { desk.loop.result(client.profile("ann")).value(); }, 3,
      bench::passed);

  // The measurements above have counted here, too.
  requests = 0;
  const std::string name = "marguerite";
  const auto caller = std::make_shared<core::Caller>(desk.loop);
  std::size_t answers = 0;
  // Asks for "m", "ma", "mar" and so on, ten searches in all, without waiting for the answer to
  // one before starting the next. The loop below ends only when all ten have answered.
  for (std::size_t letters = 1; letters <= name.size(); ++letters) {
    client.searchPeople(name.substr(0, letters)).start(caller, [&](const auto&) { ++answers; });
    std::this_thread::sleep_for(50ms);
  }
  desk.loop.until([&] { return answers == name.size(); });
  std::printf("%-40s %10d requests  (wanted: 1)\n", "a name of 10 letters, 50 ms apart", requests.load());
}
