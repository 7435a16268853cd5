/*
 * Checks that a StampClock gives growing stamps although the wall clock jumps and foreign stamps
 * arrive, first with random steps and then with exact values.
 */
#include "core/sync/stamp.h"

#include <gtest/gtest.h>

#include <random>

#include "core/base/error.h"
#include "tests/support/seed.h"

using core::sync::StampClock;
using model::Hlc;

// Whatever the wall clock does and other devices send.
TEST(StampClock, EachStampIsGreaterThanAllBefore) {
  std::mt19937 random(support::seed());
  StampClock clock("me");
  Hlc greatest;
  for (int step = 0; step < 20'000; ++step) {
    // The time jumps within 20 ms for 20,000 steps, so the clock has to run ahead of it.
    const std::uint64_t now = 1'000 + random() % 20;
    if (random() % 3 == 0) {
      // Half of the counters lie around 65,535, some above it, to force the carry into the next
      // millisecond.
      const auto counter = static_cast<std::uint32_t>(random() % 2 ? random() % 3 : 65'530 + random() % 10);
      const Hlc seen{1'000 + random() % 25, counter, "other"};
      ASSERT_TRUE(clock.observe(seen, now));
      greatest = std::max(greatest, seen);
    } else {
      const Hlc given = clock.tick(now);
      ASSERT_GT(given, greatest);
      ASSERT_LE(given.counter, 65'535u);
      greatest = given;
    }
  }
}

TEST(StampClock, FollowsTheWallClockAndWhatItSees) {
  StampClock clock("me");
  EXPECT_EQ(clock.tick(5), (Hlc{5, 0, "me"}));
  EXPECT_EQ(clock.tick(4), (Hlc{5, 1, "me"}));
  clock.observe({9, 3, "other"}, 6);
  // Seeing {9, 3} moved the clock to {9, 4}; this tick adds one more.
  EXPECT_EQ(clock.tick(6), (Hlc{9, 5, "me"}));
  clock.observe({2, 3, "other"}, 20);
  // The wall time 20 beat the older stamp seen and set {20, 0}.
  EXPECT_EQ(clock.tick(6), (Hlc{20, 1, "me"}));
}

TEST(StampClock, EndsAtTheLastStamp) {
  StampClock clock("me");
  // No greater stamp could follow this one, so it is not taken over.
  EXPECT_FALSE(clock.observe({Hlc::max_ms, 65'535, "other"}, 0));
  EXPECT_THROW(clock.tick(~std::uint64_t{0}), core::Failure);
  EXPECT_THROW(StampClock("not-one"), core::Failure);
}
