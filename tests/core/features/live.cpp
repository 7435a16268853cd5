/*
 * Drives the live event stream over HTTP against a local service, with a clock that the test moves
 * by hand. A test scripts the next answers to /v1/live or lets the service answer for itself, then
 * works the controls and runs the loop while the listeners note states and counts. The expected
 * counts run from 1 within a test, so a lost, doubled or foreign event shows in the list heard.
 */
#include "core/interface/live.h"

#include <gtest/gtest.h>

#include <latch>
#include <numeric>
#include <random>

#include "core/features/features.h"
#include "core/model/account/account.h"
#include "local/service.h"
#include "tests/support/clock.h"
#include "tests/support/folder.h"
#include "tests/support/loop.h"
#include "tests/support/scripted_server.h"
#include "tests/support/seed.h"
#include "tests/support/token_store.h"

using namespace std::chrono_literals;
using model::LiveState;
using support::Visit;

namespace {

constexpr const char *ann = "ann@example.org", *bo = "bo@example.org";
constexpr std::string_view stream_head = "HTTP/1.1 200 OK\r\nContent-Type: text/event-stream\r\n\r\n";

std::string unread(int count) { return "{\"count\":" + std::to_string(count) + "}"; }

class Live : public testing::Test {
 protected:
  Live() {
    service.accept_token("anns", ann);
    service.accept_token("bos", bo);
  }
  // Runs while the members still stand, so the core has finished before the listeners and the
  // lists they fill are destroyed.
  ~Live() override { core.finish(); }

  void sign_in(const std::string& token) {
    core.session.adopt({token, {}, {}, 2'000'000'000, "Bearer"}, {}, service::SignIn::anybody, {});
  }
  void until(LiveState state) {
    loop.until([&] { return live->state() == state; });
  }
  // Ends the wait for the next try, which must be of this length.
  void reconnect_after(core::Clock::Time shortest, core::Clock::Time longest) {
    until(LiveState::offline);
    // The clock may move only once the client waits, or the client would count its whole wait from
    // the later time. Moving by the longest length then ends the wait, whichever length was drawn.
    clock.await_waiter(shortest, longest);
    clock.advance(longest);
    until(LiveState::connecting);
  }
  // Compares all that was heard since the test began, not just what is new: hear(3) wants exactly
  // 1, 2, 3.
  void hear(int count) {
    loop.until([&] { return heard.size() >= static_cast<std::size_t>(count); });
    std::vector<int> all(count);
    std::iota(all.begin(), all.end(), 1);
    EXPECT_EQ(heard, all);
  }
  void say_nothing_until(std::latch& closed) {
    service.answer_next("GET", "/v1/live", [&](Visit& visit) {
      // A shared_ptr runs its deleter even for a null pointer, so the latch opens however the
      // visit ends. The latch belongs to the test, which must wait for it before returning.
      const std::shared_ptr<void> at_end(nullptr, [&](void*) { closed.count_down(); });
      visit.write(stream_head);
      visit.wait_until_closed();
    });
  }
  void take_a_moment() { core.api.get<model::Me>("/v1/me", api_client::Bearer{"anns"}, {}); }
  std::vector<std::string> last_ids() const {  // sent with each request for the stream
    std::vector<std::string> ids;
    for (const auto& request : service.requests()) {
      const std::string* id = request.headers.find("Last-Event-ID");
      if (request.path == "/v1/live") ids.push_back(id ? *id : "none");
    }
    return ids;
  }

  support::TestLoop loop;
  support::ManualClock clock, service_clock;  // two: the tests look for who waits, and the service waits too
  support::Folder folder;
  local::LocalService service{folder / "service", service_clock};
  support::MemoryStore store;
  service::Core core{{service.url(), service.issuer(), folder / "data", false}, clock, store};
  features::Features features{core};
  interface::LiveClient* const live = features.clients().live;

  std::vector<LiveState> states;
  std::vector<int> heard;
  core::Feed<LiveState>::Listening on_state = live->onState([this](LiveState state) { states.push_back(state); });
  int resets = 0;
  core::Feed<model::LiveEvent>::Listening on_event = live->onEvent([this](const model::LiveEvent& event) {
    if (std::holds_alternative<model::LiveReset>(event)) return void(++resets);
    heard.push_back(static_cast<int>(std::get<model::NotificationUnread>(event).count));
  });
};

TEST_F(Live, ALostLineGoesOnBehindTheLastEvent) {
  sign_in("anns");
  live->pause();
  live->resume();
  // Event 2 lacks the empty line that ends an event, so it does not count as received: the client
  // goes on from id 1 and hears 2 and 3 from the service. The retry of 1000 ms sets the longest
  // wait, and half of it the shortest.
  service.answer_next("GET", "/v1/live", [](Visit& visit) {
    visit.write(std::string(stream_head) + "retry: 1000\nid: 1\nevent: notification.unread\ndata: " + unread(1) +
                "\n\nid: 2\nevent: notification.unread\ndata: " + unread(2));
  });
  live->start();
  EXPECT_EQ(live->state(), LiveState::connecting);  // nobody is told that a line is lost which was never there
  live->start();
  hear(1);
  for (int i = 1; i <= 3; ++i) service.emit(ann, "notification.unread", unread(i));
  service.emit(ann, "unheard.of", "{}");
  reconnect_after(500ms, 1000ms);
  hear(3);
  EXPECT_EQ(last_ids(), (std::vector<std::string>{"none", "1"}));
  EXPECT_EQ(states, (std::vector{LiveState::offline, LiveState::connecting, LiveState::live, LiveState::offline,
                                 LiveState::connecting, LiveState::live}));
}

TEST_F(Live, WaitsLongerAfterEachFailureOrAsLongAsItIsAsked) {
  sign_in("anns");
  const auto refuse = [&](net::Headers headers) {
    service.answer_next("GET", "/v1/live", [=](Visit& visit) { visit.answer(503, "", headers); });
  };
  for (int i = 0; i < 7; ++i) refuse({});
  refuse({{"Retry-After", "7"}});
  refuse({{"Retry-After", "0"}});
  live->start();
  until(LiveState::connecting);
  // The longest wait doubles from 3 s and stops at 60 s. The eighth refusal asks for 7 s and gets
  // exactly that; the ninth asks for 0 and still waits 1.5 s. The tenth request has no script left
  // and goes live.
  for (const auto longest : {3s, 6s, 12s, 24s, 48s, 60s, 60s}) reconnect_after(1500ms, longest);
  reconnect_after(7s, 7s);
  reconnect_after(1500ms, 1500ms);
  until(LiveState::live);
}

TEST_F(Live, ResumedItWaitsNoLonger) {
  sign_in("anns");
  service.answer_next("GET", "/v1/live", [](Visit& visit) { visit.answer(503); });
  live->start();
  until(LiveState::connecting);
  until(LiveState::offline);
  // The clock stands still in this test, so nothing but this call can end the wait.
  live->resume();
  until(LiveState::live);
}

TEST_F(Live, LooksEachMinuteWhetherSomebodyIsSignedIn) {
  live->start();
  until(LiveState::connecting);
  // With nobody signed in the wait is exactly a minute, and signing in does not shorten the next
  // one.
  reconnect_after(60s, 60s);
  until(LiveState::offline);
  sign_in("anns");
  reconnect_after(60s, 60s);
  until(LiveState::live);
}

TEST_F(Live, ASilentLineIsGivenUp) {
  sign_in("anns");
  std::latch closed(1);
  say_nothing_until(closed);
  live->start();
  until(LiveState::live);
  // The head alone made the line live; 45 s of silence after it end the line, and the usual first
  // wait follows.
  clock.await_waiter(45s);
  clock.advance(45s);
  closed.wait();
  reconnect_after(1500ms, 3s);
  until(LiveState::live);
}

TEST_F(Live, StoppedItLeavesNoLineOpen) {
  sign_in("anns");
  std::latch closed(1);
  say_nothing_until(closed);
  live->start();
  until(LiveState::live);
  live->stop();
  EXPECT_EQ(live->state(), LiveState::offline);
  closed.wait();
}

TEST_F(Live, ALineThatWasLostBeforeItsFirstEventTellsThatSomeMayBeMissing) {
  sign_in("anns");
  live->start();
  until(LiveState::live);
  loop.run_steps();
  EXPECT_EQ(resets, 0);
  // No event has been heard yet, so there is no id to go on from and a reset has to tell of the
  // gap.
  live->pause();
  service.emit(ann, "notification.unread", unread(1));
  live->resume();
  loop.until([&] { return resets == 1; });
}

TEST_F(Live, AnotherReaderHearsOnlyTheirOwnEvents) {
  sign_in("anns");
  live->start();
  until(LiveState::live);
  service.emit(ann, "notification.unread", unread(1));
  hear(1);
  sign_in("bos");
  // Either of these would spoil the list in hear(2): 99 is for Ann, and 98 comes before the line
  // for Bo is open.
  service.emit(ann, "notification.unread", unread(99));
  service.emit(bo, "notification.unread", unread(98));
  reconnect_after(1500ms, 3s);
  until(LiveState::live);
  service.emit(bo, "notification.unread", unread(2));
  hear(2);
  EXPECT_EQ(last_ids(), (std::vector<std::string>{"none", "none"}));
}

TEST_F(Live, AnyMixOfControlsLosesNothingAndEndsInTheTrueState) {
  std::mt19937 random(support::seed());
  sign_in("anns");
  live->start();
  until(LiveState::live);
  int sent = 0;
  const auto emit = [&] { service.emit(ann, "notification.unread", unread(++sent)); };
  emit();
  // One event heard gives an id to go on from, so a later pause need not end in a reset.
  hear(1);
  for (int i = 0; i < 300; ++i) {
    switch (random() % 5) {
      case 0: live->pause(); break;
      case 1: live->resume(); break;
      case 2: emit(); break;
      case 3: loop.run_steps(); break;
      case 4: take_a_moment();
    }
  }
  live->resume();
  hear(sent);

  for (int i = 0; i < 100; ++i) {
    switch (random() % 5) {
      case 0: live->pause(); break;
      case 1: live->resume(); break;
      case 2: live->start(); break;
      case 3: live->stop(); break;
      case 4: take_a_moment();
    }
    // Skipped about half the time, so that several controls may follow each other before the
    // listener is told.
    if (random() % 2) loop.run_steps();
  }
  live->start();
  live->resume();
  until(LiveState::live);
  loop.run_steps();
  EXPECT_EQ(states.back(), LiveState::live);
  live->stop();
  core.finish();  // no line tells anything after this
  loop.run_steps();
  EXPECT_EQ(live->state(), LiveState::offline);
  EXPECT_EQ(states.back(), LiveState::offline);
}

}  // namespace
