/*
 * Checks how the reads finished in one calendar year are gathered, counted and held against a
 * goal. The tests write status, date and session changes straight into the account's cache, then
 * ask the reading client for the year. The pace checks call reading_year directly instead, because
 * they have to choose which day counts as today.
 */
#include "core/features/reading/year.h"

#include "core/interface/reading.h"
#include "core/sync/session.h"
#include "tests/core/features/desk.h"

using namespace features;
using core::Id;
using core::sync::set_field;
using model::GoalPace;

namespace {

struct Year : testing::Test, support::Desk {
  interface::ReadingYearClient& client = *clients.reading_year;
  service::Account& account = *core.accounts.current();

  // Unless a work is passed, each call takes a new random one, so books that share a title still
  // count apart. Passing the same work makes further copies of it.
  Id finished(const char* title, const char* day, const Id& work = Id::random()) {
    const Id id = add_book({{"title", title}, {"catalog_link", json::Value::Object{{"work_id", work.text()}}}});
    cache().record({set_field("book", id.text(), "reading_status", "read"),
                    set_field("book", id.text(), "finished_at", std::string(day) + "T12:00:00Z")});
    return id;
  }
  void read_again(const Id& work, const char* day) {
    cache().record({core::sync::create_session({Id::random(), work, "manual", {}, {}, day})});
  }
};

}  // namespace

TEST_F(Year, EveryReadOfTheYearCountsOnce) {
  const Id emma = Id::random(), shelved = Id::random();
  finished("Emma", "2023-03-05", emma);
  read_again(emma, "2023-03-05");  // the same one
  read_again(emma, "2023-09-01");
  read_again(emma, "2022-09-01");
  // Copies share their reads through the work: this one adds only a day in 2021, and the third
  // copy falls on a day Emma already has.
  finished("Emma, another copy", "2021-01-01", emma);
  finished("Emma, a third copy", "2023-03-05", emma);
  finished("Beowulf", "2023-09-01");
  finished("Kim", "2022-12-31");
  read_again(Id::random(), "2023-01-01");  // of a work that is gone
  cache().record({set_field("shelved_work", shelved.text(), "reading_status", "read"),
                  set_field("shelved_work", shelved.text(), "finished_at", "2023-12-31T12:00:00Z")});
  const Id open = add_book({{"title", "Open"}});
  cache().record({set_field("book", open.text(), "reading_status", "reading")});

  const model::ReadingYear year = get(client.readingYear(2023));
  std::string finished;
  for (const model::FinishedBook& book : year.finished)
    finished += book.finished_on + ' ' + book.title + (book.in_library ? "; " : " (not here); ");
  EXPECT_EQ(finished, "2023-12-31 Untitled (not here); 2023-09-01 Beowulf; 2023-09-01 Emma; 2023-03-05 Emma; ");
  // Index 0 is January, so the entries are one read in March, two in September and one in
  // December.
  EXPECT_EQ(year.by_month, (std::array<std::uint32_t, 12>{0, 0, 1, 0, 0, 0, 0, 0, 2, 0, 0, 1}));
  EXPECT_EQ(year.reading_now, 1);
  // Counts works, not reads: Emma once despite her four different days, then Beowulf, Kim and the
  // shelved work.
  EXPECT_EQ(year.read_all_time, 4);
  EXPECT_EQ(summary(year), "4 books");
}

// On a laptop that had no line, while another computer turned a page of it.
TEST_F(Year, AFinishCountsThoughWhoeverBeganTheBookAnewHadNotHeardOfIt) {
  const Id emma = finished("Emma", "2023-03-05");
  // The statuses are set one after another on the same book, whose finish date the test leaves
  // alone. Only abandoning it takes the finish out of the year.
  for (const auto& [status, books] : {std::pair("reading", 1u), {"want_to_read", 1u}, {"abandoned", 0u}}) {
    cache().record({set_field("book", emma.text(), "reading_status", status)});
    EXPECT_EQ(get(client.readingYear(2023)).finished.size(), books) << status;
  }
}

TEST_F(Year, TheGoalSaysWhereTheReaderStands) {
  EXPECT_EQ(get(client.readingYear(2023)).pace, GoalPace());
  for (const std::uint32_t books : {0u, 1000u})
    EXPECT_EQ(failure(client.setReadingGoal(2023, books)), "goal: Choose a goal from 1 to 999 books.");
  get(client.setReadingGoal(2023, 12));
  // Three books, not one read three times, since each call draws its own work.
  for (const char* day : {"2023-01-05", "2023-02-05", "2023-03-05"}) finished("Emma", day);

  const auto pace = [&](const char* today) {
    return pace_text(reading_year(account, 2023, *core::parse_day(today)).pace).value_or("");
  };
  EXPECT_EQ(pace("2022-12-31"), "On track");
  EXPECT_EQ(pace("2023-03-31"), "1 book ahead of schedule");  // 2.96 were expected
  // April 2 is day 92, and 12 * 92 / 365 = 3.02, so three whole books are due and three are read.
  // On March 31, day 90, only two whole books were due.
  EXPECT_EQ(pace("2023-04-02"), "On track");
  EXPECT_EQ(pace("2023-12-31"), "9 books behind schedule");
  EXPECT_EQ(pace("2024-01-01"), "Finished 9 books short");
  get(client.setReadingGoal(2023, 3));
  EXPECT_EQ(pace("2023-03-31"), "Goal reached");
  get(client.setReadingGoal(2023, {}));
  EXPECT_EQ(get(client.readingYear(2023)).goal, std::nullopt);
}
