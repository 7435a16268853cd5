#include "app/ui/account/sign_in.h"

#include <gtest/gtest.h>

#include "tests/fakes/account_clients.h"
#include "tests/support/loop.h"
#include "view/desktop.h"
#include "view/probe.h"

namespace app {

using namespace std::chrono_literals;

struct SignInTest : testing::Test {
  support::TestLoop loop;
  fakes::FakeLibrary library;
  fakes::FakeCoreClient core{library};
  fakes::FakeAccountClient client{library, core};
  fakes::FakeWebAuthenticator web;
  int signed_in = 0;
  AuthModel model{client, &web, [this] { ++signed_in; }};
  FakeDesktop outside;
  Probe page{View(SignIn{model}).environment(desktop, &outside), {900, 1100}};

  Probe& open(const char* button) {
    page.press(button).wait(2s);  // the pages have changed places
    return page;
  }
  void settle() { loop.run_steps(), page.settle(); }
};

TEST_F(SignInTest, AFormSendsOnlyWhatCanBeRightAndSaysTheRestBesideItsFields) {
  open("sign-in");
  EXPECT_TRUE(page.find("Email").focused);
  EXPECT_FALSE(page.find("submit-sign-in").enabled);
  page.type("Email", "ann@example.org").submit("Email");
  EXPECT_TRUE(page.find("Password").focused);
  page.submit("Password");
  EXPECT_EQ(page.find("error-Password").label, "Enter your password.");
  EXPECT_EQ(page.find("Password").hint, "Enter your password.");
  EXPECT_EQ(library.asked("signIn"), 0);
  page.type("Password", "secret");
  EXPECT_FALSE(page.has("error-Password"));

  library.hold("signIn");
  page.press("submit-sign-in");
  EXPECT_EQ(page.find("submit-sign-in").label, "Signing In…");
  for (const char* button : {"submit-sign-in", "Continue with Apple", "Sign in with a passkey"})
    EXPECT_FALSE(page.find(button).enabled) << button;
  page.submit("Password");  // refused while a call runs
  library.release("signIn");
  loop.until([&] { return signed_in == 1; });
  EXPECT_EQ(library.asked("signIn"), 1);
  EXPECT_EQ(model.password.peek(), "");
}

TEST_F(SignInTest, EveryAnswerOfTheServiceHasItsPlace) {
  using core::ErrorCategory;
  const struct {
    core::CoreError answer;
    std::string banner, field, beside_it;
  } cases[] = {
      {{ErrorCategory::unavailable, "Can't reach Quarrendel."}, "Can't reach Quarrendel.", "Email", ""},
      {{.category = ErrorCategory::invalid_input,
        .message = "refused",
        .issues = {{"password", "That password isn't right."}, {"password", "Another."}}},
       "",
       "Password",
       "That password isn't right."},
      {core::CoreError::cancelled(), "", "Email", ""},
  };
  open("sign-in").type("Email", "ann@example.org").type("Password", "secret");
  for (const auto& one : cases) {
    library.errors["signIn"] = one.answer;
    page.press("submit-sign-in");
    settle();
    EXPECT_EQ(model.banner.peek(), one.banner);
    EXPECT_EQ(page.has("auth-banner"), !one.banner.empty());
    EXPECT_EQ(page.find(one.field).hint, one.beside_it);
    EXPECT_EQ(model.password.peek(), "secret");
    EXPECT_TRUE(page.find("submit-sign-in").enabled);
  }
  EXPECT_EQ(signed_in, 0);
}

TEST_F(SignInTest, AnAccountNeedsConsentAndAPasswordUnlikeTheAddress) {
  open("create-account").type("Your name", "Ann").type("Email", "annabel.lee@example.org");
  EXPECT_FALSE(page.has("Password strength"));
  page.type("Password", "annabel.lee");
  EXPECT_EQ(page.find("Password strength").value, model.passwordCheck()->hint);
  EXPECT_FALSE(page.find("submit-create-account").enabled);
  page.press("accept-terms");
  EXPECT_EQ(page.find("accept-terms").value, "Checked");
  page.press("submit-create-account");
  EXPECT_TRUE(page.has("error-Password"));
  EXPECT_FALSE(page.has("Password strength"));  // gives way
  page.type("Email", "al@example.org");
  EXPECT_FALSE(page.has("error-Password"));
  page.type("Password", "a walk by the cold sea").submit("Password");
  EXPECT_EQ(library.asked("createAccount"), 0);  // Return only leaves the field
  page.press("submit-create-account");
  settle();
  EXPECT_EQ(signed_in, 1);
}

TEST_F(SignInTest, InALowWindowTheConsentStaysInSightOfThePassword) {
  page.resize(820, 730);
  open("create-account").type("Password", "a walk by the cold sea").wait(1s);
  EXPECT_LE(page.place("accept-terms").bottom(), page.place("submit-create-account").y);
  EXPECT_GE(page.place("Password").y, 0);
}

TEST_F(SignInTest, APasswordDoesNotFollowToTheNextPageTheAddressDoes) {
  open("create-account").type("Email", "ann@example.org").type("Password", "secret");
  open("Already have an account? Sign in");
  EXPECT_EQ(page.find("Email").value, "ann@example.org");
  EXPECT_TRUE(page.find("Password").focused);
  EXPECT_EQ(model.password.peek(), "");
  page.press("Forgot password?").sheet().press("OK");
  EXPECT_FALSE(page.hasSheet());
  open("Back");
  EXPECT_TRUE(page.has("create-account"));
}

TEST_F(SignInTest, TheBrowserCanBeOpenedAgainOrLeft) {
  library.hold("signInWith");
  open("sign-in").press("Continue with Google");
  EXPECT_TRUE(page.text().contains("Finish signing in in your browser."));
  page.press("Open Again");
  EXPECT_EQ(web.opened_again, 1);
  page.press("Cancel");
  settle();
  EXPECT_TRUE(page.find("Continue with Google").enabled);
  EXPECT_TRUE(page.has("submit-sign-in"));
  EXPECT_EQ(signed_in, 0);
  library.release("signInWith");
}

TEST_F(SignInTest, TheDocumentsOpenInTheBrowser) {
  open("create-account").press("Privacy Policy");
  ASSERT_EQ(outside.asked.size(), 1);
  EXPECT_TRUE(outside.asked[0].starts_with("open https://") && outside.asked[0].ends_with("/privacy"));
}

}  // namespace app
