/*
 * Checks how feed items become the cards of a timeline and what those cards say. Items are
 * numbered from 1 and made into rows, which timeline_layout merges into cards, filters and mixes
 * with suggestions. The helpers write the resulting slots as short names, so a table can show
 * which rows share a card and in what order. The remaining tests call the text functions directly,
 * mostly at the values where their wording changes. Relative dates are counted from one fixed day,
 * so the results don't depend on the clock.
 */
#include <gtest/gtest.h>

#include "core/model/timeline/discover_page.h"
#include "core/model/timeline/layout.h"
#include "core/model/timeline/texts.h"
#include "tests/core/model/timeline/items.h"

namespace model {
namespace {

using support::item;
using support::number_of;
using support::numbered;
using support::rows_of;
using Items = std::vector<FeedItem>;

const core::Day today = *core::parse_day("2025-03-08");
// The blank name makes texts fall back to the handle, "@bob".
const ProfileSummary me{"me", "Myself"}, bob{"bob", " "};
const ClubRef club{numbered(9), "Owls"};
const ShelvedItem wants{Shelf::want_to_read}, finishes{Shelf::read, {}, "2025-03-07"};
ShelvedItem reads(std::uint8_t percent) { return {Shelf::reading, percent}; }
FeedItemDetail mine(std::optional<Shelf> shelf, std::optional<std::uint8_t> half_stars = {}) {
  return {.mine = FeedViewerState{shelf, {}, half_stars}};
}

// "review 123": the kind and the rows. Suggestions go by their ids.
std::string name(const TimelineSlot& slot) {
  // Indexed by the number of the entry's kind, so the words must stay in the order of that enum.
  constexpr const char* kinds[] = {"finished", "review", "progress", "quote", "rated",
                                   "book",     "group",  "note",     "plain"};
  const auto* entry = std::get_if<TimelineEntry>(&slot);
  if (!entry) return slot_id(slot);
  std::string text = kinds[static_cast<int>(entry->kind)] + std::string(" ");
  // Row numbers are written without a gap: "finished 12" means rows 1 and 2, not row 12. This can
  // be read only while a table row has fewer than ten items.
  for (const Id& row : entry->item_ids) text += std::to_string(number_of(row));
  return text;
}
std::string names(const std::vector<TimelineSlot>& slots) {
  std::vector<std::string> all;
  for (const TimelineSlot& slot : slots) all.push_back(name(slot));
  return core::joined(all);
}

// Words come in a fixed order: like, want, review, buddy. The number after "like" tells which of
// the merged rows receives the like.
std::string offers(const TimelineEntry& entry) {
  std::vector<std::string> all;
  if (entry.like_row_id) all.push_back("like " + std::to_string(number_of(*entry.like_row_id)));
  if (entry.offers_want_to_read) all.push_back("want");
  if (entry.offers_review) all.push_back("review");
  if (entry.buddy_read) all.push_back(*entry.buddy_read);
  return core::joined(all);
}

TEST(TimelineCards, RowsBecomeACardWithItsTextsAndOffers) {
  // Four ratings with a mean of 7.25 halves, spoken as 3.6 stars.
  const FeedWorkRating ratings{4, 7.25, {0, 0, 0, 0, 1, 1, 2}, 2};
  // Reading from 1 to 7 March makes 7 days, as both ends count. 18% of 320 pages is 57.6, shown as
  // page 58, and 130% is held at 100%. A spoiler review hides its comment along with its text,
  // since the comment may give the plot away. Of four additions the third repeats book A, so the
  // group has rows 1, 2 and 4 and speaks of 3 books. A progress row after another progress row, or
  // after a bare rating, starts its own card.
  const struct {
    Items items;
    const char *card, *offers, *spoken;
  } table[] = {
      {{item(RatedItem{7}),
        item(finishes, 'A',
             {.started_on = "2025-03-01", .note = "Oh", .page_count = 1234, .year_ordinal = {{2025, 12}}})},
       "finished 12",
       "like 2",
       "Ann Lee finished and rated A. 3½ stars. 7 days to finish. 1,234 pages. 12th book of 2025. Oh"},
      {{item(finishes, 'A', mine({}, 2), bob)},
       "finished 1",
       "like 1",
       "@bob finished A. Finished 7 March 2025. You rated it 1 star"},
      {{item(finishes), item(RatedItem{8}),
        item(ReviewedItem{numbered(7), false, "He is [spoiler]"}, 'A', {.top_comment = {{{}, me, "Yes"}}})},
       "review 123",
       "like 3, want",
       "Ann Lee finished and reviewed A. 4 stars. He is spoiler hidden. Comment from Myself: Yes"},
      {{item(ReviewedItem{numbered(7), true, "The butler", 10}, 'A',
             {.top_comment = {{{}, me, "The butler!"}}, .mine = {{Shelf::read}}})},
       "review 1",
       "like 1",
       "Ann Lee reviewed A. 5 stars. Contains spoilers"},
      {{item(reads(18), 'A', {.started_on = "2025-03-07", .page_count = 320, .mine = {{Shelf::reading, 40}}})},
       "progress 1",
       "like 1, Buddy-read with Ann",
       "Ann Lee is making progress A. Ann Lee is 18% through; you are 40% through. Started yesterday. p. 58 of 320. "
       "You’re reading this too, at 40%."},
      {{item(wants, 'A', mine(Shelf::reading, 8), me), item(reads(130), 'A', {}, me)},
       "progress 12",
       "like 2",
       "You are making progress A. You are 100% through. 100% read"},
      {{item(reads(40), 'A', {.started_on = "2025-02-22"})},
       "progress 1",
       "like 1",
       "Ann Lee is making progress A. Ann Lee is 40% through. Started 2 weeks ago. 40%"},
      {{item(reads(0), 'A', mine(Shelf::want_to_read), bob)},
       "progress 1",
       "like 1, Buddy-read with @bob",
       "@bob started reading A. @bob is 0% through. It’s on your Want to read."},
      {{item(QuotedItem{numbered(7), false, "So", "p. 3", "A, by B"})},
       "quote 1",
       "like 1",
       "Ann Lee shared a quote A. So. A, by B · p. 3"},
      {{item(QuotedItem{numbered(7), false, "So", "p. 3", "— A (p. 3)"})},
       "quote 1",
       "like 1",
       "Ann Lee shared a quote A. So. p. 3"},
      {{item(QuotedItem{numbered(7), false, "So", {}, "— Another Title, B"})},
       "quote 1",
       "like 1",
       "Ann Lee shared a quote A. So. Another Title, B"},
      {{item(QuotedItem{numbered(7), true, "The butler", "", ""})},
       "quote 1",
       "like 1",
       "Ann Lee shared a quote A. Quote hidden, contains spoilers"},
      {{item(RatedItem{7, "2025-03-07T10:00:00Z"}, 'A', {.work_rating = ratings, .mine = {{{}, {}, 4}}})},
       "rated 1",
       "like 1",
       "Ann Lee rated A. 3½ stars. Finished 7 March 2025. avg 3.6 · 2 people you follow gave 3½★"},
      {{item(RatedItem{2}, 'A', {}, me)}, "rated 1", "review", "You rated A. 1 star"},
      {{item(wants, 'A', {}, me)}, "book 1", "like 1", "You want to read A"},
      {{item(ShelvedItem{Shelf::abandoned})}, "book 1", "like 1", "Ann Lee put down A"},
      {{item(ClubPickItem{club})}, "book 1", "", "Ann Lee picked it for Owls A"},
      {{item(ClubMeetingItem{club})}, "note 1", "", ""},
      {{item(wants), item(wants, 'B', mine(Shelf::want_to_read)), item(wants), item(wants, 'C')},
       "group 124",
       "",
       "Ann Lee added 3 books to Want to read: A, B and C. You also want B"},
      {{item(reads(60)), item(reads(20), 'A', {.note = "Slow"}), item(wants)},
       "progress 1, progress 23",
       "like 1",
       "Ann Lee is making progress A. Ann Lee is 60% through. 60% read"},
      {{item(RatedItem{9}), item(reads(75)), item(wants)},
       "rated 1, progress 23",
       "like 1",
       "Ann Lee rated A. 4½ stars"},
      {{item(ShelvedItem{Shelf::abandoned}), item(reads(20))}, "book 1, progress 2", "like 1", "Ann Lee put down A"},
      {{item(ReviewedItem{numbered(7), false, "Fine"}), item(finishes, 'A', {.note = "Wept"}), item(RatedItem{7})},
       "review 1, finished 23",
       "like 1, want",
       "Ann Lee reviewed A. Fine"},
      {{item(ClubPollItem{club}, ' ')}, "note 1", "", ""},
      {{item(ReviewedItem(), ' ')}, "plain 1", "", ""},
  };
  for (const auto& row : table) {
    const auto slots = timeline_layout(rows_of(row.items), {}, {}, TimelineFilter::all, "me", today);
    // This has to stop the test on a mismatch, because the lines below take the first slot and
    // expect a card in it.
    ASSERT_EQ(names(slots), row.card) << row.spoken;
    EXPECT_EQ(offers(std::get<TimelineEntry>(slots[0])), row.offers) << row.spoken;
    EXPECT_EQ(std::get<TimelineEntry>(slots[0]).accessibility_label, row.spoken);
  }
}

TEST(TimelineCards, EachFilterKeepsItsCards) {
  // Bob's finish stays apart from Ann's progress on the same book, because cards don't join
  // different people. The two additions, 6 and 7, form a group, while the rating of B right after
  // them keeps its own card.
  const auto rows = rows_of({item(ReviewedItem()), item(QuotedItem()), item(reads(1)), item(finishes, 'A', {}, bob),
                             item(ClubPickItem{club}), item(wants), item(wants, 'B'), item(RatedItem(), 'B'),
                             item(ClubMeetingSoonItem{{club}})});
  const std::pair<TimelineFilter, const char*> table[] = {
      {TimelineFilter::all, "review 1, quote 2, progress 3, finished 4, book 5, group 67, rated 8, note 9"},
      {TimelineFilter::reviews, "review 1"},
      {TimelineFilter::quotes, "quote 2"},
      {TimelineFilter::progress, "progress 3, finished 4"},
      {TimelineFilter::clubs, "book 5, note 9"}};
  // The group and the bare rating show up under no filter but `all`.
  for (const auto& [filter, cards] : table) EXPECT_EQ(names(timeline_layout(rows, {}, {}, filter, "", today)), cards);
}

TEST(TimelineCards, SuggestionsStandBetweenCardsAboutOtherBooks) {
  // The first two are tied to books, the second to both Z and E; the last names no book.
  const std::vector<FeedSuggestionCard> offered{
      {.id = "d", .kind = FeedSuggestionKind::circle, .work = WorkSummary{numbered('D')}},
      {.id = "e", .kind = FeedSuggestionKind::books, .works = {{numbered('Z')}, {numbered('E')}}},
      {.id = "club", .kind = FeedSuggestionKind::club}};
  // Suggestions go after the second card and five cards later, if another card follows; "AB" ends
  // too early. In the long row D stands two cards past the first place, so d has to wait and e
  // goes first. In "EBCDAFGH" both E and D are too near, and the club is dismissed, so the first
  // place stays empty and d appears after G. A club filter takes club suggestions only, and quotes
  // take none.
  const struct {
    std::string_view books;
    std::set<std::string> dismissed;
    TimelineFilter filter;
    const char* expected;
  } table[] = {{"AB", {}, TimelineFilter::all, "AB"},
               {"ABC", {}, TimelineFilter::all, "AB(d)C"},
               {"ABCDEFGHIJKL", {}, TimelineFilter::all, "AB(e)CDEFG(d)HIJKL"},
               {"EBCDAFGH", {"club"}, TimelineFilter::all, "EBCDAFG(d)H"},
               {"ABC", {}, TimelineFilter::clubs, "AB(club)C"},
               {"ABC", {}, TimelineFilter::quotes, "ABC"}};
  for (const auto& row : table) {
    Items items;
    for (const char book : row.books)
      items.push_back(row.filter == TimelineFilter::clubs ? item(ClubPickItem{club}, book) : item(QuotedItem(), book));
    std::string text;
    for (const TimelineSlot& slot : timeline_layout(rows_of(items), offered, row.dismissed, row.filter, "", today))
      text += slot.index() ? "(" + std::get<1>(slot).id + ")" : std::get<0>(slot).work_title;
    EXPECT_EQ(text, row.expected);
  }
}

TEST(TimelineCards, SuggestionsNameTheirPeople) {
  const ProfileSummary ann{"ann", "Ann Lee"};
  // Five friends with two named leave 3 others. The description is flattened to one line without
  // its markup.
  const FeedSuggestionCard owls = *suggestion_card(
      ClubSuggestion{.club = {.description = " In\n **Leeds**", .join_policy = JoinPolicy::request, .member_count = 12},
                     .friends = ClubFriends{{ann, bob, me}, 5},
                     .sections = 5,
                     .sections_due = 2});
  EXPECT_EQ(owls.members_line, "12 members · In Leeds");
  EXPECT_EQ(owls.join_title, "Ask to join");
  EXPECT_EQ(owls.parts_line, "2 of 5 parts due so far");
  EXPECT_EQ(owls.people_line, "Ann, @bob and 3 others are members");

  EXPECT_EQ(suggestion_card(CircleSuggestion{.readers = {ann, bob, me}})->people_line, "Ann, @bob and Myself");
  // 1.2 is raised to 2, the lowest rating, and 7.5 rounds up. 1e30 fits no integer, so it must be
  // bounded before it is converted.
  for (const auto& [mean, shown] : {std::pair{1.2, 2}, {7.5, 8}, {1e30, 10}})
    EXPECT_EQ(suggestion_card(CircleSuggestion{.mean_half_stars = mean})->mean_half_stars, shown);
}

TEST(TimelineCards, ShortTextsHoldAtTheirEdges) {
  // Negative days give a start in the future.
  const auto started = [](int days) { return *started_ago(core::day_text(today - std::chrono::days(days)), today); };
  // Days turn into weeks between 13 and 59 and into months at 60; 59 / 7 gives 8 whole weeks. Page
  // 0 is raised to 1, and 200% stops at the last page, with a count too large for a signed 32-bit
  // number. Initials keep an accent with its letter. 13 and 111 take "th" despite their last
  // digits. A due date that can't be read is shown as given.
  const std::pair<std::string, std::string> table[] = {
      {names_line({"Ann", "Bob", "Cy", "Dee"}, 4, 2), "Ann, Bob and 2 others"},
      {names_line({"Ann"}, 2, 2), "Ann and 1 other"},
      {initials("@jane") + initials("Jane van Dyke") + initials("") + initials("e\u0301mile 花"), "JAJD?E\u0301花"},
      {ordinal(1) + ordinal(13) + ordinal(22) + ordinal(103) + ordinal(111), "1st13th22nd103rd111th"},
      {core::grouped(1'004'050), "1,004,050"},
      {*page_of(0, 320) + ", " + *page_of(200, 4'000'000'000), "p. 1 of 320, p. 4000000000 of 4000000000"},
      {started(-3), "Started today"},
      {started(13), "Started 13 days ago"},
      {started(59), "Started 8 weeks ago"},
      {started(60), "Started 2 months ago"},
      {club_parts_line(1, 0), "1 part, just starting"},
      {club_posts_text({club, 1, 1, {}, {me}}), "New post from Myself"},
      {club_posts_text({club, 5, 2, {}, {me, me}, 3}), "5 new posts from Myself, Myself and 3 others in 2 threads"},
      {club_deadline_text({club, {}, 1, 1, "2025-03-07"}), "The book is due 7 March 2025"},
      {club_deadline_text({club, {}, 2, 5, "soon"}), "Section 2 of 5 is due soon"},
      {timeline_actions(item(QuotedItem{numbered(7)})).share_path, "/quotes/" + numbered(7).text()},
      {timeline_actions(item(ClubPickItem{club})).share_path, "/clubs/" + club.id.text()},
      {timeline_actions(item(wants)).share_path, "/works/" + numbered('A').text()},
      {std::string(timeline_greeting(4)) + std::string(timeline_greeting(17)), "Good eveningGood afternoon"},
      {discover_intro(discover_placement(4, false), true).value(), "More to explore"},
      {discover_intro(discover_placement(4, true), true).value_or("none"), "none"},
  };
  for (const auto& [made, expected] : table) EXPECT_EQ(made, expected);
  // An end before the start, a day that doesn't exist and a book of no pages each give no text.
  EXPECT_FALSE(days_to_finish("2025-03-08", "2025-03-07") || started_ago("2025-02-30", today) || page_of(5, 0));
  // The counts start at 2 halves, so the last three are for 6, 7 and 8. Star 3 gets 1 and star 4
  // gets 1 + 2 = 3; bars are scaled to the fullest, hence 1/3 and 1. The 7 marks the bar of star
  // 4.
  EXPECT_EQ(star_bars({0, 0, 0, 0, 1, 1, 2}, 7),
            (std::vector<TimelineStarBar>{{1, 0}, {2, 0}, {3, 1. / 3}, {4, 1, true}, {5, 0}}));
}

}  // namespace
}  // namespace model
