/*
 * Checks the account forms: which fields are reported and in what order, which display names pass,
 * and whether a callback address answers the sign-in page that was opened. The validators report
 * every bad field at once, so an empty list means the form may be sent.
 */
#include "core/model/account/forms.h"

#include <gtest/gtest.h>

using core::FieldIssue;

TEST(AccountForms, NameWhatIsWrong) {
  EXPECT_EQ(model::validate_sign_in("", ""),
            (std::vector<FieldIssue>{{"email", "Enter your email address."}, {"password", "Enter your password."}}));
  // Spaces count as a password here; only an empty one is missing.
  EXPECT_TRUE(model::validate_sign_in("ada@example.org", "   ").empty());

  EXPECT_EQ(model::validate_sign_up({.display_name = " \t"}),
            (std::vector<FieldIssue>{
                {"display_name", "Enter your name."},
                {"email", "Enter your email address."},
                {"password", "Use at least 15 characters."},
                {"accepted_terms", "Accept the terms of use and privacy policy to continue."},
            }));
  // The password has 18 characters, so it passes the length rule and only the email rule speaks.
  EXPECT_EQ(model::validate_sign_up({"A\nda", "ada@example.org", "of ada@example.org", true}),
            (std::vector<FieldIssue>{
                {"display_name", "control characters are not allowed"},
                {"password", "Don't use your email address in your password."},
            }));
  EXPECT_TRUE(model::validate_sign_up({"Ada", "ada@example.org", "a long walk by the sea", true}).empty());
}

TEST(AccountForms, TakeNamesOfAllReaders) {
  std::string longest;
  while (longest.size() < 128) longest += "é";
  // Ten bytes cut cleanly after five "é"; an odd count would split one. Outer white space goes
  // before control characters are checked, so the final newline is harmless.
  EXPECT_EQ(model::validate_display_name("\u2003Zoë 🌊 " + longest.substr(0, 10) + "\n"), "Zoë 🌊 ééééé");
  EXPECT_EQ(model::validate_display_name(longest), longest);
  for (const std::string& name : {std::string(), longest + "e"})
    EXPECT_EQ(model::validate_display_name(name).error(), "display name must be 1 to 64 characters");
  // Invisible marks that change text direction are refused as control characters too.
  for (const char* name : {"a\tb", "a\x7F", "a\u0085b", "\u202Eada", "ada\u2069"})
    EXPECT_EQ(model::validate_display_name(name).error(), "control characters are not allowed") << name;
}

TEST(AccountForms, TellTheAnswerOfAPage) {
  const char* page = "https://id.example.org/authorize?client_id=x&state=a-b_c&nonce=n";
  // State is compared after percent-decoding: "a%2Db%5fc" equals "a-b_c".
  EXPECT_TRUE(model::is_sign_in_answer("quarrendel://oauth/callback?code=1&state=a%2Db%5fc", page));
  EXPECT_FALSE(model::is_sign_in_answer("quarrendel://oauth/callback?code=1&state=b", page));
  // Two missing states must not count as equal.
  EXPECT_FALSE(model::is_sign_in_answer("", "https://id.example.org/authorize"));
}
