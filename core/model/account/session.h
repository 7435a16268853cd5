#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/model/refs.h"

namespace model {

struct TokenSet {
  std::string access_token;
  std::optional<std::string> refresh_token, id_token;
  std::uint64_t expires_at = 0;  // seconds since 1970
  std::string token_type = "Bearer";
};
JSON_DECLARE(TokenSet);

// What the secret store keeps of a sign-in. It holds credentials: never log it, never write it anywhere else.
struct StoredSession {
  TokenSet tokens;
  std::optional<std::string> dpop_key;  // the private key that the tokens are bound to
  std::optional<Id> account;            // known once the service was asked who this is
};
JSON_DECLARE(StoredSession);

}  // namespace model
