/*
 * Checks the two rules on what a person types for an account. An email address is either
 * normalised or refused with a message, and a password gets a strength and a hint that depend on
 * its length, its variety and the email address beside it.
 */
#include "core/model/account/account.h"
#include "tests/support/repeated.h"

#include <gtest/gtest.h>

namespace model {
namespace {

using support::repeated;

TEST(Email, IsSentInOneFormOrRefusedWithAReason) {
  constexpr std::string_view invalid = "That doesn't look like an email address.";
  // The second column holds the address or the error, whichever is expected. Length counts
  // characters, not bytes: 254 times "ä" is 508 bytes, yet it is refused for its form and not for
  // its length. The domain needs a dot, no empty label, no leading hyphen and more than one
  // character after the last dot.
  const std::pair<std::string, std::string_view> cases[] = {{"  Ada.B+c_1@Example.ORG ", "ada.b+c_1@example.org"},
                                                            {".ä@bücher.example", ".ä@bücher.example"},
                                                            {" \t", "Enter your email address."},
                                                            {repeated(255, "x"), "That email address is too long."},
                                                            {repeated(254, "ä"), invalid},
                                                            {repeated(65, "a") + "@b.example", invalid},
                                                            {"a@b@c.example", invalid},
                                                            {"a@example", invalid},
                                                            {"a@.example", invalid},
                                                            {"a@b..example", invalid},
                                                            {"a@b.example.", invalid},
                                                            {"a@-b.example", invalid},
                                                            {"a@b.e", invalid},
                                                            {"a b@c.example", invalid},
                                                            {"a<b@c.example", invalid},
                                                            {"a\\b@c.example", invalid},
                                                            {"@c.example", invalid}};
  for (const auto& [typed, expected] : cases) {
    const auto address = normalize_email(typed);
    // The view points into address, which is why the result is kept in a variable.
    EXPECT_EQ(address ? std::string_view(*address) : address.error(), expected) << typed;
  }
  // 64 characters before the "@" are the most allowed; the table above refuses 65.
  EXPECT_TRUE(normalize_email(repeated(64, "a") + "@b.example"));
}

TEST(Password, IsRatedByLengthAndVariety) {
  using enum PasswordStrength;
  struct Case {
    std::string password;
    std::string_view email;
    PasswordStrength strength;
    std::string_view hint;
  };
  constexpr std::string_view too_common = "That password is too easy to guess.";
  constexpr std::string_view holds_email = "Don't use your email address in your password.";
  // Length comes first: 14 characters are too few and 43 times "abc" makes 129, one too many. Next
  // come runs along the keyboard or alphabet, in either direction and whatever the case. The part
  // before the "@" counts as a match when it is long, like "margaretan", but "ada" is too short to
  // count alone; the full address still does. For the rest, 16 plain letters are fair, 21 good and
  // 25 strong, and a capital with a digit lifts 16 to good and 21 to strong.
  const Case cases[] = {{"abcdefgahijklm", "", unacceptable, "Use at least 15 characters."},
                        {repeated(43, "abc"), "", unacceptable, "Use at most 128 characters."},
                        {"QwertyUiopAsdfg", "", unacceptable, too_common},
                        {repeated(15, "a"), "", unacceptable, too_common},
                        {"abcdefghijklmno", "", unacceptable, too_common},
                        {"onmlkjihgfedcba", "", unacceptable, too_common},
                        {"my-MargareTan-and-i", "margaretan@b.example", unacceptable, holds_email},
                        {"my-ada-and-others-too", "ada@b.example", good, "Good."},
                        {"so ADA@b.example it is", " Ada@b.example ", unacceptable, holds_email},
                        {repeated(8, "ab"), "", fair, "Fair. A few more words would make it stronger."},
                        {repeated(5, "äöü"), "", fair, "Fair. A few more words would make it stronger."},
                        {"plentyofletterss", "", fair, "Fair. A few more words would make it stronger."},
                        {"Plentyofletters7", "", good, "Good."},
                        {"plentyoflettersinarow", "", good, "Good."},
                        {"Plentyoflettersinaro7", "", strong, "Strong."},
                        {"plentyoflettersinalongrow", "", strong, "Strong."}};
  for (const auto& [password, email, strength, hint] : cases) {
    const PasswordCheck check = check_password(password, email);
    EXPECT_EQ(check.strength, strength) << password;
    EXPECT_EQ(check.hint, hint) << password;
  }
}

}  // namespace
}  // namespace model
