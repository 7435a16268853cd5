/*
 * Tests clubs at a local service from two sides: through the typed clients of ann and bob, and
 * through raw requests where the status itself matters. A test first founds a club or takes one
 * from the sample world, which sets club and path; page, posts and link build on these. Others
 * then come in by link or by joining, and the outcome is read back through whichever reader it
 * concerns. Expiry, purging and the change of books are reached by advancing the shared clock.
 */
#include "core/interface/clubs.h"

#include <cmath>
#include <random>

#include "core/model/social/inbox.h"
#include "core/model/timeline/feed.h"
#include "local/sample/books.h"
#include "local/sample/catalog.h"
#include "tests/local/club_rights.h"
#include "tests/local/community.h"
#include "tests/support/seed.h"

namespace {

using support::work;
using namespace model;
using namespace std::chrono_literals;
using Texts = std::vector<std::string>;

struct LocalClubs : support::Readers {
  interface::ClubClient &anns = *ann.clients.clubs, &bobs = *bob.clients.clubs;
  Id club;
  std::string path;

  // ann creates the club and so owns it. A second call replaces club and path, and the helpers
  // then speak of the new club.
  void found(ClubForm form = {.name = "Night Owls"}) {
    club = get(anns.createClub(std::move(form))).id;
    path = "/clubs/" + club.text();
  }
  // Makes a new link at each call, without limits unless some are given.
  std::string link(CreateClubInviteLink limits = {}) { return get(anns.createClubInviteLink(club, "", limits)).url; }
  // A link lets bob in whether the club is private or public.
  void found_for_two() { found(), get(bobs.joinClubByLink(link())); }
  template <class Record>
  Record read(const Reader& reader, const std::string& what) {
    // send gives a parsed value but body_of takes text, so the body is encoded once more before it
    // is read as a Record.
    return local::body_of<Record>(json::encode(send(reader, "GET", what).body));
  }
  ClubPage page(const Reader& reader) { return read<ClubPage>(reader, path); }
  // Asks for ann's page at each call, so it works while bob is shut out but needs ann to see the
  // club. The first thread is the general one, which keeps its place when a book brings threads of
  // its own.
  std::string posts() { return "/club-threads/" + page(ann).threads.at(0).id.text() + "/posts"; }
  // The texts come newest first, in the order the service gives them.
  Texts inbox(const Reader& reader) {
    Texts texts;
    for (const Notification& each : read<NotificationPage>(reader, "/me/notifications").items)
      texts.push_back(each.text);
    return texts;
  }
  // What target names depends on the action: a handle for members, an id for posts and threads.
  void moderate(ClubModAction action, const std::string& target) { get(anns.moderateClub(club, action, target, "")); }
  ClubScheduleInput schedule(std::uint32_t sections, SectionMode mode = SectionMode::percent) {
    // sections must be a number that default_schedule can divide these 28 days into, since its
    // result is dereferenced.
    return {"2030-01-01", "2030-01-29", mode, *default_schedule("2030-01-01", "2030-01-29", sections, mode)};
  }
};

TEST_F(LocalClubs, TheExportHasOnesClubsAndPostsAlsoAfterLeaving) {
  found_for_two();
  send(ann, "POST", posts(), R"({"body":"By Ann"})");
  send(bob, "POST", posts(), R"({"body":"By Bob"})");
  // Searches the whole export as text, so the words must be ones that could come from nothing else
  // in it.
  const auto exported = [&](const char* words) {
    return json::encode(send(bob, "GET", "/me/export").body).contains(words);
  };
  EXPECT_TRUE(exported("Night Owls"));
  const auto meeting = get(anns.createClubMeeting(club, {"2030-03-07T18:00:00Z", 60, "UTC", "Library", "", ""}));
  // A meeting enters bob's export through his answer to it; being a member of its club is not
  // enough.
  EXPECT_FALSE(exported(meeting.id.text().c_str()));
  get(bobs.clubRsvp(club, meeting.id, model::Rsvp::yes));
  EXPECT_TRUE(exported(meeting.id.text().c_str()));
  get(bobs.leaveClub(club));
  // After he left, the club's name is gone from all of the export, so his remaining post must not
  // bring it along.
  EXPECT_FALSE(exported("Night Owls"));
  EXPECT_TRUE(exported("By Bob"));
  EXPECT_FALSE(exported("By Ann"));
}

TEST_F(LocalClubs, WhatIsMadeOnceMoreAfterALostAnswerIsThereOnce) {
  found_for_two();
  const model::ClubMeetingForm form{"2030-03-07T18:00:00Z", {}, "UTC", " Library"};
  const Id made = get(anns.createClubMeeting(club, form)).id;
  // The last argument marks a repeat: the service looks for the same meeting and gives back its
  // id. After the cancellation nothing is left to find, so the same call makes a new one.
  EXPECT_EQ(get(anns.createClubMeeting(club, form, true)).id, made);
  get(anns.cancelClubMeeting(made));
  EXPECT_NE(get(anns.createClubMeeting(club, form, true)).id, made);

  // attempt tells a repeat from a second wish. Ids of a meeting and of the club serve below just
  // as two different values.
  const auto buddies = [&](const Id& attempt) {
    return get(anns.startBuddyRead(work("Emma"), "Emma", "bob", "2030-01-01", attempt)).club_id;
  };
  const Id first = buddies(made);
  EXPECT_EQ(buddies(made), first);
  EXPECT_NE(buddies(club), first);
}

struct ClubRights : LocalClubs, testing::WithParamInterface<support::ClubStanding> {};
// Makes one test of each row of the table, named after the standing.
INSTANTIATE_TEST_SUITE_P(, ClubRights, testing::ValuesIn(support::club_standings()), testing::PrintToStringParamName());

TEST_P(ClubRights, TheServiceRefusesAllElse) {
  // The names are bound in the order of ClubStanding's fields, so reordering those changes what is
  // tested here.
  const auto& [name, is_public, state, role, may] = GetParam();
  found({.name = "Night Owls", .visibility = is_public ? ClubVisibility::public_ : ClubVisibility::private_});
  // These two are there to be acted upon: plain as an ordinary member, leader as a moderator,
  // whose removal is a right of its own.
  Reader plain(*this, "plain"), leader(*this, "leader");
  for (Reader* other : {&plain, &leader}) {
    make_profile(*other, AccountVisibility::public_);
    get(other->clients.clubs->joinClubByLink(link()));
  }
  get(anns.setClubRole(club, "leader", Role::moderator));
  if (state == MemberState::invited) get(anns.inviteToClub(club, "bob"));
  if (state == MemberState::requested) get(bobs.joinClub(club));
  // Somebody banned has to be a member first, so both states pass through the link. The roles
  // below are likewise given after joining.
  if (state == MemberState::active || state == MemberState::banned) get(bobs.joinClubByLink(link()));
  if (state == MemberState::banned) moderate(ClubModAction::ban_member, "bob");
  if (role == Role::moderator) get(anns.setClubRole(club, "bob", role));
  if (role == Role::owner) get(anns.transferClub(club, "bob"));

  // The order matters, as all requests go to one club: plain's role is set before plain is
  // removed, deletion is followed by restoring, and the transfer comes last because it takes the
  // owner's rights from bob. Paths and bodies are built before the first request is sent, so the
  // thread ids are known while the club is still untouched.
  const struct {
    const char *right, *method;
    std::string path, body = "";
  } requests[] = {
      {"see", "GET", path},
      {"read", "GET", path + "/members"},
      {"read", "GET", posts()},
      {"post", "POST", posts(), R"({"body":"Hello"})"},
      {"invite", "POST", path + "/invites", R"({"handle":"lou"})"},
      {"link", "POST", path + "/invite-links", "{}"},
      {"link", "GET", path + "/invite-links"},
      {"edit", "PATCH", path, R"({"name":"Larks"})"},
      {"organise", "POST", path + "/poll", "{}"},
      {"organise", "POST", path + "/picks", json::encode(CreateClubPick{work("Emma"), {}, {}, schedule(2)})},
      {"organise", "POST", path + "/meetings", R"({"starts_at":"2030-01-01T18:00:00Z","time_zone":"UTC"})"},
      {"log", "GET", path + "/moderation/log"},
      {"log", "GET", path + "/members?state=banned"},
      {"lock", "POST", path + "/moderation",
       json::encode(ClubModeration{ClubModAction::lock_thread, {}, page(ann).threads[0].id})},
      {"promote", "PATCH", path + "/members/plain", R"({"role":"member"})"},
      {"remove member", "POST", path + "/moderation", R"({"action":"remove_member","handle":"plain"})"},
      {"remove moderator", "POST", path + "/moderation", R"({"action":"ban_member","handle":"leader"})"},
      {"delete", "DELETE", path},
      {"delete", "POST", path + "/restore"},
      {"transfer", "POST", path + "/transfer", R"({"handle":"ann"})"}};
  for (const auto& request : requests) {
    const int status = send(bob, request.method, request.path, request.body).status;
    // Any success counts as 200, such as 201 or 204. A refusal is 403 for those who may see the
    // club and 404 for the rest, who thus don't learn that it exists: inviting gives a member of
    // the private club 403 and a stranger 404.
    EXPECT_EQ(status < 300 ? 200 : status, may.contains(request.right) ? 200
                                           : may.contains("see")       ? 403
                                                                       : 404)
        << request.method << ' ' << request.path;
  }
  // Asked after the requests, when a former owner has handed the club to ann but still reads as a
  // member. Those who may see but not read get the page with no threads on it.
  if (may.contains("see")) { EXPECT_EQ(page(bob).threads.empty(), !may.contains("read")); }
}

TEST_F(LocalClubs, TheSampleClubIsFoundJoinedAndReadAsFarAsOneHasCome) {
  send(ann, "PUT", "/users/mira_reads/follow");
  const DiscoveredClub found = get(anns.searchClubs("conan doyle", {})).items.at(0);
  EXPECT_EQ(found.matched, ClubMatch::author);
  EXPECT_EQ(get(anns.workClubs(work("The Sign of the Four"))).items.size(), 1u);
  // Does for the sample club what found does for a new one; the local variable hides that method
  // here.
  club = found.club.id, path = found.club.path;
  EXPECT_EQ(get(anns.joinClub(club)).result, JoinResult::joined);

  // Fetches the page anew at each call, so it counts what the latest mark has opened.
  const auto unlocked = [&] { return std::ranges::count(page(ann).threads, true, &ClubThread::unlocked); };
  const ClubPage first = page(ann);
  EXPECT_TRUE(first.poll && first.next_meeting);
  EXPECT_EQ(std::ranges::count(first.threads, 0u, &ClubThread::post_count), 0);
  EXPECT_EQ(unlocked(), 1);
  get(anns.markClubSectionRead(club, first.pick->id, 1));
  // Sections are counted from 0. Marking 1 opens the first two parts beside the general thread, 1
  // + 2 = 3; marking 3, the last, opens all four and the book's own, 1 + 4 + 1 = 6.
  EXPECT_EQ(unlocked(), 3);
  get(anns.markClubSectionRead(club, first.pick->id, 3));
  EXPECT_EQ(unlocked(), 6) << "also the thread about the whole book";
  // The one more is ann, whose progress appears once she has marked a section. When she stops
  // sharing, the list must equal the one from before.
  EXPECT_EQ(page(ann).progress.size(), first.progress.size() + 1);
  get(anns.updateMyClubMembership(club, {.share_progress = false}));
  EXPECT_EQ(page(ann).progress, first.progress);

  std::vector<std::size_t> sizes;
  Texts times;
  // The empty cursor asks for the first page, and sizes.empty() lets that pass happen; afterwards
  // the loop goes on while there is a next cursor. 49 posts come as 20 + 20 + 9.
  for (Cursor cursor; sizes.empty() || cursor;) {
    const ClubThreadData part = get(anns.clubThread(club, first.threads[0].id, cursor));
    for (const ClubPost& post : part.posts) times.push_back(post.created_at);
    sizes.push_back(part.posts.size()), cursor = part.next_cursor;
  }
  EXPECT_EQ(sizes, (std::vector<std::size_t>{20, 20, 9}));
  // Checked over all pages together, so a page out of place would show as well as a post within
  // one.
  EXPECT_TRUE(std::ranges::is_sorted(times));
  EXPECT_TRUE(std::ranges::any_of(read<Page<FeedItem>>(ann, "/feed/all").items, [](const FeedItem& item) {
    return std::holds_alternative<ClubPostsItem>(item.kind);
  }));
}

TEST_F(LocalClubs, TheSampleClubFollowsWhoReadsTheSampleBook) {
  std::vector<double> read{0};  // up to the end of each chapter
  for (const local::sample::Chapter& chapter : local::sample::chapters_of("The Sign of the Four")) {
    // Each chapter starts from the sum so far, so read[n] holds the bytes of the first n chapters
    // and read[0] stays 0.
    read.push_back(read.back());
    for (const std::string& paragraph : chapter.paragraphs) read.back() += double(paragraph.size());
  }
  path = get(anns.searchClubs("The Lamplighters", {})).items.at(0).club.path;
  send(ann, "POST", path + "/join");
  const auto sections = page(ann).pick.value().sections;
  // Stops the test here if the number is wrong, since the loop takes three chapters for each
  // section.
  ASSERT_EQ(sections.size(), 4u);
  // Section i ends with chapter 3 * (i + 1): the first with read[3], the fourth with read[12]. The
  // share is rounded down, so 2379 of 10000 bytes would give 23. Both sides count bytes, not
  // letters.
  for (std::size_t i = 0; i < sections.size(); ++i)
    EXPECT_EQ(sections[i].end_percent, std::floor(100 * read.at(3 * (i + 1)) / read.back())) << sections[i].label;
}

// bob joins between the two pages, which would shift them if they went by position. The cursor
// must carry on after the last member shown.
TEST_F(LocalClubs, PagesOfMembersLoseNoneWhoWereThereWhileOthersJoin) {
  path = get(anns.searchClubs("The Lamplighters", {})).items.at(0).club.path;
  send(ann, "POST", path + "/join");
  const std::size_t all = page(ann).club.member_count;
  const Answer first = send(ann, "GET", path + "/members?limit=3");
  send(bob, "POST", path + "/join");
  // Without a limit of its own this page must hold everybody who is left, so the sample club has
  // to fit into it and the first three.
  const Answer rest = send(ann, "GET", path + "/members?cursor=" + *first.body["next_cursor"].text());
  std::set<std::string> handles;
  for (const Answer* part : {&first, &rest})
    for (const json::Value& row : *part->body["items"].list())
      if (const std::string* const handle = row["member"]["handle"].text()) handles.insert(*handle);
  // Whether bob shows up is left open, so he is taken out before counting. The set drops repeats,
  // so the size shows just whether someone is missing.
  handles.erase("bob");
  EXPECT_EQ(handles.size(), all);
}

TEST_F(LocalClubs, ALinkEndsWhenItIsUsedUpRevokedOrOldAndAFullClubTakesNobody) {
  found({.name = "Two of Us", .member_cap = 2});
  EXPECT_TRUE(get(bobs.searchClubs("Two of Us", {})).items.empty());
  // Takes the url's last part with its slash, so a url ending in /abc is posted to
  // /club-links/abc. It goes past the client because the status is what counts.
  const auto status = [&](const Reader& reader, const std::string& url) {
    return send(reader, "POST", "/club-links" + url.substr(url.rfind('/'))).status;
  };
  // revoked is made last, and the list has the newest link first, so at(0) in the next line is
  // this one.
  const std::string once = link({.max_uses = 1}), brief = link({.expires_in_days = 1}), revoked = link();
  get(anns.revokeClubInviteLink(club, get(anns.clubInviteLinks(club)).at(0).id));
  EXPECT_EQ(status(bob, revoked), 404);
  // Looking doesn't use the link up: bob still joins by it in the next step.
  EXPECT_EQ(get(bobs.previewClubLink(once)).name, "Two of Us");
  EXPECT_EQ(status(bob, once), 200);
  Reader cat(*this, "cat");
  make_profile(cat, AccountVisibility::public_);
  // ann and bob fill the cap of 2, yet the used link gives 404: the link is judged before the room
  // in the club. brief is still good, so it gets as far as the full club and gives 409.
  EXPECT_EQ(status(cat, once), 404);
  EXPECT_EQ(status(cat, brief), 409);
  moderate(ClubModAction::ban_member, "bob");
  // The link is the same one that was good for cat a moment ago, so the 404 comes from bob's ban.
  EXPECT_EQ(status(bob, brief), 404);
  clock.advance(25h);
  // 25 hours pass the link's one day, and cat's answer changes from 409 to 404.
  EXPECT_EQ(status(cat, brief), 404);
}

TEST_F(LocalClubs, ARepeatedPostGetsItsFirstAnswerAlsoWhenItsAuthorWasBannedMeanwhile) {
  found_for_two();
  const auto post = [&](const char* key) {
    return send(bob, "POST", posts(), R"({"body":"Look, @ann"})", {{"Idempotency-Key", key}});
  };
  const Answer first = post("one");
  moderate(ClubModAction::lock_thread, page(ann).threads[0].id.text());
  // A new key is a new post and meets the lock.
  EXPECT_EQ(post("two").status, 403);
  moderate(ClubModAction::ban_member, "bob");
  // The key is known, so the first answer comes back although the thread is locked and bob is
  // banned. Nothing is done again: the thread has one post and ann was told once.
  EXPECT_EQ(post("one").body, first.body);
  EXPECT_EQ(page(ann).threads[0].post_count, 1u);
  EXPECT_EQ(inbox(ann), Texts{"Zoë bob mentioned you in Night Owls"});
}

TEST_F(LocalClubs, WhoMutesAMemberNeitherReadsTheirPostsNorHearsOfThem) {
  found_for_two();
  // The first round writes a post while bob isn't muted, the second one while he is. Then both are
  // hidden from ann, also the one she could read before.
  for (const bool is_muted : {false, true}) {
    get(ann.clients.social->setMuted("bob", is_muted));
    send(bob, "POST", posts(), R"({"body":"Look, @ann"})");
    const auto page = read<ClubPostPage>(ann, posts());
    EXPECT_EQ(page.items.size(), is_muted ? 0u : 1u);
    // The count has to leave out the same posts as the list, or ann could tell from it that
    // something is hidden.
    EXPECT_EQ(page.thread.post_count, page.items.size());
  }
  // The one notice is from the first round; muting neither takes it back nor lets the second
  // through.
  EXPECT_EQ(inbox(ann).size(), 1u);
  EXPECT_EQ(read<ClubPostPage>(bob, posts()).items.size(), 2u);
}

TEST_F(LocalClubs, WhatModeratorsDoCanBeTakenBackAndStandsInTheLog) {
  found_for_two();
  // Sent raw because the answer's id is needed to moderate this post.
  const std::string post = *send(ann, "POST", posts(), R"({"body":"The butler did it"})").body["id"].text();
  moderate(ClubModAction::hide_post, post);
  // A hidden post keeps its place in the list and loses its words, which is why at(0) still finds
  // it.
  EXPECT_EQ(read<ClubPostPage>(bob, posts()).items.at(0).body, "");
  moderate(ClubModAction::restore_post, post);
  EXPECT_EQ(read<ClubPostPage>(bob, posts()).items.at(0).body, "The butler did it");
  get(anns.setClubRole(club, "bob", Role::moderator));
  moderate(ClubModAction::remove_member, "bob");
  EXPECT_EQ(send(bob, "GET", path).status, 404);
  moderate(ClubModAction::restore_member, "bob");
  // He returns with the role he had when he was removed, and needs it to read the log below.
  EXPECT_EQ(page(bob).club.me->role, Role::moderator);
  std::vector<ClubModAction> log;
  for (const auto& entry : get(bobs.clubModerationLog(club, {})).items) log.push_back(entry.action);
  using enum ClubModAction;
  // Newest first. The change of bob's role is not among the entries.
  EXPECT_EQ(log, (std::vector{restore_member, remove_member, restore_post, hide_post}));
}

TEST_F(LocalClubs, AnEditNeedsTheNewestTagAndADeletedClubWaitsAMonth) {
  found_for_two();
  const auto tag = get(anns.clubPage(club, "2030-01-01", {})).etag;
  get(anns.updateClub(club, {.name = "Larks"}, tag.value()));
  // The update above was made with this tag and gave the club a new one, so a second edit with the
  // old tag fails with 412 and the name stays Larks.
  EXPECT_EQ(send(ann, "PATCH", path, R"({"name":"Wrens"})", {{"If-Match", *tag}}).status, 412);
  // The owner can't leave a club; it has to be handed over or deleted.
  EXPECT_EQ(send(ann, "DELETE", path + "/membership").status, 409);
  get(anns.deleteClub(club));
  EXPECT_EQ(send(bob, "GET", path).status, 404);
  EXPECT_TRUE(get(bobs.myClubs({})).items.empty());
  EXPECT_EQ(get(anns.restoreClub(club)).name, "Larks");
  // Restoring brings the members back too: bob needn't join again.
  EXPECT_EQ(get(bobs.myClubs({})).items.size(), 1u);
  EXPECT_TRUE(get(anns.deleteClub(club)).purge_after);
  clock.advance(31 * 24h);
  // 31 days are past the time for restoring, so the club is now unknown even to its owner.
  EXPECT_EQ(send(ann, "POST", path + "/restore").status, 404);
}

TEST_F(LocalClubs, TheClubOfAReaderWhoseAccountEndsGoesToAnotherMember) {
  found_for_two();
  send(ann, "POST", posts(), R"({"body":"Farewell"})");
  send(ann, "POST", "/me/deletion");
  clock.advance(31 * 24h);
  // Asked as bob, since ann's account has ended by now. He is the one member left, so the club
  // falls to him, and her post is gone with her.
  EXPECT_EQ(page(bob).club.owner.handle, "bob");
  EXPECT_EQ(page(bob).threads.at(0).post_count, 0u);
}

TEST_F(LocalClubs, ThePollsWinnerBecomesTheBookAndAMeetingGoesIntoCalendars) {
  found_for_two();
  const Id poll = get(anns.openClubPoll(club, {}, {})).id;
  // Emma is nominated first, so nominations[0] below is Emma, with one vote from each of the two
  // readers.
  const Id emma = get(bobs.nominateForClubPoll(club, poll, work("Emma"), "", {})).nominations.at(0).id;
  get(anns.nominateForClubPoll(club, poll, work("Persuasion"), "", {}));
  get(bobs.setClubVotes(club, poll, {emma}, {}));
  EXPECT_EQ(get(anns.setClubVotes(club, poll, {emma}, {})).nominations[0].approvals, 2u);
  get(anns.closeClubPoll(club, poll, {emma, {}, schedule(3)}, {}));
  // The general thread, three parts and the one about the whole book: 1 + 3 + 1 = 5.
  EXPECT_EQ(page(bob).threads.size(), 5u);
  EXPECT_FALSE(page(bob).poll);

  // Holds what a calendar file must escape, and then 40 letters of three bytes, 120 in all, so the
  // line must be folded at 75 bytes without cutting a letter in two.
  std::string note = "a, b; c\n";
  for (int i = 0; i < 40; ++i) note += "読";
  const Id meeting =
      get(anns.createClubMeeting(club, {"2030-03-01T18:00:00-05:00", 90, "America/New_York", "", "", note})).id;
  EXPECT_EQ(get(bobs.clubRsvp(club, meeting, Rsvp::maybe)).rsvps, (RsvpCounts{0, 1, 0}));
  const std::string text = get(bobs.clubMeetingICS(meeting));  // the client takes nothing but whole letters
  // 18:00 at five hours behind UTC is 23:00 UTC, and 90 minutes later it is 00:30 of the next day.
  EXPECT_TRUE(text.contains("DTSTART:20300301T230000Z\r\nDTEND:20300302T003000Z\r\n")) << text;
  EXPECT_TRUE(text.contains("DESCRIPTION:a\\, b\\; c\\n読") && text.contains("読\r\n 読")) << text;
  EXPECT_EQ(inbox(bob), (Texts{"Zoë ann scheduled a meeting of Night Owls", "Zoë ann picked Emma for Night Owls"}));
}

TEST_F(LocalClubs, APlannedBookBeginsOnceTheTimeOfTheLastIsOver) {
  found();
  const auto plan = [&](const char* title) {  // as the form stands: four weeks from today on
    const core::Day today = core::local_day(clock.unix_ms());
    const std::string start = core::day_text(today), end = core::day_text(today + std::chrono::weeks(4));
    const auto mode = SectionMode::chapters;
    get(anns.createClubPick(club, {work(title), {}, {}, {start, end, mode, *default_schedule(start, end, 4, mode)}}));
  };
  const auto current = [&] { return page(ann).pick.value().work.title; };
  // Emma runs from day 0 to day 28. Persuasion is planned on day 20 and has to wait; on day 29
  // Emma's time is over and it takes its place.
  plan("Emma");
  send(ann, "POST", "/club-threads/" + page(ann).threads.at(1).id.text() + "/posts", R"({"body":"So matchless"})");
  clock.advance(20 * 24h);
  plan("Persuasion");
  EXPECT_EQ(current(), "Emma");
  clock.advance(9 * 24h);
  EXPECT_EQ(current(), "Persuasion");
  Texts titles;
  for (const ClubThread& thread : page(ann).threads) titles.push_back(thread.title);
  // Of Emma's threads the one with a post stays, moved to the end and marked with its title. Those
  // without posts are gone, and Persuasion has its own four parts.
  EXPECT_EQ(titles, (Texts{"General", "Part 1", "Part 2", "Part 3", "Part 4", "Persuasion", "Part 1 · Emma"}));
  clock.advance(20 * 24h);
  // This is day 49, and Persuasion ended on day 48, so the new book begins at once and nothing is
  // left waiting.
  plan("Frankenstein");
  EXPECT_EQ(current(), "Frankenstein");
  EXPECT_TRUE(page(ann).upcoming.empty());
}

TEST_F(LocalClubs, ADiscussionOpensNoEarlierThanItsPostsWereWrittenFor) {
  for (const SectionMode mode : {SectionMode::percent, SectionMode::chapters}) {
    found();
    const auto pick = get(anns.createClubPick(club, {work("Emma"), {}, {}, schedule(4, mode)}));
    // Takes the result without get, because a refusal is one of the expected outcomes.
    const auto divide = [&](std::uint32_t parts) {
      return loop.result(anns.updateClubPick(club, pick.id, {{}, schedule(parts, mode)})).has_value();
    };
    EXPECT_TRUE(divide(5) && divide(4));
    // The thread's id is from the pick as first made, so it must have lasted through the divisions
    // into five and back into four.
    send(ann, "POST", "/club-threads/" + pick.sections[3].thread_id.text() + "/posts", R"({"body":"She marries him"})");
    // The post was written for readers who finished the book. The fourth of five parts would end
    // earlier, at 80 percent if they were even, and would show it too soon. Four parts again leave
    // the end where it is.
    EXPECT_FALSE(divide(5));  // where the fourth ends before the book
    EXPECT_EQ(page(ann).pick->sections.size(), 4u);
    EXPECT_TRUE(divide(4));
  }
}

TEST_F(LocalClubs, WhatPassesTheCheckOfAFormIsAccepted) {
  found();
  const Id thread = page(ann).threads[0].id, poll = get(anns.openClubPoll(club, {}, {})).id;
  const Id meeting = get(anns.createClubMeeting(club, {"2030-01-01T18:00:00Z", {}, "UTC"})).id;
  // The same seed gives the same forms again, so a failure can be repeated with it.
  std::mt19937 random(support::seed());
  // The list must not be empty, as its size is the divisor. The choice is returned by value
  // because the list ends with the call.
  const auto one_of = [&]<class T>(std::initializer_list<T> all) { return all.begin()[random() % all.size()]; };
  // Joins 0 to 3 pieces, so the text may be empty or reach 3 * 280 = 840 letters, and blanks, line
  // breaks, marks and joined signs meet in changing orders.
  const auto text = [&] {
    std::string made;
    for (int parts = random() % 4; parts > 0; --parts)
      made += one_of({std::string("a"),
                      {" "},
                      {"\n"},
                      {"\r\n"},
                      {"\t"},
                      {"**"},
                      {"||x||"},
                      {"@bob "},
                      {"قراءة"},
                      {"👩‍👩‍👧"},
                      {"\\\""},
                      std::string(79, 'w'),
                      std::string(120, 'x'),
                      std::string(280, 'y')});
    return made;
  };
  std::map<std::string, int> accepted;
  // Holds in one direction: what the form's own check lets through, the service must accept. What
  // the check refuses is skipped and never sent, which is why call is a function and not a
  // finished request.
  const auto expect_accepted = [&](const char* form, const auto& checked, const auto& call) {
    if (!checked) return;
    const auto answer = loop.result(call());
    // gtest evaluates the message just when the expectation fails, so error() isn't asked of a
    // good answer.
    EXPECT_TRUE(answer) << form << ": " << answer.error().message;
    ++accepted[form];
  };
  for (int round = 0; round < 25; ++round) {
    SCOPED_TRACE(round);
    const ClubForm settings{text(),
                            text(),
                            one_of({"", " ", "📚", "🇨🇱"}),
                            one_of({ClubVisibility::private_, ClubVisibility::public_}),
                            {},
                            one_of({2u, 1000u})};
    expect_accepted("club", clean_club_form(settings), [&] { return anns.updateClub(club, settings, {}); });
    const ClubMeetingForm plan{one_of({"1970-01-01T00:00:00Z", " 2030-10-27T02:30:00.5+02:00"}),
                               one_of({15u, 720u}),
                               one_of({"GMT", " Etc/GMT+5 "}),
                               text(),
                               one_of({"", " HTTP://x "}),
                               text()};
    expect_accepted("meeting", clean_meeting_form(plan), [&] { return anns.updateClubMeeting(club, meeting, plan); });
    CreateClubPick pick{work("Emma"), {}, {}, schedule(one_of({1u, 3u, 3u, 52u}))};
    pick.schedule.sections[0].label = text();
    expect_accepted("schedule", clean_schedule_form(pick.schedule), [&] { return anns.createClubPick(club, pick); });
    const std::string note = text();
    expect_accepted("note", clean_nomination_note(note),
                    [&] { return anns.nominateForClubPoll(club, poll, work("Emma"), note, {}); });
    const ClubPoll now = page(ann).poll.value();
    // The next round nominates Emma again, so this round's nomination is taken out first.
    for (const ClubNomination& each : now.nominations) get(anns.withdrawClubNomination(club, poll, each.id, {}));
    const ClubPostInput post{text(), {}, random() % 2 ? std::optional(ClubQuoteDraft{text(), text()}) : std::nullopt};
    expect_accepted("post", clean_post(post, 0),
                    [&] { return anns.postToClubThread(club, thread, post, {"ann", "Ann"}); });
  }
  // Each accepted post must be there exactly once; a lost or doubled one would change the count.
  EXPECT_EQ(int(page(ann).threads[0].post_count), accepted["post"]);
  // A form that was refused in all 25 rounds would have tested nothing, so each must have passed
  // at least once.
  for (const char* form : {"club", "meeting", "schedule", "note", "post"}) EXPECT_GT(accepted[form], 0) << form;
}

}  // namespace
