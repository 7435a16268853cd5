/*
 * Plays what readers do with one another through a library window: searching, following, blocking,
 * editing their own profile and browsing pages, lists and shelves. The models show a wish at once
 * and send it to the fake service afterwards, so many tests look twice, before and after the
 * answers have come. Errors and held calls are set by method name and last until they are cleared
 * or released. Two tests take random steps from the shared seed and check after them that the
 * models agree with what was wished or typed. After a sign-out the fixture's references still mean
 * the former library, so those tests fetch the new one from the root.
 */
#include <random>

#include "app/ui/design/texts.h"
#include "app/ui/social/lists_model.h"
#include "app/ui/social/people_views.h"
#include "app/ui/social/profile_form.h"
#include "app/ui/social/profile_views.h"
#include "app/ui/social/rate_read.h"
#include "app/ui/social/report.h"
#include "app/ui/timeline/model.h"
#include "tests/app/ui/screen.h"
#include "tests/support/seed.h"

namespace app {
namespace {

using namespace std::chrono_literals;
using fakes::id;
using model::FollowStatus;

// The two errors ask for different behaviour. While the service is away, stored pages stay and
// work is tried again; a not-found is an answer, and what was stored has to go.
const core::CoreError offline{core::ErrorCategory::unavailable, "The service is away."};
const core::CoreError gone{core::ErrorCategory::not_found, "Not found."};

struct Readers : Screen {
  fakes::FakeSocialClient& service = fakes.social;
  // A reference into the fake, so an entry made here makes the method of that name fail from the
  // next call on.
  std::map<std::string, core::CoreError>& errors = fakes.library.errors;
  SocialModel& social = library.get<SocialModel>();
  PeopleModel& people = library.get<PeopleModel>();
  Probe page{LibraryWindow{root}, {1300, 2400}};

  Readers() {
    // Every profile the service knows is also suggested. These are the three readers that the
    // counts and rows below rely on.
    for (const auto& [handle, profile] : service.profiles)
      service.suggested.push_back(
          {{handle, profile.display_name, profile.account_visibility}, model::NewReader{}, "New"});
    library.get<TimelineModel>().load();
    rest();
  }
  void rest() {
    settle(page), settle(page);
    page.wait(1s);  // what moves has come to rest
  }
  Probe& front() { return page.hasSheet() ? page.sheet() : page; }
  void press(const std::string& name) { front().press(name), rest(); }
  void toTimeline() { library.navigation.goTo({"timeline"}), rest(); }
  void open(const std::string& handle) { library.navigation.openProfile(handle), rest(); }
  void refresh() { library.navigation.refresh(), rest(); }
  // Taking the profile from the service is not enough, as the model still remembers it. Loading
  // the timeline makes it ask again.
  void withoutProfile() { service.me.reset(), library.get<TimelineModel>().load(), rest(); }
  bool says(const std::string& text) { return front().text().contains(text); }
  std::string toast() { return *library.toasts.current ? library.toasts.current->message : ""; }
  // Refers to the service's own record, so a test can read what has arrived there and also change
  // it behind the models' back.
  FollowStatus& held(const std::string& handle) { return service.profiles[handle].relationship.following; }
};

// --- Search and suggestions

TEST_F(Readers, TheKeysOfTheSearchFieldLeadToAProfileThatIsThenRecent) {
  toTimeline();
  page.type("Search", "r"), rest();  // Bo Berg, Cora Finch
  // Two readers are found and Down is pressed three times. The mark has to end on Cora, the
  // second, while the typing stays in the field.
  page.key("Down").key("Down").key("Down");
  EXPECT_TRUE(page.find("Cora Finch, Private account, @cora").live) << "the keys stay in the field";
  page.key("Return"), rest();
  EXPECT_EQ(top(), "profile/cora");

  toTimeline();
  page.type("Search", "zzz"), rest();
  EXPECT_TRUE(says("No readers match “zzz”"));
  EXPECT_TRUE(says("You might like"));
  // Escape ends the search and brings up the recent readers, of whom Cora is the only one. Return
  // alone opens nobody, because no row is marked until Up is pressed.
  page.key("Escape"), rest();
  EXPECT_TRUE(says("Recent"));
  page.key("Return"), rest();
  EXPECT_EQ(top(), "");
  page.key("Up").key("Return"), rest();
  EXPECT_EQ(top(), "profile/cora");
}

// The rows found for "a" may still be on the screen while "bo" is being searched, and Ann is the
// first of them. Return must wait for results that belong to the typed text.
TEST_F(Readers, ReturnNeverOpensWhoWasFoundForFewerLetters) {
  toTimeline();
  page.type("Search", "a"), rest();  // Ann Lee first
  fakes.library.hold("searchPeople");
  page.type("Search", "bo").key("Return"), rest();
  EXPECT_EQ(top(), "");
  fakes.library.release("searchPeople");
  // resultsQuery names the text the results were found for, and so tells the new answer from the
  // old one.
  loop.until([&] { return *people.resultsQuery == "bo"; });
  page.key("Return"), rest();
  EXPECT_EQ(top(), "profile/bo_b");
}

TEST_F(Readers, WhoWasBlockedIsReachedByTheirWholeHandle) {
  service.blocked.insert("bo_b");
  toTimeline();
  // A blocked reader is missing from the results, so the plain handle leads nowhere. With the @ in
  // front it is taken as an address and opened directly. The plain form goes first, while no
  // profile is on top yet.
  for (const char* typed : {"bo_b", "@bo_b"}) {
    page.type("Search", typed), rest();
    EXPECT_TRUE(says("No readers match “bo_b”"));
    page.key("Return"), rest();
    EXPECT_EQ(top(), *typed == '@' ? "profile/bo_b" : "");
  }
}

TEST_F(Readers, ARecentReaderCanBeClicked) {
  // Ann is suggested as well, so without this her row could be the suggestion and the click would
  // prove nothing about recent readers.
  service.suggested.clear();
  people.loadSuggestions(10);
  people.open({"ann", "Ann Lee"});
  toTimeline();
  press("Ann Lee, @ann");
  EXPECT_EQ(top(), "profile/ann");
}

TEST_F(Readers, WhoFindsThemselvesIsOfferedNoFollow) {
  service.profiles["ann"].relationship.is_self = true;
  people.text = "ann";
  toTimeline();
  EXPECT_FALSE(page.has("Follow Ann Lee"));
  press("Ann Lee, @ann");
  EXPECT_EQ(top(), "profile/ann");
}

TEST_F(Readers, OnlyTheNewestSearchCounts) {
  fakes.library.hold("searchPeople");
  people.text = "ann";
  EXPECT_EQ(people.phase(), PeopleModel::SearchPhase::searching);
  // Blanks alone count as no search. The answer for "ann" comes only after this and must not fill
  // the list again.
  people.text = " \t";
  fakes.library.release("searchPeople"), rest();
  EXPECT_EQ(people.phase(), PeopleModel::SearchPhase::idle);
  EXPECT_TRUE(people.results().empty());

  errors["searchPeople"] = offline;
  people.text = "bo";
  toTimeline();
  EXPECT_TRUE(says(offline.message));
}

TEST_F(Readers, FollowAllFollowsOrAsksAndTheRowsStay) {
  toTimeline();
  press("Follow All");
  // Bo has a public account and is followed at once, while Cora's is private and is only asked.
  // Both rows stay, so the reader can see what became of each.
  EXPECT_EQ(held("bo_b"), FollowStatus::accepted);
  EXPECT_TRUE(page.has("Following, Ann Lee"));
  EXPECT_TRUE(page.has("Requested, Cora Finch"));
  EXPECT_FALSE(page.has("Follow All"));
}

TEST_F(Readers, WhoIsHiddenComesBackWhenTheServiceRefuses) {
  toTimeline();
  const std::tuple<const char*, Action, const char*> ways[] = {
      {"setMuted", [&] { social.setMuted("ann", true); }, "Couldn't mute."},
      {"setBlocked", [&] { social.setBlocked("ann", true); }, "Couldn't block."},
      {"dismissSuggestion", [&] { people.dismiss("ann"); }, "Couldn't hide the suggestion."}};
  for (const auto& [method, hide, message] : ways) {
    errors[method] = offline;
    hide();
    // Counted before the loop has run: the reader disappears at once, without waiting for the
    // service. After rest() the refusal has arrived and all three are back.
    EXPECT_EQ(people.suggestions().size(), 2u) << method;
    rest();
    EXPECT_EQ(people.suggestions().size(), 3u) << method;
    EXPECT_TRUE(toast().starts_with(message)) << toast();
    EXPECT_EQ(library.toasts.current->actionTitle, "");
    // Otherwise the next way could pass or fail by the toast of this one.
    library.toasts.dismiss();
  }
}

// --- Following

TEST_F(Readers, ADoubleClickFollowsOnceAndTheServiceHasTheLastWord) {
  toTimeline();
  service.profiles["ann"].account_visibility = model::AccountVisibility::private_;  // since she was suggested
  // The second press comes before the answer to the first and lands on a button that already reads
  // Following, since the account was public when it was suggested. It must not unfollow, and the
  // service's answer, a request, replaces the guess.
  page.press("Follow Ann Lee").press("Following, Ann Lee"), rest();
  EXPECT_TRUE(page.has("Requested, Ann Lee"));
  EXPECT_EQ(toast(), "");
}

TEST_F(Readers, AFollowThatFailsIsTakenBackAndCanBeTriedAgain) {
  open("ann");
  errors["follow"] = offline;
  press("profile-follow");
  EXPECT_TRUE(toast().starts_with("Couldn't follow."));
  // The follower count rises with the wish and has to fall back with the refusal, from 1 to 0.
  // After the retry it is 1 and not 2.
  EXPECT_TRUE(page.has("0 followers"));
  errors.clear();
  press("Retry");
  EXPECT_TRUE(page.has("1 follower"));
}

// Random presses, undos, retries and reloads on one reader, seen through four views at once. In
// even rounds nothing fails and the last wish must win. In odd rounds calls may fail, and then the
// views only have to agree with one another and, in the end, with the service.
TEST_F(Readers, AtRestTheServiceHoldsTheLastWishAndAllViewsShowIt) {
  std::mt19937 random(support::seed());
  for (int round = 0; round < 300; ++round) {
    const bool may_fail = round % 2;
    // Held by pointer so that a step can throw the page away while its calls are still under way,
    // as when the reader leaves it.
    auto profile = std::make_unique<ProfilePageModel>(social, "ann");
    FollowListModel list(social, "me_me", false);
    const auto reload = [&](unsigned which) {
      // The truth value serves as the count: Ann is listed once when she is followed and not at
      // all otherwise. The service's list so fits its own record at every reload.
      service.people[{"me_me", false}].assign(held("ann") == FollowStatus::accepted, {"ann", "Ann Lee"});
      if (which == 0) profile->load();
      if (which == 1) list.list.refresh();
      // The text has to change for a new search to start. Both "an" and "ann" find Ann first, so
      // results().at(0) stays valid.
      if (which == 2) people.text = people.text.peek() == "ann" ? "an" : "ann";
      if (which == 3) people.loadSuggestions(10);
    };
    for (unsigned which = 0; which < 4; ++which) reload(which);
    loop.run_steps();

    FollowStatus wished = held("ann");
    const auto shown = [&] { return people.results().at(0).relationship.following; };
    for (int step = 0; step < 20; ++step) {
      switch (random() % 8) {
        case 0: profile->toggleFollow(); break;
        case 1: people.toggleFollow(people.results().at(0)); break;
        case 2: library.toasts.performAction(); break;
        case 3: library.toasts.dismiss(); break;
        case 4: profile = std::make_unique<ProfilePageModel>(social, "ann"), profile->load(); break;
        case 5:
          errors.clear();
          if (may_fail) errors[random() % 2 ? "follow" : "unfollow"] = offline;
          break;
        case 6:
          loop.run_steps();
          // Answers that arrive may change what is shown only by a failure. Where nothing can
          // fail, any change here would be an old answer overwriting a newer wish.
          if (!may_fail) { ASSERT_EQ(shown(), wished); }
          break;
        // Starting a reload must not alter what is shown, even in the rounds with failures.
        default: reload(random() % 4); ASSERT_EQ(shown(), wished);
      }
      // Taken from the search results, because a toggle, an undo or a retry may have changed it.
      // The other views are then held against it.
      wished = shown();
      ASSERT_EQ(profile->profile()->relationship.following, wished);
      ASSERT_EQ(people.suggestions().at(0).person.relationship.following, wished);
      // Only this direction is checked. A reader newly followed may be missing from the list until
      // it is loaded again, but one who is not followed must not stand in it.
      if (wished == FollowStatus::none) { ASSERT_TRUE(list.people().empty()); }
    }
    // Long enough for an unfollow that was held back for its undo to go out and be answered. Only
    // then can the service be compared.
    computer.wait(5min);
    errors.clear();
    if (!may_fail) { ASSERT_EQ(held("ann"), wished); }
    ASSERT_EQ(shown(), held("ann"));
    ASSERT_EQ(profile->profile()->relationship.following, held("ann"));
    ASSERT_EQ(profile->profile()->follower_count, service.profiles["ann"].follower_count);
  }
}

// An unfollow waits a while so that it can be undone. Signing out must send it at once, wait for
// its answer within limits, and leave nothing behind for whoever signs in next.
TEST_F(Readers, AHeldUnfollowGoesOutBeforeTheSignOutAndTheNextReaderSeesNothingOfIt) {
  const char* const slow[] = {"myProfile", "searchPeople", "profilePage", "setBlocked", "unfollow"};
  held("ann") = FollowStatus::accepted;
  open("ann");
  for (const char* method : slow) fakes.library.hold(method);
  // These calls stay open across the sign-out. Their answers come only after the release further
  // down, when the models that asked are no longer the current ones.
  social.loadMe(), people.text = "ann", refresh();
  social.setBlocked("bo_b", true), social.setBlocked("bo_b", false);  // the second waits for the first
  press("profile-follow");
  EXPECT_EQ(toast(), "Unfollowed @ann");
  // The toast already says it is done, but the service has not heard of it yet.
  EXPECT_EQ(held("ann"), FollowStatus::accepted);

  root.signOut(), rest();
  // The fake carries out a held call and keeps back just its answer, so the record changes
  // although the app is still waiting.
  EXPECT_EQ(held("ann"), FollowStatus::none);
  EXPECT_EQ(fakes.library.asked("signOut"), 0);  // the removal needs the sign-in until it is answered
  computer.wait(5min), rest();                   // but no answer is waited for for ever
  press("Leave Anyway"), computer.wait(5min), rest();
  ASSERT_EQ(fakes.library.asked("signOut"), 1);

  service.me.reset();
  // The next reader's own request to Ann is pending. If the former unfollow or its late answer
  // leaked into the new library, the button would say something else than Requested.
  held("ann") = FollowStatus::pending;
  for (const char* method : slow) fakes.library.release(method);
  root.signedIn(), rest();
  LibraryModel& next = *root.library.peek();
  next.navigation.openProfile("ann"), rest();
  computer.wait(5min), rest();
  EXPECT_EQ(page.find("profile-follow").label, "Requested");
  EXPECT_EQ(next.get<SocialModel>().profileState, SocialModel::ProfileState::missing);
  EXPECT_FALSE(next.get<PeopleModel>().isSearching());
  EXPECT_FALSE(*next.toasts.current);
  // One unfollow in all, so the new library did not send it again. The unblock that waited behind
  // the block was dropped with the old one, which leaves setBlocked at a single call.
  EXPECT_EQ(fakes.library.asked("unfollow"), 1);
  EXPECT_EQ(fakes.library.asked("setBlocked"), 1);
}

TEST_F(Readers, APageThatComesBackIsReadAgainAndKnowsOfBlocksFromElsewhere) {
  open("ann"), open("bo_b");
  // Changed while Ann's page lies beneath Bo's, so the new text can only appear if going back
  // reads the page again.
  service.profiles["ann"].bio = "Reads by the sea.";
  press("Back");
  EXPECT_TRUE(says("Reads by the sea."));

  social.setBlocked("ann", true), rest();
  EXPECT_TRUE(page.has("Unblock"));
  service.blocked.clear();  // of some, this service would tell as much as of others
  refresh();
  EXPECT_TRUE(page.has("Unblock")) << "only the reader ends a block";
  press("Unblock");
  // Ann was unblocked by this reader a moment ago, so the refusal is not taken for a block on her
  // page. On Bo's page, where nothing was decided here, the same refusal does count as one.
  errors["profilePeople"] = gone;  // all that the service tells of a block
  refresh();
  EXPECT_FALSE(page.has("Unblock"));

  open("bo_b");
  EXPECT_TRUE(page.has("Unblock"));
  // The block on Bo was only inferred from an answer, so a good answer lifts it. Ann's, set by the
  // reader, had outlasted such a refresh.
  errors.clear(), refresh();
  EXPECT_FALSE(page.has("Unblock") || social.hides("bo_b", 0));

  open("cora");  // and of a private reader
  EXPECT_TRUE(says("This account is private"));
  const std::string notice =
      "This account is private, Follow @cora to see what they read, rate and review. They "
      "approve every follower.";
  EXPECT_EQ(page.place(notice).w, 640) << "however wide the page is";
  // A private reader's lists are closed anyway, so it takes two refusals together to tell of a
  // block: the follow and the people. The follow is refused alone first, and the page must not
  // change its story.
  errors["follow"] = gone;
  press("profile-follow");
  EXPECT_FALSE(says("You blocked @cora")) << "a refusal alone tells of no block";
  errors["profilePeople"] = gone;
  press("profile-follow");
  EXPECT_TRUE(says("You blocked @cora"));
}

// --- The reader's own profile

TEST_F(Readers, TheFormSaysWhatIsWrongBesideTheFieldAndKeepsWhatWasTyped) {
  withoutProfile();
  toTimeline();
  press("Create Profile");
  front().type("Handle", "admin").type("Display name", "Ada").type("Bio", "Reads.");
  // The expected text is taken from the shared validation, so the form has to show the first
  // problem found there and in the same words.
  EXPECT_TRUE(says(readable(model::validate_profile({"admin", "Ada"}).at(0))));
  EXPECT_FALSE(social.profileForm->canSave());
  // This handle is well formed, so the form lets it through. Only the service knows that it is
  // taken, and says so when it is saved.
  front().type("Handle", "ann");
  press("Save");
  EXPECT_TRUE(says("That handle is taken."));

  errors["saveProfile"] = offline;
  // The @ is dropped and the letters are made small, so "@Ada" is saved as "ada".
  front().type("Handle", "@Ada");
  press("Save");
  EXPECT_TRUE(says(offline.message));
  press("OK");
  errors.clear();
  // Nothing is typed again after the failure, so the bio checked below shows that the form kept
  // its contents.
  press("Save");
  EXPECT_FALSE(page.hasSheet());
  EXPECT_EQ(social.myHandle(), "ada");
  EXPECT_EQ(service.me->bio, "Reads.");
  // The form was never asked about visibility, so this is what a new profile starts with.
  EXPECT_EQ(service.me->account_visibility, model::AccountVisibility::private_);
  EXPECT_TRUE(says("Find readers to follow"));
}

TEST_F(Readers, AProfileMadeOnAnotherComputerIsShownInPlaceOfAnEmptyForm) {
  withoutProfile();
  toTimeline();
  service.me = model::MyProfile{"ann_reads", "Ann", "Reads.", model::AccountVisibility::public_};
  // The model still believes there is no profile. Creating one asks the service first, and while
  // that answer is held no form may open, since an empty one could replace what exists.
  fakes.library.hold("myProfile");
  press("Create Profile");
  EXPECT_FALSE(page.hasSheet());
  fakes.library.release("myProfile");
  loop.until([&] { return bool(social.profileForm.peek()); }), rest();
  EXPECT_EQ(front().find("Bio").value, "Reads.");
  front().type("Display name", "Ann Lee");
  press("Save");
  // Only the display name was changed. The account must stay public and not get the private start
  // value of a new profile.
  EXPECT_EQ(*service.me, (model::MyProfile{"ann_reads", "Ann Lee", "Reads.", model::AccountVisibility::public_}));
}

// The variable typed follows what the open form should contain. At each step either the form is
// open and has that text, or it is gone, and then the service must have it.
TEST_F(Readers, TypedTextLeavesTheFormOnlySavedOrDiscarded) {
  std::mt19937 random(support::seed());
  std::string typed;
  for (int step = 0; step < 2000; ++step) {
    if (!social.profileForm.peek()) {
      ASSERT_EQ(service.me->bio, typed);
      social.editProfile();
    }
    const auto form = social.profileForm.peek();
    ASSERT_EQ(*form->bio, typed);
    switch (random() % 7) {
      case 0: form->bio.set(typed = std::to_string(step)); break;
      // The handle ann belongs to somebody else, so one try in three makes the next save fail by
      // refusal and not by outage.
      case 1: form->handle.set(random() % 3 ? "me_me" : "ann"); break;
      case 2: social.saveProfile(form); break;
      // Two times in three the errors are cleared, else saving fails from now on. The cast gives
      // both branches the type void, which the conditional needs.
      case 3: random() % 3 ? errors.clear() : void(errors["saveProfile"] = offline); break;
      // Loading the profile and asking for the form again must not replace a form that is already
      // open with the service's text.
      case 4: social.loadMe(), social.editProfile(); break;
      default: loop.run_steps();
    }
  }
}

// Four wishes that need a profile are made without one. Each must open the form, wait there, and
// be carried out after the save with no second press.
TEST_F(Readers, WhatNeedsAProfileHappensOnceThereIsOne) {
  const core::Id work = id(900);
  RateReadModel& own = library.get<RateRead>().of(work);
  Lists& lists = library.get<Lists>();
  const struct {
    const char* name;
    Action wish;
    std::function<bool()> isDone;
  } table[] = {{"rate", [&] { own.rate({8}); }, [&] { return service.ratings[work].half_stars == 8; }},
               {"shelve", [&] { own.setShelf(model::Shelf::reading); },
                [&] { return service.shelves[work].shelf == model::Shelf::reading; }},
               {"list", [&] { lists.openAddToList({work, "Emma"}); }, [&] { return bool(lists.addToList.peek()); }},
               {"follow", [&] { social.follow("ann", {}); }, [&] { return held("ann") == FollowStatus::accepted; }}};
  // In the first pass the model has already learned that the profile is missing. In the second it
  // finds out only when the service refuses the wish.
  for (const bool isKnown : {true, false})
    for (const auto& [name, wish, isDone] : table) {
      if (!isKnown && std::string_view(name) == "list") continue;  // it opens
      // The previous wish has left its mark and a profile. All of it is reset, or isDone() could
      // be true before the wish is made.
      service.me.reset(), service.ratings.clear(), service.shelves.clear(), held("ann") = FollowStatus::none;
      lists.addToList = nullptr;
      if (isKnown) social.loadMe(), rest();
      wish(), rest();
      ASSERT_TRUE(social.profileForm.peek()) << name;
      social.profileForm->handle = "ada", social.profileForm->displayName = "Ada";
      social.saveProfile(social.profileForm), rest();
      EXPECT_TRUE(isDone()) << name;
    }
}

TEST_F(Readers, AWishWaitsForItsProfileThoughTheServiceWasAwayMeanwhile) {
  withoutProfile();
  social.follow("ann", {}), rest();
  errors["myProfile"] = offline;
  // Waking makes the app read the profile again, and that fails here. It must neither show an
  // error nor close the form, because the follow waiting behind it would be lost.
  computer.desktop.send(Desktop::Event::wake), rest();
  errors.clear();
  EXPECT_FALSE(*social.lastError);
  ASSERT_TRUE(social.profileForm.peek());
  social.profileForm->handle = "ada", social.profileForm->displayName = "Ada";
  social.saveProfile(social.profileForm), rest();
  EXPECT_EQ(held("ann"), FollowStatus::accepted);
}

TEST_F(Readers, AnUnsavedProfileIsAskedAboutBeforeTheSignOut) {
  social.editProfile(), rest();
  front().type("Bio", "Reads.");
  root.signOut(), rest();
  press("Keep Editing");
  EXPECT_EQ(front().find("Bio").value, "Reads.");
  // Keep Editing has stopped the first sign-out entirely, so it has to be asked for again. Only
  // Discard Changes lets it go through, after which there is no library.
  root.signOut(), rest();
  press("Discard Changes");
  EXPECT_FALSE(root.library.peek());
}

// Not knowing the profile differs from knowing there is none. An empty form opened after a failed
// load could overwrite the bio that the service still holds.
TEST_F(Readers, NoFormOpensOverAProfileThatIsNotKnown) {
  service.me->bio = "Kept.";
  for (const core::CoreError& error : {core::CoreError{core::ErrorCategory::rate_limited, "Busy."}, offline}) {
    errors["myProfile"] = error;
    root.signOut(), rest();
    root.signedIn(), rest();
    EXPECT_FALSE(page.hasSheet());  // nobody has asked yet, and it passes
  }
  SocialModel& anew = root.library.peek()->get<SocialModel>();
  // Now the reader has asked, so the failure is shown and has to be closed with OK. Still no form
  // opens until the profile could be read.
  anew.editProfile(), rest();
  EXPECT_FALSE(anew.profileForm.peek());
  press("OK");
  errors.clear();
  anew.editProfile(), rest();
  EXPECT_EQ(front().find("Bio").value, "Kept.");
}

TEST_F(Readers, TheProfileIsReadAnewOnceTheServiceIsBack) {
  LibraryModel& library = *root.library.peek();
  // A sync that fails and then one that succeeds make up the service's return, and that is what
  // has the profile read again.
  errors["sync"] = offline;
  library.sync.syncNow(), rest();
  service.me->display_name = "Ada Lovelace";  // on another computer
  errors.clear();
  library.sync.syncNow(), rest();
  EXPECT_EQ(social.me->display_name, "Ada Lovelace");
}

TEST_F(Readers, AMissingProfileOpensTheFormAboveAReportAndNoToast) {
  open("ann");
  service.me.reset();
  press("profile-follow");
  EXPECT_EQ(toast(), "");
  press("Not Now");
  // The follow was shown at once and then waited for a profile. Declining the form gives it up, so
  // the button goes back.
  EXPECT_EQ(page.find("profile-follow").label, "Follow");

  page.menu("profile-more").press("Report Profile…"), rest();
  const auto report = social.reportForm.peek();
  report->reason = model::ReportReason{};
  report->note = "Look at this.";
  report->send(), rest();
  press("Not Now");
  // Not Now closes the profile form alone. The same report object lies beneath it with its note,
  // so the reader can still send it.
  EXPECT_EQ(social.reportForm.peek(), report);
  EXPECT_TRUE(page.hasSheet());
}

TEST_F(Readers, TheOwnPageFollowsANewHandle) {
  open("me_me");
  EXPECT_FALSE(page.has("profile-more"));
  press("Edit Profile");
  front().type("Handle", "ada").type("Display name", "Ada King");
  press("Save");
  EXPECT_TRUE(says("@ada"));
  // The title is read from the navigation, which must carry the new name and not the one the page
  // was opened with.
  EXPECT_EQ(library.navigation.top()->title(), "Ada King");

  service.me->handle = "countess";  // on another computer
  library.navigation.refresh(), rest();
  EXPECT_TRUE(says("@countess"));
}

// --- Profiles

TEST_F(Readers, LinksAndHandlesLeadToOnePage) {
  // The link and the padded "@@ANN" both come down to the handle ann and share one page, and a
  // blank handle opens nothing. This is why the path has a single entry.
  EXPECT_TRUE(openLink(library, "https://example.org/@Ann"));
  open(" @@ANN ");
  open(" ");
  EXPECT_EQ(library.navigation.path->size(), 1u);
  EXPECT_EQ(top(), "profile/ann");
  open("nobody");
  EXPECT_TRUE(says("No reader called @nobody"));
  // Not found is a final answer, so trying again is not offered as it is after an outage.
  EXPECT_FALSE(page.has("Try Again"));
}

TEST_F(Readers, AProfileShowsItsSectionsAndSaysWhichHaveFailed) {
  const model::WorkRef thaw{id(104), "Thaw"};
  // The answer itself names the lists as failed, while the shelves fail by a call of their own.
  // Both ways have to end in a message in their section, with the rest of the page intact.
  service.sections["ann"] = {.currently_reading = {{.work = thaw, .progress_percent = 42}},
                             .reviews = {{{.id = id(7), .work = thaw, .body = "He dies.", .half_stars = 7}}},
                             .quotes = {{.id = id(8), .work = thaw, .text = "Ice.", .comment = "So true."}},
                             .failed = {model::ProfileSection::lists}};
  errors["userCustomShelves"] = offline;
  open("ann");
  // Seven half stars read as 3½. The review is announced with its spoiler warning, and its body
  // must stay off the page.
  EXPECT_TRUE(page.has("Review of Thaw, 3½ stars, contains spoilers"));
  EXPECT_FALSE(says("He dies."));
  EXPECT_TRUE(says("So true."));
  EXPECT_TRUE(says("Couldn't load their lists."));
  EXPECT_TRUE(says("Couldn't load their shelves."));
  press("Thaw, 42 percent read");
  EXPECT_EQ(top(), "work/" + id(104).text());

  // With the service away the page comes from what was stored at the first visit. A not-found
  // right after it must remove even that.
  errors["profilePage"] = offline;
  open("ann");
  EXPECT_TRUE(page.has("Thaw, 42 percent read"));  // as stored
  errors["profilePage"] = gone;
  refresh();
  EXPECT_FALSE(says("Thaw, 42"));
}

TEST_F(Readers, PagesThatCouldNotBeLoadedComeWithTheService) {
  errors = {{"profilePage", offline}, {"profilePeople", offline}};
  const auto comeBack = [&] {
    errors.clear();
    // Raising this counter is how pages learn that the service is back. The errors are cleared
    // first, as the pages load again at once.
    library.sync.returns = library.sync.returns.peek() + 1;
    rest();
  };
  open("ben");
  EXPECT_TRUE(says("Couldn't load @ben"));
  comeBack();
  EXPECT_FALSE(says("Couldn't load @ben"));
  errors = {{"profilePeople", offline}};
  library.navigation.push(followListPage(library, "ben", true)), rest();
  EXPECT_TRUE(says("Couldn't load the list"));
  comeBack();
  EXPECT_FALSE(says("Couldn't load the list"));
}

TEST_F(Readers, APrivatePageStaysLockedWhileTheRequestWaits) {
  open("cora");
  EXPECT_TRUE(says("They approve every follower."));
  press("profile-follow");
  EXPECT_TRUE(says("Your request to follow is waiting for @cora to approve it."));
  // The count is plain text and not a button, because a locked page gives no way into the follower
  // list.
  EXPECT_EQ(page.find("0 followers").role, Role::text);
}

TEST_F(Readers, ABlockedReaderIsUnblockedOnTheirPage) {
  // Ann is followed at first, so the last check shows that a block also ends the follow and that
  // unblocking does not bring it back.
  held("ann") = FollowStatus::accepted;
  service.profiles["ann"].bio = "Sails.";
  open("ann");
  page.menu("profile-more").press("Block @ann…"), rest();
  press("Block");
  refresh();  // the service knows her no more
  EXPECT_TRUE(says("You blocked @ann"));
  EXPECT_FALSE(says("Sails."));

  toTimeline();
  open("ann");  // and nothing is stored of her
  // Her page was kept neither by the service nor on this computer, so the bio can only appear
  // because unblocking loads the profile again.
  press("Unblock");
  EXPECT_TRUE(says("Sails."));
  EXPECT_EQ(page.find("profile-follow").label, "Follow");
}

TEST_F(Readers, WhoWasBlockedStaysSoAfterTheNextSignInWhateverTheServiceTells) {
  social.setBlocked("ann", true), rest();
  // The service no longer tells of the block. What remains must come from this computer, and has
  // to survive the sign-out.
  service.blocked.clear();
  root.signOut(), rest();
  root.signedIn(), rest();
  root.library.peek()->navigation.openProfile("ann"), rest();
  EXPECT_TRUE(says("You blocked @ann"));
}

TEST_F(Readers, AProfilesLinkCanBeCopied) {
  open("ann");
  page.menu("profile-more").press("Share Profile"), rest();
  press("Copy Link");
  EXPECT_TRUE(computer.desktop.copied.ends_with("/@ann"));
}

// --- Lists and shelves

TEST_F(Readers, AnUndoneUnfollowKeepsThePageThatCameSince) {
  service.page_size = 2;
  service.people[{"me_me", false}] = {{"ann", "Ann Lee"}, {"bo_b", "Bo Berg"}, {"cora", "Cora Finch"}};
  library.navigation.push(followListPage(library, "me_me", false)), rest();
  page.contextMenu("Ann Lee, @ann").press("Unfollow");
  // The unfollow is still waiting for its undo, so the service lists Ann as before. The refreshed
  // page must leave her out all the same.
  refresh();
  EXPECT_FALSE(page.has("Ann Lee, @ann"));

  errors["profilePeople"] = offline;
  // Failing twice shows that the button stays and can be pressed again after each error.
  for (int time = 0; time < 2; ++time) press("Load More"), press("OK");
  errors.clear();
  press("Load More");
  // Undo has to put Ann back into the list as it is now. Restoring the list from before the
  // unfollow would lose Cora, who came with the second page.
  press("Undo");
  EXPECT_TRUE(page.has("Ann Lee, @ann"));
  EXPECT_TRUE(page.has("Cora Finch, @cora"));
  EXPECT_EQ(fakes.library.asked("unfollow"), 0);
}

TEST_F(Readers, AStoredListStandsOfflineAndGoesWhenItIsRefused) {
  service.stored_people[{"ann", true}] = {{{"bo_b", "Bo Berg"}}};
  errors["profilePeople"] = offline;
  library.navigation.push(followListPage(library, "ann", true)), rest();
  // This is a list of somebody else's followers, and Bo is not followed by the reader, so there is
  // nothing to unfollow.
  EXPECT_FALSE(page.contextMenu("Bo Berg, @bo_b").has("Unfollow"));
  errors["profilePeople"] = gone;
  refresh();
  EXPECT_TRUE(says("This list is private"));
}

TEST_F(Readers, AShelfComesInPagesAndLeadsToItsBooks) {
  service.page_size = 2;
  service.public_shelves = {
      {.id = id(50), .owner = {"ann"}, .name = "Sea", .audience = model::Audience::public_, .work_count = 3}};
  // With two to a page, Ebb ends the first and begins the second, as happens when a shelf changes
  // between two loads. It must be shown once, and the four entries make the three books.
  service.shelf_works[id(50)] = {{{id(104), "Thaw"}}, {{id(105), "Ebb"}}, {{id(105), "Ebb"}}, {{id(106), "Flood"}}};
  open("ann");
  press("Sea, 3 books, Everyone");
  EXPECT_TRUE(says("By @ann · Everyone"));
  EXPECT_TRUE(front().has("Report…"));
  press("Load More");
  EXPECT_EQ(front().all("Ebb").size(), 1u);
  EXPECT_FALSE(front().has("Load More"));
  press("Flood");
  EXPECT_FALSE(page.hasSheet());
  EXPECT_EQ(top(), "work/" + id(106).text());

  // The shelf still claims three books but yields none. To its owner the page explains that only
  // they see them, to others it simply says the shelf is empty.
  service.shelf_works[id(50)].clear();
  for (const char* owner : {"ann", "me_me"}) {
    service.public_shelves[0].owner = {owner};
    open(owner);
    press("Sea, 3 books, Everyone");
    EXPECT_EQ(says("only you see them"), owner == std::string("me_me"));
    EXPECT_EQ(says("This shelf is empty."), owner == std::string("ann"));
    front().press("Done");
  }
}

}  // namespace
}  // namespace app
