/*
 * Tests summarize, which turns dated highlights and the times of past reviews into the totals,
 * week, books, daily pick and review state of a summary. Times go in as seconds since 1970, and
 * the present time is part of the request, so each test fixes its own day. Books are looked up
 * through a function that the caller passes in. Most tests go through summary(), which shuffles
 * the highlights and finds no book. Days depend on the time zone, which one test sets through TZ.
 */
#include "core/sync/highlight_summary.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <random>

#include "core/base/time.h"
#include "core/sync/review.h"
#include "tests/support/seed.h"
#include "tests/support/settings.h"

using model::DatedHighlight;
using model::Facet;
using model::Highlight;
using model::Id;
using Facets = std::vector<Facet>;

namespace {

// 2024-06-15, 10:00 UTC, a Saturday.
constexpr std::uint64_t day = 86'400, saturday = 1'718'445'600;
// Limits of ten are above what most tests need, so lists are cut just where a test asks for less.
const core::sync::SummaryRequest request{.now = saturday, .most_books = 10, .most_tags = 10, .daily_size = 10};

Id numbered(int number) {
  // Pads the number to the twelve digits of an id's last group, so 7 becomes 000000000007. An int
  // is short enough for the padding's length not to go below zero.
  const std::string digits = std::to_string(number);
  return Id::parse("0190a0b1-0000-7000-8000-" + std::string(12 - digits.size(), '0') + digits);
}

DatedHighlight made(int number, std::uint64_t created, Highlight highlight = {}) {
  // Replaces an id the caller may have set, so that the number alone tells highlights apart.
  highlight.id = numbered(number);
  return {std::move(highlight), created};
}

std::optional<model::BookSummary> no_book(const Id&) { return {}; }

model::HighlightSummary summary(std::vector<DatedHighlight> highlights, const std::vector<std::uint64_t>& reviews = {},
                                const core::sync::SummaryRequest& asked = request) {
  // The vector is a copy, so the caller's list keeps its order.
  std::ranges::shuffle(highlights, std::mt19937(support::seed()));  // their order counts for nothing
  return core::sync::summarize(highlights, reviews, asked, no_book);
}

}  // namespace

TEST(HighlightSummary, AnEmptyLibraryStillHasItsWeekAndStreak) {
  // A bookmark and a deleted highlight don't count. The reviews were yesterday and the day before,
  // and the streak of two holds although there is none today yet.
  auto empty = summary({made(1, saturday, {.kind = "bookmark"}), made(2, saturday, {.deleted = true})},
                       {saturday - day, saturday - 2 * day});
  EXPECT_EQ(empty.week.days.front(), (model::HighlightDay{"2024-06-09", 0}));
  EXPECT_EQ(empty.week.days.back(), (model::HighlightDay{"2024-06-15", 0}));
  EXPECT_EQ(empty.review, (model::HighlightReviewStats{.streak_days = 2}));
  // With the week's days and the review taken out, the rest must equal an untouched summary, which
  // covers the fields not named here.
  empty.week.days.clear();
  empty.review = {};
  EXPECT_EQ(empty, model::HighlightSummary());
}

TEST(HighlightSummary, CountsWhatTheHighlightsSay) {
  const Id book = numbered(100), gone = numbered(101);
  // Numbers 1 to 3 belong to one book. 4 and 5 share another through their trimmed title, though
  // just one names an author. 6 has a book whose title is blank, and 7 has neither book nor title.
  const std::vector<DatedHighlight> highlights{
      made(1, saturday,
           {.book_id = book, .source = "kobo", .note = "", .colour = " Blue ", .favourite = true, .tags = {"Poetry"}}),
      made(2, saturday - 9 * day,
           {.book_id = book, .source = "manual", .source_title = "Other", .colour = "blue", .tags = {"POETRY", "art"}}),
      made(3, saturday - 30 * day, {.book_id = book, .source = "kobo", .tags = {"poetry"}}),
      made(4, saturday - day, {.source_title = " Notes ", .source_authors = {"Ann"}, .colour = " "}),
      made(5, saturday - day, {.source_title = "Notes"}),
      made(6, saturday - 2 * day, {.book_id = gone}),
      made(7, saturday - 20 * day, {.source_title = " "}),
  };
  // Calls summarize directly because the titles and authors of books are needed. The book's own
  // title, The Sea, wins over the highlight's source title, Other.
  const auto found = core::sync::summarize(highlights, {}, request, [&](const Id& asked) {
    std::optional<model::BookSummary> summary;
    if (asked == book) summary.emplace().metadata = {.title = "The Sea", .authors = {{"Bo"}, {"Cy"}}};
    if (asked == gone) summary.emplace().metadata.title = " ";
    return summary;
  });
  EXPECT_EQ(found.total, 7u);
  EXPECT_EQ(found.book_count, 4u);
  EXPECT_EQ(found.favourites, 1u);
  // The note of number 1 is empty, but it is there and so it counts.
  EXPECT_EQ(found.with_notes, 1u);
  // Numbers 4, 5 and 7 have no book id. Number 6 has one, so its blank title doesn't matter.
  EXPECT_EQ(found.unmatched, 3u);
  // Case is ignored in counting. The spelling shown is neither the newest nor the oldest of the
  // three, but the first in byte order.
  EXPECT_EQ(found.tags, (Facets{{"POETRY", 3}, {"art", 1}}));
  EXPECT_EQ(found.sources, (Facets{{"", 4}, {"kobo", 2}, {"manual", 1}}));
  EXPECT_EQ(found.colours, (Facets{{"blue", 2}}));
  // The week runs from June 9 to 15 and so holds numbers 1, 4, 5 and 6. Notes leads with two of
  // them, while The Sea has most of its highlights earlier.
  EXPECT_EQ(found.week.total, 4u);
  EXPECT_EQ(found.week.book_count, 3u);
  EXPECT_EQ(found.week.top_book, (model::HighlightBookRef{.title = " Notes "}));
  const std::vector<model::HighlightBookStats> books{
      {book, "The Sea", {"Bo", "Cy"}, 3, 1, 1, {"kobo", "manual"}, "2024-06-15T10:00:00Z"},
      {{}, " Notes ", {"Ann"}, 2, 0, 0, {""}, "2024-06-14T10:00:00Z"},
      {gone, "Unknown book", {}, 1, 0, 0, {""}, "2024-06-13T10:00:00Z"},
      {{}, "Unknown book", {}, 1, 0, 0, {""}, "2024-05-26T10:00:00Z"},
  };
  EXPECT_EQ(found.books, books);

  auto asked = request;
  asked.most_books = 1, asked.most_tags = 0;
  const auto few = summary(highlights, {}, asked);
  EXPECT_EQ(few.books.size(), 1u);
  EXPECT_TRUE(few.tags.empty());
  // The limit cuts the list but not the count. No book is found in this call, yet highlights are
  // still grouped by their book id.
  EXPECT_EQ(few.book_count, 4u);
}

TEST(HighlightSummary, DaysAreThoseOfTheUsersCalendar) {
  // One second before midnight and midnight, in a place 14 hours ahead; further east there is none.
  const std::vector<DatedHighlight> highlights{made(1, saturday, {.highlighted_at = "2024-06-15T09:59:59Z"}),
                                               made(2, 0, {.highlighted_at = "2024-06-15T10:00:00Z"}),
                                               made(3, saturday - 6 * day, {.highlighted_at = "long ago"})};
  support::Settings desktop;
  // In TZ the sign is reversed: -14 means 14 hours ahead of UTC. 10:00 UTC on June 15 is then
  // midnight, the start of June 16.
  desktop.set("TZ", "XXX-14");
  const auto found = summary(highlights, {saturday - 1, saturday, saturday});
  EXPECT_EQ(found.week.days.back(), (model::HighlightDay{"2024-06-16", 1}));
  EXPECT_EQ(found.week.days[5], (model::HighlightDay{"2024-06-15", 1}));
  // "long ago" can't be read as a time, so the creation time counts: 10:00 UTC on June 9, which is
  // June 10 here.
  EXPECT_EQ(found.week.days[0], (model::HighlightDay{"2024-06-10", 1}));
  // Two of the three reviews fall on the same day and count once.
  EXPECT_EQ(found.review.streak_days, 2u);
  EXPECT_TRUE(found.review.reviewed_today);
  // Now 14 hours behind UTC, so both highlights fall on the evening of June 14.
  desktop.set("TZ", "XXX14");
  EXPECT_EQ(summary(highlights).week.days.back(), (model::HighlightDay{"2024-06-14", 2}));
  // A Kindle writes its own clock's time.
  const Highlight clipping{.source = "kindle_clippings", .highlighted_at = "2024-06-14T00:24:00Z"};
  // Taken as UTC, 00:24 on June 14 would be 10:24 on June 13 here. The date as written is kept
  // instead.
  EXPECT_EQ(summary({made(1, 0, clipping)}).week.days.back(), (model::HighlightDay{"2024-06-14", 1}));

  // Reviews at half past midnight, one of them on the day on which clocks go back.
  desktop.set("TZ", "Europe/Berlin");
  auto later = request;
  // parse_time gives milliseconds, while the request and the reviews are in seconds.
  later.now = *core::parse_time("2024-10-28T08:00:00+01:00") / 1000;
  std::vector<std::uint64_t> reviews;
  for (const char* time : {"2024-10-25T00:30:00+02:00", "2024-10-26T00:30:00+02:00", "2024-10-27T00:30:00+02:00",
                           "2024-10-28T00:30:00+01:00"})
    reviews.push_back(*core::parse_time(time) / 1000);
  // October 27 has 25 hours. Its review is 24.5 hours before the midnight that begins the 28th, so
  // counting back in steps of 86,400 seconds would find a gap and break the streak.
  EXPECT_EQ(summary({}, reviews, later).review.streak_days, 4u);
}

TEST(HighlightSummary, OneHighlightOfThisDateIsShownAllDay) {
  // Neither fits: one is from today itself, the other from June 16, 2023. A leap day lies between,
  // so the same date a year ago is 366 days back.
  std::vector<DatedHighlight> highlights{made(1, saturday), made(2, saturday - 366 * day + day)};
  EXPECT_EQ(summary(highlights).on_this_day, std::nullopt);
  for (int i = 3; i < 20; ++i) highlights.push_back(made(i, saturday - 366 * day));
  highlights.push_back(made(20, 0, {.highlighted_at = "2020-06-15T00:00:00Z"}));
  auto later = request;
  // 23:00 UTC, still the same day, so the pick must be the same.
  later.now += 13 * 3'600;
  const auto pick = summary(highlights).on_this_day;
  ASSERT_TRUE(pick);
  // Any of the highlights may be picked, so the years are checked against the one that was: number
  // 20 is from 2020, the others from 2023.
  EXPECT_EQ(pick->years_ago, pick->highlight.id == numbered(20) ? 4u : 1u);
  EXPECT_EQ(summary(highlights, {}, later).on_this_day, pick);
}

TEST(HighlightSummary, TodaysReviewIsAsItsSessionCountsIt) {
  std::vector<DatedHighlight> highlights;
  for (int i = 0; i < 12; ++i)
    highlights.push_back(made(i, saturday, {.review = core::sync::schedule({}, model::ReviewChoice::keep, saturday)}));
  for (int i = 12; i < 16; ++i) highlights.push_back(made(i, saturday));
  auto asked = request;
  // The list of reviews is empty, so what is done comes from the highlights' own schedules. Twelve
  // were reviewed, but the session has ten places and done stops there.
  EXPECT_EQ(summary(highlights, {}, asked).review, (model::HighlightReviewStats{.done = 10, .total = 10}));
  asked.daily_size = 20;
  // With 20 places the session is limited by what there is: 12 reviewed and 4 new make 16.
  EXPECT_EQ(summary(highlights, {}, asked).review, (model::HighlightReviewStats{.done = 12, .total = 16}));
}
