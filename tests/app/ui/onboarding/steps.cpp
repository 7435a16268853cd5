/*
 * Takes a newcomer through the first-run steps, with the app's own model and window over fake
 * clients: profile, passkey, privacy, calibre import and reading goal, and on a phone also books,
 * people to follow and notifications. What a test puts into the fakes before `start` decides which
 * steps there are and what they begin with. Presses go through the sheet and settle, then the
 * sheet is compared with what the fakes recorded. The random test calls the model's buttons
 * directly instead, and watches each change of its screen.
 */
#include <gtest/gtest.h>

#include <random>

#include "app/ui/onboarding/model.h"
#include "app/ui/program/views.h"
#include "core/interface/catalog.h"
#include "tests/fakes/clients.h"
#include "tests/fakes/surroundings.h"
#include "tests/support/seed.h"
#include "view/probe.h"

namespace app {
namespace {

using namespace std::chrono_literals;
using Step = model::OnboardingStep;

const core::CoreError broken{core::ErrorCategory::internal, "It broke."};
const std::string long_title = "The Life and Strange Surprizing Adventures of Robinson Crusoe, of York, Mariner";

// Answers at once with the same two books, 201 and 202, whatever the text is. No search is ever
// left waiting, so cancelling has nothing to do.
struct TwoBooks final : interface::CatalogSearchClient {
  std::unique_ptr<CatalogSearchClient> another() const override { return std::make_unique<TwoBooks>(); }
  Search searchCatalog(std::string text) override {
    return core::Result<model::CatalogSearchOutcome>({.query = text,
                                                      .items = {{fakes::id(201), "Emma"}, {fakes::id(202), long_title}},
                                                      .phase = model::CatalogPhase::results});
  }
  Search searchCatalogMore(std::string query) override { return searchCatalog(query); }
  Search retryCatalogSearch(std::string query) override { return searchCatalog(query); }
  void cancelCatalogSearch() override {}
};

// Can be asked but answers with an error, which must not keep the last step from closing the
// sheet.
struct Asks final : NotificationPermission {
  int asked = 0;
  bool canAsk() const override { return true; }
  core::Call<bool> request() override { return ++asked, core::Result<bool>(std::unexpected(broken)); }
};

// Ann has just made her account; her name is taken as a handle.
struct Newcomer {
  support::TestLoop loop;
  fakes::FakeClients fakes;
  fakes::FakeSurroundings computer{loop};
  fakes::FakeWebAuthenticator browser;
  TwoBooks catalog;
  Asks permission;
  // Both stay empty until `start`, so that a test can arrange the fakes first. The window shows
  // the model, so it is declared after it and destroyed before it.
  std::optional<AppModel> root;
  std::optional<Probe> window;

  Newcomer() {
    // Version 0 makes the steps due, and without a profile they have to begin with the handle.
    fakes.core.account.onboarding_version = 0, fakes.core.account.display_name = "Ann";
    fakes.social.me.reset();
    fakes.calibre.libraries = {{.path = "/books/Study"}, {.path = "/books/Attic"}};
  }
  // The catalog is replaced in a copy of the clients before the model is made from them. A phone
  // differs in three things: the notification permission, the flag in the view's environment, and
  // a width of 360 instead of 900.
  void start(bool on_phone = false) {
    interface::Clients clients = fakes.clients();
    clients.catalog_search = &catalog;
    root.emplace(clients, computer.surroundings(), ShellHooks{.web = &browser});
    if (on_phone) onboarding().notifications = &permission;
    window.emplace(View(LibraryWindow{*root}).environment(qvlPhone, on_phone), Size{on_phone ? 360. : 900., 740});
    settle();
  }
  void settle() {
    // Five rounds let an answer lead to a redraw and that to a further request. The time that
    // passes is the window's; timers of the model need `computer.wait`, as after a goal is set.
    for (int i = 0; i < 5; ++i) loop.run_steps(), window->wait(1s);
  }
  Onboarding& onboarding() { return root->library.peek()->get<Onboarding>(); }
  OnboardingModel& steps() { return *onboarding().steps; }
  Probe& sheet() { return window->sheet(); }
  void press(const std::string& name) { sheet().press(name), settle(); }
  void type(const std::string& field, const std::string& text) { sheet().type(field, text), settle(); }
  bool says(const std::string& words) { return sheet().text().contains(words); }
  void skip_to(Step step) {
    // The limit ends the loop if the step never comes, and the test then fails at its next check
    // instead of hanging.
    for (int times = 0; times < 1'000 && steps().step() != step; ++times) press("onboarding-secondary");
  }
};
// Newcomer is a base and not the fixture itself, because the random test makes a fresh one for
// each of its rounds.
struct FirstSteps : testing::Test, Newcomer {};

TEST_F(FirstSteps, EachStepDoesItsWork) {
  start();
  EXPECT_TRUE(sheet().has("Step 1 of 5"));
  // Closing the window doesn't end the steps: the presses that follow still find the sheet.
  window->close();
  press("Continue");
  EXPECT_TRUE(says("That handle is taken."));
  EXPECT_EQ(fakes.library.asked("avatar"), 0);  // of who has taken it
  // The spaces and the @ are dropped, as the field shows when the step is opened again.
  type("Handle", " @ann_reads ");
  EXPECT_FALSE(says("That handle is taken."));
  press("Continue"), press("Back");
  EXPECT_EQ(sheet().find("Handle").value, "ann_reads");
  press("Continue"), press("Add a passkey"), press("privacy-public");
  press("Back"), press("Back"), press("Continue"), skip_to(Step::privacy), press("Continue");  // the choice is kept
  EXPECT_TRUE(fakes.account.has_passkey);
  EXPECT_EQ(fakes.social.me->account_visibility, model::AccountVisibility::public_);

  EXPECT_TRUE(says("118 books to bring (2.3 MB) · 30 already here · 12 marked read · 2 without a file we can read"));
  sheet().menu("calibre-library").press("Attic"), settle();
  // No date column is chosen, so the import below carries "read" and an empty second column.
  sheet().menu("calibre-date-column").press("None");
  press("Import");
  EXPECT_EQ(fakes.calibre.imports,
            (std::vector<fakes::FakeCalibreClient::Import>{{"/books/Attic", {"read", {}}, true}}));

  press("24 books"), press("Fewer"), press("Set goal");
  // The press on "Fewer" takes one from the 24 that were offered.
  EXPECT_EQ(fakes.reading_year.years[steps().year].goal, 23u);
  EXPECT_TRUE(says("23 books in "));
  // The confirmation of the goal passes by itself once this time is over.
  computer.wait(1600ms), settle();
  sheet().key("Return"), settle();  // the button that had the focus has gone
  EXPECT_FALSE(window->hasSheet());
  EXPECT_EQ(fakes.core.account.onboarding_version, model::onboarding_version);
  EXPECT_EQ(root->library.peek()->get<SocialModel>().myHandle(), "ann_reads");
}

TEST_F(FirstSteps, InALowWindowARefusedHandleSaysSoInSight) {
  start(), sheet().resize(540, 400), press("Continue");
  const double buttons = sheet().place("onboarding-primary").y;
  const auto messages = sheet().all("error-Handle");  // `find` would scroll there
  ASSERT_EQ(messages.size(), 1u);
  // The lower edge of the message must not lie below the top of the buttons, or the reader would
  // have to scroll to learn why nothing happened.
  EXPECT_LE(messages[0].place.y + messages[0].place.h, buttons);
}

TEST_F(FirstSteps, ADoubleClickPressesNothingOfTheNextStep) {
  start(), type("Handle", "ann_reads");
  for (const Step next : {Step::passkey, Step::privacy, Step::calibre}) {
    // The step before privacy is the passkey, where the primary button would add one, so that step
    // is left by the secondary button. Each double click may move a single step on.
    sheet().doublePress(next == Step::privacy ? "onboarding-secondary" : "onboarding-primary"), settle();
    EXPECT_EQ(steps().step(), next);
  }
  // It would be there if the second click on "Continue" had landed on the primary button of the
  // passkey step.
  EXPECT_FALSE(fakes.account.has_passkey);
}

TEST_F(FirstSteps, AProfileThatFailedToLoadIsWaitedForAndKept) {
  fakes.social.me = model::MyProfile{"old_me", "Old Me", "A bio"};
  fakes.library.errors["myProfile"] = {core::ErrorCategory::unavailable, "Offline"};
  start();
  // A profile that failed to load is not the same as none, so the steps wait for a reload that
  // tells which it is.
  EXPECT_FALSE(window->hasSheet());
  fakes.library.errors.clear();
  root->library.peek()->reload(), settle();
  type("Handle", "second_thoughts");
  skip_to(Step::privacy), press("Continue");
  // The one save comes from the privacy step. The first step was skipped, so the handle typed
  // there is not sent and the old one stays.
  EXPECT_EQ(fakes.library.asked("saveProfile"), 1);
  EXPECT_EQ(fakes.social.me->handle + ", " + fakes.social.me->bio, "old_me, A bio");
}

TEST_F(FirstSteps, TheProfileOfAnotherComputerKeepsWhatNobodyTyped) {
  start();
  // The profile appears after the steps began without one. Only the name was typed, so handle, bio
  // and visibility must come through the save unchanged.
  fakes.social.me = model::MyProfile{"old_me", "Old Me", "A bio", model::AccountVisibility::public_};
  type("Name", "Ann Lee"), press("Continue");
  EXPECT_EQ(*fakes.social.me, (model::MyProfile{"old_me", "Ann Lee", "A bio", model::AccountVisibility::public_}));
}

TEST_F(FirstSteps, BegunAgainTheyKeepTheGoalUnlessAnotherIsChosen) {
  start(true);
  // A reference to the service's own value: reading it shows what was saved, and writing it is a
  // change made elsewhere.
  auto& goal = fakes.reading_year.years[steps().year].goal = 30;
  skip_to(Step::goal);
  EXPECT_TRUE(says("30"));
  goal = 40;  // on another computer
  press("Set goal");
  // The sheet was opened at 30 and nothing else was chosen, so "Set goal" must not put 30 over the
  // newer 40. Back on the step, "Fewer" counts from 40 and gives 39.
  EXPECT_EQ(goal, 40u);
  computer.wait(1600ms), settle();
  press("Back"), press("Fewer"), press("Set goal");
  EXPECT_EQ(goal, 39u);
}

TEST_F(FirstSteps, ABookThatIsTakenOffAgainStandsWhereItStood) {
  fakes.social.me = model::MyProfile{"me_me", "Me"};
  const core::Id emma = fakes::id(201);
  // Makes an entry without a status, which is the state that removing the book has to restore.
  fakes.library.reading[emma];
  start(true), skip_to(Step::reading_now);
  type("onboarding-book-search", "e"), press("Add Emma"), press("Add " + long_title), press("onboarding-primary");
  // The test itself puts the book on the shelf here, so that there is a status to take back.
  fakes.library.reading[emma].status = model::Shelf::reading;
  press("Back"), press("Remove Emma"), press("onboarding-primary");
  EXPECT_EQ(fakes.library.reading[emma].status, std::nullopt);
  EXPECT_EQ(fakes.library.asked("setWorkShelf"), 2) << "the other was not touched";
}

TEST_F(FirstSteps, NothingNewIsRecordedWithoutASheet) {
  // An older version is on record and there is no calibre library to import, so no step is left to
  // show. The current version is recorded all the same.
  fakes.core.account.onboarding_version = 2;
  fakes.calibre.libraries.clear();
  start();
  EXPECT_FALSE(window->hasSheet());
  EXPECT_EQ(fakes.core.account.onboarding_version, model::onboarding_version);
}

TEST_F(FirstSteps, SkipClosesAtOnceAndASignOutWaitsForItsRecord) {
  fakes.library.hold("finishOnboarding");
  start(), press("Skip");
  EXPECT_FALSE(window->hasSheet());
  root->signOut(), settle();
  // The sheet closed without waiting for the record, but the sign-out may not drop the library
  // while that call is held.
  EXPECT_TRUE(root->library.peek());
  fakes.library.release("finishOnboarding");
  loop.until([&] { return !root->library.peek(); });
}

TEST_F(FirstSteps, TheWaitForTheBrowserHoldsTheStepUntilItIsCancelled) {
  // Holding the call keeps the model waiting for the browser, so the buttons of that state can be
  // tried.
  fakes.library.hold("addPasskey");
  start(), skip_to(Step::passkey), press("Add a passkey"), press("Open Again");
  EXPECT_EQ(browser.opened_again, 1);
  EXPECT_FALSE(sheet().find("Back").enabled || sheet().find("Skip").enabled);
  press("Cancel");
  loop.until([&] { return !steps().busy; }), settle();
  EXPECT_TRUE(sheet().find("Add a passkey").enabled);
  // Cancelling is the reader's own choice and leaves no error behind.
  EXPECT_EQ(steps().banner(), "");
}

TEST_F(FirstSteps, ALibraryThatCannotBeImportedSaysWhy) {
  fakes.calibre.unreadable = {"/books/Study", "/music"};
  start(), skip_to(Step::calibre);
  // Each press meets another obstacle: a library that can't be read, a folder that isn't one, one
  // whose details fail to load, and one with nothing to import. `desktop.files` supplies the
  // chosen folder.
  const auto refusal = [&] { return press("Import"), steps().banner(); };
  EXPECT_EQ(refusal(), "Quarrendel can't read this folder. Choose another, or skip this for now.");
  computer.desktop.files = {"/music"};
  EXPECT_EQ(refusal(), "That folder isn’t a calibre library: choose the one with metadata.db in it.");
  computer.desktop.files = {"/moved"};
  fakes.library.errors["calibreLibraryInfo"] = broken;
  EXPECT_EQ(refusal(), "The calibre library couldn’t be read.");
  fakes.library.errors.clear(), fakes.calibre.info.importable = 0;
  EXPECT_EQ(refusal(), "None of its books has a file we can read.");
  fakes.calibre.info.importable = 1;
  sheet().menu("calibre-library").press("Attic"), settle();
  EXPECT_TRUE(says("1 book to bring"));
  press("Import");
  ASSERT_EQ(fakes.calibre.imports.size(), 1u);
  EXPECT_FALSE(fakes.calibre.imports[0].ratings);  // she has no profile
}

TEST_F(FirstSteps, OnAPhoneBooksAndFriendsFollowAndEveryStepFits) {
  fakes.social.me = model::MyProfile{"me_me", long_title.substr(0, 50)};
  fakes.social.suggested = {
      {.person = {"cora", long_title, model::AccountVisibility::private_}, .explanation = long_title}};
  start(true);
  // Checks the sheet before leaving it. The function calls itself for the children, hence
  // `std::function`, and half a unit is allowed for rounding.
  const auto next = [&] {
    const std::function<void(const Spoken&)> fits = [&](const Spoken& thing) {
      EXPECT_TRUE(thing.place.x >= 0 && thing.place.x + thing.place.w <= sheet().tree().size().w + 0.5)
          << describe(thing);
      for (const Spoken& child : thing.children) fits(child);
    };
    EXPECT_LE(sheet().tree().size().w, 360);
    fits(semantics(sheet().tree().root()));
    press("onboarding-primary");
  };
  next(), next(), next();
  // "More" at the highest goal must not go beyond it, so 365 is saved.
  steps().goal = model::max_goal, press("More"), next();
  EXPECT_EQ(fakes.reading_year.years[steps().year].goal, 365u);
  computer.wait(1600ms), settle();

  const Rect search = sheet().find("onboarding-book-search").place;
  sheet().click({search.x + search.w / 2, search.y - 8});  // within its frame, beside the text
  EXPECT_TRUE(sheet().find("onboarding-book-search").focused);
  // Emma is taken off again here, which leaves her to be added as a finished book in the next
  // step.
  type("onboarding-book-search", "e"), press("Add Emma"), press("Add " + long_title), press("Remove Emma"), next();
  EXPECT_TRUE(says("Search for a book you loved"));
  type("onboarding-book-search", "e"), press("Add Emma"), type("onboarding-book-search", "");
  EXPECT_TRUE(sheet().has("Remove Emma"));
  next();
  EXPECT_EQ(fakes.social.shelves.at(fakes::id(201)),
            (model::WorkShelf{model::Shelf::read, {}, fakes.social.me->default_audience}))
      << "it was not finished today";
  EXPECT_EQ(fakes.social.shelves.at(fakes::id(202)).shelf, model::Shelf::reading);

  // The account is private, so following it only sends a request, and pressing that again
  // withdraws it.
  press("Follow " + long_title), press("Requested, " + long_title);
  EXPECT_EQ(fakes.library.asked("unfollow"), 1);
  fakes.library.errors["follow"] = broken;
  press("Follow " + long_title);
  EXPECT_TRUE(says("It broke."));
  next(), next(), next();
  EXPECT_EQ(permission.asked, 1);
  EXPECT_FALSE(window->hasSheet());
}

// The model is asked directly, so also for what the sheet has disabled.
TEST(RandomButtons, PassNoStepUnseenAndEndOnce) {
  const std::string calls[] = {"saveProfile",    "addPasskey",   "calibreLibraryInfo",
                               "setReadingGoal", "setWorkShelf", "finishOnboarding"};
  for (unsigned round = 0; round < 60; ++round) {
    SCOPED_TRACE(round);
    // Each round has its own seed, so a failing one can be repeated from the base seed and the
    // traced round.
    std::mt19937 random(support::seed() + round);
    Newcomer reader;
    fakes::FakeLibrary& service = reader.fakes.library;
    reader.fakes.core.account.display_name = "Ada";
    reader.start(round % 2);
    OnboardingModel& steps = reader.steps();

    // A step is left forwards only for a press that was made on it, or after the confirmation's time.
    std::optional<Step> pressed_on;
    Step shown = steps.step();
    bool goes_back = false;
    steps.screen.react([&] {
      const Step now = steps.screen.peek().step;
      // Forgetting the press after each change means that one press can't account for two steps.
      if (!goes_back && shown != Step::goal_set) { EXPECT_EQ(pressed_on, shown); }
      if (now != shown) { EXPECT_EQ(now < shown, goes_back); }
      pressed_on.reset(), shown = now;
    });
    for (int turn = 0; turn < 80; ++turn) {
      const std::string& call = calls[random() % std::size(calls)];
      const auto press = [&](void (OnboardingModel::*button)()) {
        // A press on a busy model is still made but not noted, so it can't justify a change of
        // step.
        if (!steps.busy) pressed_on = shown;
        (steps.*button)();
      };
      switch (random() % 12) {
        case 0:
        case 1:
        case 2: press(&OnboardingModel::primary); break;
        case 3: press(&OnboardingModel::secondary); break;
        case 4: goes_back = true, steps.back(), goes_back = false; break;
        // Skipping everything ends the steps, so it comes up in only about 1 of 96 turns, and
        // rounds of 80 turns can get further.
        case 5: random() % 8 ? steps.cancelPasskey() : press(&OnboardingModel::skipAll); break;
        case 6: steps.toggle({fakes::id(201 + int(random() % 3))}); break;
        case 7: random() % 2 ? service.hold(call) : void(service.errors[call] = broken); break;
        case 8:
          // Lifts every delay and failure first, as a call still held would keep the model busy
          // and the wait would not end.
          for (const std::string& each : calls) service.release(each), service.errors.erase(each);
          reader.loop.until([&] { return !steps.busy; });
          break;
        default: reader.computer.wait(600ms), reader.window->settle();
      }
    }
    // Only the delays are lifted. Errors still set stay, so the sheet must close after a single
    // request even where recording it fails.
    for (const std::string& each : calls) service.release(each);
    reader.loop.until([&] { return !steps.busy; });
    pressed_on = shown, steps.skipAll(), reader.computer.wait(5s);
    // Reading the account again must not bring the sheet back.
    reader.root->library.peek()->account.refreshUser(), reader.settle();
    EXPECT_EQ(service.asked("finishOnboarding"), 1);
    EXPECT_FALSE(reader.window->hasSheet());
  }
}

}  // namespace
}  // namespace app
