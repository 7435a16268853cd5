#pragma once
#include <map>
#include <optional>
#include <string>
#include <string_view>

#include "core/auth/dpop_key.h"
#include "core/auth/proof_signer.h"
#include "core/base/clock.h"
#include "core/base/guarded.h"

namespace auth {

// Signs with the key of one sign-in, and knows the nonce that each server wants to see.
class Dpop final : public ProofSigner {
 public:
  Dpop(DpopKey key, const core::Clock& clock) : key(std::move(key)), clock_(clock) {}

  Proof proof(std::string_view method, const net::Url& url, std::string_view access_token) override;
  Proof proof(std::string_view method, const net::Url& url);  // for requests without an access token
  void remember(const net::Url& url, const net::Headers& answer) override;

  const DpopKey key;

 private:
  Proof sign(std::string_view method, const net::Url& url, std::optional<std::string_view> access_token);

  const core::Clock& clock_;
  core::Guarded<std::map<std::string, std::string>> nonces_;  // by origin
};

}  // namespace auth
