// A club's people, its invitations and its log.
#include "app/ui/clubs/views.h"
#include "tests/app/ui/screen.h"
#include "tests/local/club_rights.h"

namespace app {
namespace {

using model::MemberState;
using Role = model::Role;

const core::CoreError away{core::ErrorCategory::unavailable, "Away."};

// Opens the whole library window on a club with an owner, a plain member and a moderator. Their
// handles form the row names used below, such as "member-plain".
struct ClubPeople : Screen {
  fakes::FakeClubClient& service = fakes.clubs;
  ClubsModel& clubs = library.get<ClubsModel>();
  const core::Id club = service.add("Night Owls", Role::owner).club.id;
  Probe window{LibraryWindow{root}, {1300, 1600}};

  ClubPeople() {
    service.members[club] = {{service.me, Role::owner}, {{"plain", "Paula"}}, {{"leader", "Leo"}, Role::moderator}};
  }
  // Settles several times, so that answers which start further requests are drawn too, and returns
  // the window so that calls can be chained.
  Probe& rest() { return settle(window), settle(window), settle(window), window; }
  Probe& showMembers() { return rest(), library.navigation.openClubMembers(club), rest(); }
  // Rests first, then looks only in the sheet if one is open. Text in the window behind an open
  // sheet is therefore not found.
  bool says(const std::string& text) { return (rest().hasSheet() ? window.sheet() : window).dump().contains(text); }
};

// Runs once for each standing in a shared table, which pairs a role and membership state with the
// rights that follow from them.
struct ClubMenus : ClubPeople, testing::WithParamInterface<support::ClubStanding> {};
INSTANTIATE_TEST_SUITE_P(, ClubMenus, testing::ValuesIn(support::club_standings()), testing::PrintToStringParamName());

TEST_P(ClubMenus, OfferWhatTheServiceAllows) {
  const support::ClubStanding& standing = GetParam();
  model::Club& card = service.page(club).club;
  card.visibility = standing.is_public ? model::ClubVisibility::public_ : model::ClubVisibility::private_;
  // A standing without a state means the reader has no membership at all, which is not the same as
  // a membership with a default role.
  card.me = standing.state ? std::optional(model::MyClubMembership{standing.role, *standing.state}) : std::nullopt;
  // Checks both ways: the item must be there with the right and must be missing without it.
  const auto expect = [&](const Probe::Menu& menu, const char* item, const char* right) {
    EXPECT_EQ(menu.has(item), standing.may.contains(right)) << item;
  };

  rest(), library.navigation.openClub(club);
  const Probe::Menu page = rest().menu("Club actions");
  for (const auto& [item, right] : {std::pair{"Members", "read"},
                                    {"Invite…", "invite"},
                                    {"Edit Club…", "edit"},
                                    {"Set Next Book…", "organise"},
                                    {"New Meeting…", "organise"},
                                    {"Open a Poll…", "organise"},
                                    {"Moderation Log", "log"},
                                    {"Delete Club", "delete"}})
    expect(page, item, right);
  // Without the right to read, the member list and the threads used below are out of reach.
  if (!standing.may.contains("read")) return;

  const Probe::Menu plain = showMembers().contextMenu("member-plain"), leader = window.contextMenu("member-leader");
  expect(plain, "Make Moderator", "promote"), expect(leader, "Make Member", "promote");
  expect(plain, "Make Owner…", "transfer");
  // Removing a moderator needs a right of its own, so the same two items are checked against a
  // different right on each row.
  for (const char* item : {"Remove from Club", "Ban…"})
    expect(plain, item, "remove member"), expect(leader, item, "remove moderator");
  // Whatever the standing, nobody can act on their own row beyond viewing the profile.
  EXPECT_EQ(window.contextMenu("member-me_me").titles(), std::vector<std::string>{"View Profile"});

  library.navigation.openClubThread(club, service.page(club).threads[0].id, "");
  expect(rest().menu("thread-more"), "Lock Thread", "lock");
  // The sheet is opened directly and not through the menu, so it has to check the rights itself.
  // Inviting readers and sharing a link are separate rights.
  openClubInvite(clubs, card);
  EXPECT_EQ(says("Invite readers"), standing.may.contains("invite"));
  EXPECT_EQ(says("Share Invite Link"), standing.may.contains("link"));
}

// A removed row disappears before the service has answered. If the service refuses, that row alone
// must return, without undoing what changed meanwhile.
TEST_F(ClubPeople, ARefusedRemovalPutsBackOnlyItsRowAndAnAcceptedOneCanBeUndone) {
  showMembers();
  fakes.library.errors["moderateClub"] = away;
  fakes.library.hold("moderateClub");
  window.contextMenu("member-plain").press("Remove from Club");
  // Nia joins while the removal is undecided. Putting back the old list as a whole would lose her,
  // and refreshing the list must not bring Paula back early.
  service.members[club].push_back({{"newcomer", "Nia"}});
  clubs.changed(club);
  EXPECT_TRUE(says("@newcomer") && !says("@plain"));
  fakes.library.release("moderateClub");
  loop.until([&] { return library.toasts.current.peek().has_value(); });
  EXPECT_TRUE(says("@newcomer") && says("@plain") && says("Couldn't remove Paula"));

  fakes.library.errors.clear();
  // The old message is dismissed first, so the next one can only come from the swipe.
  library.toasts.dismiss();
  rest().swipe("member-plain", -500);
  EXPECT_TRUE(says("Removed a member") && !says("@plain"));
  window.press("Undo");
  EXPECT_TRUE(says("@plain"));
}

TEST_F(ClubPeople, ABanAsksFirstAndOneOnALaterPageCanBeLifted) {
  // With three members to a page, the seven members fill more than two pages, so some of the
  // banned ones come only with later pages.
  fakes.social.page_size = 3;
  for (const char* handle : {"aaa", "bbb", "ccc"})
    service.members[club].push_back({{handle, handle}, {}, MemberState::banned});
  service.members[club].push_back({{"zed", "Zed"}, {}, MemberState::requested});
  showMembers().contextMenu("member-plain").press("Ban…");
  EXPECT_TRUE(says("Ban @plain?"));
  window.sheet().press("Cancel");
  // Cancelling must send nothing to the service, and its empty log shows that.
  EXPECT_TRUE(service.logs[club].empty());
  rest().contextMenu("member-plain").press("Ban…");
  rest().sheet().press("Ban");
  // Paula joins the three who were banned already, which makes 4, and lifting one ban below leaves
  // 3.
  EXPECT_EQ(rest().all("Unban").size(), 4u);
  EXPECT_TRUE(says("@ccc"));
  window.press("Unban").press("Approve");
  EXPECT_EQ(rest().all("Unban").size(), 3u);
  EXPECT_FALSE(says("Asking to join"));

  service.logs[club].back().member = {"plain", "Paula"};
  openClubModerationLog(clubs, club);
  EXPECT_TRUE(says("Banned a member · Paula") && says("Unbanned a member"));
}

TEST_F(ClubPeople, WhoAsksToJoinStaysInSightWhileTheServiceIsAway) {
  service.members[club].push_back({{"zed", "Zed"}, {}, MemberState::requested});
  showMembers();
  fakes.library.errors["clubMembers"] = away;
  clubs.changed(club);
  // The failed refresh must leave the request that was loaded before, or it would seem to have
  // been answered.
  EXPECT_TRUE(says("@zed"));
}

TEST_F(ClubPeople, AnInvitationThatFailsKeepsItsTextAndALinkThatStaysComesBack) {
  const std::string field = "@handle or name";
  rest(), openClubInvite(clubs, service.page(club).club);
  rest().sheet().type(field, "nobody");
  rest();
  EXPECT_TRUE(says("No readers match “nobody”"));
  fakes.library.errors["inviteToClub"] = away;
  // The text has spaces around and after the sign. After a failure the field must still hold it
  // exactly as typed, while the service later receives the bare handle "bo_b".
  rest().sheet().type(field, " @ bo_b ").submit(field);
  rest().close();
  EXPECT_EQ(rest().sheet().find(field).value, " @ bo_b ");
  fakes.library.errors.clear();
  window.sheet().submit(field);
  EXPECT_EQ(rest().sheet().find(field).value, "");
  EXPECT_EQ(service.members[club].back().member.handle, "bo_b");

  window.sheet().press("Share Invite Link");
  rest().sheet().press("Copy Link");
  const std::string row = "…" + service.links[club].at(0).token_suffix + ", 0 uses · by Me";
  fakes.library.errors["revokeClubInviteLink"] = away;
  // The link stays valid when the call fails, so its row must be back in the list, and the retry
  // then removes it for good.
  rest().sheet().contextMenu(row).press("Revoke Link");
  EXPECT_TRUE(says(row));
  fakes.library.errors.clear();
  window.sheet().press("Retry");
  EXPECT_FALSE(says(row));
  EXPECT_TRUE(service.links[club].empty());
}

// Return picks a reader by the name typed. "Sarah" is the start of one reader's name and, apart
// from its capital, another's handle, so it must invite nobody, while "Sarah Miller" fits one
// reader in full.
TEST_F(ClubPeople, ReturnInvitesWhoWasFoundAndNobodyWhoseHandleIsLikeAName) {
  const std::string field = "@handle or name";
  for (const auto& [handle, name] : {std::pair{"sarah", "Someone"}, {"sarah_m", "Sarah Miller"}})
    fakes.social.profiles[handle] = {.handle = handle, .display_name = name};
  rest(), openClubInvite(clubs, service.page(club).club);
  const std::size_t before = service.members[club].size();
  rest().sheet().type(field, "Sarah");
  rest().sheet().submit(field);
  // The comma lets the window rest before the members are counted, so a mistaken invitation would
  // have had time to arrive.
  EXPECT_EQ((rest(), service.members[club].size()), before);
  rest().sheet().type(field, "Sarah Miller");
  rest().sheet().submit(field);
  rest();
  EXPECT_EQ(service.members[club].back().member.handle, "sarah_m");
}

}  // namespace
}  // namespace app
