/*
 * Checks the conversions between text and time: moments in UTC or with an offset, whole days, and
 * the day of the local zone. Moments count from 1970, but utc_text takes seconds while parse_time
 * and local_day use milliseconds. A text that is refused gives an empty optional, so the tests
 * compare optionals.
 */
#include "core/base/time.h"

#include <gtest/gtest.h>

#include <limits>

#include "tests/support/settings.h"

using namespace core;

TEST(Time, IsWrittenInUtc) {
  EXPECT_EQ(utc_text(0), "1970-01-01T00:00:00Z");
  EXPECT_EQ(utc_text(951'782'400), "2000-02-29T00:00:00Z");
  EXPECT_EQ(utc_text(253'402'300'799), "9999-12-31T23:59:59Z");
  EXPECT_EQ(utc_text(253'402'300'800), "10000-01-01T00:00:00Z");
  EXPECT_EQ(utc_text(std::numeric_limits<std::uint64_t>::max()), "584554051223-11-09T07:00:15Z");
}

TEST(Time, IsReadWithItsZone) {
  constexpr std::uint64_t ten = 1'714'557'600'000;  // 2024-05-01T10:00:00Z
  // The offset is taken off: 12:00:00.5+02:00 is ten plus 500. Digits after the third are cut, and
  // .05 is 50 ms, not 5. Second 60 runs on into the next minute, and 31 February 2023 into 3
  // March.
  const std::pair<const char*, std::optional<std::uint64_t>> cases[] = {
      {"2024-05-01T10:00:00Z", ten},
      {" 2024-05-01 10:00:00z\n", ten},
      {"2024-05-01t10:00:00.123456Z", ten + 123},
      {"2024-05-01T10:00:00.05Z", ten + 50},
      {"2024-05-01T12:00:00.5+02:00", ten + 500},
      {"2024-05-01T04:30:00-05:30", ten},
      {"2024-05-01T09:59:60Z", ten},
      {"1970-01-01T01:00:00+01:00", 0},
      {"2023-02-31T00:00:00Z", parse_time("2023-03-03T00:00:00Z")},
      {"2024-05-01", {}},
      {"2024-05-01T10:00:00", {}},
      {"2024-05-01T10:00Z", {}},
      {"2024-05-01T10:00:00.Z", {}},
      {"2024-13-01T10:00:00Z", {}},
      {"2024-05-00T10:00:00Z", {}},
      {"2024-05-01T24:00:00Z", {}},
      {"2024-05-01T10:00:00+0200", {}},
      {"2024-05-01T10:00:00ZZ", {}},
      {"1969-12-31T23:59:59Z", {}},
      {"+024-05-01T10:00:00Z", {}},
  };
  for (const auto& [text, time] : cases) EXPECT_EQ(parse_time(text), time) << text;
}

TEST(Time, DaysAreRealDays) {
  for (const char* text : {"2024-02-29", "2000-02-29", "0000-01-01", "0987-03-04", "9999-12-31"}) {
    ASSERT_TRUE(parse_day(text)) << text;
    EXPECT_EQ(day_text(*parse_day(text)), text);
  }
  for (const char* text :
       {"2023-02-29", "2100-02-29", "2024-04-31", "2024-1-01", " 2024-01-01", "2024-01-01 ", "2024-00-10", ""}) {
    EXPECT_FALSE(parse_day(text)) << text;
  }
  EXPECT_TRUE(is_day("1000-01-01"));
  // Stricter than parse_day, which takes 0987-03-04 above.
  EXPECT_FALSE(is_day("0999-12-31"));
  EXPECT_EQ(day_text(*parse_day("2024-12-30") + std::chrono::days(2)), "2025-01-01");
}

TEST(Time, TheLocalDayFollowsTheZone) {
  support::Settings desktop;
  // A POSIX TZ counts westward, hence the minus. 10:00 UTC plus 14 hours is the first moment of 2
  // May.
  desktop.set("TZ", "XXX-14");  // 14 hours east
  EXPECT_EQ(day_text(local_day(1'714'557'600'000)), "2024-05-02");
}
