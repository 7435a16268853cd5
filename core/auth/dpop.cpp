/*
 * Makes the proof that goes with a request, with the latest nonce known for its server. remember
 * files the nonce of an answer under the origin, and sign looks it up there, so answers have to
 * reach remember before the next proof is made.
 */
#include "core/auth/dpop.h"

#include "core/base/base64.h"
#include "core/base/digest.h"

namespace auth {

Proof Dpop::proof(std::string_view method, const net::Url& url, std::string_view access_token) {
  return sign(method, url, access_token);
}

Proof Dpop::proof(std::string_view method, const net::Url& url) { return sign(method, url, {}); }

Proof Dpop::sign(std::string_view method, const net::Url& url, std::optional<std::string_view> access_token) {
  Proof proof;
  {
    // Locked for the lookup alone, so that signing doesn't hold up other threads.
    auto nonces = nonces_.lock();
    if (const auto known = nonces->find(url.origin()); known != nonces->end()) proof.nonce = known->second;
  }
  const std::string id = core::to_base64url(core::random_bytes(16));
  proof.text = key.proof(method, url, access_token, proof.nonce, clock_.unix_ms() / 1000, id);
  return proof;
}

void Dpop::remember(const net::Url& url, const net::Headers& answer) {
  if (const std::string* nonce = answer.find("DPoP-Nonce")) (*nonces_.lock())[url.origin()] = *nonce;
}

}  // namespace auth
