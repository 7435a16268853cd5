/*
 * Runs a whole Core against a scripted provider, a token store that can fail and a clock moved by
 * hand, to pin down when a sign-in begins, is renewed and ends. The provider numbers its tokens,
 * so access-2 or access-3 tells which sign-in or renewal a token came from. Latches hold a request
 * or a save open while something else overtakes it. Saving and revoking can go on after the call
 * that caused them, which is why finish() often comes before a look at the outcome.
 */
#include "core/service/session.h"

#include <gtest/gtest.h>

#include <atomic>
#include <latch>
#include <vector>

#include "core/service/core.h"
#include "core/sync/settings.h"
#include "tests/core/service/provider.h"
#include "tests/support/clock.h"
#include "tests/support/folder.h"
#include "tests/support/loop.h"
#include "tests/support/scripted_server.h"
#include "tests/support/token_store.h"

using namespace std::chrono_literals;
using core::Id;
using support::Visit;

namespace {

constexpr std::uint64_t now = 1'700'000'000;  // of the tests' clock, in seconds

// A token store that fails when it is told to.
struct Store final : service::TokenStore {
  support::MemoryStore kept;
  // Atomic because the session may use the store from another thread than the test's.
  std::atomic<bool> refuses_to_load = false, refuses_to_save = false, refuses_to_clear = false;
  std::atomic<bool> forgets_nothing = false;  // and does not say so, as a desktop's that is locked
  std::function<void()> asks_for_password;    // before it saves

  std::optional<std::string> load() override {
    if (refuses_to_load) refuse();
    return kept.load();
  }
  void save(const std::string& text) override {
    // Comes before the refusal, so a test can hold a save open and still decide how it ends.
    if (asks_for_password) asks_for_password();
    refuses_to_save ? refuse() : kept.save(text);
  }
  void clear() override {
    if (refuses_to_clear) refuse();
    if (!forgets_nothing) kept.clear();
  }
  static void refuse() { throw core::Failure(core::ErrorCategory::internal, "locked"); }
};

class Session : public testing::Test {
 protected:
  void TearDown() override {
    if (core) core->finish();
  }

  void start() {
    // One server plays both the API and the identity provider. It speaks plain http on this
    // computer, so https is not required.
    core.emplace(service::Configuration{provider.url(), provider.url(), folder.path, false}, clock, store);
  }
  // The folder, the store, the clock and the provider stay, so the new Core knows only what the
  // old one left in them.
  void restart() {
    core->finish();
    core.reset();
    start();
  }

  // The provider makes the tokens directly, without a browser; adopt() is the part under test. By
  // default the access token lives for 300 seconds from the clock's start.
  void sign_in(const Id& reader, std::uint64_t expires_at = now + 300, service::SignIn who = service::SignIn::anybody) {
    core->session.adopt(provider.sign_in(reader, expires_at), {}, who, {});
  }
  std::string token() {
    // Asks on behalf of whichever account is current now; a renewal happens in here if one is due.
    const auto credential = core->session.fresh_credential(*core->accounts.current(), {});
    return std::get<api_client::Bearer>(credential).access_token;
  }
  // Gives the message of the core::Failure that f throws, or an empty string if it returns.
  template <class F>
  static std::string failure(F f) {
    try {
      f();
      return "";
    } catch (const core::Failure& failure) { return failure.error().message; }
  }

  const Id one = Id::random(), two = Id::random();
  support::Folder folder;
  support::ManualClock clock;
  Store store;
  support::Provider provider;
  // Declared last and so destroyed first, while the clock, store and provider it refers to still
  // exist.
  std::optional<service::Core> core;
};

TEST_F(Session, OutlastsARestartWithOneLookIntoTheStore) {
  start();
  EXPECT_FALSE(core->session.is_signed_in());
  EXPECT_EQ(failure([&] { token(); }), "not signed in");
  sign_in(one);
  core->accounts.current()->cache->set_meta("mine", "1");
  const std::string before = token();
  EXPECT_EQ(provider.count("/v1/me"), 1);

  restart();
  // Counted after the start, so the checks below must do without another look into the store.
  const int loads = store.kept.loads;
  EXPECT_TRUE(core->session.is_signed_in());
  EXPECT_EQ(core->accounts.current()->id, one);
  EXPECT_EQ(core->accounts.current()->cache->get_meta("mine"), "1");
  EXPECT_EQ(token(), before);
  EXPECT_EQ(store.kept.loads, loads);
}

TEST_F(Session, AStoreThatIsLockedAtTheStartLosesNobody) {
  start();
  EXPECT_FALSE(core->session.is_unreadable());
  sign_in(one);
  store.refuses_to_load = true;
  restart();
  // A store that cannot be read is told apart from an empty one. Nothing is cleared, so the same
  // session is back at the next start.
  EXPECT_TRUE(core->session.is_unreadable());
  EXPECT_FALSE(core->session.is_signed_in());
  store.refuses_to_load = false;
  restart();
  EXPECT_FALSE(core->session.is_unreadable());
  EXPECT_EQ(core->accounts.current()->id, one);
}

TEST_F(Session, ATokenThatLivesForHalfAMinuteIsRenewedOnceForAll) {
  start();
  // With 31 seconds left the token is still used; one second later, with 30 left, it is renewed.
  sign_in(one, now + 31);
  EXPECT_EQ(token(), "access-1");
  clock.advance(1s);

  std::latch ready(50);
  std::vector<core::Work<std::string>> calls;
  for (int i = 0; i < 50; ++i) {
    calls.push_back(core->workers.start([&](const core::Stop&) {
      // All fifty have to arrive before any goes on, so they ask for the token together. Workers
      // that ran fewer at a time would never get past this.
      ready.arrive_and_wait();
      return token();
    }));
  }
  for (const auto& call : calls) EXPECT_EQ(call.wait({}), "access-2");
  EXPECT_EQ(provider.count("/token"), 1);
}

TEST_F(Session, ATokenThatTheServiceRefusesIsRenewedOnceForAll) {
  start();
  sign_in(one);
  provider.follow([](Visit& visit) {
    // The first token is refused everywhere, and /v1/club refuses every token. So /v1/notes works
    // after one renewal, while the club cannot be helped by any.
    const bool is_refused = visit.path == "/v1/club" || visit.header("Authorization") == "Bearer access-1";
    if (is_refused) visit.answer(401);
    return is_refused;
  });
  const auto ask = [&](const char* method, const char* address) {
    return core->workers.start([=, this](const core::Stop& stop) {
      const auto credential = core->session.fresh_credential(*core->accounts.current(), stop);
      core->api.send({.method = method, .address = address}, credential, stop);
    });
  };
  std::vector<core::Work<void>> calls;
  for (int i = 0; i < 20; ++i) calls.push_back(ask("POST", "/v1/notes"));
  for (const auto& call : calls) call.wait({});
  EXPECT_EQ(provider.count("/token"), 1);

  EXPECT_EQ(failure([&] { ask("GET", "/v1/club").wait({}); }), "unexpected HTTP 401");
  // Asked once, then once more with a renewed token. The second 401 goes to the caller and does
  // not end the sign-in.
  EXPECT_EQ(provider.count("/v1/club"), 2);
  EXPECT_TRUE(core->session.is_signed_in());
}

TEST_F(Session, ARefreshOutlivesTheCallerThatBeganIt) {
  start();
  sign_in(one, now);
  std::latch asked(1), answer(1);
  provider.follow([&](Visit& visit) {
    // Holds the renewal open; returning false afterwards lets the provider answer as usual.
    if (visit.path == "/token") asked.count_down(), answer.wait();
    return false;
  });
  std::stop_source caller;
  const auto call = core->workers.start([&, stop = caller.get_token()](const core::Stop&) {
    core->session.fresh_credential(*core->accounts.current(), stop);
  });
  asked.wait();
  caller.request_stop();
  // The caller gets away at once, although the provider has not answered yet.
  EXPECT_THROW(call.wait({}), core::Cancelled);
  answer.count_down();
  core->session.finish();  // as at the program's end
  restart();
  EXPECT_EQ(token(), "access-2");
  // The renewal nobody waited for was stored: access-2 comes from the store, not from a second
  // request.
  EXPECT_EQ(provider.count("/token"), 1);
}

TEST_F(Session, ARenewedTokenIsUsedWhileItsStoreAsksForAPassword) {
  start();
  sign_in(one, now);
  std::latch typed(1);
  // Set after the sign-in, whose own save would otherwise hang here.
  store.asks_for_password = [&] { typed.wait(); };
  EXPECT_EQ(token(), "access-2");
  clock.advance(300s);
  EXPECT_EQ(token(), "access-3");
  typed.count_down();
  core->session.finish();
  restart();
  // Two saves were held up by the password; the newest token must be the one that stays.
  EXPECT_EQ(token(), "access-3");
}

TEST_F(Session, ARefusedRefreshTokenEndsTheSignInUnlessTheStoreHasALaterOne) {
  start();
  sign_in(one, now);
  auto later = provider.sign_in(one, now);
  provider.follow([&](Visit& visit) {
    // The request is counted before the script runs, so the count is 1 at the first one. Only that
    // is refused.
    if (visit.path != "/token" || provider.count("/token") > 1) return false;
    visit.answer(400, R"({"error":"invalid_grant"})");
    return true;
  });
  // Put into the store behind the session's back, as another program might. After refresh-1 is
  // refused, refresh-2 from the store is tried and gives access-3.
  store.kept.session = json::encode(model::StoredSession{later, {}, one});
  EXPECT_EQ(token(), "access-3");

  support::TestLoop loop;
  std::vector<std::string> told;
  const auto listening = core->session.ended.listen([&](const core::CoreError& why) { told.push_back(why.message); });
  clock.advance(300s);
  provider.follow([](Visit& visit) {
    if (visit.path == "/token") visit.answer(400, R"({"error":"invalid_grant"})");
    return visit.path == "/token";
  });
  EXPECT_EQ(failure([&] { token(); }), "session expired; sign in again");
  EXPECT_EQ(failure([&] { token(); }), "not signed in");
  // Listeners are called from the loop, so nothing is told before it runs. Two failed calls make
  // only one message.
  loop.run_steps();
  EXPECT_EQ(told, std::vector<std::string>{"session expired; sign in again"});
  EXPECT_FALSE(core->session.is_signed_in());
  EXPECT_FALSE(store.kept.session);

  // What is still written then is the reader's own.
  core->accounts.current()->cache->set_meta("late", "1");
  provider.follow({});
  sign_in(two);
  EXPECT_EQ(core->accounts.current()->cache->get_meta("late"), std::nullopt);
  sign_in(one);
  EXPECT_EQ(core->accounts.current()->cache->get_meta("late"), "1");
}

TEST_F(Session, ASignInThatIsCancelledLeavesNobodySignedIn) {
  for (const bool is_stored : {false, true}) {  // too late for it to be left out
    start();
    std::stop_source caller;
    std::latch cancelled(1);
    // Cancels in the middle of the request or the save, then keeps that open until adopt() has
    // thrown.
    const auto cancel = [&] { caller.request_stop(), cancelled.wait(); };
    provider.follow([&](Visit& visit) {
      if (visit.path == "/v1/me" && !is_stored) cancel();
      return false;
    });
    if (is_stored) store.asks_for_password = cancel;
    const auto tokens = provider.sign_in(one, now + 300);
    EXPECT_THROW(core->session.adopt(tokens, {}, service::SignIn::anybody, caller.get_token()), core::Cancelled);
    cancelled.count_down();
    core->session.finish();
    EXPECT_FALSE(core->session.is_signed_in());
    EXPECT_EQ(core->accounts.current()->id, std::nullopt);
    // The refresh token is revoked too, so nothing usable is left at the provider.
    EXPECT_EQ(provider.live(), 0u);
    // Both callbacks refer to latches of this round and must be gone before it ends.
    store.asks_for_password = {};
    provider.follow({});
    restart();
    EXPECT_FALSE(core->session.is_signed_in());
    core->finish();
    core.reset();
  }
}

TEST_F(Session, ARenewalThatTheSameReadersNextSignInOvertakesGivesTheNewToken) {
  start();
  sign_in(one, now);
  for (const int status : {200, 400}) {
    std::latch asked(1), answer(1);
    provider.follow([&](Visit& visit) {
      if (visit.path != "/token") return false;
      asked.count_down(), answer.wait();
      visit.answer(status, status == 200 ? R"({"access_token":"late"})" : R"({"error":"invalid_grant"})");
      return true;
    });
    clock.advance(300s);
    const auto call = core->workers.start([&](const core::Stop&) { return token(); });
    asked.wait();
    // The sign-in makes access-2 while the renewal of access-1 still hangs; in the second round it
    // makes access-3.
    sign_in(one, clock.unix_ms() / 1000 + 3000, service::SignIn::same_reader);  // to add a passkey
    answer.count_down();
    // The late answer loses either way: a 200 does not put its "late" token in place, and a 400
    // does not end the newer sign-in.
    EXPECT_EQ(call.wait({}), status == 200 ? "access-2" : "access-3");
    core->session.finish();
    EXPECT_TRUE(core->session.is_signed_in());
    EXPECT_TRUE(provider.is_live(status == 200 ? "refresh-2" : "refresh-3"));
    // Lets access-2 run out, or the second round would have nothing to renew.
    if (status == 200) clock.advance(3000s);
  }
}

TEST_F(Session, AnUnreachableProviderEndsNothing) {
  start();
  sign_in(one, now);
  provider.follow([](Visit& visit) {
    if (visit.path == "/token") visit.answer(503, "busy");
    return visit.path == "/token";
  });
  // Only a refusal of the refresh token ends a sign-in. A 503 fails this one call, and the same
  // refresh token works at the next.
  EXPECT_NE(failure([&] { token(); }), "");
  provider.follow({});
  EXPECT_EQ(token(), "access-2");
}

TEST_F(Session, ARefreshThatEndsAfterTheSignOutIsUndone) {
  start();
  sign_in(one, now);
  std::latch asked(1), answer(1);
  provider.follow([&](Visit& visit) {
    if (visit.path != "/token") return false;
    // Made before the latch lets the test go on, so the late tokens are always number 2 and the
    // second reader's number 3.
    const model::TokenSet late = provider.sign_in(one, now + 300);
    asked.count_down(), answer.wait();
    visit.answer(200, json::encode(late));
    return true;
  });
  const auto call = core->workers.start([&](const core::Stop&) { return token(); });
  asked.wait();
  core->session.sign_out({});
  sign_in(two);
  answer.count_down();
  // The call was made for the first reader, so it must not come back with the second reader's
  // token.
  EXPECT_EQ(failure([&] { call.wait({}); }), "the account changed; sync stopped");
  core->session.finish();
  EXPECT_EQ(token(), "access-3");
  EXPECT_TRUE(provider.is_live("refresh-3"));
  EXPECT_EQ(provider.live(), 1u);  // the late one is no good to anybody
  restart();
  EXPECT_EQ(core->accounts.current()->id, two);
}

TEST_F(Session, ASignOutIsFinalHoweverTheStoreBehaves) {
  start();
  for (const bool refuses_to_save : {false, true}) {
    sign_in(one);
    // Gives the sign-out a push device to take off at the service, a request of its own beside the
    // revocation.
    core->accounts.current()->cache->set_meta("push.device_id", two.text());
    store.refuses_to_clear = true;
    store.refuses_to_save = refuses_to_save;
    core->session.sign_out({});
    EXPECT_FALSE(core->session.is_signed_in());
    // The store still holds the session here. In the second round it cannot be written either, so
    // the next start has to learn of the sign-out from somewhere else.
    restart();  // the program is quit right after
    EXPECT_FALSE(core->session.is_signed_in());
    EXPECT_EQ(provider.live(), 0u);
    // The count runs over both rounds: one request for each sign-out, not repeated after the
    // restart.
    EXPECT_EQ(provider.count("/v1/social/me/push-devices/" + two.text()), refuses_to_save ? 2 : 1);
    store.refuses_to_clear = store.refuses_to_save = false;
  }
  // A sign-out that was remembered must not undo the sign-in that follows it.
  sign_in(one);
  restart();
  EXPECT_TRUE(core->session.is_signed_in());

  store.forgets_nothing = true;
  core->session.sign_out({});
  restart();
  // Shows that the old session really is still in the store, so the next check means something.
  EXPECT_TRUE(store.kept.session);
  EXPECT_FALSE(core->session.is_signed_in());
}

TEST_F(Session, FarewellsThatHangDoNotHoldUpTheEndForLong) {
  start();
  sign_in(one);
  core->accounts.current()->cache->set_meta("push.device_id", two.text());
  provider.follow([](Visit& visit) {
    if (visit.method != "DELETE") return false;
    // The request to remove the push device never gets an answer and ends only when the client
    // gives up.
    visit.wait_until_closed();
    return true;
  });
  core->session.sign_out({});
  // The time limit runs on the test's clock, so the clock is moved only once something waits on
  // it.
  clock.await_waiter(2s);
  clock.advance(2s);
  core->session.finish();
  // The revocation got through although the other farewell hung.
  EXPECT_EQ(provider.live(), 0u);
}

TEST_F(Session, TheNextSignInWaitsUntilTheGoodbyeHasArrived) {
  start();
  sign_in(one);
  std::latch asked(1), answer(1);
  provider.follow([&](Visit& visit) {
    if (visit.path == "/revoke") asked.count_down(), answer.wait();
    return false;
  });
  core->session.sign_out({});
  asked.wait();
  std::stop_source caller;
  const auto begin = [&](const core::Stop& stop) {
    return core->workers.start([&, stop](const core::Stop&) {
      // Waits here for the revocation that is still on its way. Stopping the caller ends the wait,
      // and so does the provider's answer.
      core->session.identity(stop);
      return provider.live();
    });
  };
  const auto cancelled = begin(caller.get_token());
  clock.await_waiter(7s);
  caller.request_stop();
  EXPECT_THROW(cancelled.wait({}), core::Cancelled);

  const auto next = begin({});
  clock.await_waiter(7s);
  answer.count_down();
  // The provider erases the token before it answers, so 0 means that identity() did not return
  // early.
  EXPECT_EQ(next.wait({}), 0u);
}

TEST_F(Session, ASignInThatCannotBeStoredChangesNothing) {
  start();
  sign_in(one);
  store.refuses_to_save = true;
  // The tokens have to be stored before the account changes, so the first reader stays signed in
  // with access-1.
  EXPECT_TRUE(failure([&] { sign_in(two); }).contains("Unlock its password store, or install one"));
  EXPECT_EQ(core->accounts.current()->id, one);
  EXPECT_EQ(token(), "access-1");
  core->session.finish();
  // Only the first reader's refresh token is left; the one that could not be stored was revoked.
  EXPECT_EQ(provider.live(), 1u);
}

TEST_F(Session, AnUnknownAccountIsLookedUpBeforeTheNextOperation) {
  start();
  provider.follow([](Visit& visit) {
    if (visit.path == "/v1/me") visit.answer(500);
    return visit.path == "/v1/me";
  });
  sign_in(one);
  // Tokens are enough to be signed in. Until /v1/me answers, the account simply has no id.
  EXPECT_TRUE(core->session.is_signed_in());
  EXPECT_EQ(core->accounts.current()->id, std::nullopt);
  EXPECT_NE(failure([&] { core->session.account({}); }), "");

  provider.follow({});
  const auto nobody = core->accounts.current();
  // The lookup succeeds now and makes the reader's account current, so the nameless one held since
  // before is refused.
  EXPECT_EQ(failure([&] { core->session.fresh_credential(*nobody, {}); }), "the account changed; sync stopped");
  EXPECT_EQ(core->session.account({})->id, one);
  restart();
  EXPECT_EQ(core->accounts.current()->id, one);
}

TEST_F(Session, WhatIsEditedBeforeTheAccountIsKnownGoesOnInIt) {
  // Fetched anew each time, because signing in, signing out and the lookup can all put another
  // cache in place.
  const auto library = [this]() -> cache::Cache& { return *core->accounts.current()->cache; };
  const auto choose = [&](const char* theme) {
    library().record({core::sync::set_setting("theme", std::string(theme)).value()});
  };
  const auto theme = [&] { return core::sync::get_choice(library().settings_state(), "theme"); };
  start();
  sign_in(one);
  choose("light");
  library().create_shelf("Old", "tag:x", {});
  library().set_meta("draft.review", "Once");
  core->session.sign_out({});

  // Makes the later choice of theme the newer edit, so "dark" wins over "light" when the two
  // libraries meet.
  clock.advance(1s);
  choose("dark");  // on the sign-in page
  library().create_shelf("Nobody's", "tag:x", {});
  provider.follow([](Visit& visit) {
    if (visit.path == "/v1/me") visit.answer(500);
    return visit.path == "/v1/me";
  });
  // Without it the reader would be recognised, and the account would not be unknown.
  std::filesystem::remove_all(folder / "readers");  // older versions did not remember whose account it was
  sign_in(one);
  EXPECT_EQ(theme(), "dark");
  library().create_shelf("New", "tag:x", {});
  library().set_meta("draft.review", "It begins");
  library().owe({{{"lost_highlights", "", ""}, {"status", "a book", ""}}});
  restart();
  clock.advance(1s);
  library().record({core::sync::set_reading_goal(2026, 12).value()});
  // Only "New" is there: the theme chosen on the sign-in page came along, the shelf made there did
  // not.
  EXPECT_EQ(library().shelves().size(), 1u);

  provider.follow({});
  // Learning the id merges the nameless library into the reader's own: shelves of both stay, and
  // the newer theme wins.
  EXPECT_EQ(core->session.account({})->id, one);
  EXPECT_EQ(theme(), "dark");
  EXPECT_EQ(core::sync::reading_goal(library().settings_state(), 2026), 12u);
  std::vector<std::string> shelves;
  for (const model::SmartShelf& shelf : library().shelves()) shelves.push_back(shelf.name);
  EXPECT_EQ(shelves, (std::vector<std::string>{"New", "Old"}));
  EXPECT_EQ(library().get_meta("draft.review"), "It begins");
  // The older draft is not lost but kept under the same key with a line break added.
  EXPECT_EQ(library().get_meta("draft.review\n"), "Once") << "comes back when the newer has gone";
  const std::vector<cache::Owed> owed = library().owed();
  ASSERT_EQ(owed.size(), 2u);
  EXPECT_EQ(owed[0].about, "a book");
  const auto waiting = library().pending_batch(10).ops;
  EXPECT_EQ(waiting.size(), 3u);
  // Edits that moved in must carry the replica id of the library they are in now.
  for (const model::SyncOp& edit : waiting) EXPECT_TRUE(edit.hlc.ends_with(library().replica_id())) << edit.hlc;
}

TEST_F(Session, WhoComesBackIsKnownThoughTheServiceDoesNotSayWhoItIs) {
  start();
  sign_in(one), sign_in(two);
  provider.follow([](Visit& visit) {
    if (visit.path == "/v1/me") visit.answer(503);
    return visit.path == "/v1/me";
  });
  // The service named this reader at an earlier sign-in, so the id is known without asking again.
  // A reader it has never named stays unknown.
  sign_in(one);
  EXPECT_EQ(core->accounts.current()->id, one);
  sign_in(Id::random());
  EXPECT_EQ(core->accounts.current()->id, std::nullopt);
}

TEST_F(Session, WhatIsEditedBeforeTheAccountIsKnownWaitsForItsReader) {
  const auto library = [this]() -> cache::Cache& { return *core->accounts.current()->cache; };
  const auto set_goal = [&](int year) { library().record({core::sync::set_reading_goal(year, 12).value()}); };
  const auto goals = [&] {
    std::vector<int> years;
    for (int year = 2020; year < 2030; ++year)
      if (core::sync::reading_goal(library().settings_state(), year)) years.push_back(year);
    return years;
  };
  start();
  provider.follow([](Visit& visit) {
    const bool is_asked = visit.path == "/v1/me" || visit.path == "/token";
    // The lookup fails and renewals are refused, so the account stays unknown until the sign-in
    // ends.
    if (is_asked) visit.answer(visit.path == "/token" ? 400 : 500, R"({"error":"invalid_grant"})");
    return is_asked;
  });
  sign_in(one);
  clock.advance(400 * 24h);  // a wrong clock, for a moment
  set_goal(2020);
  clock.advance(-400 * 24h);
  set_goal(2021);
  // The access token has run out by now, so account() needs a renewal, is refused and ends the
  // sign-in.
  clock.advance(300s);
  EXPECT_NE(failure([&] { core->session.account({}); }), "");
  EXPECT_FALSE(core->session.is_signed_in());
  set_goal(2022);  // typed while the sign-in ended
  restart();
  // The edits belong to whoever signed in, so they do not show once nobody is signed in.
  EXPECT_EQ(goals(), std::vector<int>());

  // The clock has passed now + 300, so the default expiry would already be over.
  sign_in(one, clock.unix_ms() / 1000 + 300);
  set_goal(2023);
  core->session.sign_out({});
  sign_in(two, clock.unix_ms() / 1000 + 300);
  // The second reader is just as unknown, but must not see what the first one typed.
  EXPECT_EQ(goals(), std::vector<int>());
  set_goal(2024);

  provider.follow({});
  sign_in(one, clock.unix_ms() / 1000 + 300);
  // Both unnamed sign-ins of this reader are gathered, with the edit made under the wrong clock
  // and the one typed as the session ended. 2024 belongs to the other reader.
  EXPECT_EQ(goals(), (std::vector<int>{2020, 2021, 2022, 2023}));
  restart();
  // All four still wait to be sent.
  EXPECT_EQ(library().pending_summary().queued, 4u);
  sign_in(two, clock.unix_ms() / 1000 + 300);
  EXPECT_EQ(goals(), std::vector<int>{2024});
}

TEST_F(Session, APasskeyIsNoWayIntoAnotherAccount) {
  start();
  sign_in(one);
  EXPECT_EQ(failure([&] { sign_in(two, now + 300, service::SignIn::same_reader); }),
            "The browser is signed in to another account. Sign out there, then add the passkey again.");
  EXPECT_EQ(token(), "access-1");
  core->session.finish();
  EXPECT_FALSE(provider.is_live("refresh-2"));
  sign_in(one, now + 300, service::SignIn::same_reader);
  // The refused attempt used up number 2, so this is the third pair of tokens.
  EXPECT_EQ(token(), "access-3");
}

// Key and token type have to match both ways: a Bearer token is refused if a key was given, a DPoP
// token if none was.
TEST_F(Session, RefusesTokensThatAreNotBoundAsAskedFor) {
  start();
  auto tokens = provider.sign_in(one, now + 300);
  const auto key = std::make_shared<auth::Dpop>(auth::DpopKey::generate(), clock);
  EXPECT_TRUE(failure([&] { core->session.adopt(tokens, key, service::SignIn::anybody, {}); }).contains("unbound"));
  tokens.token_type = "DPoP";
  EXPECT_TRUE(failure([&] { core->session.adopt(tokens, {}, service::SignIn::anybody, {}); }).contains("bound token"));
  EXPECT_FALSE(core->session.is_signed_in());
}

}  // namespace
