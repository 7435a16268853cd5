#include "core/service/account.h"

#include <gtest/gtest.h>

#include <fstream>

#include "core/base/digest.h"
#include "core/base/error.h"
#include "core/base/files.h"
#include "core/base/text.h"
#include "core/sync/op.h"
#include "tests/support/clock.h"
#include "tests/support/folder.h"

namespace {

struct Accounts : testing::Test {
  const support::Folder folder;
  const support::ManualClock clock;
  service::Accounts accounts{clock};
};

TEST_F(Accounts, WorkBegunForOneReaderStaysWithThem) {
  accounts.open(folder / "one", core::Id::random());
  const auto one = accounts.current();
  accounts.check(*one);

  core::write_file(folder / "file", "");
  EXPECT_ANY_THROW(accounts.open(folder / "file", {}));
  EXPECT_EQ(accounts.current(), one);

  accounts.open(folder / "two", {});
  EXPECT_THROW(accounts.check(*one), core::Failure);
  one->cache->set_meta("late", "1");
  EXPECT_EQ(accounts.current()->cache->get_meta("late"), std::nullopt);

  accounts.open(folder / "one", one->id);  // two would stamp their edits without knowing of each other
  EXPECT_EQ(accounts.current(), one);
}

TEST_F(Accounts, WithoutALibraryEveryOperationSaysWhy) {
  accounts.open(folder / "one", {});
  const auto one = accounts.current();
  accounts.close(std::make_exception_ptr(core::Failure(core::ErrorCategory::internal, "No space left on device")));
  EXPECT_THROW(accounts.current(), core::Failure);
  EXPECT_THROW(accounts.check(*one), core::Failure);
}

TEST_F(Accounts, ADamagedLibraryIsSetAsideAndBegunAnew) {
  const core::Id one = core::Id::random();
  core::make_private_folder(folder / "library");
  const std::string damaged(5000, 'x');
  core::write_file(folder / "library" / "library.sqlite3", damaged);
  accounts.open(folder / "library", one);
  accounts.current()->cache->set_meta("edit", "1");
  const auto kept = folder / "library" / "library.damaged";
  EXPECT_TRUE(accounts.last_damage().value().ends_with("kept in " + kept.string() + "."));
  EXPECT_EQ(core::read_file(kept / "library.sqlite3", 10'000), damaged);
}

// Overwrites the start of a page in the middle of the table. Gives the number of rows that it had.
std::int64_t damage_page(const std::filesystem::path& file, const std::string& table) {
  std::int64_t page, rows;
  {
    core::Database database(file);
    core::Statement leaf = database.query(
        "SELECT pageno, ncell FROM dbstat WHERE name = ? AND pagetype = 'leaf' ORDER BY path LIMIT 1 OFFSET 1", table);
    EXPECT_TRUE(leaf.next());
    page = leaf.integer(0), rows = leaf.integer(1);
  }
  std::fstream(file, std::ios::in | std::ios::out | std::ios::binary).seekp((page - 1) * 4096) << std::string(100, 'x');
  return rows;
}

TEST_F(Accounts, DamageMetInUseIsToldAndTheNextStartKeepsWhatOnlyThisComputerKnows) {
  constexpr std::uint32_t count = 300;
  const core::Id reader = core::Id::random();
  for (const std::string table : {"books", "fields", "pending_ops", "applied_ops"}) {
    SCOPED_TRACE(table);
    std::vector<model::SyncOp> edits;
    for (std::uint32_t i = 0; i < count; ++i)
      edits.push_back(core::sync::set_field("book", core::Id::random().text(), "title", "Mine"));
    std::string replica;
    {
      service::Accounts before(clock);
      before.open(folder / table, reader);
      cache::Cache& cache = *before.current()->cache;
      cache.apply_remote({}, "7");
      cache.record(edits);
      cache.create_shelf("Long", "title:mine", {});
      cache.put_blob("a book", cache::BlobKind::original, {}, true);
      replica = cache.replica_id();
    }
    const auto rows = damage_page(folder / table / "library.sqlite3", table);
    {
      service::Accounts meeting(clock);
      meeting.open(folder / table, reader);
      if (!meeting.last_damage()) {  // opening did not come by that page
        try {
          core::Database(folder / table / "library.sqlite3", core::Database::Access::read)
              .run("SELECT * FROM " + table + " NOT INDEXED");
          FAIL();
        } catch (const core::Failure& failure) {
          EXPECT_TRUE(failure.error().message.contains("is damaged"));
          EXPECT_EQ(meeting.last_damage(), failure.error().message);
        }
      }
    }
    service::Accounts after(clock);
    after.open(folder / table, reader);
    cache::Cache& cache = *after.current()->cache;
    EXPECT_TRUE(std::filesystem::exists(folder / table / "library.damaged" / "library.sqlite3"));
    const auto waiting = cache.pending_batch(1000).ops;
    EXPECT_EQ(waiting.size(), count - (table == "pending_ops" ? rows : 0));
    for (const model::SyncOp& op : waiting) EXPECT_TRUE(cache.entity_state(op.entity_id).fields.contains("title"));
    EXPECT_EQ(cache.replica_id(), replica);
    EXPECT_EQ(cache.cursor(), std::nullopt);
    EXPECT_EQ(cache.shelves().size(), 1);
    EXPECT_TRUE(cache.blob_path(core::BlobHash::parse(core::hex(core::blake3("a book")))));
    EXPECT_NO_THROW(cache.record(edits));
  }
}

TEST_F(Accounts, ALibraryOfSomebodyElseIsKeptBesideTheNewOne) {
  const core::Id one = core::Id::random(), two = core::Id::random();
  for (const bool is_upper_case : {true, false}) {
    accounts.open(folder / "library", one);
    auto& cache = *accounts.current()->cache;
    cache.set_meta("edit", "1");
    std::string owner = one.text();
    if (is_upper_case)
      for (char& letter : owner) letter = static_cast<char>(std::toupper(letter));
    cache.set_meta("account.id", owner);
    accounts.open(folder / "elsewhere", {});

    accounts.open(folder / "library", is_upper_case ? one : two);
    EXPECT_EQ(accounts.current()->cache->get_meta("edit").has_value(), is_upper_case);
    accounts.open(folder / "elsewhere", {});
  }
  accounts.open(folder / "library.damaged", one);
  EXPECT_EQ(accounts.current()->cache->get_meta("edit"), "1");
}

}  // namespace
