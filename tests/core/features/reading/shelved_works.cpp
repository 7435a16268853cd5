#include "core/features/reading/shelved_works.h"

#include "core/features/reading/reading.h"
#include "core/interface/reading.h"
#include "core/sync/reading.h"
#include "core/sync/shelved.h"
#include "tests/core/features/desk.h"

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
  const auto alone = *desk.cache().shelved_work(work);
  EXPECT_EQ(core::sync::read_reading(alone).finished_at, "2023-05-01T12:00:00Z");
  EXPECT_EQ(core::sync::read_snapshot(alone)->title, "Emma");
  EXPECT_TRUE(is_shelved_only(account, work));
  shelve(model::Shelf::abandoned, {}, " ");  // keeps its title
  shelve(model::Shelf::read, {}, " ");       // on an unknown day, and once before
  EXPECT_EQ(reading_entries(account).at(0).title, "Emma");
  EXPECT_EQ(reading_entries(account).at(0).reading.finished_at, std::nullopt);
  EXPECT_EQ(desk.clients.reading_sessions->workReads(work)->reads.at(0).finished_on, "2023-05-01");

  const json::Value::Object link{{"work_id", work.text()}};
  const Id second = desk.add_book({{"title", "Emma, again"}, {"catalog_link", link}});
  const Id copy = desk.add_book({{"title", "Emma"}, {"catalog_link", link}});
  EXPECT_EQ(shelve(model::Shelf::abandoned, {}, "Emma"), copy);
  EXPECT_EQ(book_reading(account, copy).status, model::Shelf::abandoned);
  EXPECT_EQ(shelve(model::Shelf::read, "2023-06-01", "Emma"), copy);
  EXPECT_EQ(book_reading(account, copy).finished_at, "2023-06-01T12:00:00Z");
  EXPECT_EQ(core::sync::read_reading(*desk.cache().shelved_work(work)).status, model::Shelf::read);
  desk.clock.advance(std::chrono::seconds(1));
  set_reading_status(account, desk.clock, second, model::Shelf::reading);
  EXPECT_EQ(shelve(model::Shelf::abandoned, {}, "Emma"), second);  // the one that is being read
  EXPECT_EQ(reading_entries(account).size(), 2);                   // the work is none of its own any more
}
