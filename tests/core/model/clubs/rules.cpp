/*
 * Checks the rules of reading clubs: which forms are accepted, when discussion threads open, how
 * votes and answers change counts at once, and how the results read as text. Forms go through a
 * cleaning function that returns either the tidied input or a list of issues, and the tests
 * compare the names of the fields in that list. The thread tests build one club page with a
 * schedule in quarters and vary the reader's progress against it. The previews return a changed
 * copy, which the next step of a test can start from.
 */
#include "core/model/clubs/rules.h"

#include <gtest/gtest.h>

#include "core/base/words.h"
#include "core/model/clubs/forms.h"
#include "core/model/clubs/texts.h"
#include "core/model/clubs/views.h"
#include "tests/support/repeated.h"

namespace model {
namespace {

using support::repeated;

core::Day day(const char* text) { return core::parse_day(text).value(); }

// Joins the names of the faulty fields in the order they were reported, so a test pins down both
// which fields are wrong and their order. An accepted form has no issues and gives no text.
template <class T>
std::string fields(const core::Result<T>& checked) {
  std::vector<std::string> all;
  for (const core::FieldIssue& issue : issues_of(checked)) all.push_back(issue.field);
  return core::joined(all, " ");
}

// Four quarters, due on March 9, 16, 24 and 31.
ClubPage march() {
  ClubPage page{{.id = Id::random(), .me = MyClubMembership{.share_progress = true}}, ClubPick{Id::random()}};
  ClubPick& pick = *page.pick;
  pick.starts_on = "2026-03-01", pick.finish_by = "2026-03-31", pick.mode = SectionMode::percent;
  const auto quarters = default_schedule(pick.starts_on, pick.finish_by, 4, pick.mode);
  // The section and its thread must carry the same index, so at is raised only in the second push.
  for (std::uint32_t at = 0; const auto& [label, due_on, end] : *quarters) {
    pick.sections.push_back({{}, at, label, due_on, end});
    page.threads.push_back({Id::random(), ThreadKind::section, label, pick.id, at++});
  }
  // The thread on the whole book belongs to the pick but has no section.
  page.threads.push_back({Id::random(), ThreadKind::book, "All", pick.id});
  return page;
}

TEST(Clubs, FormsNameEachFieldThatIsWrong) {
  EXPECT_EQ(fields(clean_club_form({"", "<b>", "A", {}, {}, 1})), "name description emoji member_cap");
  for (const char* const emoji : {"📚", "🇸🇪", "→", "  "})
    EXPECT_EQ(fields(clean_club_form({"a", "", emoji})), "") << emoji;
  for (const char* const emoji : {"7", "©", "★★", "本"})
    EXPECT_EQ(fields(clean_club_form({"a", "", emoji})), "emoji") << emoji;
  EXPECT_EQ(fields(clean_club_form({"\u200B\u3164"})), "name") << "of letters that nobody sees";
  // The limit is 80 characters, not bytes: 80 times é is 160 bytes in UTF-8 and passes.
  EXPECT_EQ(fields(clean_club_form({repeated(80, "é")})), "");
  EXPECT_EQ(fields(clean_club_form({repeated(81, "é")})), "name");
  // Spaces around the name go and the line break within it becomes one space. A public club for
  // which no policy was chosen gets request.
  EXPECT_EQ(clean_club_form({" Sci-Fi\n Readers ", "", {}, ClubVisibility::public_}),
            (CreateClub{"Sci-Fi Readers", {}, {}, ClubVisibility::public_, JoinPolicy::request}));
  // Where the visibility is left at its default, a chosen policy is dropped without an issue.
  EXPECT_EQ(clean_club_form({"a", "", {}, {}, JoinPolicy::open})->join_policy, std::nullopt);

  const std::string six = "2026-11-21T18:00:00Z";
  // All six fields are wrong at once: a date without a time, 14 minutes, a zone without a second
  // part, control characters in location and note, and a link of another scheme.
  EXPECT_EQ(fields(clean_meeting_form({"2026-11-21", 14, "Europe", "a\a", "javascript:x", "a\tb"})),
            "starts_at duration_minutes time_zone location video_url note");
  // Spaces around zone and link are removed first, and the scheme of the link may be in capitals.
  for (const char* const zone : {"UTC", " Etc/GMT+5 ", "America/Argentina/Buenos_Aires"})
    EXPECT_EQ(fields(clean_meeting_form({six, 720, zone, "", " HTTPS://a "})), "") << zone;
  // Case matters in "UTC", a part may be neither empty nor begin with a hyphen, and four parts are
  // too many.
  for (const char* const zone : {"", "utc", "a//b", "a/-b", "a/b/c/d"})
    EXPECT_EQ(fields(clean_meeting_form({six, {}, zone})), "time_zone") << zone;
  for (const char* const url : {"https://", "https://a b", "https://a b", "https://a\"b"})
    EXPECT_EQ(fields(clean_meeting_form({six, {}, "UTC", "", url})), "video_url") << url;

  EXPECT_EQ(fields(clean_post({" "}, 0)), "body");
  EXPECT_EQ(fields(clean_post({"a", Id()}, 0)), "parent_id");
  // A quote can stand in for the body, so a blank text is accepted here but not without one.
  EXPECT_EQ(fields(clean_post({" ", {}, ClubQuoteDraft{repeated(600, "a")}}, 0)), "");
  // The second argument sets the room for the quote: 51 letters are too many with 10, while 600
  // passed with 0.
  EXPECT_EQ(fields(clean_post({repeated(4001, "a"), {}, ClubQuoteDraft{repeated(51, "a")}}, 10)), "quote body");
}

TEST(Clubs, AScheduleRisesInDaysAndPercent) {
  using enum SectionMode;
  const std::string first = "2026-03-01", last = "2026-03-31";
  // Two sections may be due on the same day, but a later one may not be due earlier. Faults in the
  // sections are reported without those of the dates: "March" goes unmentioned in the fifth row,
  // though it is named when the sections are fine. By percent, each section needs an end, the ends
  // must rise, so 30 after 30 is refused, and the last must be 100; by chapters an end is refused.
  const std::pair<ClubScheduleInput, const char*> cases[] = {
      {{first, last, chapters, {{"a", last}, {"b", " " + last}}}, ""},
      {{first, last, chapters, {}}, "sections"},
      {{"March", last, chapters, {{"a", last}}}, "starts_on"},
      {{last, first, chapters, {{"a", last}}}, "finish_by"},
      {{"March", last, chapters, {{"", last}, {" ", "soon"}}}, "sections.0.label sections.1.label sections.1.due_on"},
      {{first, last, chapters, {{"a", last}, {"b", first}}}, "sections.1.due_on"},
      {{first, last, chapters, {{"a", last, 100}}}, "sections.0.end_percent"},
      {{first, last, percent, {{"a", first, 30}, {"b", last, 30}}}, "sections.1.end_percent"},
      {{first, last, percent, {{"a", first, 50}, {"b", last, 90}}}, "sections.1.end_percent"},
      {{first, last, percent, {{"a", last}}}, "sections.0.end_percent"},
  };
  for (const auto& [form, wrong] : cases) EXPECT_EQ(fields(check_schedule(form)), wrong) << wrong;

  // The third of four parts ends 22.5 of the 30 days after the start, rounded to 23, which is
  // March 24.
  EXPECT_EQ(default_schedule(first, last, 4, percent)->at(2), (ClubSectionInput{"50–75%", "2026-03-24", 75}));
  // What is proposed must pass the check even for odd requests: no section at all, more than 52,
  // or many sections within a single day.
  for (const std::uint32_t count : {0, 1, 3, 52, 60})
    for (const SectionMode mode : {chapters, percent})
      for (const std::string& finish : {first, last})
        EXPECT_TRUE(check_schedule({first, finish, mode, *default_schedule(first, finish, count, mode)})) << count;
}

TEST(Clubs, ThreadsOpenAsFarAsTheReaderHasCome) {
  const ClubPage page = march();
  // By March 17 two sections are due. At 55 percent the reader is past the ends at 25 and 50,
  // which is on track. The further of percent and section counts: 10 percent with section 2,
  // counted from 0, gives 75. The fifth gate, of the whole book, opens at 100 or when finished.
  const std::tuple<ClubProgressValue, const char*, int, const char*> cases[] = {
      {{}, "-----", 0, "2 sections behind"},     {{.through_section = 0}, "o----", 25, "1 section behind"},
      {{55}, "oo---", 55, "On track"},           {{10, false, 2}, "ooo--", 75, "1 section ahead"},
      {{100}, "ooooo", 100, "2 sections ahead"}, {{.finished = true}, "ooooo", 100, "Finished"},
  };
  for (const auto& [progress, open, percent, pace] : cases) {
    const ClubPageData data = page_data(page, LocalClubProgress{progress}, {}, day("2026-03-17"), "@Ann", 0);
    std::string gates;
    for (const ClubThreadRow& row : data.threads) gates += row.gated ? '-' : 'o';
    EXPECT_EQ(gates, open);
    EXPECT_EQ(data.pick->my_percent, percent);
    EXPECT_EQ(pace_text(data.pick->pace.value()), pace);
    // From March 17 the next section is due on March 24, however far the reader has come. A
    // finished reader is given no date.
    EXPECT_EQ(data.pick->due_text, progress.finished ? std::nullopt : std::optional("Due in 7 days"));
    EXPECT_EQ(data.strip.at(0).label, "You");
  }

  // At 30 percent the first quarter would be open, but a thread of another pick stays gated.
  ClubThread older = page.threads[0];
  older.pick_id = Id::random();
  const auto rows = thread_rows({older, page.threads[1]}, page.pick, {30}, {page.threads[1].id});
  EXPECT_TRUE(rows[0].gated);
  // The second quarter ends at 50, beyond the reader's 30; its thread is open because its id is in
  // the last argument. The text of the gate is filled in all the same.
  EXPECT_FALSE(rows[1].gated || rows[1].unlocked);
  EXPECT_EQ(rows[1].gate_text, "This thread covers up to the end of 25–50%. You haven't got there yet.");
}

TEST(Clubs, OnlyAnAdvanceIsShared) {
  EXPECT_EQ(progress_to_share({}, ClubProgressValue()), std::nullopt);
  // The second value counts only where it goes beyond the first: 55 after 60 gives nothing. In the
  // next check the 10 is ignored, but finished is new, so the result combines both.
  EXPECT_EQ(progress_to_share({{60}}, {{55}}), std::nullopt);
  EXPECT_EQ(progress_to_share({{60, false, 2}}, {{10, true}}), (ClubProgressValue{60, true, 2}));
}

TEST(Clubs, VotesAreShownAsTheyWillBeCounted) {
  const Id a = Id::random(), b = Id::random();
  ClubPollData poll;
  poll.nominations = {{.id = a, .approvals = 3, .created_at = "1"}, {.id = b, .approvals = 2, .created_at = "2"}};
  poll.my_votes = {a}, poll.voters = 4;

  // The vote moves from a to b, turning 3 and 2 into 2 and 3, and the number of voters stays. The
  // unknown id is dropped from my votes.
  const ClubPollData moved = votes_preview(poll, {b, Id::random()});
  EXPECT_EQ(moved.nominations[0].id, b);
  EXPECT_TRUE(moved.nominations[0].approvals == 3 && moved.nominations[1].rank == 2 && moved.voters == 4 &&
              !moved.tied);
  EXPECT_EQ(moved.my_votes, std::vector{b});

  // Without my vote both have 2 and one voter fewer is counted. The tie goes to a, which was
  // nominated first.
  const ClubPollData withdrawn = votes_preview(moved, {});
  EXPECT_TRUE(withdrawn.tied && withdrawn.voters == 3 && withdrawn.winner_nomination_id == a);

  // One more vote must stop at the largest number instead of wrapping round to 0.
  poll.nominations[1].approvals = UINT32_MAX;
  EXPECT_EQ(votes_preview(poll, {b}).nominations[0].approvals, UINT32_MAX);
}

TEST(Clubs, APageLinkEndsWithItsId) {
  const Id club = Id::random();
  const std::string link = "https://x/clubs/" + club.text();
  // A slash, white space, a fragment or a query may follow the id, even a query that holds another
  // address.
  for (const char* const tail : {"", "/", " \n", "#a", "?from=https://y/z"})
    EXPECT_EQ(parse_club_page_link(link + tail), club) << tail;
  // A further digit spoils the id, and a page below the club or a mention of the join path makes
  // it another kind of link.
  for (const char* const tail : {"0", "/members", "?/clubs/join/"})
    EXPECT_EQ(parse_club_page_link(link + tail), std::nullopt) << tail;
}

TEST(Clubs, AnAnswerMovesOneCount) {
  // Fifteen minutes are 900,000 ms. The meeting is not past at that very moment, but is one
  // millisecond later.
  ClubMeetingView meeting = meeting_view({.starts_at = "1970-01-01T00:00:00Z", .duration_minutes = 15}, {}, 900'000);
  EXPECT_FALSE(meeting.is_past);
  EXPECT_TRUE(meeting_view(meeting, {}, 900'001).is_past);
  meeting.rsvps.yes = 2;
  // Yes raises 2 to 3, maybe moves that one over, and the repeated maybe changes nothing.
  for (const Rsvp answer : {Rsvp::yes, Rsvp::maybe, Rsvp::maybe}) meeting = rsvp_preview(meeting, answer);
  EXPECT_EQ(rsvp_text(meeting.rsvps), "2 going · 1 maybe");
}

TEST(Clubs, TextsCountAsPeopleDo) {
  const auto members = [](std::uint32_t count, std::uint32_t cap) {
    return member_text({.member_cap = cap, .member_count = count});
  };
  const ClubPickSummary pick{.state = PickState::current, .starts_on = "2026-03-01", .finish_by = "2026-03-31"};
  // The cap is mentioned at 15 of 20 but not yet at 14, and a cap of 0 is never shown. Answers
  // that nobody gave are left out. A friend with a blank name is not listed, and after three names
  // the rest become a number.
  const std::pair<std::optional<std::string>, const char*> cases[] = {
      {members(1, 0), "1 member"},
      {members(14, 20), "14 members"},
      {members(15, 20), "15 of 20 members"},
      {uses_text({.max_uses = 1}), "0 of 1 use"},
      {rsvp_text({3, 0, 1}), "3 going · 1 can't go"},
      {pick_due_text(pick, day("2026-02-28")), "Starts tomorrow"},
      {pick_due_text(pick, day("2026-04-01")), "1 day overdue"},
      {friends_text({{{"a", "Ana"}}, 1}), "Ana is a member"},
      {friends_text({{{"a", "Ana"}, {"x", " "}, {"b", "Bo"}}, 2}), "Ana and Bo are members"},
      {friends_text({{{"a", "Ana"}, {"b", "Bo"}, {"c", "Cy"}, {"d", "Di"}}, 4}), "Ana, Bo, Cy and 1 other are members"},
  };
  for (const auto& [text, wanted] : cases) EXPECT_EQ(text, wanted);
}

}  // namespace
}  // namespace model
