/*
 * Names the JSON fields of the account records and checks what somebody types to register.
 * normalize_email returns the address in the one form to be used from then on, or a sentence that
 * tells the user what is wrong. check_password refuses for length, for being easy to guess and for
 * containing the address, in that order, and grades only what is left. Both count characters, not
 * bytes.
 */
#include "core/model/account/account.h"

#include <unicode/uchar.h>

#include <algorithm>
#include <set>

#include "core/base/text.h"
#include "core/json/codec.h"

namespace model {
namespace {

constexpr std::size_t max_address = 254, max_local_part = 64;
constexpr std::size_t min_password = 15, max_password = 128;

// Long enough to pass, and among the first that anybody tries.
constexpr std::string_view common_passwords[] = {
    "qwertyuiopasdfg",  "qwertyuiop123456",  "1qaz2wsx3edc4rfv",  "asdfghjklzxcvbnm",  "qwertyqwertyqwerty",
    "passwordpassword", "password12345678",  "password123456789", "letmeinletmein123", "123451234512345",
    "1234567890123456", "123123123123123",   "abcabcabcabcabc",   "iloveyouiloveyou",  "quarrendel12345",
    "quarrendel123456", "quarrendelpassword"};

// Control characters are refused along with white space and punctuation. "@" is not in the list,
// because normalize_email looks at it separately.
bool fits_no_address(char32_t character) {
  return core::is_white_space(character) || character < 0x20 || (character >= 0x7F && character <= 0x9F) ||
         std::u32string_view(U"\"(),:;<>\\").find(character) != std::u32string_view::npos;
}

// Needs at least one dot, labels that are not empty and have no hyphen at either end, and a last
// label of two characters or more. "example.org" passes; "example", "a..org", "example.org." and
// "example.o" don't.
bool is_domain(std::string_view domain) {
  if (domain.find('.') == domain.npos) return false;
  for (;;) {
    // With no dot left, find gives npos and min turns it into the length, which marks the last
    // label.
    const std::size_t end = std::min(domain.find('.'), domain.size());
    const std::string_view label = domain.substr(0, end);
    if (label.empty() || label.starts_with('-') || label.ends_with('-')) return false;
    if (end == domain.size()) return core::length(label) >= 2;
    domain.remove_prefix(end + 1);
  }
}

std::u32string characters(std::string_view text) {
  std::u32string characters;
  // next_character moves `at` forward itself. "é" takes two bytes in UTF-8 but adds one character.
  for (std::size_t at = 0; at < text.size();) characters += core::next_character(text, at);
  return characters;
}

// "aaaa", "abcd" or "dcba"
bool is_one_run(std::u32string_view text) {
  for (const int step : {0, 1, -1}) {
    const auto breaks = [step](char32_t a, char32_t b) { return static_cast<int>(b) - static_cast<int>(a) != step; };
    // Finds the first pair that breaks the step; if there is none, the whole text is one run.
    // "1234567890123456" breaks at 9 to 0 and so has to be in the list of common passwords.
    if (std::ranges::adjacent_find(text, breaks) == text.end()) return true;
  }
  return false;
}

// Gives 0 to 4. Letters of scripts without case add to no class, nor do digits other than 0 to 9,
// while spaces and punctuation count as other: "Abc 1" has all four.
int classes(std::u32string_view text) {
  bool lower = false, upper = false, digit = false, other = false;
  for (const char32_t character : text) {
    const auto c = static_cast<UChar32>(character);
    lower |= u_hasBinaryProperty(c, UCHAR_LOWERCASE) != 0;
    upper |= u_hasBinaryProperty(c, UCHAR_UPPERCASE) != 0;
    digit |= character >= U'0' && character <= U'9';
    other |= !u_hasBinaryProperty(c, UCHAR_ALPHABETIC) && !(U_GET_GC_MASK(c) & U_GC_N_MASK);
  }
  return lower + upper + digit + other;
}

}  // namespace

JSON_RECORD(Me, F(id), F(subject), F(email), F(display_name), F(onboarding_version, dflt))
JSON_RECORD(AccountDeletion, F(state), F(requested_at), F(purge_after))
JSON_RECORD(RegisterAccount, F(display_name), F(email), F(password), F(accepted_terms))
JSON_RECORD(PutOnboarding, F(version))

std::expected<std::string, std::string_view> normalize_email(std::string_view typed) {
  constexpr std::string_view invalid = "That doesn't look like an email address.";
  // Done before the checks, so that they see exactly what is returned.
  std::string address = core::lower(core::trim(typed));
  if (address.empty()) return std::unexpected("Enter your email address.");
  if (core::length(address) > max_address) return std::unexpected("That email address is too long.");
  const std::size_t at_sign = address.rfind('@');
  if (at_sign == address.npos) return std::unexpected(invalid);
  const std::string_view local = std::string_view(address).substr(0, at_sign);
  if (local.empty() || core::length(local) > max_local_part || local.find('@') != local.npos ||
      !is_domain(std::string_view(address).substr(at_sign + 1)) ||
      std::ranges::any_of(characters(address), fits_no_address)) {
    return std::unexpected(invalid);
  }
  return address;
}

PasswordCheck check_password(std::string_view password, std::string_view typed_email) {
  const auto refused = [](std::string why) { return PasswordCheck{PasswordStrength::unacceptable, std::move(why)}; };
  const std::u32string text = characters(password);
  if (text.size() < min_password) return refused("Use at least " + std::to_string(min_password) + " characters.");
  if (text.size() > max_password) return refused("Use at most " + std::to_string(max_password) + " characters.");
  const std::string lower = core::lower(password);
  // Compared in lower case, so the entries of the list must be in lower case too.
  // "PasswordPassword" is refused like "passwordpassword".
  if (std::ranges::find(common_passwords, lower) != std::end(common_passwords) || is_one_run(text)) {
    return refused("That password is too easy to guess.");
  }
  const std::string email = core::lower(core::trim(typed_email));
  const std::string_view name = std::string_view(email).substr(0, email.find('@'));
  // An empty address would be found in every password, hence the first test. Names of up to three
  // characters are not searched for, as they turn up by chance: "ann" is let pass, "anna" is not.
  if (!email.empty() &&
      (lower.find(email) != lower.npos || (core::length(name) > 3 && lower.find(name) != lower.npos))) {
    return refused("Don't use your email address in your password.");
  }

  // 15 to 17 characters give 1, 18 to 23 give 2, and 24 or more give 3. Three classes add one
  // step, so 18 characters with three classes reach 3.
  int level = text.size() >= 24 ? 3 : text.size() >= 18 ? 2 : 1;
  if (classes(text) >= 3) level = std::min(level + 1, 3);
  // Comes last so that it overrides length and classes: 30 characters made of only five different
  // ones are still 1.
  if (std::set(text.begin(), text.end()).size() < 6) level = 1;
  constexpr std::string_view hints[] = {"", "Fair. A few more words would make it stronger.", "Good.", "Strong."};
  // The level is both the index of the hint and the number of the PasswordStrength, so the two
  // must keep the same order. It is at least 1 here, and the empty hint goes unused.
  return {static_cast<PasswordStrength>(level), std::string(hints[level])};
}

}  // namespace model
