#include "core/auth/proof_signer.h"

namespace auth {

std::optional<std::string> demanded_nonce(int status, const net::Headers& answer) {
  const std::string* nonce = answer.find("DPoP-Nonce");
  if (status != 401 || !nonce) return std::nullopt;
  for (const net::Header& header : answer) {
    if (!header.is("WWW-Authenticate") || !header.is_readable()) continue;
    const auto start = header.value.find_first_not_of(" \t");
    if (start == std::string::npos || header.value.find("use_dpop_nonce") == std::string::npos) continue;
    if (net::Header{header.value.substr(start, 4)}.is("DPoP")) return *nonce;
  }
  return std::nullopt;
}

}  // namespace auth
