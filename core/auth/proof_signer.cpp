/*
 * Reads a server's refusal for a nonce demanded of the next proof, or for a clock that disagrees
 * with ours, and keeps no state between calls.
 */
#include "core/auth/proof_signer.h"

#include <algorithm>

#include "core/auth/tokens.h"
#include "core/net/status.h"

namespace auth {

std::optional<std::string> demanded_nonce(int status, const net::Headers& answer) {
  const std::string* nonce = answer.find("DPoP-Nonce");
  if (status != 401 || !nonce) return std::nullopt;
  for (const net::Header& header : answer) {
    if (!header.is("WWW-Authenticate") || !header.is_readable()) continue;
    const auto start = header.value.find_first_not_of(" \t");
    if (start == std::string::npos || header.value.find("use_dpop_nonce") == std::string::npos) continue;
    // The scheme is the first four characters after any blanks; challenges of other schemes are
    // passed over, since one answer can hold several.
    if (net::Header{header.value.substr(start, 4)}.is("DPoP")) return *nonce;
  }
  return std::nullopt;
}

void check_clock(const net::Headers& answer, const core::Clock& clock) {
  constexpr std::uint64_t tolerated = 5;  // seconds
  for (const net::Header& header : answer)
    if (header.is("WWW-Authenticate") && header.value.contains("invalid_token")) return;  // the proof was sound
  const std::uint64_t here = clock.unix_ms() / 1000, there = net::server_time(answer).value_or(here);
  // Larger minus smaller, because unsigned values would wrap below zero: 5 seconds apart passes, 6
  // throws.
  if (std::max(here, there) - std::min(here, there) > tolerated) throw AuthError(AuthError::Kind::wrong_clock);
}

}  // namespace auth
