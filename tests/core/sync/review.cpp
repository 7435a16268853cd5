/*
 * Checks the spaced review of highlights: when one is due next, how it is taken out and put back,
 * what its state tells of the last review, and which ones make up a day's session. Times are
 * seconds since 1970 and reviews are counted in whole UTC days. The day of the last review is not
 * stored but found by taking the interval from the due time, so due and interval have to fit each
 * other.
 */
#include "core/sync/review.h"

#include <gtest/gtest.h>

#include <limits>

#include "core/base/time.h"

using namespace core::sync;
using model::ReviewState;
using enum model::ReviewChoice;

namespace {

// A fixed moment, 11:06:40 on day 20'000, so that results at the start of the day cannot be
// mistaken for now.
constexpr std::uint64_t one_day = 86'400, midnight = 20'000 * one_day, now = midnight + 40'000;

ReviewState state(std::uint32_t reps, double interval, double ease = 2.5) {
  return {.due = core::utc_text(midnight), .interval_days = interval, .ease = ease, .reps = reps};
}
ReviewCandidate due(std::uint64_t time, bool is_favourite = false) {
  return {ReviewState{.due = core::utc_text(time), .ease = 2.5}, is_favourite};
}

}  // namespace

TEST(Review, EachChoiceMovesTheNextReview) {
  const double none = std::numeric_limits<double>::quiet_NaN();
  // keep multiplies the interval by the ease and rounds, 3 * 2.5 = 7.5 to 8, within 1 to 365 days.
  // less_often and more_often move the ease by 0.15 between 1.3 and 3.0, and more_often halves 10
  // days to 5. NaN gives way to 1 day or to an ease of 2.5, and reps stays at its maximum instead
  // of wrapping to 0.
  const struct {
    std::optional<ReviewState> before;
    model::ReviewChoice choice;
    double interval, ease;
    std::uint32_t reps;
  } cases[] = {
      {{}, keep, 1, 2.5, 1},
      {{}, less_often, 2, 2.65, 1},
      {{}, more_often, 1, 2.35, 0},
      {state(1, 1), keep, 3, 2.5, 2},
      {state(2, 3), keep, 8, 2.5, 3},
      {state(1, 10), more_often, 5, 2.35, 1},
      {state(1, 1), more_often, 1, 2.35, 1},
      {state(0, 10), more_often, 1, 2.35, 0},
      {state(3, 10, 1.31), more_often, 5, 1.3, 3},
      {state(3, 10, 2.99), less_often, 39, 3.0, 4},
      {state(3, 400, 3), keep, 365, 3.0, 4},
      {state(3, 10, none), keep, 25, 2.5, 4},
      {state(3, none), keep, 1, 2.5, 4},
      {state(std::numeric_limits<std::uint32_t>::max(), 2), never_again, 5, 2.5,
       std::numeric_limits<std::uint32_t>::max()},
  };
  for (const auto& [before, choice, interval, ease, reps] : cases) {
    const ReviewState after = schedule(before, choice, now);
    const ReviewState expected{core::utc_text(midnight + static_cast<std::uint64_t>(interval) * one_day), interval,
                               ease, reps, choice == never_again};
    EXPECT_EQ(after, expected) << json::encode(after) << json::encode(expected);
    EXPECT_EQ(reviewed_day(after), midnight);
    // The 999 milliseconds are cut off. A write on the next day, as below, does not fit the day
    // that the state tells of and is no review.
    EXPECT_EQ(review_time(model::Hlc{now * 1000 + 999, 0, "r"}.text(), json::to_value(after)), now);
    EXPECT_EQ(review_time(model::Hlc{(midnight + one_day) * 1000, 0, "r"}.text(), json::to_value(after)), std::nullopt);
  }
  EXPECT_FALSE(schedule(schedule({}, never_again, now), keep, now).retired);
}

TEST(Review, AHighlightIsTakenOutOnceAndCanComeBack) {
  EXPECT_EQ(set_included({}, true, now), std::nullopt);
  const auto out = set_included({}, false, now);
  EXPECT_EQ(out, (ReviewState{core::utc_text(now), 0, 2.5, 0, true}));
  EXPECT_EQ(set_included(out, false, now), std::nullopt);
  // Putting it back clears the flag but keeps the old due time, not now + 5. Nothing is returned
  // where nothing would change.
  const auto back = set_included(out, true, now + 5);
  EXPECT_EQ(back, (ReviewState{core::utc_text(now), 0, 2.5, 0, false}));
  EXPECT_EQ(set_included(back, true, now), std::nullopt);
  EXPECT_EQ(reviewed_day(*out), std::nullopt);
}

TEST(Review, OnlyASoundStateTellsItsLastReview) {
  const double endless = std::numeric_limits<double>::infinity();
  // An interval needs at least one day and must not reach back before 1970, as 20'001 days would
  // from day 20'000. 1.5 is rounded to 2.
  for (const double interval : {0.0, 0.5, -3.0, endless, 1e300, 20'001.0})
    EXPECT_EQ(reviewed_day(state(1, interval)), std::nullopt) << interval;
  EXPECT_EQ(reviewed_day(state(1, 1.5)), midnight - 2 * one_day);
  EXPECT_EQ(reviewed_day(state(1, 20'000)), 0u);
  EXPECT_EQ(reviewed_day({.due = "soon", .interval_days = 1}), std::nullopt);
  EXPECT_EQ(review_time("yesterday", json::to_value(state(1, 1))), std::nullopt);
  EXPECT_EQ(review_time(model::Hlc{now * 1000, 0, "r"}.text(), "no state"), std::nullopt);
}

TEST(Review, DueHighlightsComeFirstAndFavouritesEarlier) {
  ReviewCandidate unreadable = due(0), retired = due(midnight);
  unreadable.review->due = "soon";
  retired.review->retired = true;
  const std::vector<ReviewCandidate> candidates{
      {},                                 // 0: new
      {{}, true},                         // 1: new and a favourite
      due(midnight - 6 * one_day),        // 2
      due(midnight + one_day - 1, true),  // 3: as if due a week ago
      due(midnight + one_day, true),      // 4: tomorrow
      retired,                            // 5
      unreadable,                         // 6
      due(midnight - 6 * one_day),        // 7: as 2
      {schedule({}, keep, now), false}    // 8: reviewed today
  };
  // done counts towards size, so 4 leaves room for three more, and it is not reported above size,
  // as with 0.
  const auto expect = [&](std::uint32_t size, const std::vector<std::size_t>& chosen, std::uint32_t done) {
    const ReviewChoices choices = choose_for_review(candidates, now, size);
    EXPECT_EQ(choices.chosen, chosen) << size;
    EXPECT_EQ(choices.done, done);
    EXPECT_EQ(choices.total, done + chosen.size());
  };
  // The unreadable one goes first. The favourite 3 counts as due a week earlier, one second before
  // 2 and 7, which keep their order. New ones go last, the favourite before the other. 4 is not
  // pulled in from tomorrow, and 8 is done.
  expect(10, {6, 3, 2, 7, 1, 0}, 1);
  expect(4, {6, 3, 2}, 1);
  expect(1, {}, 1);
  expect(0, {}, 0);
}
