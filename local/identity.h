#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/ids.h"
#include "local/accounts.h"
#include "local/routes.h"

namespace local {

// The identity provider, under /identity, and who it is that asks the service.
//
// The page at /identity/authorize is a form whose answer goes to the address that it was shown at, query included:
// `email` and `password`, and for other ways `choice`: "passkey" (of that reader, or the one added last), "social"
// (when the address has a kc_idp_hint) or "cancel". A browser that comes back with its cookie is sent on at once,
// unless the address has prompt=login.
class Identity {
 public:
  Identity(Routes& routes, State& state, Accounts& accounts);

  core::Id reader(const Visit& visit);  // whose live token the request has; throws Refused

  void expire_tokens();
  void demand_nonce(bool on);
  void refuse_refresh(bool on) { rules_.lock()->refuses_refresh = on; }
  void set_token_life(std::uint64_t seconds) { rules_.lock()->token_life = seconds; }
  void accept_token(std::string_view token, const core::Id& reader);

 private:
  struct Rules {
    std::string nonce;  // that proofs must have; empty: none
    bool refuses_refresh = false;
    std::uint64_t token_life = 300;
    std::map<std::string, std::int64_t> seen_proofs;  // with their time
  };
  struct Grant {  // one sign-in, with all tokens that came of it
    std::int64_t family;
    core::Id reader;
  };

  void configuration(Visit& visit);
  void authorize(Visit& visit);
  core::Id known_in(const std::string& browser, const Form& asked);
  core::Id signing_in(const Form& asked, const Form& typed, std::string& why_not);
  void token(Visit& visit);
  Grant redeem_code(const Form& form, const std::string& key, std::string& login_nonce);
  Grant redeem_refresh(const std::string& token, const std::string& key);
  Grant redeem_password(const Form& form, const std::string& key);
  void revoke(Visit& visit);
  void credentials(Visit& visit);

  // The key of the request's proof, or nothing when it has none.
  std::string checked_key(const Visit& visit, std::string_view access_token, bool needs_nonce);
  std::int64_t start_family(core::Database& database, const core::Id& reader, const std::string& key);
  bool is_guessing(const std::string& email);

  State& state_;
  Accounts& accounts_;
  core::Guarded<Rules> rules_;
};

}  // namespace local
