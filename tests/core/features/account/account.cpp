/*
 * Drives the account features from sign-up to sign-out against a service that runs locally, with a
 * clock moved by hand and a store in memory. Calls go through the client interfaces and the loop
 * waits for their results; browser sign-ins go through a fake browser whose visit function fills
 * in the provider's form. Failures are staged by scripting the next answer to a given method and
 * path. Tests then compare errors, the signed-in reader, the requests the service saw, or the log.
 */
#include "core/interface/account.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <fstream>
#include <iterator>
#include <latch>
#include <set>
#include <tuple>

#include "core/base/log.h"
#include "core/features/features.h"
#include "core/interface/library.h"
#include "local/service.h"
#include "tests/fakes/web_authenticator.h"
#include "tests/support/clock.h"
#include "tests/support/folder.h"
#include "tests/support/loop.h"
#include "tests/support/scripted_server.h"
#include "tests/support/token_store.h"

using namespace std::chrono_literals;
using core::CoreError;
using core::ErrorCategory;
using interface::SocialProvider;

namespace {

// The browser forms below repeat this password in URL-encoded form, so a change here must be made
// there too.
constexpr const char* password = "a long walk by the sea";

// Members are built from top to bottom and destroyed in reverse: the core uses the clock, the
// store and the service's addresses, and the two client references point into features. Keep each
// below what it depends on.
class AccountTest : public testing::Test {
 protected:
  // Runs before any member is destroyed, so background work ends while the service, the store and
  // the clock still exist. A test may already have called finish itself.
  ~AccountTest() override { core.finish(); }

  template <class T>
  core::Result<T> result(core::Call<T> call) {
    return loop.result(std::move(call));
  }
  // The blanks around the name and after the email are deliberate: tests expect "Ada" and the bare
  // address back. The last field is the consent without which createAccount refuses.
  model::SignUpInput form(const std::string& email) { return {" Ada ", email + " ", password, true}; }
  // A failed ASSERT leaves only this helper, not the test that called it.
  void sign_up(const std::string& email) {
    const auto created = result(account.createAccount(form(email)));
    ASSERT_TRUE(created) << created.error().message;
  }
  // Gives the error's message in place of the email, so a failed comparison shows what went wrong.
  std::string reader() {
    const auto me = result(library.me());
    return me ? me->email.value_or("") : me.error().message;
  }

  // Returns only the requests since the previous call and moves the mark forward. A call whose
  // result is ignored thus discards what came before.
  std::vector<std::string> asked() {
    std::vector<std::string> asked;
    const auto requests = service.requests();
    for (std::size_t i = known_requests; i < requests.size(); ++i)
      asked.push_back(requests[i].method + " " + requests[i].path);
    known_requests = requests.size();
    return asked;
  }

  // Fills in the provider's form, if there is one, and goes where it leads.
  std::string submit(const std::string& url, const std::string& form) {
    // Recorded before anything is sent, so pages.back() is the latest address even when the visit
    // leads to a refusal.
    pages.push_back(url);
    const auto visit = [&](const std::string& method) {
      const net::Headers headers{{"Content-Type", "application/x-www-form-urlencoded"}, {"Cookie", cookie}};
      const auto answer =
          net::Client(network, {})
              .send({.method = method, .url = url, .headers = headers, .body = method == "POST" ? form : ""}, {});
      // Keeps only name=value and drops attributes such as Path; without a semicolon, find gives
      // npos and the whole header is kept. The cookie lasts from one visit to the next, which is
      // how the provider recognises the browser.
      if (const std::string* own = answer.headers.find("Set-Cookie")) cookie = own->substr(0, own->find(';'));
      const std::string* callback = answer.headers.find("Location");
      return callback ? *callback : "";
    };
    // A provider that already knows the reader redirects on the GET, and no form is sent. An empty
    // result means that a page was shown, so the form is posted to the same address.
    const std::string callback = visit("GET");
    return callback.empty() ? visit("POST") : callback;
  }
  auto fill_in(const std::string& form) {
    // The form is captured by value because the returned function is called long after the
    // argument is gone.
    return [this, form](const std::string& url) { return submit(url, form); };
  }

  support::TestLoop loop;
  support::ManualClock clock;
  support::Folder folder;
  net::Network network{clock};
  local::LocalService service{folder / "service", clock};
  support::MemoryStore store;
  service::Core core{{service.url(), service.issuer(), folder / "data", false}, clock, store};
  features::Features features{core};
  interface::AccountClient& account = *features.clients().account;
  interface::CoreClient& library = *features.clients().core;
  fakes::FakeWebAuthenticator browser;
  std::vector<std::string> pages;
  std::string cookie;  // of the provider, in the browser
  std::size_t known_requests = 0;
};

}  // namespace

TEST_F(AccountTest, AsksNoMoreThanItMust) {
  // An empty password and a missing consent are refused on the spot, without a request.
  EXPECT_FALSE(result(account.signIn("ada@example.org", "")));
  EXPECT_FALSE(result(account.createAccount({"Ada", "ada@example.org", password, false})));
  EXPECT_EQ(asked(), std::vector<std::string>());

  sign_up("ada@example.org");
  EXPECT_EQ(asked(),
            (std::vector<std::string>{"POST /v1/auth/register", "GET /identity/.well-known/openid-configuration",
                                      "POST /identity/token", "GET /v1/me"}));
  // Counts how often the store has been read: a signed-in session has to work from memory, not
  // load itself again for each call.
  const int loads = store.loads;
  EXPECT_EQ(result(library.me())->display_name, "Ada");
  EXPECT_EQ(asked(), std::vector<std::string>{"GET /v1/me"});
  EXPECT_EQ(store.loads, loads);

  EXPECT_TRUE(result(account.finishOnboarding(3)));
  EXPECT_EQ(result(library.me())->onboarding_version, 3);
}

// Each scripted answer replaces just the next token request, and what the reader is told must
// follow from it. A cut-off body counts as being offline: the header promises 9 bytes and only one
// arrives.
TEST_F(AccountTest, SaysWhyASignInFailed) {
  sign_up("ada@example.org");
  ASSERT_TRUE(result(library.signOut()));
  const auto says = [](int status, std::string body) {
    return [=](support::Visit& visit) { visit.answer(status, body); };
  };
  const std::string offline = "Can't reach Quarrendel. Check your connection and try again.";
  const std::string not_enabled = "In-app sign-in isn't available on this server yet. Try again later.";
  const std::tuple<support::ScriptedServer::Script, ErrorCategory, std::string> cases[] = {
      {says(400, R"({"error":"invalid_grant","error_description":"Account disabled"})"), ErrorCategory::forbidden,
       "This account can't sign in right now. Contact support if it keeps happening."},
      {says(429, "{}"), ErrorCategory::rate_limited, "Too many sign-in attempts. Wait a few minutes and try again."},
      {says(400, R"({"error":"unauthorized_client"})"), ErrorCategory::unavailable, not_enabled},
      {says(500, R"({"error":"unknown_error"})"), ErrorCategory::unavailable, offline},
      {[](support::Visit& visit) { visit.write("HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\n{"); },
       ErrorCategory::unavailable, offline},
  };
  for (const auto& [answer, category, message] : cases) {
    service.answer_next("POST", "/identity/token", answer);
    const auto failed = result(account.signIn("ada@example.org", password));
    ASSERT_FALSE(failed);
    EXPECT_EQ(failed.error().category, category);
    EXPECT_EQ(readable(failed.error()), message);
  }
  // Not scripted: the service itself judges the wrong password. This too differs from the disabled
  // account above, as the error belongs to the password field.
  EXPECT_EQ(result(account.signIn("ada@example.org", "guess")).error().issues,
            (std::vector<core::FieldIssue>{
                {"password",
                 "That email and password don't match. After several tries, sign-in pauses for a few minutes."}}));
  // None of the failures may leave a session behind.
  EXPECT_FALSE(library.isSignedIn());
  // A leading blank and capitals in the address do no harm.
  EXPECT_TRUE(result(account.signIn(" ADA@example.org", password)));
}

TEST_F(AccountTest, SaysWhyAnAccountCannotBeMade) {
  using Issues = std::vector<core::FieldIssue>;
  // An account made by mistake is turned into an error with its own message, so the comparison
  // fails legibly instead of reading an error that isn't there.
  const auto refused = [&](model::SignUpInput input) {
    const auto made = result(account.createAccount(std::move(input)));
    return made ? CoreError{.message = "it was made"} : made.error();
  };
  // The title says "password" in every problem built here, so a client that took the field from
  // the title would be caught by the second case below.
  const auto problem = [&](int status, const std::string& category, const std::string& more = "") {
    service.answer_next("POST", "/v1/auth/register", [=](support::Visit& visit) {
      visit.answer(status,
                   R"({"type":"https://example.org/problems/x","title":"password","detail":"too short","status":)" +
                       std::to_string(status) + R"(,"category":")" + category + "\"" + more + "}");
    });
  };
  problem(422, "invalid_input", R"(,"field":"password")");
  EXPECT_EQ(refused(form("ada@example.org")).issues, (Issues{{"password", "too short"}}));
  // Without a field the message goes to the email, whatever the title says.
  problem(422, "invalid_input");
  EXPECT_EQ(refused(form("ada@example.org")).issues, (Issues{{"email", "too short"}}));
  problem(429, "rate_limited");
  EXPECT_EQ(refused(form("ada@example.org")),
            (CoreError{ErrorCategory::rate_limited,
                       "Too many new accounts from this network. Try again in a little while."}));
  service.answer_next("POST", "/v1/auth/register", [](support::Visit& visit) { visit.answer(503); });
  EXPECT_EQ(refused(form("ada@example.org")),
            (CoreError{ErrorCategory::unavailable,
                       "Quarrendel can't create accounts right now. Try again in a little while."}));
  EXPECT_FALSE(library.isSignedIn());

  // A success status is not enough: the body breaks off after one of its 9 bytes, so the client
  // can't tell that the account was made.
  service.answer_next("POST", "/v1/auth/register",
                      [](support::Visit& visit) { visit.write("HTTP/1.1 201 Created\r\nContent-Length: 9\r\n\r\n{"); });
  EXPECT_EQ(readable(refused(form("ada@example.org"))), "Can't reach Quarrendel. Check your connection and try again.");

  // Who signs up twice is let in with the right password.
  sign_up("ada@example.org");
  ASSERT_TRUE(result(library.signOut()));
  sign_up("ada@example.org");
  EXPECT_EQ(reader(), "ada@example.org");
  ASSERT_TRUE(result(library.signOut()));
  // The same holds for a refusal that names no field: the account exists and the password fits, so
  // sign_up still has to succeed.
  service.answer_next("POST", "/v1/auth/register", [](support::Visit& visit) {
    visit.answer(422, R"({"type":"about:blank","title":"email","detail":"registered already","status":422,
                          "category":"invalid_input"})");
  });
  sign_up("ada@example.org");

  ASSERT_TRUE(result(library.signOut()));
  model::SignUpInput other = form("ada@example.org");
  // With another password the sign-in behind a repeated sign-up can't work, and the reader is told
  // that the email is taken.
  other.password = "a short walk by the sea";
  EXPECT_EQ(refused(other).issues, (Issues{{"email", "There's already an account with this email. Sign in instead."}}));
}

TEST_F(AccountTest, SignsInInTheBrowser) {
  sign_up("ada@example.org");
  EXPECT_FALSE(result(account.hasPasskey()).value());
  // The account was made without the browser, which therefore has no cookie yet and is shown a
  // form.
  browser.visit = fill_in("email=ada%40example.org&password=a+long+walk+by+the+sea");
  const auto added = result(account.addPasskey(browser));
  ASSERT_TRUE(added) << added.error().message;
  EXPECT_TRUE(result(account.hasPasskey()).value());
  // The kc_action parameter asks Keycloak to register a passkey, and the hint names the account
  // that should get it.
  EXPECT_TRUE(pages.back().ends_with(
      "&code_challenge_method=S256&kc_action=webauthn-register-passwordless&login_hint=ada%40example.org"))
      << pages.back();

  ASSERT_TRUE(result(library.signOut()));
  browser.visit = fill_in("choice=passkey");
  ASSERT_TRUE(result(account.signInWithPasskey(browser)));
  EXPECT_EQ(reader(), "ada@example.org");

  browser.visit = fill_in("choice=social");
  // No sign-out comes first: signing in as someone else replaces the current reader.
  ASSERT_TRUE(result(account.signInWith(SocialProvider::google, browser)));
  EXPECT_EQ(reader(), "google.reader@example.org");
  browser.visit = fill_in("choice=cancel");
  EXPECT_TRUE(result(account.addPasskey(browser)).error().is_cancelled());
  // This reader came through Google, so the passkey request points the provider there again.
  EXPECT_TRUE(pages.back().ends_with("&login_hint=google.reader%40example.org&kc_idp_hint=google")) << pages.back();

  // The return type must be spelled out: a lambda that only throws would be deduced to return void
  // and could not stand in for visit.
  browser.visit = [](const std::string&) -> std::string { throw core::Cancelled(); };
  EXPECT_TRUE(result(account.signInWithPasskey(browser)).error().is_cancelled());
  // A callback counts only if it returns the state that was sent with the request; this one is
  // made up.
  browser.visit = [](const std::string&) { return "quarrendel://oauth/callback?code=1&state=2"; };
  EXPECT_EQ(result(account.signInWithPasskey(browser)).error().message, "state mismatch in callback (possible CSRF)");
  // A cancelled or refused attempt leaves the earlier session as it was.
  EXPECT_EQ(reader(), "google.reader@example.org");
}

// The app is signed in as Ada while the browser signs in as Bob. The passkey would land on Bob's
// account, so the call has to fail and Ada has to stay the current reader.
TEST_F(AccountTest, AddsNoPasskeyToAnotherAccount) {
  sign_up("bob@example.org");
  sign_up("ada@example.org");
  // Hides the fixture's folder of the same name; this one belongs to the current account.
  const auto folder = core.accounts.current()->folder;
  // Discards the requests of both sign-ups, so that they don't enter the count below.
  asked();
  browser.visit = fill_in("email=bob%40example.org&password=a+long+walk+by+the+sea");
  EXPECT_EQ(result(account.addPasskey(browser)).error(),
            (CoreError{ErrorCategory::forbidden,
                       "The browser is signed in to another account. Sign out there, then add the passkey again."}));
  EXPECT_EQ(reader(), "ada@example.org");
  EXPECT_EQ(core.accounts.current()->folder, folder);
  // Revoking goes on in the background, so it has to be finished before the requests are counted.
  // The one revocation expected is for the sign-in just refused.
  core.finish();
  EXPECT_EQ(std::ranges::count(asked(), "POST /identity/revoke"), 1);
}

// The cookie from the Google sign-in outlives the sign-out, so the provider still knows that
// reader. Choosing Apple has to lead to the Apple reader all the same.
TEST_F(AccountTest, TheNextReaderIsNotTheOneWhomTheBrowserKnows) {
  browser.visit = fill_in("choice=social");
  ASSERT_TRUE(result(account.signInWith(SocialProvider::google, browser)));
  ASSERT_TRUE(result(library.signOut()));
  ASSERT_TRUE(result(account.signInWith(SocialProvider::apple, browser)));
  EXPECT_EQ(reader(), "apple.reader@example.org");
}

// To the provider all that one reader does in one browser is one sign-in.
TEST_F(AccountTest, ASignInOutlivesTheGoodbyesOfOthersInTheSameBrowser) {
  std::latch waits(1);
  // The door stands in front of every request. Revocations are held at the latch while all others
  // are served at once, so the sign-out's revocation is still open when the next sign-in begins.
  service.door = [&](local::Visit& visit, const auto& serve) {
    if (visit.path == "/identity/revoke") waits.wait();
    serve();
  };
  browser.visit = fill_in("choice=social");
  ASSERT_TRUE(result(account.signInWith(SocialProvider::google, browser)));
  ASSERT_TRUE(result(library.signOut()));
  // Needs its own worker because the sign-in below blocks this thread. It opens the latch only
  // once something waits on the clock, which shows that the sign-in held back for the pending
  // revocation.
  const auto goes_on = core.workers.start([&](const core::Stop&) {
    try {
      clock.await_waiter(7s);
    } catch (const std::exception& nobody) { ADD_FAILURE() << nobody.what(); }
    // Reached after a failure as well, so the test fails instead of hanging at the latch.
    waits.count_down();
  });
  EXPECT_TRUE(result(account.signInWith(SocialProvider::google, browser)));
  // The worker uses the latch by reference and must be done before this function returns.
  goes_on.wait({});
  // Ages the tokens before the next request. Had the late revocation hit the new sign-in, the
  // reader would be lost here.
  clock.advance(290s);
  EXPECT_EQ(reader(), "google.reader@example.org");

  // Spoils the answers about who is signed in, so addPasskey fails; tidying up after it must not
  // end the reader's own session either.
  for (int i = 0; i < 2; ++i) service.answer_next("GET", "/v1/me", [](support::Visit& visit) { visit.answer(503); });
  EXPECT_FALSE(result(account.addPasskey(browser)));
  core.session.finish();
  clock.advance(290s);
  EXPECT_EQ(reader(), "google.reader@example.org");
}

TEST_F(AccountTest, AClockThatTheProviderDoesNotTakeIsCalledWrong) {
  sign_up("ada@example.org");
  // The service stays on the fixture's clock, so the second core is 16 seconds ahead of it.
  const support::ManualClock fast(clock.unix_ms() + 16'000);
  support::MemoryStore nothing;
  // Has its own folder and store, so it shares no session with the fixture's core.
  service::Core other{{service.url(), service.issuer(), folder / "other", false}, fast, nothing};
  const features::Features others{other};
  const auto failed = result(others.clients().account->signIn("ada@example.org", password));
  EXPECT_EQ(failed.error().cause, core::Cause::wrong_clock) << failed.error().message;
  // The fixture's destructor finishes only its own core, so this one is finished by hand.
  other.finish();
}

TEST_F(AccountTest, ProposesTheCheapestPlanWithMoreRoom) {
  sign_up("ada@example.org");
  service.answer_next("GET", "/v1/me/plan", [](support::Visit& visit) {
    const auto offer = [](const std::string& name, int cents, int quota) {
      return R"({"id":"x","name":")" + name + R"(","price_cents":)" + std::to_string(cents) +
             R"(,"currency":"EUR","quota_bytes":)" + std::to_string(quota) + "}";
    };
    // The current quota is 10. "Same" is cheapest but offers no more room, and "Dear" costs 500.
    // "Right" and "Later" both cost 300, and the earlier one wins although the later one is
    // larger.
    visit.answer(200, R"({"plan":"free","name":"Free","renews_at":null,"cancel_at_period_end":false,"used_bytes":3,)"
                      R"("quota_bytes":10,"purchasable":true,"manageable":false,"plans":[)" +
                          offer("Same", 1, 10) + "," + offer("Dear", 500, 20) + "," + offer("Right", 300, 50) + "," +
                          offer("Later", 300, 90) + "]}");
  });
  const auto plan = result(features.clients().plan->accountPlan());
  ASSERT_TRUE(plan);
  EXPECT_EQ(plan->used_bytes, 3u);
  ASSERT_TRUE(next_plan(*plan));
  EXPECT_EQ(next_plan(*plan)->name, "Right");
}

// Gathers secrets during a whole session, then searches the error messages and the log files for
// each of them.
TEST_F(AccountTest, TellsNoSecretToTheLog) {
  const auto logs = core::start_log({folder / "logs", true});
  std::set<std::string> secrets{password, "guess me if you can"};
  std::string told;
  // Called after each step, since the store holds only the latest tokens and those replaced in
  // between would be missed. After a sign-out there may be nothing stored, and only the message is
  // kept.
  const auto note = [&](const auto& result) {
    if (!result) told += result.error().message + "\n";
    const auto stored = store.load();  // the session may be saving one
    if (!stored) return;
    model::StoredSession session;
    json::Error error;
    ASSERT_TRUE(json::decode(*stored, session, error));
    secrets.insert({session.tokens.access_token, *session.tokens.refresh_token, *session.dpop_key});
    if (session.tokens.id_token) secrets.insert(*session.tokens.id_token);
  };
  note(result(account.createAccount(form("ada@example.org"))));
  note(result(account.signIn("ada@example.org", "guess me if you can")));
  browser.visit = fill_in("email=ada%40example.org&password=a+long+walk+by+the+sea");
  note(result(account.addPasskey(browser)));
  clock.advance(290s);
  note(result(library.me()));
  // Here the service drops the tokens while the client's clock hasn't moved, unlike the step
  // before, where time passes for both.
  service.expire_tokens();
  note(result(library.me()));
  service.refuse_refresh(true);
  clock.advance(290s);
  note(result(library.me()));
  service.refuse_refresh(false);
  note(result(account.signIn("ada@example.org", password)));
  // Makes the revocation fail on purpose, so that a known line has to appear in the log.
  service.answer_next("POST", "/identity/revoke", [](support::Visit& visit) { visit.answer(500); });
  note(result(library.signOut()));
  // Waits for the background revocation, whose failure must be logged before the files are read.
  core.finish();
  for (const auto& request : service.requests()) {
    for (const char* name : {"Authorization", "DPoP"})
      if (const std::string* header = request.headers.find(name)) secrets.insert(header->substr(header->find(' ') + 1));
  }

  for (const auto& file : std::filesystem::directory_iterator(logs)) {
    std::ifstream stream(file.path());
    told.append(std::istreambuf_iterator<char>(stream), {});
  }
  // Shows that the log was written and read; otherwise the search below would pass on empty text.
  EXPECT_NE(told.find("couldn't revoke the refresh token"), told.npos) << told;
  // Guards the gathering in the same way: with too few secrets the search would prove little.
  EXPECT_GT(secrets.size(), 15);
  for (const std::string& secret : secrets) EXPECT_EQ(told.find(secret), told.npos) << secret;
}
