/*
 * Checks sign-in and sign-up input field by field and gathers a message for each field that fails.
 * Both validators share the address check, and sign-up also runs the display name rules and the
 * password check. Nothing is sent from here. An empty list means that no check objected.
 */
#include "core/model/account/forms.h"

#include "core/base/text.h"
#include "core/model/account/account.h"
#include "core/model/social/controls.h"
#include "core/net/url.h"

namespace model {
namespace {

constexpr std::size_t longest_name = 64;

void check_email(std::string_view email, std::vector<core::FieldIssue>& issues) {
  if (const auto address = normalize_email(email); !address) issues.push_back({"email", std::string(address.error())});
}

}  // namespace

std::expected<std::string, std::string_view> validate_display_name(std::string_view typed) {
  const std::string_view name = core::trim(typed);
  // Both tests run on the trimmed name, so spaces at the ends neither count towards the 64 nor get
  // stored.
  if (has_control(name, "") || turns_direction(name)) return std::unexpected(control_refusal);
  if (shows_nothing(name) || core::length(name) > longest_name)
    return std::unexpected("display name must be 1 to 64 characters");
  return std::string(name);
}

std::vector<core::FieldIssue> validate_sign_in(std::string_view email, std::string_view password) {
  std::vector<core::FieldIssue> issues;
  check_email(email, issues);
  if (password.empty()) issues.push_back({"password", "Enter your password."});
  return issues;
}

std::vector<core::FieldIssue> validate_sign_up(const SignUpInput& input) {
  std::vector<core::FieldIssue> issues;
  // A blank name gets its own wording here; the else branch keeps it from being reported twice.
  if (shows_nothing(input.display_name))
    issues.push_back({"display_name", "Enter your name."});
  else if (const auto name = validate_display_name(input.display_name); !name)
    issues.push_back({"display_name", std::string(name.error())});
  check_email(input.email, issues);
  PasswordCheck password = check_password(input.password, input.email);
  if (password.strength == PasswordStrength::unacceptable) issues.push_back({"password", std::move(password.hint)});
  if (!input.accepted_terms)
    issues.push_back({"accepted_terms", "Accept the terms of use and privacy policy to continue."});
  return issues;
}

bool is_sign_in_answer(std::string_view callback, std::string_view page) {
  const std::size_t at = page.find("&state=");
  if (at == page.npos) return false;
  // The slice keeps the key: "&state=ab&x=1" gives "state=ab". With no further ampersand the count
  // is huge and substr stops at the end.
  const std::string_view state = page.substr(at + 1, page.find('&', at + 1) - at - 1);
  return net::form_decode(callback).find(state) != std::string::npos;
}

}  // namespace model
