#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace local {

// What a proof of possession (RFC 9449) says, once its signature holds.
struct Proof {
  std::string key;  // the thumbprint (RFC 7638) of the key that signed it
  std::string id, method, url;
  std::int64_t issued_at = 0;
  std::optional<std::string> nonce, token_hash;
};

struct BadProof {
  std::string why;
  std::string nonce = {};  // that it needs and does not have
  std::string error() const { return nonce.empty() ? "invalid_dpop_proof" : "use_dpop_nonce"; }
};
Proof read_proof(std::string_view text);  // throws BadProof

std::string digest_text(std::string_view text);  // SHA-256, as proofs and challenges carry it

}  // namespace local
