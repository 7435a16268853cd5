// A restless reader in the whole window, over the real core and the sample world, with a service that fails now and
// then.
#include <cstdlib>
#include <random>

#include "app/ui/program/app_model.h"
#include "app/ui/program/views.h"
#include "local/sample/books.h"
#include "tests/core/features/desk.h"
#include "tests/fakes/surroundings.h"
#include "tests/support/seed.h"
#include "tests/view/random_actions.h"

namespace {

using namespace std::chrono_literals;

struct Restless : testing::Test, support::Desk {
  std::mt19937 random{support::seed()};
  fakes::FakeSurroundings computer{loop};
  std::optional<app::AppModel> root;
  std::optional<view::Probe> window;

  Restless() {
    service.add_sample_world();
    for (const auto& file : local::sample::write_books(folder / "sample"))
      get(clients.core->importFile(file, [](const auto&...) {}));
    root.emplace(clients, computer.surroundings());
    window.emplace(app::LibraryWindow{*root}, view::Size{1100, 800});
    settle();
  }
  ~Restless() override { window.reset(), root.reset(); }

  void sign_in(const std::string& email) {
    const std::string token = core::Id::random().text();
    service.accept_token(token, email);
    core.session.adopt({token, {}, {}, 2'000'000'000, "Bearer"}, {}, service::SignIn::anybody, {});
    root->signedIn();
    settle();
  }

  // What was asked for some time ago fails when it is asked for again.
  void spoil() {
    const auto asked = service.requests();
    if (asked.empty()) return;
    const auto& [method, path, query, headers] = asked[random() % asked.size()];
    const int status = std::array{0, 401, 404, 409, 429, 500, 503}[random() % 7];
    service.answer_next(method, path, [status](local::Visit& visit) {
      status ? visit.answer(status) : visit.write("");  // or the line breaks
    });
  }

  void settle() {
    computer.wait(100ms);
    if (random() % 50 == 0) clock.advance(std::chrono::seconds(random() % 90));  // of the core: repeats, limits
    window->settle();
  }

  // Closes what lies above the window, drops typed words, and goes back until the list of books is there.
  void leave() {
    for (int i = 0; i < 200; ++i) {
      settle();
      if (window->hasSheet()) {
        const char* answer = nullptr;
        for (const char* each : {"Discard", "Discard Changes", "Skip", "Start reading"})
          if (!answer && window->sheet().has(each) && window->sheet().find(each).enabled) answer = each;
        answer ? void(window->sheet().press(answer)) : void(window->close());
      } else if (!root->shownLibrary()) {  // a 401 ends the sign-in
        sign_in(random() % 2 ? "reader@example.org" : "other@example.org");
      } else if (window->has("Back")) {
        window->press("Back");
      } else {
        window->press("Books");
        settle();
        if (window->has("Search")) return;
      }
      std::ignore = loop.result(clients.core->me());  // gives what runs its time
    }
    FAIL() << (window->hasSheet() ? window->sheet() : *window).dump();
  }
};

TEST_F(Restless, FindsNoScreenThatCannotBeLeft) {
  const int rounds = std::getenv("QVL_ROUNDS") ? std::atoi(std::getenv("QVL_ROUNDS")) : 12;
  for (int round = 0; round < rounds && !HasFatalFailure(); ++round) {
    SCOPED_TRACE("round " + std::to_string(round));
    for (int step = 0; step < 100; ++step) {
      if (random() % 20 == 0) spoil();
      ASSERT_NO_THROW(view::actAtRandom(*window, random)) << window->dump();
      settle();
    }
    window->resize(1100, 800);
    leave();
  }
}

}  // namespace
