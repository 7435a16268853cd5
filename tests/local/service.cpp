// The far end of most tests must refuse what a real one refuses, or it proves nothing. Proofs are signed here by hand.
#include "local/service.h"

#include <gtest/gtest.h>
#include <openssl/ec.h>
#include <openssl/evp.h>
#include <openssl/x509.h>

#include "core/base/base64.h"
#include "core/base/digest.h"
#include "core/model/account/account.h"
#include "core/model/sync/ops.h"
#include "local/answers.h"
#include "local/proof.h"
#include "tests/support/clock.h"
#include "tests/support/folder.h"
#include "tests/support/scripted_server.h"

using namespace std::chrono_literals;
using json::Value;
using local::form_encoded;

namespace {

// Contains spaces, so it has to be encoded wherever it goes into a form.
constexpr std::string_view password = "a rather long password";
// The sign-in page is given the digest of this text and the token request the text itself; the
// service compares the two.
constexpr std::string_view code_verifier = "dBjftJeZ4CVP-mB92K27uhbUJU1p1r_wW1gFWFOEjXk";

// Keeps the answer both as it came and decoded, because some answers are pages and not JSON.
struct Answer {
  int status;
  net::Headers headers;
  std::string text;
  Value body;
  // A member that is missing or no text gives an empty string, so a comparison fails instead of
  // crashing. The reference points into this answer: when the answer is a temporary, copy the text
  // or use it within the same expression.
  const std::string& operator[](std::string_view member) const {
    static const std::string nothing;
    const std::string* found = body[member].text();
    return found ? *found : nothing;
  }
};

// Owns one key pair, and the destructor frees it. Copying is ruled out because two owners would
// free the same key twice.
class Key {
 public:
  Key() : key_(EVP_EC_gen("P-256")) {}
  ~Key() { EVP_PKEY_free(key_); }
  Key(const Key&) = delete;

  // Builds a DPoP proof by hand: header, claims and signature, each in base64url and joined by
  // dots. The public key travels in the header, and the claims are taken as given, so a test can
  // put wrong ones in.
  std::string proof(const Value::Object& claims) const {
    unsigned char* der = nullptr;
    // As the pointer is null, OpenSSL allocates the buffer itself, and it has to be freed with
    // OPENSSL_free.
    const int size = i2d_PUBKEY(key_, &der);
    // The encoded key ends with the uncompressed point, whose last 64 bytes are x and y with 32
    // bytes each.
    const std::string point(reinterpret_cast<char*>(der) + size - 64, 64);
    OPENSSL_free(der);
    const Value::Object header{{"typ", "dpop+jwt"},
                               {"alg", "ES256"},
                               {"jwk", Value::Object{{"kty", "EC"},
                                                     {"crv", "P-256"},
                                                     {"x", core::to_base64url(std::string_view(point).substr(0, 32))},
                                                     {"y", core::to_base64url(std::string_view(point).substr(32))}}}};
    // The signature covers exactly this text, so it must be finished before signing and not be
    // encoded a second time.
    const std::string text =
        core::to_base64url(json::encode(Value(header))) + "." + core::to_base64url(json::encode(Value(claims)));
    return text + "." + core::to_base64url(signature(text));
  }

 private:
  // ES256 in a token wants the two numbers r and s side by side in 64 bytes, while OpenSSL writes
  // them as a DER structure. This signs and then repacks them.
  std::string signature(const std::string& text) const {
    // A DER signature for this curve takes at most 72 bytes. The size goes in as the room there is
    // and comes out as the length used.
    unsigned char der[80];
    std::size_t size = sizeof der;
    EVP_MD_CTX* context = EVP_MD_CTX_new();
    EVP_DigestSignInit(context, nullptr, EVP_sha256(), nullptr, key_);
    EVP_DigestSign(context, der, &size, reinterpret_cast<const unsigned char*>(text.data()), text.size());
    EVP_MD_CTX_free(context);
    // The decoder moves the pointer that it is given, so it gets one of its own and not the array.
    const unsigned char* start = der;
    ECDSA_SIG* pair = d2i_ECDSA_SIG(nullptr, &start, static_cast<long>(size));
    std::string numbers(64, '\0');
    auto* bytes = reinterpret_cast<unsigned char*>(numbers.data());
    // Pads with zeros at the front. A number that happens to be short would otherwise shift the
    // bytes after it and spoil the signature now and then.
    BN_bn2binpad(ECDSA_SIG_get0_r(pair), bytes, 32);
    BN_bn2binpad(ECDSA_SIG_get0_s(pair), bytes + 32, 32);
    ECDSA_SIG_free(pair);
    return numbers;
  }

  EVP_PKEY* key_;
};

class LocalServiceTest : public testing::Test {
 protected:
  // The path has no slash in front, as the address of the service ends with one.
  Answer send(const std::string& method, const std::string& path, net::Headers headers = {}, std::string body = {}) {
    net::Response response =
        client.send({.method = method, .url = service->url() + path, .headers = std::move(headers), .body = body}, {});
    Answer answer{response.status, response.headers, response.all({}), {}};
    json::Error error;
    // Pages begin with "<" and are not decoded. When decoding fails the error is dropped on
    // purpose: the raw text is still there for the test to look at.
    if (!answer.text.starts_with('<')) (void)json::decode(answer.text, answer.body, error);
    return answer;
  }
  Answer post(const std::string& path, const std::string& form, net::Headers headers = {}) {
    headers.push_back({"Content-Type", "application/x-www-form-urlencoded"});
    return send("POST", path, std::move(headers), form);
  }
  // Checks the status itself, so a test that goes on after a failed registration already shows
  // where it went wrong.
  void sign_up(const std::string& email) {
    const model::RegisterAccount account{"Reader", email, std::string(password), "2026-11-22"};
    EXPECT_EQ(send("POST", "v1/auth/register", {}, json::encode(account)).status, 201);
  }
  Answer sign_in(const std::string& email, std::string_view with = password, net::Headers headers = {}) {
    return post("identity/token",
                "grant_type=password&client_id=quarrendel-apple&username=" + form_encoded(email) +
                    "&password=" + form_encoded(with),
                std::move(headers));
  }
  // The token goes into the form as it is, without encoding.
  Answer refresh(const std::string& token) {
    return post("identity/token", "grant_type=refresh_token&client_id=quarrendel-apple&refresh_token=" + token);
  }
  Answer me(const std::string& token) { return send("GET", "v1/me", {{"Authorization", "Bearer " + token}}); }
  // Starts the service anew on the same folder. The old one is destroyed before the new one is
  // built, so what is known afterwards was read from the files.
  void start() { service.emplace(folder / "state", clock); }

  // The order of these members matters: the service uses the folder and the clock, and the client
  // uses the network. Each is built after what it needs and destroyed before it.
  const support::Folder folder;
  support::ManualClock clock;
  std::optional<local::LocalService> service{std::in_place, folder / "state", clock};
  net::Network network{clock};
  const net::Client client{network};
};

}  // namespace

TEST_F(LocalServiceTest, KnowsItsReadersAfterARestart) {
  sign_up("Ada@example.org");
  // The address differs from the first one only in a capital letter and still counts as taken.
  EXPECT_TRUE(send("POST", "v1/auth/register", {},
                   json::encode(model::RegisterAccount{"Ada", "ada@example.org", std::string(password), "1"}))["type"]
                  .ends_with("/problems/email-taken"));
  const Answer tokens = sign_in("ada@example.org");
  const std::string id = me(tokens["access_token"])["id"];
  EXPECT_TRUE(core::Id::is_canonical(id));
  start();
  // Both tokens were issued before the restart. The access token is used as it is, and the refresh
  // token still brings a new one.
  EXPECT_EQ(me(tokens["access_token"])["id"], id);
  EXPECT_EQ(me(refresh(tokens["refresh_token"])["access_token"])["id"], id);
}

TEST_F(LocalServiceTest, GoesOnWithTheFileOfItsFirstVersion) {
  const std::string reader = core::Id::random().text();
  // Lays down the old tables by hand with one reader and one file of 12 bytes. The service then
  // has to open this database and find both.
  core::Database(folder / "old")
      .script(
          "CREATE TABLE readers(id TEXT PRIMARY KEY, subject TEXT, email TEXT UNIQUE, name TEXT, salt TEXT, password "
          "TEXT,"
          " onboarding INTEGER DEFAULT 0, device_id_salt TEXT, created_at TEXT);"
          "CREATE TABLE sync_ops(seq INTEGER PRIMARY KEY, reader TEXT, op_id TEXT, body TEXT, UNIQUE(reader, op_id));"
          "CREATE TABLE files(book TEXT PRIMARY KEY, reader TEXT, upload TEXT, job TEXT, blake3 TEXT, size INTEGER);"
          "INSERT INTO readers VALUES ('" +
          reader +
          "', 's', 'ada@example.org', 'Ada', '', '', 1, '', '');"
          "INSERT INTO files SELECT 'b', id, 'u', 'j', 'h', 12 FROM readers");
  service.emplace(folder / "old", clock);
  // Ties a token to the address of the reader in the old file; the id that comes back shows that
  // no new reader was made for it.
  service->accept_token("token", "ada@example.org");
  EXPECT_EQ(me("token")["id"], reader);
  EXPECT_EQ(send("GET", "v1/me/storage", {{"Authorization", "Bearer token"}}).body["used_bytes"].integer(), 12);
  // Writing has to work too: a new reader must fit into the table that was made long before.
  sign_up("bo@example.org");
}

TEST_F(LocalServiceTest, ARequestThatFailsEndsNothingElse) {
  service->accept_token("a");
  // Takes a table away from the running service, so the next request that needs it fails inside.
  // The answer is a 500, and the request after it is served as usual.
  core::Database(folder / "state").script("DROP TABLE files");
  EXPECT_EQ(send("GET", "v1/me/storage", {{"Authorization", "Bearer a"}}).status, 500);
  EXPECT_EQ(me("a").status, 200);
}

TEST_F(LocalServiceTest, ARequestFindsTheRouteWithTheMostWords) {
  local::Routes routes;
  // Makes a handler that answers with the value of one variable, so the answer tells both which
  // route was chosen and what it was given.
  const auto names = [](const char* name) {
    return [name](local::Request& request) { return Value(request.variable(name)); };
  };
  routes.add_for_anybody("GET /authors/{id}/works", names("id"));
  routes.add_for_anybody("GET /authors/search/{words}", names("words"));
  routes.add_for_anybody("DELETE /authors/{id}", [](local::Request& request) { request.id(); });
  routes.add("GET /authors/{id}", names("id"));
  // The two patterns differ only in the name of the variable and would match the same paths, so
  // the second is refused when it is added.
  EXPECT_THROW(routes.add("GET /authors/{name}", names("name")), std::logic_error);

  local::State state(folder / "other", clock);
  local::Uploads uploads(routes, state);
  local::Accounts accounts(routes, state);
  local::Live live(routes, state);
  const local::HttpServer server([&](local::Visit& visit) {
    try {
      // The last argument finds the reader of a request and here refuses everybody. Routes for
      // anybody never need it; the one added with add() ends in 401.
      routes.answer(visit, {state, accounts, uploads, live},
                    [](auto&) -> core::Id { throw local::refused(401, "", {}, ""); });
    } catch (const local::Refused& refused) { visit.answer(refused.problem.status); }
  });
  // A plus stays a plus in a path, an encoded slash does not split it, and the query plays no
  // part. "/authors/search/works" fits two routes, and the one for the search has to answer. The
  // id "a" has not the form of an id and gives 404, while a random one gives 204 without a body.
  const std::string cases[][3] = {{"GET", "/authors/a+b%2Fc/works?x=1", "200\"a+b/c\""},
                                  {"GET", "/authors/search/works", "200\"works\""},
                                  {"GET", "/authors//works", "404"},
                                  {"GET", "/authors/a/works/more", "404"},
                                  {"PUT", "/authors/a/works", "404"},
                                  {"GET", "/authors/a", "401"},
                                  {"DELETE", "/authors/a", "404"},
                                  {"DELETE", "/authors/" + core::Id::random().text(), "204"}};
  for (const auto& [method, path, expected] : cases) {
    net::Response response = client.send({.method = method, .url = server.url(path)}, {});
    EXPECT_EQ(std::to_string(response.status) + response.all({}), expected) << method << path;
  }
}

TEST_F(LocalServiceTest, ATokenEndsWithItsTimeAndAFamilyWithASpentToken) {
  sign_up("ada@example.org");
  const Answer first = sign_in("ada@example.org");
  // A token lives for 300 seconds: it holds after 299 and has ended one second later.
  clock.advance(299s);
  EXPECT_EQ(me(first["access_token"]).status, 200);
  clock.advance(1s);
  EXPECT_EQ(me(first["access_token"]).status, 401);
  const Answer second = refresh(first["refresh_token"]);
  EXPECT_EQ(me(second["access_token"]).status, 200);
  // A refresh token works once. Using the spent one again ends everything that came from the same
  // sign-in, including the newer access token and its refresh token, which were still good a
  // moment before.
  EXPECT_EQ(refresh(first["refresh_token"])["error"], "invalid_grant");
  EXPECT_EQ(me(second["access_token"]).status, 401);
  EXPECT_EQ(refresh(second["refresh_token"])["error"], "invalid_grant");

  const Answer other = sign_in("ada@example.org");
  EXPECT_EQ(post("identity/revoke", "token=" + other["refresh_token"]).status, 200);
  // Revoking the refresh token takes the access token with it.
  EXPECT_EQ(me(other["access_token"]).status, 401);
}

TEST_F(LocalServiceTest, StopsWhoGuessesPasswords) {
  sign_up("ada@example.org");
  for (int i = 0; i < 5; ++i) EXPECT_EQ(sign_in("ada@example.org", "guess")["error"], "invalid_grant");
  // After five wrong guesses even the right password is turned away, until a minute has passed.
  EXPECT_EQ(sign_in("ada@example.org").status, 429);
  clock.advance(60s);
  EXPECT_EQ(sign_in("ada@example.org").status, 200);
}

TEST_F(LocalServiceTest, AnswersAFilledInForm) {
  sign_up("ada@example.org");
  // The state contains an encoded "&", which would split the query if it were not encoded again on
  // the way back.
  const std::string page =
      "identity/"
      "authorize?response_type=code&client_id=quarrendel-apple&redirect_uri=quarrendel%3A%2F%2Foauth%2Fcallback"
      "&state=S%26T&nonce=N&code_challenge_method=S256&code_challenge=" +
      local::digest_text(code_verifier);
  // Fills in the form and gives the code, or the name of the error, from the address it is sent on
  // to. One of the two is empty, so they can be joined. Without such an address the text of the
  // page comes back, for tests that look for a message on it.
  const auto code = [&](const std::string& form, const std::string& more = "") {
    const Answer answer = post(page + more, form);
    const std::string* location = answer.headers.find("Location");
    if (!location) return "no code: " + answer.text;
    EXPECT_TRUE(location->starts_with("quarrendel://oauth/callback?")) << *location;
    const local::Form back(location->substr(location->find('?') + 1));
    EXPECT_EQ(back["state"], "S&T");
    EXPECT_EQ(back["iss"], service->issuer());
    return back["error"] + back["code"];
  };
  const auto redeem = [&](const std::string& code, std::string_view verifier = code_verifier) {
    return post("identity/token",
                "grant_type=authorization_code&client_id=quarrendel-apple"
                "&redirect_uri=quarrendel%3A%2F%2Foauth%2Fcallback&code=" +
                    code + "&code_verifier=" + std::string(verifier));
  };
  const std::string right = "email=ada%40example.org&password=" + form_encoded(password);

  EXPECT_NE(send("GET", page).text.find("Use a passkey"), std::string::npos);
  // The page already names an address and a challenge. Giving either of them a second time is
  // refused with 400 and leads nowhere.
  EXPECT_EQ(send("GET", page + "&redirect_uri=https%3A%2F%2Fexample.org").status, 400);
  EXPECT_EQ(send("GET", page + "&code_challenge=").status, 400);
  EXPECT_EQ(code("choice=cancel"), "access_denied");
  EXPECT_NE(code("email=ada%40example.org&password=wrong").find("Wrong e-mail or password."), std::string::npos);

  const std::string first = code(right);
  const Answer tokens = redeem(first);
  EXPECT_EQ(me(tokens["access_token"])["email"], "ada@example.org");
  const std::string& id_token = tokens["id_token"];
  // The claims are the middle part of the token, between its first and its last dot.
  const std::size_t dot = id_token.find('.') + 1;
  EXPECT_NE(core::from_base64url(id_token.substr(dot, id_token.rfind('.') - dot))->find(R"("nonce":"N")"),
            std::string::npos);
  // A code can be redeemed once, only with the verifier that belongs to its challenge, and for
  // less than 60 seconds.
  EXPECT_EQ(redeem(first)["error"], "invalid_grant");
  EXPECT_EQ(redeem(code(right), std::string(43, 'a'))["error"], "invalid_grant");
  const std::string late = code(right);
  clock.advance(60s);
  EXPECT_EQ(redeem(late)["error"], "invalid_grant");

  // A passkey can be used once it was added.
  EXPECT_NE(code("choice=passkey").find("There is no passkey yet."), std::string::npos);
  // This sign-in carries the request to add a passkey. Its code is not needed; what counts is that
  // the choice refused above works afterwards.
  code(right, "&kc_action=webauthn-register-passwordless");
  EXPECT_EQ(me(redeem(code("choice=passkey"))["access_token"])["email"], "ada@example.org");
  EXPECT_EQ(me(redeem(code("choice=social", "&kc_idp_hint=google"))["access_token"])["display_name"], "Google reader");
}

TEST_F(LocalServiceTest, RefusesProofsThatProveNothing) {
  sign_up("ada@example.org");
  const Key key, other;
  int number = 0;
  // Makes claims that are right in every point, with a new number each time, as a repeated one
  // would be refused. The digest of the token belongs only in proofs that accompany a token.
  const auto claims = [&](const std::string& method, const std::string& path, const std::string& token = "") {
    Value::Object claims{{"jti", std::to_string(++number)},
                         {"htm", method},
                         {"htu", service->url() + path},
                         {"iat", clock.unix_ms() / 1000}};
    if (!token.empty()) claims["ath"] = local::digest_text(token);
    return claims;
  };
  const Answer tokens = sign_in("ada@example.org", password, {{"DPoP", key.proof(claims("POST", "identity/token"))}});
  EXPECT_EQ(tokens["token_type"], "DPoP");
  const std::string& token = tokens["access_token"];
  const auto ask = [&](const std::string& proof) {
    return send("GET", "v1/me", {{"Authorization", "DPoP " + token}, {"DPoP", proof}});
  };
  const std::string good = key.proof(claims("GET", "v1/me", token));
  EXPECT_EQ(ask(good).status, 200);
  // The same proof a second time, word for word, is refused as used.
  EXPECT_EQ(ask(good)["detail"], "the proof was used before");
  // A token bound to a key is worth nothing without a proof: neither as a bearer token nor for a
  // refresh.
  EXPECT_EQ(me(token).status, 401);
  EXPECT_EQ(refresh(tokens["refresh_token"])["error"], "invalid_grant");

  std::string broken = key.proof(claims("GET", "v1/me", token));
  // Changes one character inside the signature to another that is valid in base64url, so the proof
  // can still be decoded and fails only on its signature.
  broken[broken.size() - 10] = broken[broken.size() - 10] == 'A' ? 'B' : 'A';
  EXPECT_EQ(ask(broken)["detail"], "the signature does not hold");
  EXPECT_EQ(ask(other.proof(claims("GET", "v1/me", token)))["detail"], "the token is bound to another key");
  // One wrong claim at a time: method, address, a time 60 seconds old, the digest of another
  // token, and two claims set to null.
  const std::pair<const char*, Value> faults[] = {{"htm", "POST"},
                                                  {"htu", service->url() + "v1/you"},
                                                  {"iat", clock.unix_ms() / 1000 - 60},
                                                  {"ath", local::digest_text("other")},
                                                  {"ath", nullptr},
                                                  {"jti", nullptr}};
  for (const auto& [name, value] : faults) {
    // Starts from fresh claims each time. With a number used before, the refusal would say nothing
    // about the claim under test.
    Value::Object wrong = claims("GET", "v1/me", token);
    wrong[name] = value;
    EXPECT_EQ(ask(key.proof(wrong)).status, 401) << name;
  }

  service->demand_nonce(true);
  const Answer challenge = ask(key.proof(claims("GET", "v1/me", token)));
  // The service names the nonce it wants in a header, and the next proof has to carry it. At the
  // token endpoint the same demand comes as an error in the body.
  EXPECT_EQ(*challenge.headers.find("WWW-Authenticate"), "DPoP error=\"use_dpop_nonce\"");
  Value::Object with_nonce = claims("GET", "v1/me", token);
  with_nonce["nonce"] = *challenge.headers.find("DPoP-Nonce");
  EXPECT_EQ(ask(key.proof(with_nonce)).status, 200);
  EXPECT_EQ(sign_in("ada@example.org", password, {{"DPoP", key.proof(claims("POST", "identity/token"))}})["error"],
            "use_dpop_nonce");
}

TEST_F(LocalServiceTest, KeepsReadersApart) {
  service->accept_token("a", "ada@example.org");
  service->accept_token("b", "bob@example.org");
  // One change to a private note, written by the first reader. Only that reader may get it back,
  // and the second must see it neither among the changes nor in the snapshot.
  const model::PushOps push{"computer",
                            {{.op_id = core::Id::at(clock.unix_ms()),
                              .hlc = model::Hlc{clock.unix_ms(), 0, "computer"}.text(),
                              .entity = "book",
                              .entity_id = core::Id::random().text(),
                              .kind = model::OpKind::set_field,
                              .field = "private_note",
                              .value = "Mine"}}};
  const auto as = [](const std::string& token) { return net::Headers{{"Authorization", "Bearer " + token}}; };
  const Answer pushed = send("POST", "v1/sync/ops", as("a"), json::encode(push));
  EXPECT_EQ(pushed.status, 200) << pushed.text;
  EXPECT_EQ(send("GET", "v1/sync/ops", as("a")).body["ops"].list()->size(), 1);
  EXPECT_EQ(send("GET", "v1/sync/ops", as("b")).body["ops"].list()->size(), 0);
  EXPECT_EQ(send("GET", "v1/sync/snapshot", as("b")).body["entities"].list()->size(), 0);
}

TEST_F(LocalServiceTest, DoesWhatATestAsksFor) {
  service->accept_token("a");
  // The prepared answers are used up in the order in which they were given, after which the
  // service answers for itself again.
  service->answer_next("GET", "/v1/me", [](support::Visit& visit) { visit.answer(503); });
  service->answer_next("GET", "/v1/me",
                       [](support::Visit& visit) { visit.write("HTTP/1.1 200 OK\r\nContent-Length: 9\r\n\r\nha"); });
  EXPECT_EQ(me("a").status, 503);
  EXPECT_THROW(me("a"), net::Error);
  EXPECT_EQ(me("a").status, 200);
  service->expire_tokens();
  EXPECT_EQ(me("a").status, 401);
  // Counts the requests that got a prepared answer as well. Four calls made four requests, so the
  // client did not repeat the broken one by itself.
  EXPECT_EQ(service->requests().size(), 4);
}
