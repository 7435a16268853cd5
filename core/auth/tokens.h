#pragma once
#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/clock.h"
#include "core/base/error.h"
#include "core/json/value.h"
#include "core/model/account/session.h"

namespace auth {

// Why a sign-in, a refresh or a revocation did not happen.
struct AuthError : core::Failure {
  enum class Kind {
    unreachable,
    invalid_response,
    denied,
    state_mismatch,
    no_sign_in_in_progress,
    refresh_rejected,
    wrong_credentials,
    account_refused,
    too_many_attempts,
    bad_configuration,
    wrong_clock
  };
  explicit AuthError(Kind kind, std::string_view detail = {}, std::optional<std::uint64_t> retry_after = {});

  Kind kind;
  std::string detail;
  std::optional<std::uint64_t> retry_after;  // seconds
};

bool expires_within(const model::TokenSet& tokens, std::chrono::seconds time, const core::Clock& clock);
bool is_dpop(const model::TokenSet& tokens);  // worth nothing without the key that they are bound to

// What the ID token says. It came straight from the provider, so its signature says nothing that the connection has not
// said. Null when it cannot be read.
json::Value claims(std::string_view id_token);

}  // namespace auth
