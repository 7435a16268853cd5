/*
 * Tests signing in and creating an account, partly through the page and partly on the model behind
 * it. Input is checked in the form first, and a service call is made only if nothing is wrong.
 * Errors that come back go beside the field they name, or into a banner if the form has no such
 * field. Held calls show the page while it waits, and the counter in the fixture rises when the
 * model reports a sign-in.
 */
#include "app/ui/account/sign_in.h"

#include <gtest/gtest.h>

#include <map>
#include <set>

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
  // Keeps pointers to the members above and is used by the page below, so the order of declaration
  // matters for building and for taking down.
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
  // The button is disabled, but submitting from the field still says what is missing. Nothing is
  // sent.
  page.submit("Password");
  EXPECT_EQ(page.find("error-Password").label, "Problem: Enter your password.");
  EXPECT_TRUE(page.find("error-Password").live);
  EXPECT_EQ(page.find("Password").hint, "Enter your password.");
  EXPECT_EQ(library.asked("signIn"), 0);
  page.type("Password", "secret");
  EXPECT_FALSE(page.has("error-Password"));

  // Keeps the call unanswered so that the busy page can be looked at. Until the release, the three
  // buttons must stay disabled.
  library.hold("signIn");
  page.press("submit-sign-in");
  EXPECT_EQ(page.find("submit-sign-in").label, "Signing In…");
  for (const char* button : {"submit-sign-in", "Continue with Apple", "Sign in with a passkey"})
    EXPECT_FALSE(page.find(button).enabled) << button;
  page.submit("Password");  // refused while a call runs
  library.release("signIn");
  loop.until([&] { return signed_in == 1; });
  EXPECT_EQ(library.asked("signIn"), 1);
  // Once signed in, the model no longer keeps the password.
  EXPECT_EQ(model.password.peek(), "");
}

TEST_F(SignInTest, WhatIsWrongIsSaidBesideItsFieldAndTheRestInTheBanner) {
  using core::CoreError;
  using Screen = AuthModel::Screen;
  constexpr auto signIn = Screen::signIn, create = Screen::createAccount;
  const std::string good = "a walk by the cold sea",
                    consent = "Accept the terms of use and privacy policy to continue.";
  // One row is one submission: what is entered, what the service would answer and what must then
  // be seen. The rows run on the same model, so one also checks that nothing is left over from the
  // row before.
  const struct {
    Screen screen;
    std::string name, email, password;
    bool consents;
    // Without a value the form itself must refuse and the service isn't asked. A default error
    // means accepted, and another one is what the service answers.
    std::optional<CoreError> answer;  // an empty one: accepted
    // Messages by field, where "?" accepts whatever wording the form has. If the service sends two
    // for one field, the first is shown: "They don't match." wins over "Another."
    std::map<std::string, std::string> beside;
    // For errors without a field on the form, such as "region", and for general ones like
    // "Offline." A cancelled call leaves it empty, since the reader knows about that.
    std::string banner;
  } cases[] = {
      {signIn, "", "ann@example.org", "x", false, CoreError(), {}, ""},
      {signIn, "", " ", "x", false, {}, {{"email", "Enter your email address."}}, ""},
      {signIn, "", "ann@", "", false, {}, {{"email", "?"}, {"password", "Enter your password."}}, ""},
      {signIn,
       "",
       "ann@example.org",
       "x",
       false,
       CoreError::invalid({{"password", "They don't match."}, {"password", "Another."}}),
       {{"password", "They don't match."}},
       ""},
      {signIn, "", "ann@example.org", "x", false, CoreError{.message = "Offline."}, {}, "Offline."},
      {signIn, "", "ann@example.org", "x", false, CoreError::cancelled(), {}, ""},
      {create, "Ann", "ann@example.org", good, true, CoreError(), {}, ""},
      {create,
       " ",
       "ann",
       "abc",
       false,
       {},
       {{"display_name", "Enter your name."}, {"email", "?"}, {"password", "?"}, {"accepted_terms", consent}},
       ""},
      {create, "Ann", "ann@example.org", good, false, {}, {{"accepted_terms", consent}}, ""},
      {create, "Ann", "ann@example.org", "ann@example.org", true, {}, {{"password", "?"}}, ""},
      {create,
       "Ann",
       "ann@example.org",
       good,
       true,
       CoreError::invalid({{"email", "Taken."}}),
       {{"email", "Taken."}},
       ""},
      {create,
       "Ann",
       "ann@example.org",
       good,
       true,
       CoreError::invalid({{"region", "Not in your country."}}),
       {},
       "Not in your country."},
  };
  const std::pair<const char*, const char*> labels[] = {
      {"display_name", "Your name"}, {"email", "Email"}, {"password", "Password"}};
  for (const auto& one : cases) {
    SCOPED_TRACE(testing::Message() << &one - cases << ": " << one.email << ", " << one.password);
    // The counters run on over the rows, so the checks compare differences. Adding both calls up
    // saves asking which screen the row uses.
    const int asked = library.asked("signIn") + library.asked("createAccount"), entered = signed_in;
    model.show(one.screen);
    model.displayName = one.name, model.email = one.email, model.password = one.password;
    model.acceptedTerms = one.consents;
    library.errors.clear();
    // A cancelled error needs its own test, since the row for it expects neither a sign-in nor a
    // message.
    const bool accepted = one.answer && one.answer->message.empty() && !one.answer->is_cancelled();
    if (one.answer && !accepted) library.errors["signIn"] = library.errors["createAccount"] = *one.answer;
    page.wait(2s);
    model.submit();
    settle();
    page.wait(1s);

    EXPECT_EQ(library.asked("signIn") + library.asked("createAccount") - asked, one.answer ? 1 : 0);
    EXPECT_EQ(signed_in - entered, accepted ? 1 : 0);
    // After a refusal the password stays, so that the reader can correct the form without typing
    // it again.
    EXPECT_EQ(model.password.peek(), accepted ? "" : one.password);
    EXPECT_FALSE(model.busy.peek());
    std::set<std::string> expected, said;
    for (const auto& [field, message] : one.beside) {
      expected.insert(field);
      EXPECT_TRUE(message == "?" || model.issue(field) == message) << model.issue(field);
    }
    for (const auto& [field, message] : *model.issues) said.insert(field);
    // Comparing the whole sets also catches an issue at a field that the row doesn't name.
    EXPECT_EQ(said, expected);
    // A label that isn't on the page, such as the name when signing in, is passed over. A shown
    // field without an issue must have an empty hint.
    for (const auto& [field, label] : labels)
      EXPECT_TRUE(!page.has(label) || page.find(label).hint == model.issue(field)) << label;
    EXPECT_EQ(page.text().contains(consent), one.beside.contains("accepted_terms"));
    EXPECT_EQ(page.has("auth-banner"), !one.banner.empty());
    EXPECT_EQ(model.banner.peek(), one.banner);
  }
}

TEST_F(SignInTest, AnAccountNeedsConsentAndAPasswordUnlikeTheAddress) {
  open("create-account").type("Your name", "Ann").type("Email", "annabel.lee@example.org");
  EXPECT_FALSE(page.has("Password strength"));
  // Taken before the strength line appears, to show that the line doesn't push the checkbox away.
  const Rect terms = page.place("accept-terms");
  // This is the part of the address before the @, which makes it too easy to guess however long it
  // is.
  page.type("Password", "annabel.lee");
  EXPECT_EQ(page.place("accept-terms").y, terms.y) << "a click may be on its way";
  EXPECT_EQ(page.find("Password strength").value, model.passwordCheck()->hint);
  EXPECT_TRUE(page.find("Password strength").live) << "who can't see it doesn't come by";
  EXPECT_FALSE(page.find("submit-create-account").enabled);
  // The password is good now, so submitting goes on to what is still missing, the consent.
  page.type("Password", "a walk by the cold sea").submit("Password");
  EXPECT_TRUE(page.find("accept-terms").focused);
  page.type("Password", "annabel.lee").press("accept-terms");
  EXPECT_EQ(page.find("accept-terms").role, Role::toggle);
  EXPECT_EQ(page.find("accept-terms").checked, true);
  const Rect box = page.place("accept-terms");
  // The box is checked at this point, so the two clicks turn it off and on again. It has to end up
  // on for the submission below.
  for (const bool isOn : {false, true}) {  // on the words beside it
    page.click(Point{box.right() + 20, box.y + box.h / 2});
    EXPECT_EQ(page.find("accept-terms").checked, isOn);
  }
  page.press("submit-create-account");
  EXPECT_TRUE(page.has("error-Password"));
  EXPECT_FALSE(page.has("Password strength"));  // gives way
  // The password is unchanged, but it no longer resembles the address. The issue depends on both
  // fields, so a change to either must clear it.
  page.type("Email", "al@example.org");
  EXPECT_FALSE(page.has("error-Password"));
  page.type("Password", "a walk by the cold sea").submit("Password");
  settle();
  EXPECT_EQ(signed_in, 1);
}

TEST_F(SignInTest, AFormMovesOnlyToShowWhatIsHidden) {
  // In sight means not above the window's top and not below the top edge of the submit button,
  // which would cover what lies further down.
  const auto lies_in_sight = [&](const char* what) {
    return page.place(what).y >= 0 && page.place(what).bottom() <= page.place("submit-create-account").y;
  };
  open("create-account");
  // At 730 there is room for the strength line and nothing may move. At 560 the form may scroll,
  // as long as the password and the terms can both be seen.
  for (const double height : {730, 560}) {
    // Emptied first so that the strength line appears anew at the second height too.
    page.resize(1100, height).type("Password", "").wait(1s);
    const double before = page.place("Back").y;
    page.type("Password", "a walk by the cold sea").wait(1s);
    EXPECT_TRUE(lies_in_sight("accept-terms") && lies_in_sight("Password")) << height;
    EXPECT_TRUE(height < 700 || page.place("Back").y == before);
  }
  page.type("Your name", "Ann").type("Email", "ann@example.org").press("accept-terms");
  const core::CoreError used = core::CoreError::invalid({{"email", "Taken."}}), offline{.message = "Offline."};
  // An error at a field scrolls to it and gives the field the focus. An error without a field must
  // bring the banner into sight.
  for (const bool taken : {true, false}) {
    library.errors["createAccount"] = taken ? used : offline;
    page.press("submit-create-account");
    settle();
    page.wait(1s);
    EXPECT_TRUE(lies_in_sight(taken ? "error-Email" : "auth-banner"));
    EXPECT_TRUE(!taken || page.find("Email").focused);
  }
}

TEST_F(SignInTest, APasswordDoesNotFollowToTheNextPageTheAddressDoes) {
  open("create-account").type("Email", "ann@example.org").type("Password", "secret");
  open("Already have an account? Sign in");
  EXPECT_EQ(page.find("Email").value, "ann@example.org");
  // The address came along, so the password is the first thing left to fill in.
  EXPECT_TRUE(page.find("Password").focused);
  EXPECT_EQ(model.password.peek(), "");
  page.press("Forgot password?").sheet().press("OK");
  EXPECT_FALSE(page.hasSheet());
  page.key("Alt+Left");
  settle();
  EXPECT_TRUE(page.has("create-account"));
}

TEST_F(SignInTest, TheBrowserCanBeOpenedAgainOrLeft) {
  // The call stays open as if the browser were still waiting, so opening again and cancelling both
  // happen in the middle of it.
  library.hold("signInWith");
  open("sign-in").press("Continue with Google");
  EXPECT_TRUE(page.text().contains("Finish signing in in your browser."));
  page.press("Open Again");
  EXPECT_EQ(web.opened_again, 1);
  page.press("Cancel");
  settle();
  // Cancelling must free the form at once, although the held call hasn't been answered.
  EXPECT_TRUE(page.find("Continue with Google").enabled);
  EXPECT_FALSE(page.text().contains("or use your email")) << "nobody needs to hear the line between them";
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
