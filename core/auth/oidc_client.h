#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/auth/dpop.h"
#include "core/auth/tokens.h"
#include "core/base/stop.h"
#include "core/model/account/session.h"
#include "core/net/http.h"

namespace auth {

struct OidcConfig {
  std::string issuer, client_id, redirect_uri;
};

struct Discovery {
  std::string issuer;
  net::Url authorization_endpoint, token_endpoint;
  std::optional<net::Url> revocation_endpoint;
  bool names_issuer = false;  // in the callback of a sign-in
};

// A sign-in in the browser that has begun.
struct AuthorizationRequest {
  std::string url, state, nonce, code_verifier;
};

struct OAuthErrorBody;
using Parameters = std::vector<std::pair<std::string, std::string>>;

// The identity provider. All requests throw AuthError and core::Cancelled; with a signer they carry its proofs, and the
// tokens that come back are bound to its key.
class OidcClient {
 public:
  static OidcClient discover(OidcConfig config, net::Client http, const core::Clock& clock, const core::Stop& stop);

  AuthorizationRequest begin(const Parameters& extra = {}) const;
  model::TokenSet complete(const AuthorizationRequest& request, std::string_view callback, Dpop* signer,
                           const core::Stop& stop) const;
  model::TokenSet password_grant(std::string_view email, std::string_view password, Dpop* signer,
                                 const core::Stop& stop) const;
  model::TokenSet refresh(const model::TokenSet& tokens, Dpop* signer, const core::Stop& stop) const;
  bool revoke(std::string_view refresh_token, Dpop* signer, const core::Stop& stop) const;  // false: it has no way

  const OidcConfig config;
  const Discovery discovery;

 private:
  OidcClient(OidcConfig config, Discovery discovery, net::Client http, const core::Clock& clock);

  using Wording = AuthError(const OAuthErrorBody&);  // what a refusal means for one kind of request
  model::TokenSet request_tokens(const Parameters& form, Wording& refusal, Dpop* signer, const core::Stop& stop) const;

  net::Client http_;
  const core::Clock& clock_;
};

}  // namespace auth
