// One call through every floor, from a model to a real socket and back.
#include <gtest/gtest.h>

#include <atomic>
#include <list>

#include "app/job.h"
#include "core/base/guarded.h"
#include "core/features/features.h"
#include "core/interface/library.h"
#include "tests/support/clock.h"
#include "tests/support/folder.h"
#include "tests/support/loop.h"
#include "tests/support/scripted_server.h"
#include "tests/support/token_store.h"

using namespace std::chrono_literals;
using core::ErrorCategory;
using support::Visit;

namespace {

// Left without its closing brace: each answer adds its own fields and the end.
const std::string record = R"({"id":"0190a6e0-0000-7000-8000-000000000001","subject":"sample-reader")";

// Asks as every model does.
struct Model {
  explicit Model(interface::CoreClient& core) : core(core) {}

  // The error stays until the answer comes and is cleared then. The name falls back from display
  // name to email to subject, and a failed call leaves the old name standing.
  void load() {
    isLoading = true;
    job.run(core.me(), [this](core::Result<model::Me> me) {
      isLoading = false;
      error.reset();
      if (me)
        name = me->display_name.value_or(me->email.value_or(me->subject));
      else
        error = me.error();
    });
  }

  interface::CoreClient& core;
  std::string name;
  bool isLoading = false;
  std::optional<core::CoreError> error;
  // Declared last, so it goes first, before the fields that its answer writes to.
  app::Job job;
};

// Signs with the nonce that it was told last.
struct Signer final : auth::ProofSigner {
  // Guarded because calls made at the same time sign and learn here together.
  core::Guarded<std::optional<std::string>> nonce;
  auth::Proof proof(std::string_view, const net::Url&, std::string_view) override {
    auto known = nonce.lock();
    return {"proof " + known->value_or("without nonce"), *known};
  }
  // An answer without the header leaves the known nonce as it was.
  void remember(const net::Url&, const net::Headers& answer) override {
    if (const std::string* told = answer.find("DPoP-Nonce")) *nonce.lock() = *told;
  }
};

class FirstCall : public testing::Test {
 protected:
  // Ends the calls while the model and the server are still there.
  ~FirstCall() override { core.finish(); }

  void load() {
    model.load();
    // The answer comes through the loop, never from within load(), so the model must still be
    // loading here.
    EXPECT_TRUE(model.isLoading);
  }
  void loaded() {
    loop.until([&] { return !model.isLoading; });
  }

  core::Guarded<std::function<void(Visit&)>> script;
  // Read anew whenever the features ask for it, so a test may replace it before its first call.
  api_client::Credential credential = api_client::Bearer{"token"};

  support::TestLoop loop;
  support::ManualClock clock;
  support::ScriptedServer server{[this](Visit& visit) {
    const auto now = *script.lock();  // a test may set the next while this one still runs
    now(visit);
  }};
  support::Folder folder;
  support::MemoryStore tokens;
  service::Core core{{server.url(), server.url(), folder.path, false}, clock, tokens};
  features::Features features{core, [this](const auto&, const auto&) { return credential; }};
  Model model{*features.clients().core};
};

TEST_F(FirstCall, ShowsWhoIsSignedIn) {
  const std::pair<std::string, std::string> cases[] = {
      {R"(,"email":"reader@example.org","display_name":"Sample Reader"})", "Sample Reader"},
      {R"(,"email":"reader@example.org","display_name":null})", "reader@example.org"},
      {"}", "sample-reader"},
  };
  for (const auto& [rest, name] : cases) {
    *script.lock() = [&](Visit& visit) {
      EXPECT_EQ(visit.method + " " + visit.path, "GET /v1/me");
      EXPECT_EQ(visit.header("Authorization"), "Bearer token");
      visit.answer(200, record + rest);
    };
    load();
    loaded();
    EXPECT_EQ(model.name, name);
    EXPECT_FALSE(model.error);
  }
}

TEST_F(FirstCall, SaysWhatWentWrong) {
  const std::string problem = R"({"type":"https://example.org/problems/gone","title":"No such reader","status":404,)"
                              R"("detail":"It was deleted.","category":"not_found"})";
  struct {
    std::function<void(Visit&)> script;
    ErrorCategory category;
    std::string message;
  } cases[] = {
      {[&](Visit& visit) { visit.answer(404, problem); }, ErrorCategory::not_found, "No such reader: It was deleted."},
      {[](Visit& visit) { visit.answer(500); }, ErrorCategory::internal, "unexpected HTTP 500"},
      {[](Visit& visit) { visit.write(""); }, ErrorCategory::unavailable, "network: "},
      {[](Visit& visit) { visit.answer(200, R"({"id":"0190a6e0-0000-7000-8000-000000000001"})"); },
       ErrorCategory::internal, "could not decode response: missing field `subject` at line 1 column "},
  };
  for (auto& wrong : cases) {
    *script.lock() = wrong.script;
    load();
    loaded();
    ASSERT_TRUE(model.error);
    EXPECT_EQ(model.error->category, wrong.category);
    // Only the beginning is compared: what follows "network: " or "column " is left open.
    EXPECT_EQ(model.error->message.substr(0, wrong.message.size()), wrong.message);
  }
}

TEST_F(FirstCall, ABusyServiceIsAskedOnceMoreAfterItsWait) {
  // Counts requests over both loads. The first load takes 1 and 2, the second 3 and 4. A total of
  // 4 shows that a second refusal is final.
  std::atomic<int> asked = 0;
  *script.lock() = [&](Visit& visit) {
    if (++asked == 2) return visit.answer(200, record + "}");
    visit.answer(503, "", {{"Retry-After", "2"}});
  };
  load();
  // The call must be waiting before the clock moves. Otherwise the two seconds would be over
  // before its wait began.
  clock.await_waiter(2s);
  clock.advance(2s);
  loaded();
  EXPECT_EQ(model.name, "sample-reader");

  load();  // now the second answer is a refusal too
  clock.await_waiter(2s);
  clock.advance(2s);
  loaded();
  ASSERT_TRUE(model.error);
  EXPECT_EQ(model.error->message, "unexpected HTTP 503");
  EXPECT_EQ(asked, 4);
}

TEST_F(FirstCall, EightCallsAtOnceAllLearnTheNonce) {
  auto signer = std::make_shared<Signer>();
  credential = api_client::ProofBound{"token", signer};
  core::Guarded<int> first;  // proofs that came without the nonce
  *script.lock() = [&](Visit& visit) {
    // This is what the signer writes once it knows the nonce "n-1".
    if (visit.header("DPoP") == "proof n-1") return visit.answer(200, record + "}");
    {
      auto count = first.lock();
      ++*count;
      // Holds back each refusal until eight proofs have come. All eight calls thus have to sign
      // again, and none can profit from what another learnt.
      count.wait({}, [&] { return *count == 8; });  // all are on their way before the first learns it
    }
    visit.answer(401, "", {{"DPoP-Nonce", "n-1"}, {"WWW-Authenticate", R"(DPoP error="use_dpop_nonce")"}});
  };
  // A list, since its elements never move: the answer of each call holds a pointer to its model.
  std::list<Model> models;
  for (int i = 0; i < 8; ++i) models.emplace_back(*features.clients().core).load();
  for (auto& each : models) {
    loop.until([&] { return !each.isLoading; });
    EXPECT_EQ(each.name, "sample-reader") << each.error.value_or(core::CoreError{}).message;
  }
}

TEST_F(FirstCall, ASilentServiceIsGivenUpAfterAMinute) {
  *script.lock() = [](Visit& visit) { visit.wait_until_closed(); };
  load();
  // The minute passes on the test's own clock, so nobody really waits for it.
  clock.await_waiter(60s);
  clock.advance(60s);
  loaded();
  ASSERT_TRUE(model.error);
  EXPECT_EQ(model.error->category, ErrorCategory::unavailable);
}

TEST_F(FirstCall, ACancelledCallIsAnsweredThoughTheServiceIsStillAtWork) {
  std::atomic<int> asked = 0;
  *script.lock() = [&](Visit& visit) {
    // The first visit hangs until its connection closes; later ones are answered at once.
    if (++asked == 1) visit.wait_until_closed();
    visit.answer(200, record + "}");
  };
  load();
  // Cancelling waits until the request has reached the service, so it meets a call under way. The
  // model must still get an answer, or it would go on loading for ever.
  loop.until([&] { return asked == 1; });
  model.job.cancel();
  loaded();
  EXPECT_EQ(model.error, core::CoreError::cancelled());
  // Cancelling ends that one call. The same job and core must serve the next.
  load();
  loaded();
  EXPECT_EQ(model.name, "sample-reader");
}

TEST_F(FirstCall, ShutdownDoesNotWaitForAnswers) {
  *script.lock() = [](Visit& visit) { visit.wait_until_closed(); };
  std::list<Model> models;
  for (int i = 0; i < 200; ++i) models.emplace_back(*features.clients().core).load();
  // Called before the loop is run here, with 200 calls open and a service that never answers.
  // finish() must return all the same, and each model must still hear that its call was cancelled.
  core.finish();
  for (auto& each : models) loop.until([&] { return !each.isLoading; });
  for (auto& each : models) EXPECT_EQ(each.error, core::CoreError::cancelled());
}

}  // namespace
