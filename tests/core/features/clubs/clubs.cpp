/*
 * Runs the club client against a scripted service and checks the requests it sends, the words it
 * gives for refusals, and what it keeps in the account's folder and cache. A test scripts answers
 * by request line, runs a call to its end on the loop, then compares its result or the log from
 * seen(). Reading that log empties it, so a check covers what was sent since the last reading. The
 * later tests carry reading progress, drafts and queued posts over several calls, where a failed
 * request leaves something for the next call to finish, so their steps can't be reordered.
 */
#include "core/interface/clubs.h"

#include <cmath>

#include "core/base/files.h"
#include "core/interface/live.h"
#include "core/interface/reading.h"
#include "core/model/social/pages.h"
#include "core/sync/edits.h"
#include "core/sync/locator.h"
#include "core/sync/op.h"
#include "core/sync/reading.h"
#include "tests/core/features/scripted_desk.h"
#include "tests/support/repeated.h"

namespace features {
namespace {

using core::Id;
using support::Visit;

// Fixed ids let whole requests be written out as text. These constants are set up in the order
// they stand in, so one and two must come before the ids and paths built from them.
const std::string one = "01900000-0000-7000-8000-000000000001", two = "01900000-0000-7000-8000-000000000002";
const Id club = Id::parse(one), other = Id::parse(two);
const std::string at = "/v1/social/clubs/" + one, post_request = "POST /v1/social/club-threads/" + two + "/posts";

struct Clubs : testing::Test, support::ScriptedDesk {
  interface::ClubClient& clubs = *clients.clubs;
  // The club as the service tells it. Tests that change it hand it to answer again afterwards.
  model::ClubPage page{{.id = club, .me = model::MyClubMembership{.share_progress = true}}};
  // Guarded because the service's handlers run beside the test: one further down blocks in
  // wait_until_closed while the test goes on.
  core::Guarded<std::vector<std::string>> keys;  // of the posts that came

  template <class T>
  T get(core::Call<T> call) {
    // For calls that have to succeed, since value() needs a result. An expected refusal is read
    // with failure instead.
    return loop.result(std::move(call)).value();
  }
  template <class T>
  void sends(core::Call<T> call, const std::string& requests) {
    // The result is dropped on purpose: many calls passed here have no scripted answer, and only
    // the requests count.
    loop.result(std::move(call));
    EXPECT_EQ(seen(), requests);
  }

  Id add_copy(const Id& work) {
    const Id book = Id::random();
    model::SyncOp added = core::sync::create(
        "book", book.text(),
        json::Value::Object{{"title", "Emma"}, {"catalog_link", json::Value::Object{{"work_id", work.text()}}}});
    // The op goes in through apply_remote, as one from the service and not an edit made here, so
    // it gets its id and clock by hand.
    added.op_id = Id::random(), added.hlc = model::Hlc{1, 1, "service"}.text();
    core.accounts.current()->cache->apply_remote({&added, 1}, "c");
    return book;
  }
  void answer_posts(int status, const std::function<void()>& meanwhile = [] {}) {
    // Captures copies, as the handler outlives this call. The key is noted first and meanwhile
    // runs before the answer, so a test can change things while the post is still under way. A
    // later answer_posts takes the place of this handler.
    on(post_request, [=, this](Visit& visit, const std::string&) {
      keys.lock()->push_back(visit.header("Idempotency-Key"));
      meanwhile();
      visit.answer(status, status == 200 ? json::encode(model::ClubPost{other, other}) : "");
    });
  }
  model::ClubPostView post(const std::string& text) {
    return get(clubs.postToClubThread(club, other, {text}, {"ann"}));
  }
  std::string draft() { return get(clubs.clubDraft(other)).value_or(model::ClubDraft()).body; }
  // Shows the queue as text in its order: "a! " is a refused post, "a " one that still waits.
  std::string queue() {
    std::string all;
    for (const model::QueuedPost& each : get(clubs.queuedClubPosts()))
      all += each.input.body + (each.refusal ? "! " : " ");
    return all;
  }
};

TEST_F(Clubs, EachCallMakesItsRequest) {
  // The blanks show what is tidied: the date and the label lose those at their ends, but the two
  // inside "A  b" stay.
  const model::ClubScheduleForm plan{" 2026-03-01", "2026-03-31", {}, {{" A  b ", "2026-03-31"}}};
  const std::string sent_plan =
      R"({"starts_on":"2026-03-01","finish_by":"2026-03-31","mode":"chapters","sections":[{"label":"A  b","due_on":"2026-03-31"}]})";
  const std::string code = "abcdefghijklmnop", poll = "/v1/social/club-polls/" + two,
                    meeting = "/v1/social/club-meetings/" + two;
  answer("GET " + at, page);

  sends(clubs.myClubs("c"), "GET /v1/social/me/clubs?cursor=c");
  // A search text also has its inner runs of blanks made one, unlike a label: " a \t b " is sent
  // as a+b.
  sends(clubs.discoverClubs(" a \t b ", "c"), "GET /v1/social/clubs/discover?cursor=c&q=a+b");
  sends(clubs.clubDiscovery(), "GET /v1/social/clubs/friends?limit=8\nGET /v1/social/clubs/popular?limit=8");
  sends(clubs.moreDiscoveredClubs(false, "c"), "GET /v1/social/clubs/friends?limit=8&cursor=c");
  sends(clubs.searchClubs("a", "c"), "GET /v1/social/clubs/search?limit=20&cursor=c&q=a");
  // A blank text asks for nothing, so the log stays empty.
  sends(clubs.searchClubs(" ", "c"), "");
  sends(clubs.workClubs(other), "GET /v1/social/works/" + two + "/clubs?limit=5");
  // Blank fields are left out. The logged key stops at its dash, as the rest differs from call to
  // call and couldn't be written here.
  sends(clubs.createClub({"Owls", "", " "}),
        R"(POST /v1/social/clubs key club- {"name":"Owls","visibility":"private"})");
  // Here blank fields are sent as empty text, which is how a cleared description or emoji reaches
  // the service.
  sends(clubs.updateClub(club, {"Owls"}, "v1"),
        "PATCH " + at + R"( if v1 {"name":"Owls","description":"","emoji":""})");
  sends(clubs.deleteClub(club), "DELETE " + at);
  sends(clubs.restoreClub(club), "POST " + at + "/restore");
  sends(clubs.transferClub(club, "@Bob"), "POST " + at + R"(/transfer {"handle":"bob"})");
  sends(clubs.joinClub(club), "POST " + at + "/join");
  // The code is taken out of a whole link, without what follows the question mark; the next call
  // passes the bare code.
  sends(clubs.previewClubLink("https://x/clubs/join/" + code + "?a"), "GET /v1/social/club-links/" + code);
  sends(clubs.joinClubByLink(code), "POST /v1/social/club-links/" + code);
  sends(clubs.leaveClub(club), "DELETE " + at + "/membership");
  sends(clubs.updateMyClubMembership(club, {.notify = false}), "PATCH " + at + R"(/membership {"notify":false})");
  sends(clubs.clubPicks(club), "GET " + at + "/picks");
  sends(
      clubs.createClubPick(club, {.work_id = other, .schedule = plan}),
      "POST " + at + "/picks key club-pick-" + one + R"(- {"work_id":")" + two + R"(","schedule":)" + sent_plan + "}");
  sends(clubs.updateClubPick(club, other, {model::PickState::past}),
        "PATCH " + at + "/picks/" + two + R"( {"state":"past"})");
  sends(clubs.deleteClubPick(club, other), "DELETE " + at + "/picks/" + two);

  // The order counts: this call reads the club first, and the poll calls after it expect no
  // further GET of it.
  sends(clubs.openClubPoll(club, {}, {}), "GET " + at + "\nPOST " + at + "/poll {}");  // its rights, once
  sends(clubs.clubPoll(club, {}), "GET " + at + "/poll");
  sends(clubs.nominateForClubPoll(club, other, club, " ", {}),
        "POST " + poll + R"(/nominations {"work_id":")" + one + "\"}");
  sends(clubs.withdrawClubNomination(club, other, club, {}), "DELETE " + poll + "/nominations/" + one);
  sends(clubs.setClubVotes(club, other, {}, {}), "PUT " + poll + R"(/votes {"nomination_ids":[]})");
  sends(clubs.closeClubPoll(club, other, {.schedule = plan}, {}),
        "POST " + poll + R"(/close {"schedule":)" + sent_plan + "}");
  sends(clubs.clubMeetings(club), "GET " + at + "/meetings");
  // An empty duration becomes 60 on creation, and the blank place is left out.
  sends(clubs.createClubMeeting(club, {"2026-11-21T18:00:00Z", {}, "UTC", " "}),
        "POST " + at + R"(/meetings {"starts_at":"2026-11-21T18:00:00Z","duration_minutes":60,"time_zone":"UTC"})");
  // Without the earlier form, the update sends the emptied texts too, but not the empty duration;
  // no 60 is filled in here.
  sends(clubs.updateClubMeeting(club, other, {"2026-11-21T18:00:00Z", {}, "UTC", " "}),
        "PATCH " + meeting +
            R"( {"starts_at":"2026-11-21T18:00:00Z","time_zone":"UTC","location":"","video_url":"","note":""})");
  // Given the form as it was before, only the differences go out: Park became Pub, so location is
  // sent alone.
  sends(clubs.updateClubMeeting(club, other, {"2026-11-21T18:00:00Z", 60, "UTC", "Pub"},
                                {{"2026-11-21T18:00:00Z", 60, "UTC", "Park"}}),
        "PATCH " + meeting + R"( {"location":"Pub"})");
  sends(clubs.cancelClubMeeting(other), "DELETE " + meeting);
  sends(clubs.clubRsvp(club, other, model::Rsvp::maybe), "PUT " + meeting + R"(/rsvp {"answer":"maybe"})");
  sends(clubs.clubMeetingICS(other), "GET " + meeting + "/ics");

  sends(clubs.clubThreads(club), "GET " + at + "/threads");
  sends(clubs.clubThread(club, other, "c"), "GET /v1/social/club-threads/" + two + "/posts?cursor=c");
  // Line ends become \n and the outer blanks go, so " a\r\nb " is posted as a\nb.
  sends(clubs.postToClubThread(club, other, {" a\r\nb ", club}, {}),
        post_request + " key club-post-" + two + R"(- {"body":"a\nb","parent_id":")" + one + "\"}");
  sends(clubs.deleteClubPost(other), "DELETE /v1/social/club-posts/" + two);
  sends(clubs.setClubPostLiked(other, true), "PUT /v1/social/club-posts/" + two + "/like");
  sends(clubs.clubMembers(club, model::MemberState::banned, "c", {}), "GET " + at + "/members?cursor=c&state=banned");
  sends(clubs.inviteToClub(club, "Bob"), "POST " + at + R"(/invites {"handle":"bob"})");
  sends(clubs.decideClubRequest(club, "bob", false), "POST " + at + R"(/requests/bob {"approve":false})");
  sends(clubs.setClubRole(club, "bob", model::Role::moderator), "PATCH " + at + R"(/members/bob {"role":"moderator"})");
  sends(clubs.clubInviteLinks(club), "GET " + at + "/invite-links");
  sends(clubs.createClubInviteLink(club, "Owls", {90}), "POST " + at + R"(/invite-links {"expires_in_days":90})");
  sends(clubs.revokeClubInviteLink(club, other), "DELETE " + at + "/invite-links/" + two);
  sends(clubs.moderateClub(club, model::ClubModAction::lock_thread, two, " "),
        "POST " + at + R"(/moderation {"action":"lock_thread","thread_id":")" + two + "\"}");
  sends(clubs.clubModerationLog(club, "c"), "GET " + at + "/moderation/log?cursor=c");
}

TEST_F(Clubs, AFormWhoseAnswerWasLostIsSavedAndNobodyElsesChange) {
  page.club.name = "Owls", page.club.member_cap = 12;
  // A 412 says the club is no longer at v1, which is also what a repeated save meets when its
  // first answer was lost. The client therefore compares the form with the club as it now stands:
  // " Owls" with a cap of 12 matches and counts as saved, while a cap of 13 doesn't and is
  // refused.
  fail("PATCH " + at, 412);
  answer("GET " + at, page);
  EXPECT_EQ(get(clubs.updateClub(club, {.name = " Owls", .emoji = "", .member_cap = 12}, "v1")), page.club);
  EXPECT_EQ(failure(clubs.updateClub(club, {.name = "Owls", .member_cap = 13}, "v1")),
            "This was changed somewhere else. Reload it, then make your edit again.");
}

TEST_F(Clubs, RefusalsHaveTheirOwnWords) {
  // The same status needs different words by request: for joining it means a full club, for
  // leaving that the reader owns it.
  for (const std::string& request : {"POST " + at + "/join", "DELETE " + at + "/membership"}) fail(request, 409);
  const model::Problem full{"x/problems/club-full", "Full", 409, {}, {}, core::ErrorCategory::quota_exceeded};
  // The words must not depend on the problem in the body, so an empty body is tried as well.
  for (const std::string& body : {std::string(), json::encode(full)}) {
    fail("POST " + at + "/join", 409, body);
    EXPECT_EQ(failure(clubs.joinClub(club)), "This club is full.");
  }
  EXPECT_EQ(failure(clubs.leaveClub(club)), "You own this club. Make someone else the owner first.");
  EXPECT_EQ(failure(clubs.clubPoll(club, {})), "That club isn't available.");
  EXPECT_EQ(failure(clubs.joinClubByLink("abcdefghijklmnop")), "This invite link has expired or was turned off.");
  // The name before the colon is the field at fault. Such refusals come from checking the input:
  // "../me" holds no code, and it would alter the path if it were put into one.
  EXPECT_EQ(failure(clubs.previewClubLink("../me")), "link: That isn't a club invite link.");
  EXPECT_EQ(failure(clubs.inviteToClub(club, "bob")), "There's no one with that handle you can invite.");
  EXPECT_EQ(failure(clubs.setClubRole(club, "bob", model::Role::owner)), "role: Transfer ownership instead.");
  EXPECT_EQ(failure(clubs.createClubInviteLink(club, "", {91})), "expires_in_days: A link lasts 1 to 90 days.");
  // With the club itself readable, what fails now is the thread, and that has words of its own.
  answer("GET " + at, page);
  EXPECT_EQ(failure(clubs.clubThread(club, other, {})), "This discussion isn't available any more.");
}

TEST_F(Clubs, ABuddyReadOfALongTitleSaysWhichStepFailed) {
  // The club and the pick get answers but the invitation doesn't. As the club exists by then, the
  // call succeeds and tells of the failed step in problem.
  answer("POST /v1/social/clubs", page.club);
  answer("POST " + at + "/picks", model::ClubPick{.id = other, .work = {other}, .book_thread_id = other});
  EXPECT_EQ(get(clubs.startBuddyRead(other, support::repeated(200, "a"), "@bob", "2026-03-01")).problem,
            "The club is set up, but @bob couldn’t be invited: There's no one with that handle you can invite.");
  // The only section runs to 100 percent and is due 28 days after the start: 2026-03-01 gives
  // 2026-03-29.
  EXPECT_TRUE(seen().contains(R"("label":"The whole book","due_on":"2026-03-29","end_percent":100)"));
}

TEST_F(Clubs, AMarkOnlyRisesAndIsSharedWhenTheServiceIsBack) {
  page.pick = {
      .id = other, .work = {other}, .starts_on = "2026-03-01", .finish_by = "2026-03-01", .book_thread_id = other};
  // Three sections, so positions 0 to 2 can be marked and 3 is the first that is refused.
  page.pick->sections.assign(3, {other, 0, "a", "2026-03-01", {}, other});
  answer("GET " + at, page);
  const std::string share = "PUT " + at + "/picks/" + two + "/my-progress";
  EXPECT_EQ(failure(clubs.markClubSectionRead(club, other, 3)), "position: That section isn't in the schedule.");
  // The request has no scripted answer, so the call reports a failure, yet the mark is kept here:
  // two sections of three show as 66, the fraction being cut off.
  EXPECT_NE(failure(clubs.markClubSectionRead(club, other, 1)), "");
  EXPECT_EQ(get(clubs.clubPage(club, "2026-03-01", "ann")).pick->my_percent, 66);

  // A 503 is no failure to the reader; the mark waits. Marking section 0 after section 1 leaves
  // through_section at 1, as a mark never falls back.
  fail(share, 503);
  EXPECT_EQ(get(clubs.markClubSectionRead(club, other, 0)).through_section, 1u);
  // fail scripts a bare status, so with 204 it stands for success.
  fail(share, 204);
  EXPECT_EQ(get(clubs.markClubSectionRead(club, other, 0)).through_section, 1u);
  seen();
  // The page as served still holds no progress of the reader, and the visit itself sends the mark.
  sends(clubs.clubPage(club, "2026-03-01", "ann"),
        "GET " + at + "\n" + share + R"( {"finished":false,"through_section":1})");
  // Once the member no longer shares progress, a sync reads the club and sends nothing.
  page.club.me->share_progress = false;
  answer("GET " + at, page);
  sends(clubs.syncClubProgress(club), "GET " + at);
}

TEST_F(Clubs, ReadingTheLibrarysCopyOpensItsThreads) {
  // Two copies of one work: the thread must go by the one that has progress, not by the copy added
  // first.
  add_copy(other);
  const Id book = add_copy(other);

  page.pick = {
      .id = other, .work = {other}, .starts_on = "2026-03-01", .finish_by = "2026-03-01", .book_thread_id = other};
  page.pick->mode = model::SectionMode::percent;
  page.pick->sections = {{other, 0, "a", "2026-03-01", 50, other}, {club, 1, "b", "2026-03-01", 100, club}};
  answer("GET " + at, page);
  answer("GET /v1/social/club-threads/" + two + "/posts",
         model::ClubPostPage{{other, model::ThreadKind::section, "a", other, 0}});

  // The first section ends at 50, and the limit is inclusive: 49 keeps its thread gated, 50 opens
  // it.
  for (const std::uint8_t percent : {49, 50}) {
    get(clients.reading_year->setManualProgress(book, percent));
    const model::ClubThreadData data = get(clubs.clubThread(club, other, {}));
    EXPECT_EQ(data.thread.gated, percent < 50);
    EXPECT_EQ(data.local_book_id, book);
  }

  page.pick->sections[0].end_percent = 60;  // by another member; an event tells of it
  answer("GET " + at, page);
  on("GET /v1/live", [](Visit& visit, const std::string&) {
    visit.write("HTTP/1.1 200 OK\r\nContent-Type: text/event-stream\r\n\r\nevent: club.updated\ndata: " +
                json::encode(model::ClubUpdated{club, model::ClubChange::pick}) + "\n\n");
    // Keeps the stream open after its single event, until stop closes it from the client's side.
    visit.wait_until_closed();
  });
  bool has_heard = false;
  // Listening starts before the stream does, or the only event could pass unheard and the loop
  // would wait in vain.
  const auto listening = clients.live->onEvent([&](const model::LiveEvent&) { has_heard = true; });
  clients.live->start();
  loop.until([&] { return has_heard; });
  // The reader is at 50 and the section now ends at 60, so the thread closes again. That takes the
  // new page, so the event must have made the client let go of the one it held.
  EXPECT_TRUE(get(clubs.clubThread(club, other, {})).thread.gated);
  clients.live->stop();
}

TEST_F(Clubs, TheEndOfALongThreadIsKnownAtTheNextVisit) {
  answer("GET " + at, page);
  on("GET /v1/social/club-threads/" + two + "/posts", [&](Visit& visit, const std::string&) {
    const model::ClubThread thread{other, model::ThreadKind::general, "a"};
    // Only the page at cursor 3 has no next one; every other request, the first page included,
    // points on to 3.
    const bool is_end = visit.query == "cursor=3";
    visit.answer(200, json::encode(model::ClubPostPage{thread, {}, is_end ? model::Cursor() : model::Cursor("3")}));
  });
  core::Database library(core.accounts.current()->folder / "library.sqlite3");
  // Makes writes to meta fail through a second connection to the same library. Being unable to
  // note the thread's end must not keep its posts from the reader.
  library.script("CREATE TRIGGER full BEFORE INSERT ON meta BEGIN SELECT RAISE(ABORT, 'disk full'); END");
  get(clubs.clubThread(club, other, "3"));  // shown all the same
  library.script("DROP TRIGGER full");
  for (const char* cursor : {"2", "3"}) get(clubs.clubThread(club, other, cursor));
  // Opening without a cursor gets a first page that doesn't tell where the end is, so the 3 has to
  // come from the earlier visit that was noted.
  EXPECT_EQ(get(clubs.clubThread(club, other, {})).end_cursor.value(), "3");
}

TEST_F(Clubs, AShortLookAtALaterChapterIsNotToldToTheClub) {
  const Id book = add_copy(other);
  page.pick = {
      .id = other, .work = {other}, .starts_on = "2026-03-01", .finish_by = "2026-03-01", .book_thread_id = other};
  answer("GET " + at, page);
  // Records a place, lets the given time pass and visits the club page. Returns the percent that
  // visit sent to the service, or -1 if it sent none.
  const auto told_at = [&](double part, std::chrono::seconds later) {
    const std::string now = core::utc_text(clock.unix_ms() / 1000);
    const model::ReadingProgress place = core::sync::reader_progress({.total = part}, "reader-a", now);
    core.accounts.current()->cache->record(
        {core::sync::set_progress(book, place),
         core::sync::create("reading_event", Id::random().text(), core::sync::progress_event(book, place))});
    clock.advance(later);
    // Empties the log, so that the requests read below are those of this visit alone.
    seen();
    // The reader's own percent follows at once, however short the stay; only what the club is told
    // lags behind.
    EXPECT_EQ(get(clubs.clubPage(club, "2026-03-01", "ann")).pick->my_percent, std::lround(100 * part));
    const std::string requests = seen(), key = R"("percent":)";
    const std::size_t percent = requests.find(key);
    return percent == requests.npos ? -1 : std::atoi(requests.c_str() + percent + key.size());
  };
  using std::chrono::seconds;
  EXPECT_EQ(told_at(0.3, seconds(60)), 30);
  // Ten seconds at 90 are too short to tell, so the club still hears 30. The same goes for 31,
  // while a minute at 32 or at 90 is told.
  EXPECT_EQ(told_at(0.9, seconds(10)), 30);
  EXPECT_EQ(told_at(0.31, seconds(10)), 30);
  EXPECT_EQ(told_at(0.32, seconds(60)), 32);
  EXPECT_EQ(told_at(0.9, seconds(60)), 90);
}

TEST_F(Clubs, ABookThatWasReadOnPaperIsFinishedInItsClubToo) {
  page.pick = {
      .id = other, .work = {other}, .starts_on = "2026-03-01", .finish_by = "2026-03-01", .book_thread_id = other};
  answer("GET " + at, page);
  // The status is set on the work and no copy is added, so being finished can't depend on a book
  // in the library.
  core.accounts.current()->cache->record(
      core::sync::set_work_status(other, {}, model::Shelf::read, {}, {}, "2026-03-01T12:00:00Z"));
  seen();
  EXPECT_TRUE(get(clubs.clubPage(club, "2026-03-01", "ann")).pick->my_progress.finished);
  EXPECT_TRUE(seen().contains(R"("finished":true)"));
}

TEST_F(Clubs, WhoReadABookYearsAgoHasFinishedItUnlessTheyReadItAgain) {
  page.pick = {
      .id = other, .work = {other}, .starts_on = "2026-03-01", .finish_by = "2026-03-31", .book_thread_id = other};
  answer("GET " + at, page);
  // Read in 2012 counts as finished although the pick starts in 2026. The second round sets the
  // same work to reading, which takes that back, so read has to come first.
  for (const model::Shelf status : {model::Shelf::read, model::Shelf::reading}) {
    core.accounts.current()->cache->record(core::sync::set_work_status(
        other, {}, status, std::optional("2012-06-01T12:00:00Z"), {}, "2012-06-01T12:00:00Z"));
    EXPECT_EQ(get(clubs.clubPage(club, "2026-03-01", "ann")).pick->my_progress.finished, status == model::Shelf::read);
  }
}

TEST_F(Clubs, ACopyWhoseMatchWaitsForTheReadersWordIsAskedAbout) {
  const Id book = Id::random();
  model::SyncOp added = core::sync::create(
      "book", book.text(),
      json::Value::Object{{"title", "Emma"},
                          {"catalog_suggestion", json::to_value(model::CatalogSuggestion{other, other})}});
  added.op_id = Id::random(), added.hlc = model::Hlc{1, 1, "service"}.text();
  core.accounts.current()->cache->apply_remote({&added, 1}, "c");
  page.pick = {
      .id = other, .work = {other}, .starts_on = "2026-03-01", .finish_by = "2026-03-31", .book_thread_id = other};
  answer("GET " + at, page);
  EXPECT_EQ(get(clubs.clubPage(club, "2026-03-01", "ann")).pick->possible_copy, book);
}

TEST_F(Clubs, WhoFinishesABookAfterItsClubHasGoneOnOpensItsThreadsAndQuotesFromIt) {
  const Id last = Id::random(), work = Id::random(), copy = add_copy(work);
  // The page has no current pick. The thread carries the id of the past one, and the list of picks
  // leads from there to the work and its copy.
  page.threads = {{other, model::ThreadKind::book, "Emma", last}};
  answer("GET " + at, page);
  answer("GET " + at + "/picks", model::Page<model::ClubPick>{{{.id = last, .work = {work}, .book_thread_id = other}}});
  answer("GET /v1/social/club-threads/" + two + "/posts", model::ClubPostPage{page.threads[0]});
  // Nothing of the copy is read yet, so there is nothing to share and the sync returns false.
  EXPECT_FALSE(get(clubs.syncClubProgress(club)));

  get(clients.reading->markAsRead(copy));
  seen();
  fail("PUT " + at + "/picks/" + last.text() + "/my-progress", 204);
  EXPECT_TRUE(get(clubs.syncClubProgress(club)));
  EXPECT_TRUE(seen().contains(R"("finished":true)"));
  const model::ClubThreadData thread = get(clubs.clubThread(club, other, {}));
  EXPECT_EQ(thread.local_book_id, copy);
  EXPECT_FALSE(thread.thread.gated);
}

TEST_F(Clubs, APostWaitsUnderOneKeyUntilTheServiceHasIt) {
  get(clubs.saveClubDraft(club, other, {"first"}));
  answer_posts(500);
  EXPECT_TRUE(post("first").pending());
  // The text is now in the queue, so the draft must be empty; otherwise it could be sent twice.
  EXPECT_EQ(draft(), "");
  EXPECT_TRUE(post("second").pending());  // behind it: not even tried
  // None of these statuses judges the post itself, so both stay queued and neither is marked as
  // refused.
  for (const int status : {401, 429, 503}) {
    answer_posts(status);
    EXPECT_EQ(get(clubs.flushClubQueue()).remaining, 2u) << status;
  }
  // A 409 would otherwise look like a refusal; with Retry-After it only asks for patience. This
  // handler notes no key.
  on(post_request, [](Visit& visit, const std::string&) { visit.answer(409, "", {{"Retry-After", "3600"}}); });
  EXPECT_EQ(get(clubs.flushClubQueue()).remaining, 2u);
  answer_posts(200);
  EXPECT_EQ(get(clubs.flushClubQueue()).posted.size(), 2u);
  EXPECT_EQ(queue(), "");
  const std::vector<std::string> all = *keys.lock();
  EXPECT_NE(all.back(), all[0]);
  // Each key before the last is that of the first post, over all its tries, so the service can
  // tell a repeat from a new post. The last is the second post's, tried only once the first was
  // through.
  EXPECT_EQ(std::size_t(std::ranges::count(all, all[0])), all.size() - 1);
}

TEST_F(Clubs, NeitherAnAnswerNorARefusalTouchesWhatWasTypedMeanwhile) {
  // Runs inside the handler while the test's own loop still waits for the post, so it needs a loop
  // of its own.
  const auto type_on = [&] { support::TestLoop().result(clubs.saveClubDraft(club, other, {"next"})); };
  answer_posts(200, type_on);
  EXPECT_FALSE(post("accepted").pending());
  EXPECT_EQ(draft(), "next");

  answer_posts(403);
  const model::ClubPostView refused = post("refused");
  EXPECT_EQ(refused.refusal, "Couldn't post your message. This thread is locked, or you're no longer a member.");
  // Taking the refused post back as a draft would overwrite "next", so the call declines.
  EXPECT_FALSE(get(clubs.draftQueuedClubPost(refused.pending_id)));
  // "behind" fails for now and waits after the refused post; the flush then sends it past that
  // one, which stays.
  answer_posts(500), post("behind"), answer_posts(200);
  EXPECT_EQ(get(clubs.flushClubQueue()).posted.size(), 1u);
  EXPECT_EQ(queue() + draft(), "refused! next");
  std::string texts;
  for (const model::ClubDraft& text : get(clubs.unsentClubTexts())) texts += text.body + ' ';
  EXPECT_EQ(texts, "next refused ");

  get(clubs.saveClubDraft(club, other, {" "}));
  EXPECT_TRUE(get(clubs.draftQueuedClubPost(refused.pending_id)));
  EXPECT_EQ(queue() + draft(), "refused");
  post("refused");
  const std::vector<std::string> all = *keys.lock();
  // The keys are accepted, refused, behind twice, then refused again. Posting the taken-back text
  // counts as a new post, so its key differs from the one at index 1.
  EXPECT_NE(all.back(), all[1]);
}

TEST_F(Clubs, ADraftThatOutlivedItsPostBringsNoSecondOne) {
  const std::filesystem::path drafts = core.accounts.current()->folder / "club-drafts.json";
  get(clubs.saveClubDraft(club, other, {"once"}));
  const std::string before = core::read_file(drafts, 10'000);
  answer_posts(200), post("once");
  // The post has left the queue but its old draft is back. Saving and posting the same text must
  // reuse the first key, or the club would get the message twice.
  core::write_file(drafts, before);  // as if the program had ended between the two files

  get(clubs.saveClubDraft(club, other, {"once"}));
  post("once");
  const std::vector<std::string> all = *keys.lock();
  EXPECT_EQ(all.at(0), all.at(1));
}

TEST_F(Clubs, AFlushChecksQuotesAgainstTheServicesCapAndGoesOnBehindARefusal) {
  answer_posts(500);
  // 901 is tried and gets the 500, so 900 waits behind it. The service's cap isn't scripted yet
  // and only comes into play at the flush.
  for (const std::size_t length : {901, 900})
    get(clubs.postToClubThread(club, other, {std::to_string(length), {}, {{support::repeated(length, "a")}}}, {}));
  answer("GET /v1/social/quote-policy", model::QuotePolicy{.max_chars = 900});
  answer_posts(200);
  const model::ClubFlushReport report = get(clubs.flushClubQueue());
  // A cap of 900 lets 900 through and refuses 901. remaining doesn't count the refused post,
  // though it is still in the queue.
  EXPECT_TRUE(report.posted.size() == 1 && report.failed.size() == 1 && report.remaining == 0);
  EXPECT_EQ(queue(), "901! ");

  // Retrying takes the refusal off and leaves the post waiting; discarding removes it.
  EXPECT_TRUE(get(clubs.retryQueuedClubPost(pending_post(report.failed.at(0)).pending_id)));
  EXPECT_EQ(queue(), "901 ");
  EXPECT_TRUE(get(clubs.discardQueuedClubPost(pending_post(get(clubs.queuedClubPosts()).at(0)).pending_id)));
  EXPECT_EQ(queue(), "");
}

TEST_F(Clubs, AFlushEndsWithItsAccount) {
  answer_posts(500), post("first"), post("second");
  // Held so that the first account's folder can still be found after the switch.
  const auto first_reader = core.accounts.current();
  // Another account signs in while the first post is under way. The flush must stop there: the
  // second post stays in its writer's file and is neither sent as nor shown to the new reader.
  answer_posts(200, [&] { sign_in(); });
  keys.lock()->clear();
  EXPECT_EQ(get(clubs.flushClubQueue()).remaining, 1u);
  EXPECT_EQ(keys.lock()->size(), 1u);
  EXPECT_EQ(queue(), "");
  EXPECT_TRUE(core::read_file(first_reader->folder / "club-queue.json", 10'000).contains("second"));
}

TEST_F(Clubs, OfADamagedFileTheSoundRecordsAreKept) {
  const std::filesystem::path home = core.accounts.current()->folder;
  const std::string sound = json::encode(model::QueuedPost{"k", club, other, {"sound"}});
  // A record of the wrong shape, a sound one, and one cut off in the middle, as after a broken
  // write.
  core::write_file(home / "club-queue.json", R"([{"key":1},)" + sound + R"(,{"key":"cut)");
  const std::string drafts =
      R"({"x":1,")" + two + "\":" + json::encode(model::ClubDraft{club, other, "kept"}) + ",\"cut";
  core::write_file(home / "club-drafts.json", drafts);
  EXPECT_EQ(queue() + draft(), "sound kept");
  // Read again, because a repair during the first reading must not lose what was saved from the
  // damage.
  EXPECT_EQ(queue() + draft(), "sound kept");
  EXPECT_EQ(core::read_file(home / "club-drafts.json.damaged", 10'000), drafts);

  // A folder in the file's place can't be read at all. That has to be an error, since an empty
  // draft would hide the trouble.
  std::filesystem::remove(home / "club-drafts.json"), std::filesystem::create_directory(home / "club-drafts.json");
  EXPECT_NE(failure(clubs.clubDraft(other)), "");
}

}  // namespace
}  // namespace features
