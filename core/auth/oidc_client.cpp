/*
 * Signs a reader in with an OpenID Connect provider and renews the tokens. discover creates the
 * client once the provider's document has passed its checks. A browser sign-in takes two steps:
 * begin makes the address to open and the secrets of this attempt, which the caller keeps and
 * hands to complete with the answer. complete, password_grant and refresh share request_tokens,
 * which posts the form, repeats it once if a new DPoP nonce is asked for, and sorts failures into
 * kinds of AuthError. Each passes it the function that words its refusals.
 */
#include "core/auth/oidc_client.h"

#include <algorithm>
#include <map>

#include "core/base/ascii.h"
#include "core/base/base64.h"
#include "core/base/digest.h"
#include "core/base/text.h"
#include "core/json/codec.h"
#include "core/json/value.h"
#include "core/net/status.h"

namespace auth {

struct DiscoveryDocument {
  std::string issuer, authorization_endpoint, token_endpoint;
  std::optional<std::string> end_session_endpoint, revocation_endpoint;
  std::vector<std::string> code_challenge_methods_supported, dpop_signing_alg_values_supported;
  bool authorization_response_iss_parameter_supported = false;
};
JSON_DECLARE(DiscoveryDocument);
JSON_RECORD(DiscoveryDocument, F(issuer), F(authorization_endpoint), F(token_endpoint), F(end_session_endpoint),
            F(code_challenge_methods_supported, dflt), F(dpop_signing_alg_values_supported, dflt),
            F(revocation_endpoint), F(authorization_response_iss_parameter_supported, dflt))

struct TokenResponse {
  // An answer may leave out the rest: request_tokens assumes a lifetime, and refresh carries over
  // the older refresh and ID tokens.
  std::string access_token;
  std::optional<std::string> refresh_token, id_token;
  std::optional<std::uint64_t> expires_in;  // seconds
  std::optional<std::string> token_type;
};
JSON_DECLARE(TokenResponse);
JSON_RECORD(TokenResponse, F(access_token), F(refresh_token), F(id_token), F(expires_in), F(token_type))

struct OAuthErrorBody {
  std::string error;
  std::optional<std::string> error_description;

  std::string detail() const { return error_description.value_or(error); }
};
JSON_DECLARE(OAuthErrorBody);
JSON_RECORD(OAuthErrorBody, F(error), F(error_description))

namespace {

using core::Stop;
using Kind = AuthError::Kind;

constexpr std::size_t longest_answer = 1 << 20;
constexpr std::uint64_t usual_lifetime = 300;  // seconds, of a token whose answer names none
constexpr std::string_view scopes = "openid profile email offline_access";

AuthError invalid(std::string_view detail) { return AuthError(Kind::invalid_response, detail); }

// Also where something else answers in the provider's place: a proxy, the page of a hotel's network.
AuthError unreachable(std::string_view detail) { return AuthError(Kind::unreachable, detail); }

// Lets issuers be compared whether or not they end in a slash: "a/b//" becomes "a/b". For slashes
// alone, npos + 1 wraps to 0 and the result is empty. The view points into the argument, which
// must outlive it.
std::string_view without_slashes(std::string_view address) {
  return address.substr(0, address.find_last_not_of('/') + 1);
}

// The browser is sent to one of these addresses, and secrets to the others. Plain http stays on this computer, and is
// for configurations whose provider is reached in that way itself.
net::Url endpoint(const std::string& address, const net::Url& issuer) {
  auto url = net::Url::parse(address);
  if (!url) throw invalid(url.error());
  if (url->scheme != "https" && !(url->scheme == "http" && url->is_loopback() && issuer.scheme == "http"))
    throw invalid("the identity provider's addresses must use https: " + url->text());
  return *std::move(url);
}

std::string random_text(std::size_t bytes) { return core::to_base64url(core::random_bytes(bytes)); }

net::Response send(const net::Client& http, net::Request request, const Stop& stop) {
  try {
    return http.send(std::move(request), stop);
  } catch (const net::Error& error) { throw unreachable(error.what()); }
}

// `proof` becomes the one that the request last went out with.
net::Request post(const net::Url& url, const Parameters& form, Dpop* signer, std::optional<Proof>& proof) {
  // The closure below keeps references to url and proof, so both must live until the request has
  // been sent.
  net::Request request{
      .method = "POST", .url = url.text(), .headers = {{"Content-Type", "application/x-www-form-urlencoded"}}};
  // Names and values are encoded before they are joined, so an & in a password doesn't split the
  // form.
  for (const auto& [name, value] : form)
    request.body += (request.body.empty() ? "" : "&") + net::form_encode(name) + "=" + net::form_encode(value);
  if (signer) {
    // Made at sending time, since a proof has its own id and time and is good for one use.
    request.single_use = [&url, &proof, signer] {
      proof = signer->proof("POST", url);
      return net::Header{"DPoP", proof->text};
    };
  }
  return request;
}

// Of pairs with the same name the last one counts, and a pair without = gets an empty value: for
// "code", equals is 4 and the value starts at min(5, 4), the end.
std::map<std::string, std::string> fields_of(std::string_view query) {
  std::map<std::string, std::string> fields;
  while (!query.empty()) {
    const std::string_view pair = query.substr(0, query.find('&'));
    // Drops the pair with its &, if one follows. In "code=a&state=b" the first pass removes 7
    // characters; the second has 7 left, where 8 would be too many.
    query.remove_prefix(std::min(pair.size() + 1, query.size()));
    const auto equals = std::min(pair.find('='), pair.size());
    fields[net::form_decode(pair.substr(0, equals))] = net::form_decode(pair.substr(std::min(equals + 1, pair.size())));
  }
  return fields;
}

// Only this sign-in's own answer may open a session.
void check_nonce(const std::optional<std::string>& id_token, const std::string& nonce) {
  if (id_token && claims(*id_token)["nonce"] != json::Value(nonce))
    throw invalid("the ID token doesn't match this sign-in (nonce)");
}

std::optional<std::uint64_t> retry_after(const net::Headers& headers) {
  const std::string* value = headers.find("Retry-After");
  return value ? core::read_number<std::uint64_t>(core::without_plus(*value)) : std::nullopt;
}

// Two codes say that the provider can't answer now, so a later attempt may succeed. Other codes
// count as a denial.
AuthError code_refusal(const OAuthErrorBody& body) {
  const bool is_away = body.error == "server_error" || body.error == "temporarily_unavailable";
  return is_away ? unreachable(body.detail()) : AuthError(Kind::denied, body.detail());
}

// invalid_grant alone condemns the refresh token itself. Kept apart, a passing outage isn't taken
// for the end of the session.
AuthError refresh_refusal(const OAuthErrorBody& body) {
  return body.error == "invalid_grant" ? AuthError(Kind::refresh_rejected) : code_refusal(body);
}

AuthError password_refusal(const OAuthErrorBody& body) {
  // Comes first, because a client that may not use this grant is a matter of configuration and
  // says nothing about the password.
  if (body.error == "unsupported_grant_type" || body.error == "unauthorized_client")
    return AuthError(Kind::bad_configuration,
                     "the identity provider doesn't allow in-app sign-in for this client (" + body.detail() + ")");
  if (body.error != "invalid_grant") return code_refusal(body);
  // invalid_grant covers both a wrong password and an account that may not sign in, and the
  // description has to tell them apart. "Invalid user credentials", or no description, gives
  // wrong_credentials; "Account disabled" gives account_refused with that text.
  const std::string reason = body.error_description.value_or("");
  if (reason.empty() || core::lower(reason).contains("credentials")) return AuthError(Kind::wrong_credentials);
  return AuthError(Kind::account_refused, reason);
}

}  // namespace

OidcClient::OidcClient(OidcConfig config, Discovery discovery, net::Client http, const core::Clock& clock)
    : config(std::move(config)), discovery(std::move(discovery)), http_(std::move(http)), clock_(clock) {}

OidcClient OidcClient::discover(OidcConfig config, net::Client http, const core::Clock& clock, const Stop& stop) {
  const auto configured = net::Url::parse(config.issuer);
  if (!configured) throw AuthError(Kind::bad_configuration, configured.error());
  const std::string text = configured->text();
  const std::string issuer(without_slashes(text));

  net::Response response = send(http, {.url = issuer + "/.well-known/openid-configuration"}, stop);
  if (!response.ok()) throw unreachable("discovery returned " + net::status_text(response.status));
  DiscoveryDocument document;
  json::Error error;
  try {
    if (!json::decode(response.all(stop, longest_answer), document, error)) throw unreachable(error.message);
  } catch (const net::Error& broken) { throw unreachable(broken.what()); }
  // Keeps the issuer as the provider spells it, with a final slash if it has one, because complete
  // compares it exactly with the answer's iss.
  Discovery discovery{document.issuer,
                      endpoint(document.authorization_endpoint, *configured),
                      endpoint(document.token_endpoint, *configured),
                      {},
                      document.authorization_response_iss_parameter_supported};
  if (document.revocation_endpoint)
    discovery.revocation_endpoint = endpoint(*document.revocation_endpoint, *configured);
  if (document.end_session_endpoint) endpoint(*document.end_session_endpoint, *configured);

  if (without_slashes(document.issuer) != issuer) throw invalid("issuer mismatch: " + document.issuer);
  // An empty list passes, as a provider may not state its methods. A list without S256 is refused,
  // because begin uses no other method.
  const auto& methods = document.code_challenge_methods_supported;
  if (!methods.empty() && std::ranges::find(methods, "S256") == methods.end())
    throw AuthError(Kind::bad_configuration, "IdP does not support PKCE S256");
  return OidcClient(std::move(config), std::move(discovery), std::move(http), clock);
}

// state ties the browser's answer to this attempt and nonce the ID token. code_verifier stays here
// until complete sends it: the address shows its hash alone, so a code is of no use without the
// request it belongs to.
AuthorizationRequest OidcClient::begin(const Parameters& extra) const {
  AuthorizationRequest request{.state = random_text(24), .nonce = random_text(24), .code_verifier = random_text(32)};
  const Parameters own{{"response_type", "code"},
                       {"client_id", config.client_id},
                       {"redirect_uri", config.redirect_uri},
                       {"scope", std::string(scopes)},
                       {"state", request.state},
                       {"nonce", request.nonce},
                       {"code_challenge", core::to_base64url(core::sha256(request.code_verifier))},
                       {"code_challenge_method", "S256"}};
  net::Url url = discovery.authorization_endpoint;
  for (const auto& [name, value] : own) url.add_query(name, value);
  // The client's own parameters win: an extra "scope" is dropped, while "prompt" is added.
  for (const auto& [name, value] : extra)
    if (std::ranges::find(own, name, &Parameters::value_type::first) == own.end()) url.add_query(name, value);
  request.url = url.text();
  return request;
}

// Makes sure that the answer belongs to `request` before it exchanges the code. Without a signer
// the exchange carries no DPoP proof.
model::TokenSet OidcClient::complete(const AuthorizationRequest& request, std::string_view callback, Dpop* signer,
                                     const Stop& stop) const {
  const auto url = net::Url::parse(callback);
  if (!url) throw core::Failure(core::ErrorCategory::invalid_input, url.error());
  const auto fields = fields_of(url->query.value_or(""));
  const auto field = [&](const char* name) {
    const auto found = fields.find(name);
    return found == fields.end() ? std::nullopt : std::optional(found->second);
  };

  // A missing state is an empty optional, which equals no text, so it is a mismatch too. This
  // stands before the error field, so that a stray answer's error isn't taken for this sign-in's.
  if (field("state") != request.state) throw AuthError(Kind::state_mismatch);
  const auto issuer = field("iss");
  if (issuer && issuer != discovery.issuer) throw invalid("the sign-in answer came from another identity provider");
  // A provider whose document promises iss has to send it; from others a missing one is accepted.
  if (!issuer && discovery.names_issuer) throw invalid("the sign-in answer doesn't name its identity provider");
  if (const auto error = field("error")) throw code_refusal({*error, field("error_description")});
  const auto code = field("code");
  if (!code) throw invalid("callback has no code");

  // redirect_uri has to repeat the one that begin sent, or the provider refuses the code.
  model::TokenSet tokens = request_tokens({{"grant_type", "authorization_code"},
                                           {"code", *code},
                                           {"redirect_uri", config.redirect_uri},
                                           {"client_id", config.client_id},
                                           {"code_verifier", request.code_verifier}},
                                          code_refusal, signer, stop);
  check_nonce(tokens.id_token, request.nonce);
  return tokens;
}

// No browser takes part, so there is no state or nonce to compare. Passing password_refusal also
// makes request_tokens read status 429 as too many attempts.
model::TokenSet OidcClient::password_grant(std::string_view email, std::string_view password, Dpop* signer,
                                           const Stop& stop) const {
  return request_tokens({{"grant_type", "password"},
                         {"client_id", config.client_id},
                         {"username", std::string(email)},
                         {"password", std::string(password)},
                         {"scope", std::string(scopes)}},
                        password_refusal, signer, stop);
}

model::TokenSet OidcClient::refresh(const model::TokenSet& tokens, Dpop* signer, const Stop& stop) const {
  if (!tokens.refresh_token) throw AuthError(Kind::refresh_rejected);
  model::TokenSet fresh = request_tokens(
      {{"grant_type", "refresh_token"}, {"refresh_token", *tokens.refresh_token}, {"client_id", config.client_id}},
      refresh_refusal, signer, stop);
  // A provider may leave out tokens that stay as they were. Without the old refresh token, the
  // next refresh would have nothing to send.
  if (!fresh.refresh_token) fresh.refresh_token = tokens.refresh_token;
  if (!fresh.id_token) fresh.id_token = tokens.id_token;
  return fresh;
}

// false means that the provider names no address for this and nothing was sent. A refusal or a
// broken connection throws.
bool OidcClient::revoke(std::string_view refresh_token, Dpop* signer, const Stop& stop) const {
  if (!discovery.revocation_endpoint) return false;
  const net::Url& url = *discovery.revocation_endpoint;
  const Parameters form{
      {"token", std::string(refresh_token)}, {"token_type_hint", "refresh_token"}, {"client_id", config.client_id}};
  std::optional<Proof> proof;
  const net::Response response = send(http_, post(url, form, signer, proof), stop);
  if (!response.ok()) throw invalid("revocation endpoint returned " + net::status_text(response.status));
  return true;
}

// Ends in tokens or an exception after at most two passes.
model::TokenSet OidcClient::request_tokens(const Parameters& form, Wording& refusal, Dpop* signer,
                                           const Stop& stop) const {
  const net::Url& url = discovery.token_endpoint;
  for (bool is_repeated = false;; is_repeated = true) {
    std::optional<Proof> proof;
    net::Response response = send(http_, post(url, form, signer, proof), stop);
    // Done before the answer is judged, because a refusal can bring a nonce too, and the repeat
    // takes it from the signer.
    if (signer) signer->remember(url, response.headers);
    std::string body;
    try {
      body = response.all(stop, longest_answer);
    } catch (const net::Error& error) { throw unreachable(error.what()); }

    json::Error error;
    if (response.ok()) {
      TokenResponse answer;
      if (!json::decode(body, answer, error)) throw unreachable(error.message);
      // The lifetime becomes a point in time, in unix seconds: at 1000, an answer without
      // expires_in gives 1300.
      model::TokenSet tokens{answer.access_token, answer.refresh_token, answer.id_token,
                             clock_.unix_ms() / 1000 + answer.expires_in.value_or(usual_lifetime)};
      if (answer.token_type) tokens.token_type = *answer.token_type;
      return tokens;
    }

    OAuthErrorBody refused;
    const bool has_reason = json::decode(body, refused, error);
    const std::string* nonce = response.headers.find("DPoP-Nonce");
    // A repeat makes sense only with a nonce that the last proof didn't carry; with the same one
    // it would be refused again.
    const bool asks_for_nonce = refused.error == "use_dpop_nonce" && proof && nonce && *nonce != proof->nonce;
    if (asks_for_nonce && !is_repeated) continue;
    const bool is_busy = response.status == 429;  // or tired of guesses, where passwords come
    if (is_busy && &refusal == &password_refusal)
      throw AuthError(Kind::too_many_attempts, {}, retry_after(response.headers));
    // The status outweighs the body: a 503 with a well-formed error is still an outage. So is a
    // 429 on a refresh, and a busy provider doesn't cost the reader the session.
    if (!has_reason || is_busy || response.status >= 500)
      throw unreachable("token endpoint returned " + net::status_text(response.status));
    // A proof states when it was made, so a wrong clock on this device can be the cause. That is
    // looked into before the general message below.
    if (refused.error == "invalid_dpop_proof") check_clock(response.headers, clock_);
    if (refused.error == "invalid_dpop_proof" || refused.error == "use_dpop_nonce")
      throw invalid("DPoP rejected by the IdP: " + refused.detail());
    throw refusal(refused);
  }
}

}  // namespace auth
