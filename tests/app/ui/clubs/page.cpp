// The list of clubs and a club's page: on screen, and with answers that come late, in any order, or never.
#include <filesystem>

#include "app/ui/catalog/explore_model.h"
#include "app/ui/clubs/editor.h"
#include "app/ui/clubs/page_model.h"
#include "app/ui/clubs/times.h"
#include "app/ui/library/leave_question.h"
#include "app/ui/social/inbox_model.h"
#include "app/ui/timeline/model.h"
#include "core/base/files.h"
#include "tests/app/late.h"
#include "tests/app/ui/screen.h"

namespace app {
namespace {

using namespace std::chrono_literals;
using fakes::id;
using model::MemberState;
using Role = model::Role;
using Switch = ClubPageModel::Switch;
using Texts = std::vector<std::string>;

// Tests put this into fakes.library.errors under a method's name, and requests to that method then
// fail until the test clears or replaces the entry. The message is looked for on screen by its
// text, so a change here must be matched in the tests that expect "Away.".
const core::CoreError outage{core::ErrorCategory::unavailable, "Away."};
// Goes both into the join address and into service.links; the two must be equal for the link to
// find its club.
const std::string code(32, 'a');

// Keeps the order of the clubs, so a comparison with a Texts checks the order as well as the
// names.
Texts names(const std::vector<model::Club>& clubs) {
  Texts all;
  for (const model::Club& club : clubs) all.push_back(club.name);
  return all;
}

// 23:00 UTC is 18:00 on Saturday in New York, which is five hours behind on that day, and 8:00 on
// Sunday in Tokyo. ClubTimes depends on both the hour and the change of weekday. The far year
// keeps the meeting ahead of the clock in the tests that show it.
model::ClubMeeting meeting() {
  return {.id = id(700), .starts_at = "2099-03-07T23:00:00Z", .time_zone = "America/New_York"};
}

// Drives the whole library window against fake services. A test changes `service` directly, which
// the app doesn't notice by itself: it must be told through fakes.live, asked to load, or opened
// anew. The references are bound to members of Screen, which is constructed first, and `window`
// comes last because it draws what stands before it.
struct ClubScreen : Screen {
  fakes::FakeClubClient& service = fakes.clubs;
  ClubListModel& list = library.get<ClubListModel>();
  Probe window{LibraryWindow{root}, {1300, 1600}};

  // Settles twice and returns the window itself, not a copy, so that a press or a search can
  // follow in the same expression.
  Probe& rest() { return settle(window), settle(window), window; }
  Probe& showList() { return library.navigation.goTo({clubsKind}), rest(); }
  // Going to the empty selection first, and settling there, leaves whatever page was open. A
  // second show() of the same club therefore displays what the test has changed in the service in
  // between, as the test with the video link needs.
  Probe& show(const core::Id& club) {
    library.navigation.goTo({});
    rest();
    library.navigation.openClub(club);
    return rest();
  }
  // Settles before it looks, so asking also lets pending work go on. While a sheet is open only
  // the sheet is searched: a text on the page beneath it counts as not said.
  bool says(const std::string& text) { return (rest().hasSheet() ? window.sheet() : window).dump().contains(text); }
  // Makes a club that began its book in 2020 and has two sections due in January 2099, so neither
  // is overdue. The tests find discussions for "The ship", "The wreck" and "The whole book" in it.
  // Without a role the reader is not in the club.
  core::Id reading(std::optional<Role> role) {
    model::ClubPage& page = service.add("Night Owls", role);
    const std::vector<model::ClubSectionInput> sections{{"The ship", "2099-01-10"}, {"The wreck", "2099-01-20"}};
    service.add_pick(page, {id(101), {}, {}, {"2020-01-01", "2099-02-01", model::SectionMode::chapters, sections}});
    return page.club.id;
  }
};

// Goes from a stranger to the owner and compares the complete menu, so an item that is offered to
// the wrong reader fails the test just as a missing one does.
TEST_F(ClubScreen, TheMenuOffersWhatTheReaderMay) {
  const Texts member{"Members", "Notifications", "Share My Progress", "Refresh", "Report Club…", "Leave Club"};
  const Texts organiser{"Invite…",        "Members",       "Set Next Book…",    "New Meeting…", "Open a Poll…",
                        "Moderation Log", "Notifications", "Share My Progress", "Refresh",      "Report Club…"};
  // Takes the list by value, so `member` and `organiser` stay as they are for the rows that
  // follow.
  const auto with = [](Texts all, const Texts& more) { return all.insert(all.end(), more.begin(), more.end()), all; };
  // An invited, requesting or banned reader has a membership, but gets no more than a stranger's
  // items. In the row for the invited one the club is private, which also takes "Share Club" away.
  // An owner has "Delete Club" where a moderator has "Leave Club".
  const struct {
    std::optional<Role> role;
    MemberState state;
    bool isPublic;
    Texts items;
    const char* header;
  } cases[] = {
      {{}, {}, true, {"Share Club", "Refresh", "Report Club…"}, "Join Club"},
      {Role::member, MemberState::invited, false, {"Refresh", "Report Club…"}, "Accept Invitation"},
      {Role::member, MemberState::requested, true, {"Share Club", "Refresh", "Report Club…"}, "Request sent"},
      {Role::member, MemberState::banned, true, {"Share Club", "Refresh", "Report Club…"}, "Members only"},
      {Role::member, MemberState::active, false, member, "The organisers will choose one."},
      {Role::member, MemberState::active, true, with(member, {"Invite…", "Share Club", "Show Me to Followers"}),
       "Invite"},
      {Role::moderator, MemberState::active, false, with(organiser, {"Edit Club…", "Leave Club"}), "Set Next Book"},
      {Role::owner, MemberState::active, false, with(organiser, {"Edit Club…", "Delete Club"}), "Set Next Book"},
  };
  for (const auto& one : cases) {
    // Names the row by its index in a failure: 0 is the stranger, 3 the banned member.
    SCOPED_TRACE(&one - cases);
    model::Club& club = service.add("Night Owls", one.role).club;
    // The stranger's row has no membership to put a state into; its empty state is not used.
    if (club.me) club.me->state = one.state;
    if (!one.isPublic) club.visibility = model::ClubVisibility::private_;
    const Texts titles = show(club.id).menu("Club actions").titles();
    // As a set, the titles are compared without their order, and the dividers, which are titled
    // "-", fall together into one entry that is then removed.
    std::set<std::string> offered(titles.begin(), titles.end());
    offered.erase("-");
    EXPECT_EQ(offered, std::set(one.items.begin(), one.items.end()));
    EXPECT_TRUE(says(one.header));
  }
}

// Reaching a section opens its own discussion, and "Show Anyway" opens one that isn't reached yet.
// Neither may open the next: after "The ship" is read "The wreck" stays hidden, and after that is
// shown the whole book's thread still does.
TEST_F(ClubScreen, AHiddenThreadTellsNothingUntilItIsReachedOrShown) {
  const core::Id club = reading(Role::member);
  for (model::ClubThread& thread : service.page(club).threads) thread.title = "Talk of " + thread.title;
  show(club);
  EXPECT_FALSE(says("Talk of The ship") || says("Talk of The wreck"));
  // From here a reload would fail, so the titles that appear must come from what the page already
  // holds.
  fakes.library.errors["clubPage"] = outage;
  window.press("I've Read The ship");
  EXPECT_TRUE(says("Talk of The ship"));
  EXPECT_FALSE(says("Talk of The wreck"));

  window.press("Show Anyway");
  EXPECT_TRUE(says("Talk of The wreck"));
  EXPECT_FALSE(says("Talk of The whole book"));
  // This thread is reached through its spoken description, which gives the reason for hiding it
  // but not its title.
  window.act("Hidden thread. This thread is about the whole book. You haven't finished it yet.", "Show anyway");
  EXPECT_TRUE(says("Talk of The whole book"));
}

// Part 1 was due in 2020 and parts 2 and 3 are due in 2099. After part 1 is marked the current
// part can be marked too, but not the one after it. With sections measured in percent no button is
// offered even for the overdue part.
TEST_F(ClubScreen, WhoIsLateMarksThePartThatTheyHaveRead) {
  const auto start = [&](model::SectionMode mode) {
    // Sections by chapters carry no end; only in percent mode do the parts end at 30, 60 and 100.
    const auto end = [&](std::uint8_t at) {
      return mode == model::SectionMode::percent ? std::optional(at) : std::nullopt;
    };
    const std::vector<model::ClubSectionInput> sections{
        {"Part 1", "2020-01-10", end(30)}, {"Part 2", "2099-01-20", end(60)}, {"Part 3", "2099-02-01", end(100)}};
    model::ClubPage& page = service.add("Night Owls", Role::member);
    service.add_pick(page, {id(101), {}, {}, {"2020-01-01", "2099-02-01", mode, sections}});
    return page.club.id;
  };
  show(start(model::SectionMode::chapters)).press("I've Read Part 1");
  rest().press("I've Read Part 2");
  EXPECT_FALSE(rest().has("I've Read Part 3")) << "the club isn't there yet";
  EXPECT_FALSE(show(start(model::SectionMode::percent)).has("I've Read Part 1")) << "their progress tells it";
}

// While the first request is held, fifty events arrive for the same club. They must be gathered
// into a single further request, which makes two in all, and the page must end with the count that
// the service has now.
TEST_F(ClubScreen, FiftyPostsAndPagesReadDuringALoadCostOneMore) {
  const core::Id club = reading(Role::member);
  fakes.library.hold("clubPage");
  show(club);
  // Taken after the page is open, so that the later comparison covers the events alone: posts and
  // progress are no reason to read the list of clubs again.
  const int lists = fakes.library.asked("myClubs");
  for (int i = 0; i < 50; ++i)
    fakes.live.send(model::ClubUpdated{club, i % 2 ? model::ClubChange::post : model::ClubChange::progress});
  rest();
  service.page(club).threads[0].post_count = 50;
  fakes.library.release("clubPage");
  loop.until([&] { return window.settle(), window.dump().contains("50 posts"); });
  // An event for a club that isn't on screen must add nothing to either count.
  fakes.live.send(model::ClubUpdated{id(999), model::ClubChange::pick});
  rest();
  EXPECT_EQ(fakes.library.asked("clubPage"), 2);
  EXPECT_EQ(fakes.library.asked("myClubs"), lists);
}

// Three failures with three outcomes: with nothing loaded yet the page itself tells it and offers
// "Try Again"; with content on screen the content stays and a message is added; and when the
// service says not_found the page closes.
TEST_F(ClubScreen, APageStaysThroughAFailureButNotForOneWhoWasRemoved) {
  const core::Id club = reading(Role::member);
  fakes.library.errors["clubPage"] = outage;
  show(club);
  EXPECT_TRUE(says("Couldn't load the club"));
  fakes.library.errors.clear();
  window.press("Try Again");
  EXPECT_TRUE(says("Schedule"));
  fakes.library.errors["clubPage"] = outage;
  window.key("Ctrl+R");
  EXPECT_TRUE(says("Schedule") && says("Couldn't refresh the club"));
  // Takes the message about the refresh away, so that the one about the missing club is looked for
  // on its own.
  library.toasts.dismiss();
  fakes.library.errors["clubPage"] = {core::ErrorCategory::not_found, "Gone."};
  fakes.live.send(model::ClubUpdated{club, model::ClubChange::members});
  EXPECT_TRUE(says("“Night Owls” isn't available any more."));
  EXPECT_EQ(top(), "");
}

// Both the club's page and its thread are open when the membership ends, so both can notice it.
// The thread must close, the club's page must stay with what a stranger may see, and the reader
// must get one message for the two.
TEST_F(ClubScreen, WhoIsThrownOutIsToldOnceAndKeepsWhatIsPublic) {
  const core::Id club = reading(Role::member);
  show(club);
  library.navigation.openClubThread(club, service.page(club).threads[0].id, "");
  rest();
  // Removing the membership changes what the club's page is answered with, while the thread is
  // refused outright by the error set below. The event then makes the app find out.
  service.page(club).club.me.reset();
  const core::CoreError refusal{core::ErrorCategory::forbidden, "Members only."};
  fakes.library.errors["clubThread"] = refusal;
  fakes.live.send(model::ClubUpdated{club, model::ClubChange::members});
  EXPECT_TRUE(says("You're no longer a member of “Night Owls”."));
  EXPECT_EQ(top(), "club/" + club.text());
  EXPECT_TRUE(says("Join Club"));
  // The refusal is already explained by the message above, so it must not be reported as a general
  // error too.
  EXPECT_FALSE(*list.clubs.social.lastError);
  library.toasts.dismiss();
  // With the first message dismissed, a second one for the same removal would show up here.
  EXPECT_FALSE(*library.toasts.current);
}

// The draft outlives the page it was typed on: the message says where it went, the list of clubs
// shows it, "Copy" puts it on the clipboard and "Delete" removes it from the service as well.
TEST_F(ClubScreen, WhatWasWrittenForAClubCanBeCopiedThoughItsPagesHaveClosed) {
  const core::Id club = reading(Role::member), thread = service.page(club).threads[0].id;
  show(club);
  library.navigation.openClubThread(club, thread, "");
  rest().type("Add to the discussion", "Half a thought");
  service.page(club).club.me.reset();
  fakes.library.errors["clubThread"] = {core::ErrorCategory::forbidden, "Members only."};
  fakes.live.send(model::ClubUpdated{club, model::ClubChange::members});
  EXPECT_TRUE(says("What you wrote for it is kept under Book Clubs."));
  showList();
  EXPECT_TRUE(says("Half a thought"));
  window.press("Copy");
  EXPECT_EQ(computer.desktop.copied, "Half a thought");
  window.press("Delete");
  EXPECT_FALSE(says("Half a thought"));
  EXPECT_TRUE(service.drafts.empty());
}

// Here the reader is still a member and only the thread has vanished. The club's page therefore
// stays on top, and the message speaks of the discussion, not of the membership.
TEST_F(ClubScreen, WhatWasWrittenForAThreadThatIsGoneIsListedToo) {
  const core::Id club = reading(Role::member), thread = service.page(club).threads[0].id;
  show(club);
  library.navigation.openClubThread(club, thread, "");
  rest().type("Add to the discussion", "Half a thought");
  std::erase_if(service.page(club).threads, [&](const auto& one) { return one.id == thread; });
  fakes.live.send(model::ClubUpdated{club, model::ClubChange::pick});
  EXPECT_TRUE(says("That discussion isn't available any more. What you wrote for it is kept under Book Clubs."));
  EXPECT_EQ(top(), "club/" + club.text());
  showList();
  EXPECT_TRUE(says("Half a thought"));
}

// Club, members, thread and profile lie on top of each other, and only the profile is visible.
// Events for the three covered pages must cost nothing until a page is uncovered, which then has
// to show the current state without another event.
TEST_F(ClubScreen, CoveredPagesAskNothingAndCatchUpWhenTheyComeBack) {
  const core::Id club = reading(Role::member), thread = service.page(club).threads[0].id;
  show(club);
  library.navigation.openClubMembers(club);
  library.navigation.openClubThread(club, thread, "");
  library.navigation.openProfile("ann");
  rest();
  // Adds up the requests of all three covered pages, so a request by any of them changes the
  // number.
  const auto asked = [&] {
    return fakes.library.asked("clubPage") + fakes.library.asked("clubMembers") + fakes.library.asked("clubThread");
  };
  const int before = asked();
  // Settles after each event; ten events sent together could be gathered into one request and hide
  // how often a page asks.
  for (int i = 0; i < 10; ++i) fakes.live.send(model::ClubUpdated{club, model::ClubChange::post, thread}), rest();
  EXPECT_EQ(asked(), before);
  service.page(club).threads[0].title = "Spring";
  service.page(club).club.name = "Day Owls";
  window.press("Back");
  EXPECT_TRUE(says("Spring"));
  rest().press("Back");
  // The first of these two leads from the thread to the members, the second from there to the
  // club.
  rest().press("Back");
  EXPECT_TRUE(says("Day Owls"));
}

// The list is loaded before either club exists, so the event for an unknown club has to bring it
// in. An invitation goes to invites() and must not count among mine(), which holds "Larks" alone
// at the end.
TEST_F(ClubScreen, ClubsThatOthersBroughtAreInTheSidebar) {
  showList();
  model::Club& invited = service.add("Owls", Role::member).club;
  invited.me->state = MemberState::invited;
  fakes.live.send(model::ClubUpdated{invited.id, model::ClubChange::members});
  rest();
  EXPECT_EQ(names(list.invites()), Texts{"Owls"});
  fakes.live.send(model::ClubUpdated{service.add("Larks", Role::member).club.id, model::ClubChange::members});
  rest();
  EXPECT_EQ(names(list.mine()), Texts{"Larks"});
}

TEST_F(ClubScreen, WhatIsDueFollowsTheDayAndAFoundClubHasItsName) {
  const core::Id club = reading(Role::member);
  show(club);
  const int before = fakes.library.asked("clubPage");
  // A day passes on the clock and then a little over a minute of waiting. The page must notice the
  // new day without an event, and ask exactly once.
  computer.clock.advance(24h), computer.wait(61s), rest();
  EXPECT_EQ(fakes.library.asked("clubPage"), before + 1);

  service.add("Sea Two", {});
  showList().type("Search", "Sea"), computer.wait(1s);
  // With the answer held back, the name can only come from the search result that was pressed; the
  // general title "Club" must not stand in for it.
  fakes.library.hold("clubPage");
  rest().press("Sea Two, 1 member");
  EXPECT_TRUE(rest().has("Sea Two"));
  EXPECT_FALSE(window.has("Club"));
  fakes.library.release("clubPage");
}

// Leaving takes effect on screen at once, but the request goes out only when the time for "Undo"
// has run out. Until then the list must hide the club even if it is loaded again, and "Undo" must
// put it back in its old place.
TEST_F(ClubScreen, LeavingClosesTheClubsPagesAndCanBeUndone) {
  const core::Id club = reading(Role::member);
  showList();
  library.navigation.goTo({clubKind, club.text()});
  library.navigation.openClub(club);
  // The club is already what the sidebar has selected, so opening it puts no second page of it on
  // top.
  EXPECT_EQ(top(), "");
  rest().menu("Club actions").press("Leave Club");
  // A new club and a reload while leaving is pending: the service still counts the reader as a
  // member of "Night Owls", and its answer must not bring the club back.
  service.add("Early Birds", Role::member);
  list.load();
  EXPECT_TRUE(says("Left Night Owls"));
  EXPECT_EQ(library.navigation.selection, SidebarItem{clubsKind});
  EXPECT_EQ(names(list.mine()), Texts{"Early Birds"});
  window.press("Undo");
  EXPECT_EQ(names(list.mine()), (Texts{"Night Owls", "Early Birds"}));

  // Four pages lie on top of each other. Leaving from the last goes back to "ann": the members'
  // page belongs to the club, and "bo_b", which was opened from it, goes as well.
  library.navigation.openProfile("ann");
  library.navigation.openClubMembers(club);
  library.navigation.openProfile("bo_b");
  library.navigation.openClub(club);
  rest().menu("Club actions").press("Leave Club");
  EXPECT_EQ(top(), "profile/ann");
  // Covers both departures: the first was undone and the second is still waiting, so neither has
  // reached the service.
  EXPECT_EQ(fakes.library.asked("leaveClub"), 0);
  const int discovered = fakes.library.asked("clubDiscovery");
  library.get<TimelineModel>();  // which hears this, and shows the club's posts
  std::vector<SocialModel::Change> told;
  library.get<SocialModel>().onChange = [&](SocialModel::Change change, const auto&) { told.push_back(change); };
  computer.wait(60s);
  // The callback refers to `told`, a local of this test, while the model belongs to the library
  // and lives longer. It must be taken off before `told` is gone.
  library.get<SocialModel>().onChange = nullptr;
  EXPECT_EQ(told, std::vector{SocialModel::Change::related});
  EXPECT_FALSE(service.page(club).club.me);
  EXPECT_EQ(names(list.mine()), Texts{"Early Birds"});
  EXPECT_EQ(fakes.library.asked("clubDiscovery"), discovered + 1) << "it can be found again";
}

// Declining goes through leaveClub just as leaving does, so the wording has to follow the state of
// the membership.
TEST_F(ClubScreen, AnInvitationDeclinedOnTheClubsPageIsNotCalledLeaving) {
  const core::Id club = reading(Role::member);
  service.page(club).club.me->state = MemberState::invited;
  show(club).press("Decline");
  EXPECT_TRUE(says("Invitation declined"));
  EXPECT_FALSE(says("Left "));
}

// Deletion leaves the club in a state of its own: after a minute it is in the sidebar again,
// marked as being deleted, and its page offers "Restore", which must make it active in the list
// too.
TEST_F(ClubScreen, ADeletedClubCanBeRestored) {
  const core::Id club = reading(Role::owner);
  show(club).menu("Club actions").press("Delete Club");
  EXPECT_TRUE(says("Club deleted"));
  computer.wait(60s);
  library.navigation.goTo({});
  EXPECT_TRUE(says("Deleting")) << "the sidebar has it again";
  show(club);
  EXPECT_TRUE(says("This club is being deleted"));
  window.press("Restore");
  EXPECT_FALSE(says("This club is being deleted"));
  EXPECT_EQ(list.mine().at(0).state, model::ClubState::active);
}

// With two clubs to a page, five need three pages. Of 45 the list shows 40. The loop adds only the
// clubs that are missing, so the second round goes on from the five of the first.
TEST_F(ClubScreen, AllPagesOfTheReadersClubsAreReadUpToALimit) {
  fakes.social.page_size = 2;
  for (const std::size_t clubs : {5, 45}) {
    while (service.pages.size() < clubs) service.add("Club " + std::to_string(service.pages.size()), Role::member);
    list.load();
    rest();
    EXPECT_EQ(list.mine().size(), std::min<std::size_t>(clubs, 40));
  }
}

// Three clubs fit on a page and four can be found, so "Sea Four" comes with the second page. The
// two clubs with invitations are private, which keeps them out of what is found.
TEST_F(ClubScreen, InvitationsAreAnsweredAndClubsFoundAndJoined) {
  fakes.social.page_size = 3;
  for (const char* name : {"Owls", "Larks"}) {
    model::Club& club = service.add(name, Role::member).club;
    club.me->state = MemberState::invited, club.visibility = model::ClubVisibility::private_;
  }
  for (const char* name : {"Sea One", "Sea Two", "Sea Three", "Sea Four"}) service.add(name, {});
  showList();
  EXPECT_TRUE(says("Not in a club yet"));
  // A decline that fails must restore the invitation at its old place, before "Larks".
  fakes.library.errors["leaveClub"] = outage;
  window.press("Decline");
  rest();
  EXPECT_EQ(names(list.invites()), (Texts{"Owls", "Larks"}));
  fakes.library.errors.clear();
  // Declines "Owls", accepts "Larks" and joins "Sea One", the first of each on the page.
  window.press("Decline").press("Accept").press("Join");
  // The second call comes while the first may still be under way; four items, not more, show that
  // the page wasn't added twice.
  list.moreDiscovered(true), list.moreDiscovered(true);
  EXPECT_TRUE(says("Sea Four"));
  EXPECT_EQ(list.popular->page.items.size(), 4);
  EXPECT_EQ(names(list.mine()), (Texts{"Larks", "Sea One"}));
  // "Sea One" is still among the four that were loaded, but has no "Join" any more, which leaves
  // three.
  EXPECT_EQ(window.all("Join").size(), 3);
  EXPECT_EQ(window.all("Sea One, 2 members").size(), 1) << "among the reader's clubs only";
  EXPECT_FALSE(says("Invitations"));

  // Three texts, 200 ms apart. The search is still waiting 200 ms after the last one and has run
  // 50 ms later, so each key restarts the wait and the service is asked once, for "Four".
  for (const char* typed : {"f", "fo", "Four"}) window.type("Search", typed), computer.wait(200ms);
  EXPECT_TRUE(says("Searching clubs…"));
  computer.wait(50ms);
  EXPECT_TRUE(says("Sea Four") && !says("Sea Two"));
  EXPECT_EQ(fakes.library.asked("searchClubs"), 1);
  window.type("Search", "moon"), computer.wait(1s);
  EXPECT_TRUE(says("No Results for “moon”"));
  // Spaces alone are no search: the reader's own clubs come back instead of an empty result.
  window.type("Search", "  ");
  EXPECT_TRUE(says("Your Clubs"));
}

// Both requests of the page fail together. The page tells it with "Try Again", so no message may
// be laid over it.
TEST_F(ClubScreen, AServiceThatIsAwayIsToldOnceInTheList) {
  fakes.library.errors["myClubs"] = fakes.library.errors["clubDiscovery"] = outage;
  EXPECT_TRUE(showList().has("Try Again"));
  EXPECT_FALSE(*library.toasts.current);
}

// "Sea Four" is on the second page of two. It must still be there after the way to "Sea Three" and
// back, without "More Clubs" being pressed again.
TEST_F(ClubScreen, WhoComesBackFromAFoundClubFindsTheOthersWhereTheyWere) {
  fakes.social.page_size = 2;
  for (const char* name : {"Sea One", "Sea Two", "Sea Three", "Sea Four"}) service.add(name, {});
  showList().press("More Clubs");
  rest().press("Sea Three, 1 member");
  rest().press("Back");
  EXPECT_TRUE(says("Sea Four"));
}

// Follows a link through an unknown code, a failed preview, a refused joining and success. Each
// failure must leave the reader where the same step can be tried again.
TEST_F(ClubScreen, ALinkShowsItsClubOrWhyItDoesNotWork) {
  const core::Id club = reading({});
  EXPECT_TRUE(openLink(library, model::public_page("/clubs/join/" + code)));
  EXPECT_TRUE(says("This link doesn't work") && says("has expired"));
  window.sheet().press("Close");

  service.links[club] = {{.token = code}};
  // The address stands in the middle of a message, as it does when a whole invitation is pasted.
  const std::string pasted = "Join Night Owls: " + model::public_page("/clubs/join/" + code);
  ExploreModel explore(library);
  explore.text = pasted;
  EXPECT_EQ(explore.text, "") << "else the next key would open it again";
  rest().sheet().press("Close");
  // A preview that can't be had because the service is away says nothing about the link, so the
  // sheet must offer another try and not call the link broken.
  fakes.library.errors["previewClubLink"] = outage;
  showList().type("Search", pasted);
  EXPECT_FALSE(says("This link doesn't work"));
  fakes.library.errors.clear();
  window.sheet().press("Try Again");
  fakes.library.errors["joinClubByLink"] = {core::ErrorCategory::conflict, "This club is full."};
  rest().sheet().press("Join Night Owls");
  EXPECT_TRUE(says("This club is full."));
  fakes.library.errors.clear();
  window.sheet().press("OK");
  rest().sheet().press("Join Night Owls");
  EXPECT_TRUE(says("Close"));
  rest().sheet().press("Done");
  EXPECT_EQ(top(), "club/" + club.text());
  EXPECT_EQ(names(list.mine()), Texts{"Night Owls"});

  library.navigation.goTo({});
  openLink(library, model::public_page("/clubs/" + club.text()));
  EXPECT_EQ(top(), "club/" + club.text());
}

// A creation without a name isn't sent, and one that fails leaves the form filled in. After the
// failure "Create" is pressed again with nothing retyped, so the club that results shows that the
// name was kept.
TEST_F(ClubScreen, TheFormKeepsItsTextUntilItIsSaved) {
  showList().press("New Club");
  rest().sheet().press("Create");
  EXPECT_EQ(fakes.library.asked("createClub"), 0);
  fakes.library.errors["createClub"] = outage;
  window.sheet().type("Name", "بومة الليل").press("Create");
  EXPECT_TRUE(says("Away."));
  // With unsaved text in the form the answer to whether the app may leave is no, and the question
  // is put to the reader. Answering it with false keeps the form open.
  library.save([](bool may_leave) { EXPECT_FALSE(may_leave); });
  ASSERT_TRUE(library.get<LeaveQuestion>().message);
  library.get<LeaveQuestion>().answer(false);
  fakes.library.errors.clear();
  rest().sheet().press("Create");
  EXPECT_FALSE(rest().hasSheet());
  model::Club& club = service.pages.at(0).club;
  EXPECT_EQ(top(), "club/" + club.id.text());

  window.menu("Club actions").press("Edit Club…");
  rest().sheet().type("About", "Mine.");
  // Someone else changes both fields and the version while only "About" is edited here. The first
  // "Save" must report the conflict. The second keeps the edited description and takes over the
  // other's name, which gives "TheirsMine.".
  club.name = "Theirs", club.description = "Theirs too.", ++service.versions[club.id];
  window.sheet().press("Save");
  EXPECT_TRUE(says("The club was changed meanwhile. Check it and save again."));
  window.sheet().press("Save");
  EXPECT_FALSE(rest().hasSheet());
  EXPECT_EQ(club.name + club.description, "TheirsMine.");
}

// The form is closed while its request is still on its way. When that fails the form must return
// with its text, and the reason must lie above it: "Away." is read first, and "New Meeting" after
// "OK".
TEST_F(ClubScreen, AFormThatComesBackStandsBelowTheMessageThatSaysWhy) {
  show(reading(Role::owner)).menu("Club actions").press("New Meeting…");
  fakes.library.errors["createClubMeeting"] = outage;
  fakes.library.hold("createClubMeeting");
  rest().sheet().press("Save").press("Cancel");
  EXPECT_FALSE(rest().hasSheet());
  fakes.library.release("createClubMeeting");
  loop.until([&] { return library.get<ClubsModel>().sheet.peek() != nullptr; });
  EXPECT_TRUE(says("Away."));
  window.sheet().press("OK");
  EXPECT_TRUE(says("New Meeting"));
}

TEST_F(ClubScreen, AMeetingOpensOnlyWebLinksAndGoesToTheCalendarPrivately) {
  const core::Id club = reading(Role::member);
  // A reference into the service's own page, so the changes to `next` below are what the next
  // show() is answered with.
  auto& next = service.page(club).next_meeting = meeting();
  next->video_url = "file:///etc/passwd";
  // An address that doesn't lead to the web is not offered at all, so it can't be opened by
  // mistake.
  EXPECT_TRUE(show(club).find("meeting-facts").actions.empty());
  next->video_url = "https://meet.example/owls";
  show(club).act("meeting-facts", "Join video call");
  EXPECT_EQ(computer.desktop.asked.back(), "open https://meet.example/owls");

  window.press("Maybe, 0").press("Add to Calendar");
  EXPECT_TRUE(rest().has("Maybe, 1"));
  // The entry is a word followed by a path, so the path begins at the first slash.
  const std::string& asked = computer.desktop.asked.back();
  const std::filesystem::path file = asked.substr(asked.find('/'));
  EXPECT_TRUE(core::read_file(file, 1000).starts_with("BEGIN:VCALENDAR"));
  // The calendar file tells where and when the reader will be, so its directory is open to its
  // owner and to nobody else.
  EXPECT_EQ(status(file.parent_path()).permissions(), std::filesystem::perms::owner_all);
}

TEST_F(ClubScreen, AMeetingThatHasEndedIsNoLongerTheNextOne) {
  const core::Id club = reading(Role::member);
  auto& next = service.page(club).next_meeting = meeting();
  // Starts in one minute and lasts 30, so it is over 31 minutes from now. It must still be shown
  // after 30 minutes, and be gone after 33.
  next->starts_at = core::utc_text(computer.clock.unix_ms() / 1000 + 60), next->duration_minutes = 30;
  EXPECT_TRUE(show(club).has("Next meeting"));
  // The service already has no next meeting, but no event says so; the page has to notice by the
  // clock that the one it shows is over.
  next.reset();
  for (int minute = 0; minute < 30; ++minute) computer.wait(1min), rest();
  EXPECT_TRUE(rest().has("Next meeting"));
  for (int minute = 0; minute < 3; ++minute) computer.wait(1min), rest();
  EXPECT_FALSE(rest().has("Next meeting"));
}

// The menu item leads to the poll that has ended, with its votes and winner, and the new one is
// opened from there. Nothing of the result is skipped.
TEST_F(ClubScreen, OrganisersSeeHowThePollEndedAndOpenTheNext) {
  model::ClubPage& page = service.add("Night Owls", Role::owner);
  page.poll = {.id = id(800), .state = model::PollState::closed, .winner_nomination_id = id(801)};
  page.poll->nominations = {{.id = id(801), .work = {id(101), "Emma"}, .approvals = 3}};
  show(page.club.id).menu("Club actions").press("Open a Poll…");
  EXPECT_TRUE(says("The poll is closed") && says("Emma") && says("3 votes") && says("Winner"));
  window.sheet().press("Open a Poll");
  EXPECT_TRUE(says("Vote for every book"));
}

// The club's book is work 101; the page of book 1 shows the club and that of book 2 doesn't.
// Joining there must take the button away.
TEST_F(ClubScreen, AWorksPageShowsWhoReadsIt) {
  reading({});
  library.navigation.openBook(id(2));
  EXPECT_FALSE(says("Clubs Reading This"));
  library.navigation.openBook(id(1));
  EXPECT_TRUE(says("Clubs Reading This"));
  window.press("Join");
  EXPECT_FALSE(rest().has("Join"));
}

TEST_F(ClubScreen, NotificationsLeadIntoTheClub) {
  using enum model::NotificationKind;
  const core::Id club = reading(Role::owner), thread = service.page(club).threads[0].id;
  // Starts from the empty selection each time, so what is on top afterwards comes from this step
  // alone.
  const auto after = [&](const Action& step) { return library.navigation.goTo({}), step(), top(); };
  const auto opened = [&](model::NotificationKind kind, std::optional<core::Id> in) {
    const model::Notification item{.kind = kind, .club = model::ClubRef{club}, .club_thread_id = in};
    return after([&] { library.get<NotificationsModel>().open(item); });
  };
  // A new pick leads to the club even if a thread is named, and a reply without its thread falls
  // back to the club. The targets below are compared with what direct navigation opens, and an
  // unknown kind must open nothing.
  EXPECT_EQ(opened(club_pick, thread), "club/" + club.text());
  EXPECT_EQ(opened(club_reply, {}), "club/" + club.text());
  EXPECT_EQ(opened(club_mention, thread), after([&] { library.navigation.openClubThread(club, thread, ""); }));
  EXPECT_EQ(opened(club_join_request, {}), after([&] { library.navigation.openClubMembers(club); }));
  EXPECT_EQ(opened(unknown, {}), "");
}

TEST(ClubTimes, AMeetingIsToldInItsZoneAndInTheReaders) {
  // The clock may be written with 12 or 24 hours and the month before or after the day, depending
  // on the locale; either form will do.
  const auto holds = [](const std::string& text, const char* a, const char* b) {
    return text.contains(a) || text.contains(b);
  };
  model::ClubMeeting one = meeting();
  const MeetingTimeLabels far = meetingTimeLabels(one, "Asia/Tokyo");
  EXPECT_TRUE(far.start.starts_with("Sat") && holds(far.start, "6:00 PM · ", "18:00 · ")) << far.start;
  EXPECT_TRUE(far.local.value().starts_with("Sun") && holds(*far.local, "8:00 AM your time", "8:00 your time"));
  // Toronto's clock shows the same time as New York's, yet the reader's time is still given. It is
  // left out only when the zone is the same by name, as in the next line.
  EXPECT_EQ(meetingTimeLabels(one, "America/Toronto").local.value().substr(0, 3), "Sat") << "with clocks that agree";
  EXPECT_FALSE(meetingTimeLabels(one, one.time_zone).local);
  one.time_zone = "Mars/Olympus";
  // For a zone that isn't known the start is told in the reader's own zone, so it differs from
  // Tokyo's label only by the words "your time".
  EXPECT_EQ(meetingTimeLabels(one, "Asia/Tokyo").start + " your time", far.local);
  EXPECT_EQ(meetingTimeLabel("soon") + clubDayText("tbd"), "soontbd");
  EXPECT_TRUE(holds(clubDayText("2025-03-07"), "Mar 7", "7 Mar"));
  for (const char* loose : {"2025-3-7", "2025--03--07"}) EXPECT_EQ(clubDayText(loose), clubDayText("2025-03-07"));
  // Text that isn't exactly one real day comes back unchanged. Month 259 is here because it would
  // turn into 3, a valid month, if it were cut to eight bits.
  for (const char* none : {"2025-03", "2025-03-07T10:00", "2025-03-07-01", "2025-02-30", "2025-259-7"})
    EXPECT_EQ(clubDayText(none), none);
}

// The order of the members matters: current() is set to this object before the clients and the app
// are made, so that their calls already find it and their answers can be delivered late and in any
// order.
struct ClubCrossings : Late {
  support::TestLoop timers;
  const bool is_late = (current() = this);
  fakes::FakeClients fakes;
  fakes::FakeSurroundings computer{timers};
  AppModel root{fakes.clients(), computer.surroundings()};
  LibraryModel& library = *root.library.peek();
};

// Mixes the reader's actions, failures and late answers at random. In between screen and service
// may differ; once all answers are in and all waiting is over, they must say the same.
TEST_F(ClubCrossings, AtRestScreenAndServiceAgree) {
  ClubListModel& list = library.get<ClubListModel>();
  for (int round = 0; round < 300; ++round) {
    fakes.clubs.pages.clear();
    model::ClubPage& truth = fakes.clubs.add("Night Owls", Role::member);
    truth.next_meeting = meeting();
    // Another meeting in every round, so that an answer given for the last one can't pass for one
    // to this.
    truth.next_meeting->id = id(7000 + round);
    ClubPageModel page(library, truth.club.id);
    page.watch(), list.load(), answerAll();
    // Drawn once for the round. A round without failures allows the stricter check of the last
    // wish at the end; a round in which the reader stays changes switches, and the others leave
    // and join instead.
    const bool mayFail = below(2), stays = below(2);
    std::optional<model::Rsvp> wanted;
    for (int step = 0; step < 25; ++step) {
      // Failures are drawn anew at each step, one in five for each method, so a request may fail
      // and the next one succeed.
      fakes.library.errors.clear();
      for (const char* method : {"clubRsvp", "updateMyClubMembership", "leaveClub", "joinClub", "clubPage", "myClubs"})
        if (mayFail && below(5) == 0) fakes.library.errors[method] = outage;
      // Cases 0 to 5 are actions; 6, 7 and 8 deliver one answer. About a third of the steps thus
      // let the service catch up, and the rest pile up requests.
      switch (below(9)) {
        case 0: page.rsvp(*(wanted = model::Rsvp(below(3)))); break;
        case 1: stays ? page.set(Switch(below(3)), below(2)) : list.leave(truth.club); break;
        case 2: stays ? void() : list.join(truth.club.id); break;
        case 3: library.toasts.performAction(); break;
        case 4: library.toasts.dismiss(); break;
        case 5: page.load(false), list.load(); break;
        default: answerOne();
      }
    }
    fakes.library.errors.clear();
    // An answer can start a timer, and a timer can send another request, so answering and waiting
    // take turns several times.
    for (int i = 0; i < 4; ++i) answerAll(), computer.wait(120s);
    // After failures the screen may have missed a change; one load without errors must be enough
    // to put it right.
    if (mayFail) page.load(false), list.load();
    answerAll();

    ASSERT_EQ(list.mine().size(), truth.club.me ? 1 : 0);
    ASSERT_EQ(page.page->is_member, truth.club.me.has_value());
    ASSERT_FALSE(page.isJoining());
    // The checks below read the membership, which need not exist after a round of leaving and
    // joining.
    if (!stays) continue;
    ASSERT_EQ(page.nextMeeting()->my_rsvp, truth.next_meeting->my_rsvp);
    ASSERT_EQ(page.nextMeeting()->rsvps, truth.next_meeting->rsvps);
    // Without failures the last answer pressed must be the one that is stored, in whatever order
    // the replies came. If none was pressed, both are empty.
    ASSERT_TRUE(mayFail || truth.next_meeting->my_rsvp == wanted);
    ASSERT_EQ(page.isOn(Switch::notify), truth.club.me->notify);
    ASSERT_EQ(page.isOn(Switch::shareProgress), truth.club.me->share_progress);
    ASSERT_EQ(page.isOn(Switch::showMembership), truth.club.me->show_membership);
  }
}

}  // namespace
}  // namespace app
