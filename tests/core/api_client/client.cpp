#include "core/api_client/client.h"

#include <gtest/gtest.h>

#include <atomic>
#include <chrono>
#include <latch>
#include <map>

#include "core/base/guarded.h"
#include "core/base/workers.h"
#include "tests/support/clock.h"
#include "tests/support/scripted_server.h"

namespace {

using namespace std::chrono_literals;
using namespace api_client;
using core::ErrorCategory;
using core::Stop;
using support::ScriptedServer;
using support::Visit;

// Signs nothing: its proofs show what they were made for.
class OpenSigner final : public auth::ProofSigner {
 public:
  auth::Proof proof(std::string_view method, const net::Url& url, std::string_view token) override {
    auto nonce = *nonce_.lock();
    return {std::string(method) + " " + url.path + " " + std::string(token) + " " + nonce.value_or("-"), nonce};
  }
  void remember(const net::Url&, const net::Headers& answer) override {
    if (const std::string* nonce = answer.find("DPoP-Nonce")) *nonce_.lock() = *nonce;
  }

 private:
  core::Guarded<std::optional<std::string>> nonce_;
};

struct Service : testing::Test {
  support::ManualClock clock;
  net::Network network{clock};
  core::Workers workers;

  ~Service() override { workers.finish(); }

  ApiClient client(const ScriptedServer& server, std::string_view path = "/") {
    return {net::Client(network), clock, *net::Url::parse(server.url(path))};
  }
};

ApiError failure(const std::function<void()>& request) {
  try {
    request();
  } catch (const ApiError& error) { return error; }
  throw std::runtime_error("the request did not fail");
}

TEST_F(Service, HearsWhoAsksForWhat) {
  ScriptedServer server([](Visit& visit) {
    std::string heard = visit.method + " " + visit.path + "?" + visit.query + "\n";
    for (const char* name : {"Accept", "Content-Type", "Idempotency-Key", "If-Match", "Authorization", "DPoP"})
      if (visit.headers.find(name)) heard += std::string(name) + ": " + visit.header(name) + "\n";
    visit.answer(200, heard + visit.body(), {{"ETag", "\"2\""}});
  });
  const Request post{.method = "POST",
                     .address = "/v1/reviews?draft=1",
                     .body = json_body(json::Value(json::Value::List{1, "a"})),
                     .idempotency_key = "review-1",
                     .if_match = "\"1\"",
                     .headers = {{"Accept", "text/x"}}};
  const ProofBound bound{"token", std::make_shared<OpenSigner>()};
  const Answer answer = client(server, "/api/").send(post, bound, {});
  EXPECT_EQ(answer.body,
            "POST /api/v1/reviews?draft=1\nAccept: text/x\nContent-Type: application/json\nIdempotency-Key: review-1\n"
            "If-Match: \"1\"\nAuthorization: DPoP token\nDPoP: POST /api/v1/reviews token -\n[1,\"a\"]");
  EXPECT_EQ(*answer.headers.find("etag"), "\"2\"");
  EXPECT_EQ(client(server, "/api?key=1").send({.address = "/v1/me?a=b"}, Bearer{"token"}, {}).body,
            "GET /api/v1/me?key=1&a=b\nAccept: */*\nAuthorization: Bearer token\n");
  EXPECT_EQ(client(server).send({.address = "/v1/me"}, Anonymous{}, {}).body, "GET /v1/me?\nAccept: */*\n");
}

TEST_F(Service, AnswersWithRecords) {
  ScriptedServer server([](Visit& visit) {
    if (visit.path == "/none") return visit.answer(200);
    if (visit.path == "/portal") return visit.answer(200, "<p>Welcome on board!", {{"Content-Type", "text/html"}});
    if (visit.path == "/half") return visit.write("HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\n{\"type\":");
    const std::map<std::string, std::string> tags{
        {"/foreign", "\"\xC3\xA9\""}, {"/weak", "W/\"7\""}, {"/marked", "\"7-gzip\""}};
    const auto tag = tags.find(visit.path);
    visit.answer(200,
                 R"({"type": "t", "title": "x", "status": 1, "category": "conflict", "new": {}})" +
                     std::string(visit.path == "/" ? 0 : 2000, ' '),
                 {{"ETag", tag == tags.end() ? "\"7\"" : tag->second}});
  });
  const ApiClient api = client(server);
  const auto tagged = api.ask<model::Problem>({.address = "/"}, {}, {});
  EXPECT_EQ(tagged.value,
            (model::Problem{.type = "t", .title = "x", .status = 1, .category = ErrorCategory::conflict}));
  EXPECT_EQ(tagged.etag, "\"7\"");
  for (const char* packed : {"/weak", "/marked"})  // on its way, which marks the tag
    EXPECT_EQ(api.ask<model::Problem>({.address = packed}, {}, {}).etag, "\"7\"") << packed;
  EXPECT_EQ(api.ask<model::Problem>({.address = "/foreign"}, {}, {}).etag, std::nullopt);

  const ApiError none = failure([&] { api.get<model::Problem>("/none", {}, {}); });
  EXPECT_EQ(none.error().category, ErrorCategory::internal);
  EXPECT_TRUE(none.error().message.starts_with("could not decode response: invalid type: null")) << none.what();
  for (const char* lost : {"/half", "/portal"}) {
    const ApiError error = failure([&] { api.get<model::Problem>(lost, {}, {}); });
    EXPECT_EQ(error.error().category, ErrorCategory::unavailable);
    EXPECT_TRUE(error.error().message.starts_with("network: ")) << error.what();
  }
}

TEST_F(Service, SaysWhyItRefuses) {
  ScriptedServer server(
      [](Visit& visit) { visit.answer(std::stoi(visit.path.substr(1)), visit.body(), {{"Retry-After", "7"}}); });
  const ApiClient api = client(server);
  auto refusal = [&](int status, std::string body) {
    return failure([&] {
      api.send({.method = "POST", .address = "/" + std::to_string(status), .body = Body{"text/html", body}}, {}, {});
    });
  };
  using enum core::Cause;
  const std::tuple<int, ErrorCategory, core::Cause> statuses[] = {
      {400, ErrorCategory::invalid_input, not_accepted},     {401, ErrorCategory::unauthenticated, not_accepted},
      {403, ErrorCategory::forbidden, not_accepted},         {404, ErrorCategory::not_found, not_accepted},
      {409, ErrorCategory::conflict, not_accepted},          {412, ErrorCategory::conflict, not_accepted},
      {422, ErrorCategory::invalid_input, not_accepted},     {428, ErrorCategory::conflict, not_accepted},
      {429, ErrorCategory::rate_limited, too_many_requests}, {302, ErrorCategory::unavailable, unreadable_answer},
      {500, ErrorCategory::internal, service_fault},         {502, ErrorCategory::internal, service_away},
      {503, ErrorCategory::unavailable, service_away},
  };
  for (auto [status, category, cause] : statuses) {
    // Without its category, a body is no problem that this program knows.
    const ApiError error = refusal(status, R"({"type": "t", "title": "x", "status": 400})");
    EXPECT_EQ(error.error(), (core::CoreError{category, "unexpected HTTP " + std::to_string(status), {}, cause}));
    EXPECT_EQ(error.retry_after, 7u);
    EXPECT_EQ(error.is_client_error(), status / 100 == 4);
    EXPECT_FALSE(error.is_problem("t"));
  }

  const ApiError error = refusal(403, R"({"type": "https://x/problems/a/problems/quota", "title": "Full", "status": 403,
      "detail": "No room.", "category": "quota_exceeded", "remaining": 0, "action": "upgrade"})");
  EXPECT_EQ(error.error(), (core::CoreError{ErrorCategory::quota_exceeded, "Full: No room."}));
  EXPECT_EQ(error.extra, json::Value(json::Value::Object{{"action", "upgrade"}, {"remaining", 0}}));
  EXPECT_EQ(error.extension_str("action"), "upgrade");
  EXPECT_EQ(error.extension_str("remaining"), std::nullopt);
  EXPECT_TRUE(error.is_problem("quota"));
  EXPECT_FALSE(error.is_problem("a/problems/quota"));
  EXPECT_FALSE(error.is_problem("quot"));
  const core::CoreError gone = refusal(410, R"(["t", "Gone", 410, null, null, "not_found"])").error();
  EXPECT_EQ(gone.message, "Gone: ");
  EXPECT_EQ(readable(gone), "Gone.");

  const char* quoted =
      R"({"type": "t", "title": "Refused", "status": 400, "detail": "“network: disk is full” is no title.",
      "category": "invalid_input"})";
  EXPECT_EQ(readable(refusal(400, quoted).error()), "Refused: “network: disk is full” is no title.");
}

TEST_F(Service, ThatIsBusyIsAskedOnceMore) {
  struct Case {
    int status;
    const char* retry_after;
    bool has_key;
    std::chrono::seconds wait;  // 0: the refusal stands
  };
  const Case cases[] = {
      {503, "0", false, 1s},  {503, "5", false, 5s}, {429, " +2 ", false, 2s},
      {409, "1", true, 1s},   {503, "6", false, 0s}, {503, "Wed, 21 Oct 2026 07:28:00 GMT", false, 0s},
      {503, "-1", false, 0s}, {409, "1", false, 0s}, {500, "1", true, 0s},
      {503, "", false, 0s},
  };
  for (const Case& busy : cases) {
    SCOPED_TRACE(std::to_string(busy.status) + " " + busy.retry_after);
    std::atomic<int> requests = 0;
    ScriptedServer server([&](Visit& visit) {
      ++requests;
      EXPECT_EQ(visit.body(), "same");
      EXPECT_EQ(visit.header("Idempotency-Key"), busy.has_key ? "key" : "");
      visit.answer(busy.status, "", {{"Retry-After", busy.retry_after}});
    });
    const ApiClient api = client(server);
    Request request{.method = "POST", .address = "/", .body = Body{"text/plain", "same"}};
    if (busy.has_key) request.idempotency_key = "key";
    auto ended = workers.start([&](Stop stop) { return failure([&] { api.send(request, {}, stop); }); });
    if (busy.wait > 0s) {
      clock.await_waiter(busy.wait);
      clock.advance(busy.wait);
    }
    EXPECT_EQ(ended.wait({}).status, busy.status);
    EXPECT_EQ(requests, busy.wait > 0s ? 2 : 1);
  }
}

TEST(RetryAfter, IsAMinuteWhenItIsNoNumber) {
  const std::pair<const char*, std::optional<std::uint64_t>> cases[] = {
      {"4", 4},      {"\t4 ", 4}, {"+3", 3},   {"", 60},
      {"+", 60},     {"++1", 60}, {"1.5", 60}, {"99999999999999999999", 60},
      {"4\x7F", {}},
  };
  for (auto [value, seconds] : cases) EXPECT_EQ(retry_after({{"retry-after", value}}), seconds) << value;
  EXPECT_EQ(retry_after({}), std::nullopt);
}

const net::Headers challenge(std::string nonce) {
  return {
      {"WWW-Authenticate", "Bearer"}, {"WWW-Authenticate", " dpop error=\"use_dpop_nonce\""}, {"DPoP-Nonce", nonce}};
}

TEST_F(Service, ThatDemandsANonceGetsItFromAllWhoAskTogether) {
  constexpr int callers = 8;
  std::latch together(callers);
  ScriptedServer server([&](Visit& visit) {
    if (visit.header("DPoP").ends_with(" n1")) return visit.answer(200, "welcome");
    together.arrive_and_wait();
    visit.answer(401, "", challenge("n1"));
  });
  const ApiClient api = client(server);
  const ProofBound bound{"token", std::make_shared<OpenSigner>()};
  std::vector<core::Work<std::string>> answers;
  for (int i = 0; i < callers; ++i)
    answers.push_back(workers.start([&](Stop stop) { return api.send({.address = "/"}, bound, stop).body; }));
  for (auto& answer : answers) EXPECT_EQ(answer.wait({}), "welcome");
}

TEST_F(Service, WhoseAnswerIsLostGetsNoProofTwice) {
  core::Guarded<std::vector<std::string>> proofs;
  ScriptedServer server([&](Visit& visit) {
    proofs.lock()->push_back(visit.header("DPoP"));
    const bool is_lost = proofs.lock()->size() == 2;
    is_lost ? visit.write("") : visit.answer(200);
  });
  struct CountingSigner final : auth::ProofSigner {
    int made = 0;
    auth::Proof proof(std::string_view, const net::Url&, std::string_view) override { return {std::to_string(++made)}; }
    void remember(const net::Url&, const net::Headers&) override {}
  };
  const ApiClient api = client(server);
  const ProofBound bound{"token", std::make_shared<CountingSigner>()};
  for (int i = 0; i < 2; ++i) api.send({.address = "/"}, bound, {});
  EXPECT_EQ(*proofs.lock(), (std::vector<std::string>{"1", "2", "3"}));
}

TEST_F(Service, ThatKeepsRefusingProofsIsNotAskedForEver) {
  std::atomic<int> requests = 0;
  ScriptedServer server([&](Visit& visit) {
    const int number = ++requests;
    if (visit.path == "/busy" && number == 2) return visit.answer(429, "", {{"Retry-After", "2"}});
    visit.answer(401, "", challenge(visit.path == "/same" ? "same" : "n" + std::to_string(number)));
  });
  const ApiClient api = client(server);
  auto attempts = [&](const char* path, const Credential& credential) {
    requests = 0;
    EXPECT_EQ(failure([&] { api.send({.address = path}, credential, {}); }).error().category,
              ErrorCategory::unauthenticated);
    return requests.load();
  };
  const ProofBound bound{"token", std::make_shared<OpenSigner>()};
  EXPECT_EQ(attempts("/other", bound), 2);
  EXPECT_EQ(attempts("/same", bound), 2);
  EXPECT_EQ(attempts("/same", bound), 1);  // the proof carried this nonce already
  EXPECT_EQ(attempts("/other", Bearer{"token"}), 1);

  auto ended = workers.start([&](Stop) { return attempts("/busy", bound); });
  clock.await_waiter(2s);
  clock.advance(2s);
  EXPECT_EQ(ended.wait({}), 3);
}

TEST_F(Service, WhichRefusesATokenIsAskedOnceMoreWithAnother) {
  core::Guarded<std::string> heard;
  ScriptedServer server([&](Visit& visit) {
    *heard.lock() += visit.header("Authorization") + " " + visit.header("DPoP") + " " + visit.body() + "\n";
    if (visit.path == "/token" && visit.header("Authorization") == "DPoP new") return visit.answer(200, "welcome");
    const char* const fault = visit.path == "/ended" ? "invalid_token" : "invalid_dpop_proof";
    visit.answer(401, "",
                 {{"Date", "Tue, 14 Nov 2023 20:13:20 GMT"},  // two hours behind the test's clock
                  {"WWW-Authenticate", "DPoP error=\"" + std::string(fault) + "\""}});
  });
  const ApiClient api = client(server);
  const auto signer = std::make_shared<OpenSigner>();
  int renewals = 0;
  Renewal renew = [&](const Stop&) {
    ++renewals;
    return ProofBound{"new", signer, renew};
  };
  const ProofBound bound{"old", signer, renew};
  EXPECT_EQ(api.send({.method = "POST", .address = "/token", .body = {{"text/x", "note"}}}, bound, {}).body, "welcome");
  EXPECT_EQ(std::exchange(*heard.lock(), ""), "DPoP old POST /token old - note\nDPoP new POST /token new - note\n");

  try {
    api.open({.address = "/"}, bound, {});
    ADD_FAILURE();
  } catch (const core::Failure& failure) {
    EXPECT_TRUE(std::string(failure.what()).starts_with("This computer's clock is wrong")) << failure.what();
    EXPECT_EQ(failure.error().category, ErrorCategory::unavailable);
  }
  EXPECT_EQ(api.open({.address = "/ended"}, bound, {}).status, 401);
  EXPECT_EQ(renewals, 3);
}

TEST_F(Service, MayAnswerForHours) {
  ScriptedServer server([](Visit& visit) {
    if (!visit.header("DPoP").ends_with(" n1")) return visit.answer(401, "", challenge("n1"));
    visit.write("HTTP/1.1 200 OK\r\n\r\ndata: 1\n\n");
    visit.wait_until_closed();
  });
  const ProofBound bound{"token", std::make_shared<OpenSigner>()};
  net::Response stream = client(server).open({.address = "/v1/live", .headers = {{"Last-Event-ID", ""}}}, bound, {});
  EXPECT_EQ(stream.status, 200);
  EXPECT_EQ(stream.next({}), "data: 1\n\n");
}

}  // namespace
