#pragma once
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "core/model/refs.h"

namespace model {

// Who is signed in.
struct Me {
  Id id;
  std::string subject;
  std::optional<std::string> email, display_name;
  std::uint32_t onboarding_version = 0;
};
JSON_DECLARE(Me);

struct AccountDeletion {
  AccountState state{};
  std::optional<std::string> requested_at, purge_after;
};
JSON_DECLARE(AccountDeletion);

struct RegisterAccount {
  std::string display_name, email, password, accepted_terms;
};
JSON_DECLARE(RegisterAccount);

struct PutOnboarding {
  std::uint32_t version = 0;
};
JSON_DECLARE(PutOnboarding);

// What every form says about an address or a new password before anything is sent.
std::expected<std::string, std::string_view> normalize_email(
    std::string_view typed);  // as it is sent, or what is wrong

enum class PasswordStrength { unacceptable, fair, good, strong };
struct PasswordCheck {
  PasswordStrength strength{};
  std::string hint;  // of an unacceptable one: why
};
PasswordCheck check_password(std::string_view password, std::string_view typed_email);

}  // namespace model
