/*
 * Shelves works by their id on a test desk and checks where the status and the day of reading end
 * up: on the work's own entry while the reader has no copy, on a linked copy once there is one.
 * The second test applies random operations as if they came from another device. After each of
 * them, the year and the board built from a part of the entries must match those built from all.
 */
#include "core/features/reading/shelved_works.h"

#include <algorithm>
#include <random>
#include <tuple>

#include "core/features/reading/board.h"
#include "core/features/reading/reading.h"
#include "core/features/reading/year.h"
#include "core/interface/reading.h"
#include "core/sync/reading.h"
#include "core/sync/shelved.h"
#include "tests/core/features/desk.h"
#include "tests/support/seed.h"

using namespace features;
using core::Id;

TEST(ShelvedWorks, AWorkIsShelvedWithItsCopyOrAlone) {
  support::Desk desk;
  service::Account& account = *desk.core.accounts.current();
  const Id work = Id::random();
  const auto shelve = [&](model::Shelf status, std::optional<std::string> day, const char* title) {
    return shelve_work(account, desk.clock, work, status, day, {title, {"Austen"}});
  };
  EXPECT_EQ(shelve(model::Shelf::read, "2023-05-01", " Emma "), std::nullopt);
  // With no copy there is no book id to return, so the status is kept on the work itself. A bare
  // day is stored as noon UTC, and the spaces around the title are dropped.
  const auto alone = *desk.cache().shelved_work(work);
  EXPECT_EQ(core::sync::read_reading(alone).finished_at, "2023-05-01T12:00:00Z");
  EXPECT_EQ(core::sync::read_snapshot(alone)->title, "Emma");
  EXPECT_TRUE(is_shelved_only(account, work));
  shelve(model::Shelf::abandoned, {}, " ");  // keeps its title
  shelve(model::Shelf::read, {}, " ");       // on an unknown day, and once before
  EXPECT_EQ(reading_entries(account).at(0).title, "Emma");
  EXPECT_EQ(reading_entries(account).at(0).reading.finished_at, std::nullopt);
  // The read without a day has replaced finished_at, but the earlier day survives as a read in the
  // work's history.
  EXPECT_EQ(desk.clients.reading_sessions->workReads(work)->reads.at(0).finished_on, "2023-05-01");

  const json::Value::Object link{{"work_id", work.text()}};
  const Id second = desk.add_book({{"title", "Emma, again"}, {"catalog_link", link}});
  const Id copy = desk.add_book({{"title", "Emma"}, {"catalog_link", link}});
  EXPECT_EQ(shelve(model::Shelf::abandoned, {}, "Emma"), copy);
  EXPECT_EQ(book_reading(account, copy).status, model::Shelf::abandoned);
  EXPECT_EQ(shelve(model::Shelf::read, "2023-06-01", "Emma"), copy);
  EXPECT_EQ(book_reading(account, copy).finished_at, "2023-06-01T12:00:00Z");
  // The copies took the later changes, and the work's own entry is still in the cache beside them.
  EXPECT_EQ(core::sync::read_reading(*desk.cache().shelved_work(work)).status, model::Shelf::read);
  desk.clock.advance(std::chrono::seconds(1));
  set_reading_status(account, desk.clock, second, model::Shelf::reading);
  EXPECT_EQ(shelve(model::Shelf::abandoned, {}, "Emma"), second);  // the one that is being read
  EXPECT_EQ(reading_entries(account).size(), 2);                   // the work is none of its own any more
}

// The widgets read only what they show.
TEST(ShelvedWorks, APartOfThemHasAllOfItsYearAndItsShelf) {
  std::mt19937 random(support::seed());
  const auto pick = [&](int below) { return static_cast<int>(random() % below); };
  support::Desk desk;
  service::Account& account = *desk.core.accounts.current();
  // Few works and few books, so that random links often give one work several copies.
  std::vector<Id> works, books;
  for (int number = 0; number < 4; ++number) works.push_back(Id::random());
  for (int number = 0; number < 7; ++number) books.push_back(desk.add_book({}));
  for (int step = 0; step < 200 && !testing::Test::HasFailure(); ++step) {
    const Id work = works[pick(4)], book = books[pick(7)];
    const auto say = [&](const char* field, const json::Value& value) {
      return pick(3) ? core::sync::set_field("book", book.text(), field, value)
                     : core::sync::set_field("shelved_work", work.text(), field, value);
    };
    // The 11th of a month from January to September in 2023 or 2024, so finished days fall both
    // inside and outside the year that is asked for below.
    const std::string day = "202" + std::to_string(3 + pick(2)) + "-0" + std::to_string(1 + pick(9)) + "-11";
    const json::Value link = json::Value::Object{{"work_id", work.text()}};
    model::SyncOp op;
    switch (pick(7)) {
      case 0:
      case 1: op = say("reading_status", model::reading_columns()[pick(5)].status); break;
      case 2: op = say("finished_at", pick(5) ? json::Value(day + "T12:00:00Z") : json::Value()); break;
      case 3: op = core::sync::set_field("book", book.text(), "catalog_link", pick(4) ? link : json::Value()); break;
      case 4: op = core::sync::create_session({Id::random(), work, "manual", book, {}, day}); break;
      case 5: op = core::sync::delete_entity("book", books[pick(2)].text()); break;
      // Hiding is done in the cache directly and has no operation to apply, so this step goes on
      // without a comparison; the next applied operation is compared with the book hidden or
      // shown.
      default: account.cache->set_books_hidden({{book}}, pick(2)); continue;
    }
    op.op_id = Id::random();
    // The time is random, so an operation can arrive after one that is stamped later than itself.
    op.hlc = model::Hlc{1 + random() % 1'000'000, 0, "other"}.text();
    account.cache->apply_remote({&op, 1}, "c");

    const auto look = [&](const std::vector<ReadingEntry>& all) {
      std::vector<model::FinishedBook> finished = reading_year(account, 2024, {}, all).finished;
      // Sorted by day and then by id, because only the content of the two years has to agree, not
      // the order they come in.
      std::ranges::sort(finished, {}, [](const auto& read) { return std::tie(read.finished_on, read.id); });
      return std::pair(finished, reading_board(account, {}, all)[1].cards);
    };
    EXPECT_EQ(look(reading_works(account, {{model::Shelf::reading, 2024}})), look(reading_works(account)));
  }
}
