/*
 * Checks how a calibre library's custom columns tell whether and when a book was read. One test
 * lets the code choose a status and a date column from a list; the other hands it values under the
 * keys "status" and "date" and compares the resulting day.
 */
#include "core/calibre/read_columns.h"

#include <gtest/gtest.h>

#include "tests/support/settings.h"

using calibre::guess_read_columns;
using calibre::ReadColumns;

TEST(CalibreReadColumns, AreGuessedByLabelOrName) {
  // "Unread" is passed over although it contains "read", and "Read-Status" wins over the later
  // "Read". The column taken for the date is the one whose flag is true.
  const auto guess = guess_read_columns(
      {{"mine", "Unread", false}, {"a", "Read-Status", false}, {"read", "Read", false}, {"b", "Finished", true}});
  EXPECT_EQ(guess.read, "a");
  EXPECT_EQ(guess.date, "b");
  // With the flags the other way round, neither name is enough for a match.
  const auto none = guess_read_columns({{"date_read", "Date read", false}, {"read", "Read", true}});
  EXPECT_EQ(none.read, std::nullopt);
  EXPECT_EQ(none.date, std::nullopt);
}

TEST(CalibreReadColumns, TellWhetherAndWhenABookWasRead) {
  support::Settings desktop;
  // 23:30 UTC on 28 February is 00:30 on the 29th in Berlin, so the expected days depend on this
  // zone.
  desktop.set("TZ", "Europe/Berlin");
  const std::string late = "2024-02-28 23:30:00+00:00";
  struct Case {
    std::map<std::string, calibre::CustomValue> values;
    bool has_status_column;
    std::optional<std::string> day;  // "" when it was read without a date
  } cases[] = {
      {{{"status", true}, {"date", late}}, true, "2024-02-29"},
      {{{"status", false}, {"date", late}}, true, {}},
      {{{"date", late}}, true, {}},
      {{{"date", late}}, false, "2024-02-29"},
      {{{"date", "1965-07-01 00:00:00+00:00"}}, false, "1965-07-01"},
      {{{"date", "0101-01-01 00:00:00+00:00"}}, false, {}},
      {{}, false, {}},
      {{{"status", 0.5}}, true, ""},
      {{{"status", 0.0}}, true, {}},
      {{{"status", " Finished "}}, true, ""},
      {{{"status", "unread"}}, true, {}},
      {{{"status", std::vector<std::string>{"owned", "READ"}}}, true, ""},
      {{{"status", std::vector<std::string>{"to read"}}}, true, {}},
  };
  // A date alone counts as read only where the library has no status column; with one, a missing
  // status means unread.
  for (const Case& one : cases) {
    SCOPED_TRACE(&one - cases);
    const auto read = calibre::read(
        {.values = one.values}, {one.has_status_column ? std::optional<std::string>("status") : std::nullopt, "date"});
    EXPECT_EQ(read ? std::optional(read->day.value_or("")) : std::nullopt, one.day);
  }
}
