#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "core/net/http.h"
#include "core/net/url.h"

namespace core {
class Clock;
}

namespace auth {

struct Proof {
  std::string text;                  // for the header "DPoP"
  std::optional<std::string> nonce;  // the server's word that it carries
};

// Proves for each request that it comes from the account's own key, where tokens are bound to one. Used from any
// thread.
class ProofSigner {
 public:
  virtual ~ProofSigner() = default;
  virtual Proof proof(std::string_view method, const net::Url& url, std::string_view access_token) = 0;
  // Called with every answer: the server may have given the nonce that later proofs must carry.
  virtual void remember(const net::Url& url, const net::Headers& answer) = 0;
};

// The nonce for which the service refused a request. A proof that carried it already is refused for good.
std::optional<std::string> demanded_nonce(int status, const net::Headers& answer);

// For who was refused with a proof: throws AuthError when the server's time is another. No proof made here holds then.
void check_clock(const net::Headers& answer, const core::Clock& clock);

}  // namespace auth
