/*
 * Turns each kind of sign-in failure into an error with a category, a text and a cause, and
 * answers questions about tokens: whether they expire soon, whether they are bound by DPoP, and
 * what an ID token claims. Errors draw on one table of wordings. The token functions keep no
 * state.
 */
#include "core/auth/tokens.h"

#include "core/base/base64.h"
#include "core/base/enumeration.h"
#include "core/base/text.h"

namespace auth {
namespace {

using core::ErrorCategory;

using core::Cause;

// A text that ends in a blank goes on with the detail.
core::CoreError worded(AuthError::Kind kind, std::string_view detail) {
  struct Wording {
    ErrorCategory category;
    std::string_view text;
    Cause cause = Cause::in_message;
  };
  // The rows stand in the order of AuthError::Kind, one for each, so a new kind needs its row at
  // the same place.
  static constexpr Wording wordings[] = {
      {ErrorCategory::unavailable, "identity provider unreachable: ", Cause::unreachable},
      {ErrorCategory::internal, "identity provider returned an invalid response: ", Cause::unreadable_answer},
      {ErrorCategory::unauthenticated, "sign-in was cancelled or denied: "},
      {ErrorCategory::unauthenticated, "state mismatch in callback (possible CSRF)"},
      {ErrorCategory::unauthenticated, "no sign-in in progress"},
      {ErrorCategory::unauthenticated, "refresh token rejected; sign in again"},
      {ErrorCategory::unauthenticated, "wrong email or password"},
      {ErrorCategory::forbidden, "this account can't sign in: "},
      {ErrorCategory::rate_limited, "too many sign-in attempts; try again later"},
      {ErrorCategory::internal, "bad configuration: "},
      {ErrorCategory::unavailable, "This computer's clock is wrong", Cause::wrong_clock},
  };
  const auto& [category, text, cause] = core::row_of(wordings, kind);
  // A text without a final blank leaves the detail out of the message, but AuthError::detail still
  // holds it.
  return {category, std::string(text) + std::string(text.ends_with(' ') ? detail : ""), {}, cause};
}

}  // namespace

AuthError::AuthError(Kind kind, std::string_view detail, std::optional<std::uint64_t> retry_after)
    : Failure(worded(kind, detail)), kind(kind), detail(detail), retry_after(retry_after) {}

bool expires_within(const model::TokenSet& tokens, std::chrono::seconds time, const core::Clock& clock) {
  // Both sides are in seconds, and the border counts as expiring: at 1000 with 60 to go, 1060 is
  // true and 1061 false.
  return clock.unix_ms() / 1000 + static_cast<std::uint64_t>(time.count()) >= tokens.expires_at;
}

bool is_dpop(const model::TokenSet& tokens) { return core::lower(tokens.token_type) == "dpop"; }

json::Value claims(std::string_view id_token) {
  const auto dot = id_token.find('.');
  std::string_view payload = dot == id_token.npos ? "" : id_token.substr(dot + 1);
  payload = payload.substr(0, payload.find('.'));
  // from_base64url refuses "=", so padding is cut first. For a payload with nothing else, npos + 1
  // wraps to 0 and leaves it empty.
  payload = payload.substr(0, payload.find_last_not_of('=') + 1);
  json::Value claims;
  json::Error error;
  return json::decode(core::from_base64url(payload).value_or(""), claims, error) ? claims : json::Value();
}

}  // namespace auth
