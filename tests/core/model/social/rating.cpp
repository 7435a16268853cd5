/*
 * Checks ratings kept as half stars, from 0 to 10, and the day a book was finished: how they are
 * worded, how a tap becomes a rating and which typed days are refused.
 */
#include "core/model/social/rating.h"

#include <gtest/gtest.h>

#include <cmath>

using namespace std::chrono_literals;

TEST(Rating, IsWrittenInStars) {
  const std::pair<std::optional<std::uint8_t>, const char*> labels[] = {
      {{}, "Not rated"}, {0, "Not rated"}, {1, "½ star"},     {2, "1 star"},
      {3, "1½ stars"},   {10, "5 stars"},  {11, "Not rated"},
  };
  for (const auto& [half_stars, label] : labels) EXPECT_EQ(model::rating_label(half_stars), label);
}

TEST(Rating, IsReadFromWhereSomebodyTaps) {
  // The fraction is rounded up to the next tenth: 0.2 gives 2 and 0.21 gives 3. Results are held
  // between 2 and 10, and NaN gives 2.
  const std::pair<double, int> taps[] = {{0, 2},    {0.05, 2}, {0.2, 2},  {0.21, 3}, {0.5, 5},
                                         {0.51, 6}, {1, 10},   {1.7, 10}, {-3, 2},   {NAN, 2}};
  for (const auto& [fraction, half_stars] : taps) EXPECT_EQ(model::half_stars_at(fraction), half_stars) << fraction;
}

TEST(Rating, KnowsADayToHaveReadABookOn) {
  // Passed in, so "in the future" doesn't depend on the clock.
  const core::Day today = *core::parse_day("2024-03-05");
  EXPECT_EQ(model::check_read_on(" 2024-03-05 ", today), "2024-03-05");
  const std::pair<const char*, const char*> wrong[] = {
      {"2024-03-06", "The date read can't be in the future."},
      {"0999-12-31", "The date read can't be before the year 1000."},
      {"2023-02-30", "That isn't a date."},
      {"", "That isn't a date."},
  };
  for (const auto& [typed, message] : wrong) EXPECT_EQ(model::check_read_on(typed, today).error(), message);
  EXPECT_EQ(model::finished_label("2024-03-05"), "Finished 5 March 2024");
}
