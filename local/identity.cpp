/*
 * Signs readers in as an OAuth provider: `authorize` gives a browser a code, `token` turns a code,
 * a refresh token or a password into a pair of tokens, and `reader` tells whose access token a
 * request bears. Each sign-in is a row in `families`, and a token counts only together with it, so
 * deleting that row ends the sign-in. `checked_key` examines the proofs for `token`, `revoke` and
 * `reader`. The tables are used under the lock of the database, the nonce and the proofs already
 * seen under that of `rules_`.
 */
#include "local/identity.h"

#include <algorithm>
#include <ctime>

#include "core/base/base64.h"
#include "core/base/text.h"
#include "local/proof.h"

namespace local {
namespace {

using core::ErrorCategory;

constexpr std::string_view client = "quarrendel-apple", callback = "quarrendel://oauth/callback";
constexpr std::string_view cookie = "browser=";
constexpr std::int64_t code_life_ms = 60'000, proof_life_s = 60, proof_ahead_s = 15, guessing_ms = 60'000;
constexpr int allowed_guesses = 5;

// As the token endpoint says no.
struct Denied {
  std::string error, description;
  int status = 400;
  net::Headers headers = {};
};

void deny(Visit& visit, const Denied& denied) {
  answer(visit, json::Value::Object{{"error", denied.error}, {"error_description", denied.description}}, denied.status,
         denied.headers);
}

// What helps the client to a better proof.
net::Headers hints(const BadProof& bad, const core::Clock& clock) {
  // The date comes from the clock by which `checked_key` judges, so a client whose own clock is
  // off can set the time of its next proof by it. The nonce goes along only where the proof lacked
  // it.
  const auto now = static_cast<std::time_t>(clock.unix_ms() / 1000);
  char date[40];
  std::strftime(date, sizeof date, "%a, %d %b %Y %H:%M:%S GMT", std::gmtime(&now));
  net::Headers headers{{"Date", date}};
  if (!bad.nonce.empty()) headers.push_back({"DPoP-Nonce", bad.nonce});
  return headers;
}

// As a proof names it. Both ends are on this computer, so the client says how it calls us.
std::string address(const Visit& visit, std::string_view path) {
  return "http://" + visit.header("Host") + std::string(path);
}

// Goes character by character, so that an ampersand it has written is not escaped again: < becomes
// &#60; and stays so.
std::string escaped(std::string_view text) {
  std::string html;
  for (const char c : text) {
    if (std::string_view("&<>\"'").find(c) == std::string_view::npos)
      html += c;
    else
      html += "&#" + std::to_string(static_cast<int>(c)) + ";";
  }
  return html;
}

void show(Visit& visit, int status, const std::string& content) {
  visit.answer(status,
               "<!DOCTYPE html><html lang=\"en\"><meta charset=\"utf-8\"><title>Sign in</title><body><h1>Sign in</h1>" +
                   content + "</body></html>",
               {{"Content-Type", "text/html; charset=utf-8"}, {"Cache-Control", "no-store"}});
}

// The browser that asks; nothing when it is new here.
std::string browser_of(const Visit& visit) {
  // In `a=1; browser=xyz; b=2` the value starts at 13 and ends before 16, which gives xyz. A last
  // cookie has no semicolon; the length is then huge, and `substr` stops at the end of the text.
  const std::string cookies = visit.header("Cookie");
  const std::size_t at = cookies.find(cookie);
  if (at == cookies.npos) return "";
  const std::size_t start = at + cookie.size();
  return cookies.substr(start, cookies.find(';', start) - start);
}

bool is_adding_passkey(const Form& asked) { return asked["kc_action"] == "webauthn-register-passwordless"; }

std::string social_name(const Form& asked) {
  if (asked["kc_idp_hint"] == "apple") return "Apple reader";
  if (asked["kc_idp_hint"] == "google") return "Google reader";
  return {};
}

// The form names no target, so the browser posts it to the address of the page, and what the
// program asked for in the query comes again along with what was typed. `authorize` and
// `signing_in` go by the value of the button that was pressed.
void show_form(Visit& visit, const Form& asked, const std::string& message) {
  const auto button = [](std::string_view choice, const std::string& text) {
    return "<p><button name=\"choice\" value=\"" + std::string(choice) + "\">" + text + "</button></p>";
  };
  std::string content = "<p>" + escaped(message) + "</p><form method=\"post\">";
  if (const std::string social = social_name(asked); !social.empty()) {
    content += button("social", "Continue as " + social);
  } else {
    content += "<p><label>E-mail <input name=\"email\" value=\"" + escaped(asked["login_hint"]) +
               "\"></label></p><p><label>Password <input name=\"password\" type=\"password\"></label></p>" +
               button("password", is_adding_passkey(asked) ? "Add a passkey" : "Sign in");
    if (!is_adding_passkey(asked)) content += button("passkey", "Use a passkey");
  }
  show(visit, 200, content + button("cancel", "Cancel") + "</form>");
}

}  // namespace

// Sets up the tables and routes. Rows of tokens may outlast their family, and are dead without it.
// That is why the ids are AUTOINCREMENT: a number used twice would bring old tokens back to life
// in somebody else's sign-in. The handlers keep `this`, so the object must outlive their use.
Identity::Identity(Routes& routes, State& state, Accounts& accounts) : state_(state), accounts_(accounts) {
  // Tokens and codes are kept as their digests.
  state.database.lock()->script(
      "CREATE TABLE IF NOT EXISTS codes(code TEXT PRIMARY KEY, reader TEXT, challenge TEXT, nonce TEXT,"
      " expires INTEGER);"
      "CREATE TABLE IF NOT EXISTS families(id INTEGER PRIMARY KEY AUTOINCREMENT, reader TEXT, key TEXT);"
      "CREATE TABLE IF NOT EXISTS access_tokens(token TEXT PRIMARY KEY, family INTEGER, key TEXT, expires INTEGER);"
      "CREATE TABLE IF NOT EXISTS refresh_tokens(token TEXT PRIMARY KEY, family INTEGER, is_spent INTEGER DEFAULT 0);"
      "CREATE TABLE IF NOT EXISTS wrong_passwords(email TEXT, at INTEGER);"
      // Who signed in in which browser, with which code, and what came of it.
      "CREATE TABLE IF NOT EXISTS browsers(browser TEXT, reader TEXT, code TEXT, family INTEGER)");

  // The handlers may throw `BadProof` or `Denied` from any depth, and both become an answer in the
  // form of the token endpoint here. A `Refused` is left to the caller.
  const auto add = [&](std::string_view route, void (Identity::*handler)(Visit&)) {
    routes.add_for_anybody(route, [this, handler](Request& request) {
      try {
        (this->*handler)(request.visit);
      } catch (const BadProof& bad) {
        deny(request.visit, {bad.error(), bad.why, 400, hints(bad, state_.clock)});
      } catch (const Denied& denied) { deny(request.visit, denied); }
    });
  };
  add("GET /identity/.well-known/openid-configuration", &Identity::configuration);
  add("GET /identity/authorize", &Identity::authorize);
  add("POST /identity/authorize", &Identity::authorize);
  add("POST /identity/token", &Identity::token);
  add("POST /identity/revoke", &Identity::revoke);
  add("GET /identity/account/credentials", &Identity::credentials);
}

// The addresses follow the Host that the client used, since `checked_key` later compares the
// address in a proof with one made in the same way.
void Identity::configuration(Visit& visit) {
  using List = json::Value::List;
  local::answer(visit, json::Value::Object{{"issuer", address(visit, "/identity")},
                                           {"authorization_endpoint", address(visit, "/identity/authorize")},
                                           {"token_endpoint", address(visit, "/identity/token")},
                                           {"revocation_endpoint", address(visit, "/identity/revoke")},
                                           {"code_challenge_methods_supported", List{"S256"}},
                                           {"dpop_signing_alg_values_supported", List{"ES256"}},
                                           {"authorization_response_iss_parameter_supported", true}});
}

// GET lets a known browser through or shows the form; POST brings what was typed. Once there is a
// reader, a code is stored for 60 seconds and the browser is noted, and both go back: the code in
// the redirect, the browser in a cookie.
void Identity::authorize(Visit& visit) {
  const Form asked(visit.query);
  // Whoever sent the reader here is not known, so they are not sent back there.
  if (asked["client_id"] != client) return show(visit, 400, "<p>This program is not known here.</p>");
  if (asked["redirect_uri"] != callback) return show(visit, 400, "<p>This program has another address.</p>");
  // A SHA-256 digest in base64url without padding has 43 characters: 256 bits at 6 for each.
  if (asked["response_type"] != "code" || asked["code_challenge_method"] != "S256" ||
      asked["code_challenge"].size() != 43) {
    return show(visit, 400, "<p>The program asked without an S256 challenge.</p>");
  }

  const bool is_sent = visit.method == "POST";
  const Form typed(is_sent ? visit.body() : "");
  std::string browser = browser_of(visit);
  // The program gets its own `state` back and is told who answers, with a refusal as well as with
  // a code.
  std::string answer = std::string(callback) + "?state=" + form_encoded(asked["state"]) +
                       "&iss=" + form_encoded(address(visit, "/identity"));
  if (typed["choice"] == "cancel") {
    answer += "&error=access_denied";
  } else {
    std::string why_not;
    const core::Id reader = is_sent ? signing_in(asked, typed, why_not) : known_in(browser, asked);
    if (!reader) return show_form(visit, asked, why_not);
    if (is_adding_passkey(asked)) accounts_.add_passkey(reader);
    const std::string code = new_secret();
    // A new browser gets its name only when somebody has signed in. An empty name is therefore not
    // stored, and `known_in` finds nobody for it.
    if (browser.empty()) browser = new_secret();
    auto database = state_.database.lock();
    database->run("INSERT INTO codes VALUES (?, ?, ?, ?, ?)", digest_text(code), reader.text(), asked["code_challenge"],
                  asked["nonce"], state_.clock.unix_ms() + code_life_ms);
    // There is no family yet: `redeem_code` fills it in by way of the code, and `revoke` later
    // uses it to find the other sign-ins of this browser.
    database->run("INSERT INTO browsers(browser, reader, code) VALUES (?, ?, ?)", digest_text(browser), reader.text(),
                  digest_text(code));
    answer += "&code=" + code;
  }
  visit.answer(302, "",
               {{"Location", answer},
                {"Cache-Control", "no-store"},
                {"Set-Cookie", std::string(cookie) + browser + "; Path=/identity; HttpOnly; SameSite=Lax"}});
}

// Whoever signed in there last need not do so again, unless the program wants it.
core::Id Identity::known_in(const std::string& browser, const Form& asked) {
  // Adding a passkey takes a new sign-in, even in a browser that is known.
  if (asked["prompt"] == "login" || is_adding_passkey(asked)) return {};
  auto database = state_.database.lock();
  // The last row is the latest sign-in, so where two readers share a browser, the second one is
  // taken.
  core::Statement row = database->query("SELECT reader FROM browsers WHERE browser = ? ORDER BY rowid DESC LIMIT 1",
                                        digest_text(browser));
  return row.next() ? core::Id::parse(row.text(0)) : core::Id();
}

// Gives an empty id when the form has to be shown again, with the reason in `why_not`. The button
// decides which of the three ways is tried; any value but the two named here counts as a password.
core::Id Identity::signing_in(const Form& asked, const Form& typed, std::string& why_not) {
  core::Id reader;
  if (typed["choice"] == "social") {
    // The e-mail is made from the hint, so the first social sign-in adds an account and later ones
    // find it again. Its password is a new secret that is not passed on.
    const std::string name = social_name(asked), email = asked["kc_idp_hint"] + ".reader@example.org";
    if (name.empty()) return {};
    reader = accounts_.find(email);
    return reader ? reader : accounts_.add(name, email, new_secret());
  }
  if (typed["choice"] == "passkey") {
    // Without an e-mail, the reader that `last_passkey` gives is taken. An account without
    // passkeys gets the same message as an unknown one.
    reader = typed["email"].empty() ? accounts_.last_passkey() : accounts_.find(typed["email"]);
    if (reader && accounts_.passkeys(reader)) return reader;
    why_not = "There is no passkey yet.";
    return {};
  }
  reader = accounts_.find(typed["email"]);
  if (reader && accounts_.is_password(reader, typed["password"])) return reader;
  why_not = "Wrong e-mail or password.";
  return {};
}

// The proof is checked before the grant, so that a bad one does not use up a code or a refresh
// token and the client can try again with the nonce it was told. The grant gives the family to
// which the new tokens are added. Without a proof `key` is empty, and the tokens are plain bearer
// tokens.
void Identity::token(Visit& visit) {
  const Form form(visit.body());
  const std::string key = checked_key(visit, {}, true);
  if (form["client_id"] != client) throw Denied{"invalid_client", "Unknown client", 401};
  const std::string& kind = form["grant_type"];
  std::string login_nonce;
  Grant grant;
  if (kind == "authorization_code")
    grant = redeem_code(form, key, login_nonce);
  else if (kind == "refresh_token")
    grant = redeem_refresh(form["refresh_token"], key);
  else if (kind == "password")
    grant = redeem_password(form, key);
  else
    throw Denied{"unsupported_grant_type", "Unsupported grant_type"};

  // The table has milliseconds, the claims have seconds: at 1,000,000 ms and with a life of 300,
  // `expires` is 1,300,000 and `exp` is 1300.
  const std::uint64_t life = rules_.lock()->token_life, now = state_.clock.unix_ms();
  const std::string access_token = new_secret(), refresh_token = new_secret();
  {
    auto database = state_.database.lock();
    // `reader` no longer accepts expired rows, so they are dropped whenever a new one is added.
    database->run("DELETE FROM access_tokens WHERE expires <= ?", now);
    database->run("INSERT INTO access_tokens VALUES (?, ?, ?, ?)", digest_text(access_token), grant.family, key,
                  now + life * 1000);
    database->run("INSERT INTO refresh_tokens(token, family) VALUES (?, ?)", digest_text(refresh_token), grant.family);
  }
  json::Value::Object claims{{"iss", address(visit, "/identity")},
                             {"sub", grant.reader.text()},
                             {"aud", client},
                             {"iat", now / 1000},
                             {"exp", now / 1000 + life}};
  // Only a code brings a nonce from `authorize`; with the other grants the claim is missing.
  if (!login_nonce.empty()) claims["nonce"] = login_nonce;
  const std::string id_token = core::to_base64url(std::string_view(R"({"alg":"none"})")) + "." +
                               core::to_base64url(json::encode(json::Value(claims))) + ".";
  local::answer(visit, json::Value::Object{{"access_token", access_token},
                                           {"refresh_token", refresh_token},
                                           {"id_token", id_token},
                                           {"expires_in", life},
                                           {"token_type", key.empty() ? "Bearer" : "DPoP"}});
}

// The caller holds the lock and passes the database in, because no other insert may come between
// this one and `last_row_id`.
std::int64_t Identity::start_family(core::Database& database, const core::Id& reader, const std::string& key) {
  database.run("INSERT INTO families(reader, key) VALUES (?, ?)", reader.text(), key);
  return database.last_row_id();
}

Identity::Grant Identity::redeem_code(const Form& form, const std::string& key, std::string& login_nonce) {
  const std::string code = digest_text(form["code"]);
  auto database = state_.database.lock();
  std::string reader, challenge;
  {
    core::Statement row = database->query("SELECT reader, challenge, nonce FROM codes WHERE code = ? AND expires > ?",
                                          code, state_.clock.unix_ms());
    if (!row.next()) throw Denied{"invalid_grant", "Code not valid"};
    reader = row.text(0);
    challenge = row.text(1);
    login_nonce = row.text(2);
  }
  // Deleted before the other checks, so a code has a single try: a wrong address or verifier uses
  // it up too.
  database->run("DELETE FROM codes WHERE code = ?", code);
  if (form["redirect_uri"] != callback) throw Denied{"invalid_grant", "Incorrect redirect_uri"};
  // The challenge was stored as the program sent it, so `digest_text` has to give the very form
  // that S256 prescribes.
  if (digest_text(form["code_verifier"]) != challenge) throw Denied{"invalid_grant", "PKCE verification failed"};
  const Grant grant{start_family(*database, core::Id::parse(reader), key), core::Id::parse(reader)};
  database->run("UPDATE browsers SET family = ? WHERE code = ?", grant.family, code);
  return grant;
}

// A refresh token works once. When R1 is used it is marked as spent, and `token` gives R2 in the
// same family; if R1 comes again, the family goes, and R2 and the access tokens with it. Spent
// rows are kept for this, as a deleted one would look like an unknown token.
Identity::Grant Identity::redeem_refresh(const std::string& token, const std::string& key) {
  if (rules_.lock()->refuses_refresh) throw Denied{"invalid_grant", "Session not active"};
  auto database = state_.database.lock();
  Grant grant;
  std::string bound_to;
  bool is_spent;
  {
    core::Statement row = database->query(
        "SELECT family, reader, key, is_spent FROM refresh_tokens JOIN families ON id = family WHERE token = ?",
        digest_text(token));
    if (!row.next()) throw Denied{"invalid_grant", "Token is not active"};
    grant = {row.integer(0), core::Id::parse(row.text(1))};
    bound_to = row.text(2);
    is_spent = row.integer(3);
  }
  if (is_spent) {  // one of two who have it is a thief
    database->run("DELETE FROM families WHERE id = ?", grant.family);
    throw Denied{"invalid_grant", "Maximum allowed refresh token reuse exceeded"};
  }
  if (!bound_to.empty() && bound_to != key) throw Denied{"invalid_grant", "The token is bound to another key"};
  database->run("UPDATE refresh_tokens SET is_spent = 1 WHERE token = ?", digest_text(token));
  // A sign-in without a key takes on that of the first refresh that comes with a proof, and needs
  // it from then on. One that is bound already got here with its own key, so nothing changes for
  // it.
  database->run("UPDATE families SET key = ? WHERE id = ?", key, grant.family);
  return grant;
}

// Looks back 60 seconds: at 100,000 ms the rows up to 40,000 are dropped, for other e-mails as
// well, and five that remain for this one mean true.
bool Identity::is_guessing(const std::string& email) {
  auto database = state_.database.lock();
  database->run("DELETE FROM wrong_passwords WHERE at <= ?",
                static_cast<std::int64_t>(state_.clock.unix_ms()) - guessing_ms);
  core::Statement row = database->query("SELECT count(*) FROM wrong_passwords WHERE email = ?", email);
  row.next();
  return row.integer(0) >= allowed_guesses;
}

Identity::Grant Identity::redeem_password(const Form& form, const std::string& key) {
  // Wrong tries are counted by the e-mail in lower case, so other capitals give no further tries,
  // and they count for an e-mail without an account too. After five in a minute even the right
  // password gets 429; a try refused so is not counted itself and does not make the wait longer.
  const std::string email = core::lower(form["username"]);
  if (is_guessing(email)) throw Denied{"invalid_grant", "Too many attempts", 429, {{"Retry-After", "60"}}};
  const core::Id reader = accounts_.find(email);
  if (!reader || !accounts_.is_password(reader, form["password"])) {
    state_.database.lock()->run("INSERT INTO wrong_passwords VALUES (?, ?)", email, state_.clock.unix_ms());
    throw Denied{"invalid_grant", "Invalid user credentials"};
  }
  // Such a sign-in has no row in `browsers`, so `revoke` ends it alone.
  return {start_family(*state_.database.lock(), reader, key), reader};
}

void Identity::revoke(Visit& visit) {
  // Either kind of token will do. If families 3 and 7 belong to the same reader in the same
  // browser, a token of 3 ends both.
  const std::string token = digest_text(Form(visit.body())["token"]);
  try {
    // A proof may be missing here, but a bad one is refused. No nonce is asked for, so signing out
    // does not take a second try to learn it.
    checked_key(visit, {}, false);
  } catch (const BadProof& bad) { throw refused(400, "invalid-proof", ErrorCategory::invalid_input, bad.why); }
  // With all that the reader was given in the same browser: to many a provider it is one sign-in.
  state_.database.lock()->run(
      "WITH ended(family) AS (SELECT family FROM refresh_tokens WHERE token = ?1"
      " UNION SELECT family FROM access_tokens WHERE token = ?1)"
      " DELETE FROM families WHERE id IN (SELECT family FROM ended UNION SELECT other.family FROM browsers AS own"
      " JOIN browsers AS other USING (browser, reader) WHERE own.family IN (SELECT family FROM ended))",
      token);
  // A token that is not known deletes nothing and gets the same answer.
  visit.answer(200);
}

void Identity::credentials(Visit& visit) {
  // Who does not ask for JSON gets a bare page, without a sign-in; the access token is looked at
  // only after this.
  if (!visit.header("Accept").contains("application/json"))
    return visit.answer(200, "<!doctype html><title>Your account</title>", {{"Content-Type", "text/html"}});
  const std::int64_t count = accounts_.passkeys(reader(visit));
  json::Value::List passkeys;
  for (std::int64_t i = 1; i <= count; ++i)
    passkeys.push_back(
        json::Value::Object{{"credential", json::Value::Object{{"userLabel", "Passkey " + std::to_string(i)}}}});
  local::answer(visit,
                json::Value(json::Value::List{
                    json::Value::Object{{"type", "password"}, {"userCredentialMetadatas", json::Value::List{nullptr}}},
                    json::Value::Object{{"type", "webauthn-passwordless"}, {"userCredentialMetadatas", passkeys}}}));
}

// Finds the reader of an access token, or throws a 401 whose `WWW-Authenticate` names the scheme
// that the client used. The key that counts is the one in the row of the token, as that of the
// family can change with a refresh.
core::Id Identity::reader(const Visit& visit) {
  const std::string authorization = visit.header("Authorization");
  // Both positions are held to the size, since `substr` throws beyond it. `Bearer abc` gives
  // bearer and abc; a header without a blank is all scheme and leaves the token empty.
  const std::size_t blank = std::min(authorization.find(' '), authorization.size());
  const std::string scheme = core::lower(authorization.substr(0, blank));
  const std::string token = authorization.substr(std::min(blank + 1, authorization.size()));
  const auto no = [&](const std::string& error, std::string why, net::Headers headers = {}) {
    Refused refusal = refused(401, error, ErrorCategory::unauthenticated, std::move(why));
    headers.push_back(
        {"WWW-Authenticate", (scheme == "dpop" ? "DPoP error=\"" : "Bearer error=\"") + std::string(error) + "\""});
    refusal.headers = std::move(headers);
    return refusal;
  };

  core::Id reader;
  std::string key;
  {
    auto database = state_.database.lock();
    // The join makes a token of an ended family as unknown as an expired one, though its own row
    // may still be there.
    core::Statement row = database->query(
        "SELECT reader, access_tokens.key FROM access_tokens JOIN families ON id = family WHERE token = ? AND expires "
        "> ?",
        digest_text(token), state_.clock.unix_ms());
    if (!row.next()) throw no("invalid_token", "sign in first");
    reader = core::Id::parse(row.text(0));
    key = row.text(1);
  }
  // A token with a key must come as DPoP and one without as Bearer. Without this check, the scheme
  // would contradict what the token is bound to.
  if (scheme != (key.empty() ? "bearer" : "dpop")) throw no("invalid_token", "the token is of another kind");
  if (key.empty()) return reader;
  try {
    // This is thrown within the try, so another key is answered like any bad proof, with the
    // hints.
    if (checked_key(visit, token, true) != key) throw BadProof{"the token is bound to another key"};
  } catch (const BadProof& bad) { throw no(bad.error(), bad.why, hints(bad, state_.clock)); }
  return reader;
}

// Gives the key of the proof in the request, or an empty text if there is no proof and no access
// token to go with it. With an access token exactly one proof is needed, and two are refused in
// either case. The proof has to fit the method, the address, the time and the access token, if one
// is given.
std::string Identity::checked_key(const Visit& visit, std::string_view access_token, bool needs_nonce) {
  const auto proofs = std::ranges::count_if(visit.headers, [](const net::Header& header) { return header.is("DPoP"); });
  if (!proofs && access_token.empty()) return {};
  if (proofs != 1) throw BadProof{"a request needs one proof"};
  const Proof proof = read_proof(visit.header("DPoP"));
  const auto now = static_cast<std::int64_t>(state_.clock.unix_ms() / 1000);
  if (proof.method != visit.method) throw BadProof{"the proof is for " + proof.method};
  if (proof.url != address(visit, visit.path)) throw BadProof{"the proof is for " + proof.url};
  // At second 1000, proofs from 941 to 1015 pass: a client's clock may be 15 seconds ahead, and an
  // age of 60 seconds is already too much.
  if (proof.issued_at > now + proof_ahead_s || now - proof.issued_at >= proof_life_s)
    throw BadProof{"the proof is of another time"};
  if (!access_token.empty() && proof.token_hash != digest_text(access_token))
    throw BadProof{"the proof is for another token"};

  // The lock is held to the end, so that of two requests with the same proof only one gets
  // through. The id is noted last; a proof that failed before, for want of a nonce for example,
  // does not count as used.
  auto rules = rules_.lock();
  if (needs_nonce && !rules->nonce.empty() && proof.nonce != rules->nonce)
    throw BadProof{"the proof needs a nonce", rules->nonce};
  // An id can be forgotten once its proof is too old for the check of the time above. Forgetting
  // it sooner would let the proof pass twice.
  std::erase_if(rules->seen_proofs, [&](const auto& seen) { return std::abs(now - seen.second) >= proof_life_s; });
  if (!rules->seen_proofs.emplace(proof.id, proof.issued_at).second) throw BadProof{"the proof was used before"};
  return proof.key;
}

// With 0 the access tokens are over at once, while the refresh tokens still give new ones.
void Identity::expire_tokens() { state_.database.lock()->run("UPDATE access_tokens SET expires = 0"); }

// Each call with true makes a new nonce, and proofs with the earlier one are refused from then on.
// An empty one turns the demand off.
void Identity::demand_nonce(bool on) { rules_.lock()->nonce = on ? new_secret() : ""; }

// Makes a token that the caller chose work as a bearer token without an end. It gets a family of
// its own, since `reader` finds no token without one, and the empty key means that no proof is
// asked for. The same token given again goes over to the new reader.
void Identity::accept_token(std::string_view token, const core::Id& reader) {
  auto database = state_.database.lock();
  const std::int64_t family = start_family(*database, reader, "");
  database->run("INSERT OR REPLACE INTO access_tokens VALUES (?, ?, '', ?)", digest_text(token), family,
                std::numeric_limits<std::int64_t>::max());
}

}  // namespace local
