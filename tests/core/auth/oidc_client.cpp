/*
 * Runs the OpenID Connect client against a scripted server and checks both what it sends and how
 * it words each failure. The fixture's handler answers discovery from one stored reply and other
 * requests from a queue, noting path, form and proof of the latter. A test discovers a client,
 * queues replies, makes calls and then takes the noted requests. Test and handler share that state
 * under a lock, because the client's calls block the test while the server answers.
 */
#include "core/auth/oidc_client.h"

#include <gtest/gtest.h>

#include "core/base/base64.h"
#include "core/base/digest.h"
#include "core/json/value.h"
#include "tests/support/clock.h"
#include "tests/support/scripted_server.h"

namespace {

using auth::AuthError;
using auth::OidcClient;
using support::Visit;
using Kind = AuthError::Kind;

// Changes the first occurrence alone, so the part must be long enough to hit the right place in
// the document. A part that isn't found leaves the text as it was, and so do an empty part and
// replacement.
std::string replaced(std::string text, std::string_view part, std::string_view by) {
  const auto at = text.find(part);
  return at == text.npos ? text : text.replace(at, part.size(), by);
}

// Gives the message of the failure, or "" when the work succeeds. Exceptions of other types pass
// through and fail the test.
std::string error_of(const std::function<void()>& work) {
  try {
    work();
  } catch (const core::Failure& failure) { return failure.error().message; }
  return "";
}

struct Oidc : testing::Test {
  struct Reply {
    int status = 200;
    std::string body;
    net::Headers headers;
  };
  struct Heard {
    std::string path, form, proof;
  };
  struct State {
    Reply discovery;
    std::vector<Reply> replies;  // to all other requests, in their order; the last one stays
    std::vector<Heard> heard;
  };

  // Runs for each request to the server. A request without a DPoP header is noted with an empty
  // proof, which is how tests see that none was sent.
  void answer(Visit& visit) {
    const Heard heard{visit.path, visit.body(), visit.header("DPoP")};
    Reply reply;
    {
      // The lock ends with this block, before the answer is written, so a slow connection can't
      // hold up a test that wants the state.
      auto state = this->state.lock();
      if (visit.path.ends_with("/.well-known/openid-configuration")) {
        reply = state->discovery;
      } else {
        // Whatever isn't discovery must be a form sent by POST without an Authorization header:
        // the client names itself by client_id in the form and has no secret to show.
        EXPECT_EQ(visit.method, "POST");
        EXPECT_EQ(visit.header("Content-Type"), "application/x-www-form-urlencoded");
        EXPECT_EQ(visit.header("Authorization"), "");
        state->heard.push_back(heard);
        // The queue must not be empty here, so a test has to call reply() before anything that
        // posts.
        reply = state->replies.front();
        if (state->replies.size() > 1) state->replies.erase(state->replies.begin());
      }
    }
    visit.answer(reply.status, reply.body, reply.headers);
  }

  support::ManualClock clock;
  // Declared before the server so that it outlives it: members go in reverse order, and the
  // handler uses this state. For the same reason the clock stands before the network that is built
  // on it.
  core::Guarded<State> state;
  support::ScriptedServer server{[this](Visit& visit) { answer(visit); }};
  net::Network network{clock};
  const std::string issuer = server.url("/realm");
  // The sign-in address already has a query, so the client has to append its parameters with "&".
  // The other two addresses lie on the scripted server.
  const std::string document =
      R"({"issuer":")" + issuer + R"(","authorization_endpoint":"https://id.example/auth?realm=a","token_endpoint":")" +
      issuer + R"(/token","revocation_endpoint":")" + issuer +
      R"(/revoke","code_challenge_methods_supported":["plain","S256"],"claims_supported":["sub"]})";

  // Asks for the issuer with two slashes at its end, while the document names it without, so each
  // successful discovery also shows that slashes at the end don't count as a mismatch.
  OidcClient discover(const std::string& document, int status = 200) {
    state.lock()->discovery = {status, document, {}};
    return OidcClient::discover({issuer + "//", "reader", "quarrendel://oauth/callback"}, net::Client(network), clock,
                                {});
  }
  void reply(std::vector<Reply> replies) { state.lock()->replies = std::move(replies); }
  // Takes the noted requests and leaves none, so a later call gives just those that came in
  // between.
  std::vector<Heard> heard() { return std::exchange(state.lock()->heard, {}); }
};

TEST_F(Oidc, TheProvidersAddressesAreHttpsOrOnThisComputer) {
  // Each of the three addresses is replaced in turn, so a check left out for one of them shows.
  // Plain http passes for localhost but not for another host.
  for (const std::string& known : {std::string("https://id.example/auth"), issuer + "/token", issuer + "/revoke"}) {
    for (const char* unsafe : {"file:///etc/passwd", "smb://host/share", "http://id.example/auth"})
      EXPECT_TRUE(error_of([&] { discover(replaced(document, known, unsafe)); }).contains("must use https")) << unsafe;
    for (const char* safe : {"https://other.example/", "http://localhost:1/"})
      EXPECT_EQ(error_of([&] { discover(replaced(document, known, safe)); }), "");
  }
}

TEST_F(Oidc, IsDiscoveredFromASoundDocumentOnly) {
  const std::string invalid = "identity provider returned an invalid response: ";
  const std::string unreachable = "identity provider unreachable: ";
  // Each row changes one place in the document and gives the start of the expected message, "" for
  // success. The issuer may end in a slash but its case counts. An empty list of challenge methods
  // passes, while a list without exactly "S256" doesn't. Renaming "claims_supported" to "issuer"
  // makes a field that appears twice.
  const struct {
    std::string part, by, error;
  } cases[] = {
      {"", "", ""},
      {R"(/realm",)", R"(/realm/",)", ""},
      {R"(["plain","S256"])", "[]", ""},
      {R"("revocation_endpoint")", R"("end_session_endpoint")", ""},
      {R"(["plain","S256"])", R"(["plain","s256"])", "bad configuration: IdP does not support PKCE S256"},
      {R"(/realm",)", R"(/Realm",)", invalid + "issuer mismatch: " + server.url("/Realm")},
      {R"("token_endpoint")", R"("token")", unreachable + "missing field `token_endpoint`"},
      {R"("https://id.example/auth?realm=a")", R"("auth")", invalid + "relative URL without a base"},
      {R"(["plain","S256"])", R"("S256")", unreachable + "invalid type: string"},
      {R"("claims_supported")", R"("issuer")", unreachable + "duplicate field `issuer`"},
  };
  for (const auto& [part, by, error] : cases) {
    const std::string got = error_of([&] { discover(replaced(document, part, by)); });
    // Compares the start only, since the JSON and URL errors may go on with details.
    EXPECT_TRUE(error.empty() ? got.empty() : got.starts_with(error)) << by << ": " << got;
  }
  // The body is a sound document here, so it's the status alone that makes discovery fail.
  EXPECT_EQ(error_of([&] { discover(document, 404); }), unreachable + "discovery returned 404 Not Found");
}

TEST_F(Oidc, SendsTheReaderToThePageWithFreshSecrets) {
  const OidcClient client = discover(document);
  // The extra "state" must not reach the address: a caller's value would replace the random one
  // that complete() compares later. The other extras follow the client's own parameters in the
  // order given.
  const auto request = client.begin({{"kc_idp_hint", "apple"}, {"state", "mine"}, {"login_hint", "ann@example.org"}});
  // The address carries the hash of the verifier, never the verifier itself, which goes out later
  // with the code.
  EXPECT_EQ(request.url,
            "https://id.example/auth?realm=a&response_type=code&client_id=reader&"
            "redirect_uri=quarrendel%3A%2F%2Foauth%2Fcallback&scope=openid+profile+email+offline_access&state=" +
                request.state + "&nonce=" + request.nonce +
                "&code_challenge=" + core::to_base64url(core::sha256(request.code_verifier)) +
                "&code_challenge_method=S256&kc_idp_hint=apple&login_hint=ann%40example.org");
  EXPECT_EQ(request.state.size(), 32u);
  EXPECT_EQ(request.nonce.size(), 32u);
  // PKCE asks for at least 43 characters, which is also what 32 bytes make in base64url without
  // padding: 256 bits at 6 a character, rounded up.
  EXPECT_EQ(request.code_verifier.size(), 43u);

  // Values used twice would let the answer to one sign-in pass for another's.
  const auto other = client.begin();
  EXPECT_NE(other.state, request.state);
  EXPECT_NE(other.nonce, request.nonce);
  EXPECT_NE(other.code_verifier, request.code_verifier);
}

TEST_F(Oidc, TradesTheCodeOfItsOwnSignInForTokens) {
  // The field goes in after the first brace. With it the provider promises to name itself in the
  // callback, so a callback without "iss" has to be refused.
  const OidcClient client =
      discover(replaced(document, "{", R"({"authorization_response_iss_parameter_supported":true,)"));
  const auth::AuthorizationRequest request{.state = "s-1", .nonce = "n-1", .code_verifier = "v-1"};
  const std::string from = "&iss=" + net::form_encode(issuer);
  const std::string invalid = "identity provider returned an invalid response: ";
  const std::string denied = "sign-in was cancelled or denied: ", unreachable = "identity provider unreachable: ";
  const std::string mismatch = "state mismatch in callback (possible CSRF)";
  // A good answer stands ready, so a refused callback that still asked for tokens would succeed
  // and be noted.
  reply({{200, R"({"access_token":"a"})"}});
  // The rows also fix the order of the checks. The state comes before the error, and a state given
  // twice is a mismatch although its first value is right. The issuer is compared exactly, so one
  // more slash is refused. An error wins over a code beside it. A "%" without hex digits after it
  // stays as it is, so "100%+" is read as "100% ".
  const std::pair<std::string, std::string> refused[] = {
      {"code=c&error=e" + from, mismatch},
      {"state=s-1&state=s-2&code=c" + from, mismatch},
      {"state=s-1&code=c", invalid + "the sign-in answer doesn't name its identity provider"},
      {"state=s-1&code=c" + from + "/", invalid + "the sign-in answer came from another identity provider"},
      {"state=s-1&code=c&error=access_denied" + from, denied + "access_denied"},
      {"state=s-1&error=access_denied&error_description=Not+now%21+100%+" + from, denied + "Not now! 100% "},
      {"state=s-1&error=temporarily_unavailable&error_description=Busy" + from, unreachable + "Busy"},
      {"state=s-1&error=server_error" + from, unreachable + "server_error"},
      {"state=s-1" + from, invalid + "callback has no code"},
  };
  for (const auto& [query, error] : refused)
    EXPECT_EQ(error_of([&] { client.complete(request, "quarrendel://oauth/callback?" + query, nullptr, {}); }), error);
  EXPECT_EQ(error_of([&] { client.complete(request, "callback", nullptr, {}); }), "relative URL without a base");
  // None of the callbacks above may have cost a request.
  EXPECT_TRUE(heard().empty());

  // The code reads as "a+b c" once decoded. It has to be encoded anew for the form, or the plus
  // would arrive as a space.
  const std::string callback = "quarrendel://oauth/callback?state=s-1&code=a%2Bb+c" + from;
  const std::string wrong_nonce = invalid + "the ID token doesn't match this sign-in (nonce)";
  // The nonce is read from the second of the parts between dots. The object takes 15 bytes and
  // needs no padding; the added space makes 16, so "==" belongs at the end, and that is accepted
  // too. A nonce that isn't a string, a payload that isn't an object and a token without a second
  // part all count as a wrong nonce.
  const std::pair<std::string, std::string> id_tokens[] = {
      {"head." + core::to_base64url(R"({"nonce":"n-1"})") + ".signature", ""},
      {"head." + core::to_base64url(R"({"nonce":"n-1"} )") + "==", ""},
      {"head." + core::to_base64url(R"({"nonce":"n-2"})") + ".signature", wrong_nonce},
      {"head." + core::to_base64url(R"({"nonce":1})"), wrong_nonce},
      {"head." + core::to_base64url(R"(["n-1"])"), wrong_nonce},
      {core::to_base64url(R"({"nonce":"n-1"})"), wrong_nonce},
      {"", wrong_nonce},
  };
  for (const auto& [id_token, error] : id_tokens) {
    reply({{200, R"({"access_token":"a","id_token":")" + id_token + R"("})"}});
    EXPECT_EQ(error_of([&] { client.complete(request, callback, nullptr, {}); }), error) << id_token;
  }
  // The first of the seven requests made by the loop. Neither state nor nonce is in it; the
  // verifier is what ties the code to this sign-in.
  EXPECT_EQ(heard().front().form,
            "grant_type=authorization_code&code=a%2Bb+c&redirect_uri=quarrendel%3A%2F%2Foauth%2Fcallback&"
            "client_id=reader&code_verifier=v-1");
}

TEST_F(Oidc, KeepsWhatTheProviderGives) {
  const OidcClient client = discover(document);
  // The second answer leaves out everything but the access token, to show what fills the gaps.
  reply({{200, R"({"access_token":"a-1","refresh_token":"r-1","expires_in":60,"token_type":"DPoP","scope":"x"})"},
         {200, R"({"access_token":"a-2"})"}});
  const model::TokenSet first = client.password_grant("ann@example.org", "a b&c=\u00E9", nullptr, {});
  // The clock stands at 1'700'000'000 seconds, so 60 more give 1'700'000'060.
  EXPECT_EQ(first, (model::TokenSet{"a-1", "r-1", {}, 1'700'000'060, "DPoP"}));
  // Without a new refresh token the old one is kept, or the next refresh would have none to send.
  // Without a lifetime 300 seconds are assumed, and without a type "Bearer".
  EXPECT_EQ(client.refresh(first, nullptr, {}), (model::TokenSet{"a-2", "r-1", {}, 1'700'000'300, "Bearer"}));

  const auto requests = heard();
  // Spaces become "+", so "&" and "=" in the password have to be escaped to stay within its field;
  // the accented letter goes out as its two UTF-8 bytes.
  EXPECT_EQ(requests[0].form,
            "grant_type=password&client_id=reader&username=ann%40example.org&password=a+b%26c%3D%C3%A9&"
            "scope=openid+profile+email+offline_access");
  EXPECT_EQ(requests[1].form, "grant_type=refresh_token&refresh_token=r-1&client_id=reader");
  EXPECT_EQ(requests[1].path, "/realm/token");
  EXPECT_EQ(requests[1].proof, "");

  // With no refresh token at hand the failure comes at once, without a request.
  EXPECT_EQ(error_of([&] { client.refresh({.access_token = "a"}, nullptr, {}); }),
            "refresh token rejected; sign in again");
  EXPECT_TRUE(heard().empty());
}

TEST_F(Oidc, SaysWhyThereAreNoTokens) {
  const OidcClient client = discover(document);
  const auth::AuthorizationRequest request{.state = "s"};
  // Makes the provider's error object, leaving out the description when it's empty, so that the
  // bare error code has to serve in the message.
  const auto body = [](std::string error, std::string description = "") {
    return R"({"error":")" + error +
           (description.empty() ? R"("})" : R"(","error_description":")" + description + R"("})");
  };
  const std::string invalid = "identity provider returned an invalid response: ";
  const std::string denied = "sign-in was cancelled or denied: ";
  const std::string in_app = "bad configuration: the identity provider doesn't allow in-app sign-in for this client (";
  const std::string rejected = "refresh token rejected; sign in again", unreachable = "identity provider unreachable: ";
  const std::string too_many = "too many sign-in attempts; try again later";
  const std::string bad_proof = invalid + "DPoP rejected by the IdP: ";
  const auto away = [&](const std::string& status) { return unreachable + "token endpoint returned " + status; };
  // One answer is read differently by the three ways to ask for tokens, hence three messages a
  // row. For a password, "invalid_grant" means wrong credentials unless the description says
  // something else; its case doesn't matter. Statuses 429 and 500 count for more than the error in
  // the body, and only the password way words 429 as too many attempts. A body without a readable
  // error leaves just the status to report.
  const struct {
    int status;
    std::string body, password, code, refresh;
  } cases[] = {
      {400, body("invalid_grant"), "wrong email or password", denied + "invalid_grant", rejected},
      {401, body("invalid_grant", "Invalid user CREDENTIALS"), "wrong email or password",
       denied + "Invalid user CREDENTIALS", rejected},
      {400, body("invalid_grant", "Account disabled"), "this account can't sign in: Account disabled",
       denied + "Account disabled", rejected},
      {400, body("unauthorized_client", "no"), in_app + "no)", denied + "no", denied + "no"},
      {400, body("unsupported_grant_type"), in_app + "unsupported_grant_type)", denied + "unsupported_grant_type",
       denied + "unsupported_grant_type"},
      {500, body("unknown_error"), away("500 Internal Server Error"), away("500 Internal Server Error"),
       away("500 Internal Server Error")},
      {400, body("invalid_dpop_proof", "old"), bad_proof + "old", bad_proof + "old", bad_proof + "old"},
      {429, body("invalid_grant"), too_many, away("429 Too Many Requests"), away("429 Too Many Requests")},
      {400, body("temporarily_unavailable", "busy"), unreachable + "busy", unreachable + "busy", unreachable + "busy"},
      {403, "<html>", away("403 Forbidden"), away("403 Forbidden"), away("403 Forbidden")},
      {400, R"({"error":1})", away("400 Bad Request"), away("400 Bad Request"), away("400 Bad Request")},
  };
  for (const auto& [status, body, password, code, refresh] : cases) {
    // One reply is enough for the three calls below, since the last in the queue is kept.
    reply({{status, body}});
    EXPECT_EQ(error_of([&] { client.password_grant("a", "b", nullptr, {}); }), password) << body;
    EXPECT_EQ(error_of([&] { client.complete(request, "q://c?state=s&code=c", nullptr, {}); }), code) << body;
    EXPECT_EQ(error_of([&] { client.refresh({"a", "r"}, nullptr, {}); }), refresh) << body;
  }
  // A negative lifetime makes the whole answer unreadable, although the access token is there.
  reply({{200, R"({"access_token":"a","expires_in":-1})"}});
  EXPECT_TRUE(error_of([&] { client.refresh({"a", "r"}, nullptr, {}); }).starts_with("identity provider unreachable"));

  // The test's clock shows 22:13:20.
  for (const auto& [time, is_right] : {std::pair("22:13:25", true), {"22:13:26", false}, {"20:13:20", false}}) {
    // A rejected proof may be due to the clock, which the Date header tells. A server 5 seconds
    // ahead is within bounds, so the rejection keeps its usual message; at 6 seconds, or with the
    // server two hours behind, the clock is blamed.
    reply({{400, body("invalid_dpop_proof", "old"), {{"Date", "Tue, 14 Nov 2023 " + std::string(time) + " GMT"}}}});
    EXPECT_EQ(error_of([&] { client.refresh({"a", "r"}, nullptr, {}); }).starts_with("This computer's clock is wrong"),
              !is_right)
        << time;
  }

  // Only a plain count of seconds is understood, with or without a plus. A sign alone, a unit or a
  // date leaves the wait unset, but the error is raised all the same.
  const std::pair<const char*, std::optional<std::uint64_t>> waits[] = {
      {"30", 30}, {"+30", 30}, {"-30", {}}, {"30 s", {}}, {"Fri, 25 Dec 2026 10:00:00 GMT", {}}, {"+", {}}};
  for (const auto& [header, seconds] : waits) {
    reply({{429, "", {{"Retry-After", header}}}});
    try {
      client.password_grant("a", "b", nullptr, {});
      ADD_FAILURE();
    } catch (const AuthError& error) { EXPECT_EQ(error.retry_after, seconds) << header; }
  }
}

TEST_F(Oidc, ProvesOnceMoreWithTheNonceThatTheProviderDemands) {
  const OidcClient client = discover(document);
  // One signer serves the whole test, because it remembers the last nonce between calls and the
  // steps below build on that.
  auth::Dpop signer(auth::DpopKey::generate(), clock);
  // Reads the claims from between the first and the last dot of the proof and gives their nonce,
  // or "" if there is none. It also checks that the proof was made for a POST.
  const auto nonce_of = [](const Heard& request) {
    const auto start = request.proof.find('.') + 1;
    const auto claims = request.proof.substr(start, request.proof.rfind('.') - start);
    json::Value read;
    json::Error error;
    EXPECT_TRUE(json::decode(core::from_base64url(claims).value_or(""), read, error));
    EXPECT_EQ(read["htm"], json::Value("POST"));
    return read["nonce"].text() ? *read["nonce"].text() : "";
  };
  const auto demand = [](const char* nonce) {
    return Reply{400, R"({"error":"use_dpop_nonce"})", {{"DPoP-Nonce", nonce}}};
  };
  const auto refresh = [&](auth::Dpop* with) { client.refresh({"a", "r"}, with, {}); };
  const std::string refused =
      "identity provider returned an invalid response: DPoP rejected by the IdP: use_dpop_nonce";

  // The first proof has no nonce yet. The refusal brings one, and the same form is sent again with
  // it.
  reply({demand("n-1"), {200, R"({"access_token":"a"})"}});
  refresh(&signer);
  auto requests = heard();
  ASSERT_EQ(requests.size(), 2u);
  EXPECT_EQ(nonce_of(requests[0]), "");
  EXPECT_EQ(nonce_of(requests[1]), "n-1");
  EXPECT_EQ(requests[0].form, requests[1].form);

  reply({demand("n-1")});  // what the proof carried already
  // The signer still has "n-1" from before, so a demand for it can't be met any better by a second
  // try, and one request is all.
  EXPECT_EQ(error_of([&] { refresh(&signer); }), refused);
  EXPECT_EQ(heard().size(), 1u);
  // A new nonce is worth one more try, but not a third, or a provider that always wants another
  // would keep the client busy forever.
  reply({demand("n-2"), demand("n-3")});
  EXPECT_EQ(error_of([&] { refresh(&signer); }), refused);
  EXPECT_EQ(heard().size(), 2u);
  // Without a signer there is no proof to make anew, so the demand is final.
  reply({demand("n-4")});
  EXPECT_EQ(error_of([&] { refresh(nullptr); }), refused);
  EXPECT_EQ(heard().size(), 1u);

  reply({{200, ""}});
  EXPECT_TRUE(client.revoke("r", &signer, {}));
  // The signer kept "n-3" although that call failed, and uses it for the revocation endpoint too.
  // The "n-4" came to a call without the signer and left no trace in it.
  EXPECT_EQ(nonce_of(heard()[0]), "n-3");
}

TEST_F(Oidc, RevokesARefreshTokenWhereTheProviderCan) {
  const OidcClient client = discover(document);
  // The status alone decides here, as both bodies are empty.
  reply({{200, ""}, {400, ""}});
  EXPECT_TRUE(client.revoke("r-1", nullptr, {}));
  const auto requests = heard();
  EXPECT_EQ(requests[0].path, "/realm/revoke");
  EXPECT_EQ(requests[0].form, "token=r-1&token_type_hint=refresh_token&client_id=reader");
  EXPECT_EQ(error_of([&] { client.revoke("r-1", nullptr, {}); }),
            "identity provider returned an invalid response: revocation endpoint returned 400 Bad Request");
  // Drops the request that was refused, so that the last check sees only what comes after it.
  heard();
  // Without an endpoint for it, revoking gives false instead of failing, and nothing is sent.
  EXPECT_FALSE(discover(replaced(document, "revocation_endpoint", "other")).revoke("r-1", nullptr, {}));
  EXPECT_TRUE(heard().empty());
}

TEST_F(Oidc, IsUnreachableWhenNoWholeAnswerComes) {
  // Promises 100 bytes and writes one, so the answer starts well and is never whole.
  const support::ScriptedServer broken(
      [](Visit& visit) { visit.write("HTTP/1.1 200 OK\r\nContent-Length: 100\r\n\r\n{"); });
  // Only the token endpoint moves to the broken server; discovery still has to succeed first.
  const OidcClient client = discover(replaced(document, issuer + "/token", broken.url()));
  try {
    client.refresh({"a", "r"}, nullptr, {});
    ADD_FAILURE();
  } catch (const AuthError& error) {
    EXPECT_EQ(error.kind, Kind::unreachable);
    EXPECT_EQ(error.error().category, core::ErrorCategory::unavailable);
    EXPECT_TRUE(error.error().message.starts_with("identity provider unreachable: "));
  }
  // Here discovery itself meets the cut answer, and it must be reported in the same way.
  const auto begin = [&] { OidcClient::discover({broken.url(), "reader", "a:b"}, net::Client(network), clock, {}); };
  EXPECT_TRUE(error_of(begin).starts_with("identity provider unreachable: "));
}

}  // namespace
