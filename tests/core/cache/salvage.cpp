/*
 * Damages a library's database on purpose and counts the queued edits that cache::salvage brings
 * back. Each test fills a cache, overwrites bytes of the database file, calls note_damage and
 * salvage where they are needed, and opens the cache again. No cache may have the file open while
 * its bytes are replaced, which is why the filling stands in blocks of its own.
 */
#include "core/cache/salvage.h"

#include "core/base/files.h"
#include "tests/core/cache/library.h"

// As after a large import of which most edits have gone out: the first page left is the damaged one.
TEST(Salvage, EditsBehindADamagedPageAreKeptHoweverFarTheirNumbersLeap) {
  constexpr std::uint32_t count = 300;
  const support::Folder folder;
  const support::ManualClock clock;
  {
    cache::Cache cache(folder.path, clock);
    for (std::uint32_t i = 0; i < count; ++i)
      cache.record({core::sync::set_field("book", core::Id::random().text(), "title", "Mine")});
  }
  const auto file = cache::database_in(folder.path);
  std::int64_t page = 0, lost = 0;
  {
    core::Database database(file);
    // Moves the rowids beyond a million, so that the first row that can still be read is far from
    // where counting would start.
    database.run("UPDATE pending_ops SET rowid = rowid + 1000000");
    // dbstat has one row for each page. This takes the first leaf of the table and its ncell, the
    // number of edits that go down with it.
    core::Statement leaf = database.query(
        "SELECT pageno, ncell FROM dbstat WHERE name = 'pending_ops' AND pagetype = 'leaf' ORDER BY path LIMIT 1");
    ASSERT_TRUE(leaf.next());
    page = leaf.integer(0), lost = leaf.integer(1);
  }
  // Pages count from 1, so page 3 starts at byte 8192. The 100 bytes cover the page's header, and
  // the length of the file stays the same.
  core::write_file(file, core::read_file(file, 1 << 26).replace((page - 1) * 4096, 100, 100, 'x'));

  EXPECT_TRUE(cache::note_damage(folder.path));
  EXPECT_TRUE(cache::salvage(folder.path));
  cache::Cache cache(folder.path, clock);
  EXPECT_EQ(cache.pending_batch(1'000).ops.size(), count - lost);
}

TEST(Salvage, EditsOutlastADamagedSchema) {
  constexpr std::uint32_t count = 300;
  const support::Folder folder;
  const support::ManualClock clock;
  std::string replica;
  {
    cache::Cache cache(folder.path, clock);
    replica = cache.replica_id();
    std::vector<model::SyncOp> edits;
    // Titles run from 0 to 14'950 bytes. The long ones do not fit a page of 4096 bytes and
    // continue on overflow pages, which must be followed too.
    for (std::uint32_t i = 0; i < count; ++i)
      edits.push_back(core::sync::set_field("book", core::Id::random().text(), "title", std::string(i * 50, 'x')));
    cache.record(edits);
  }
  const auto file = cache::database_in(folder.path);
  // The first page holds the file header and the root of the schema table, so no table can be
  // found by its name.
  core::write_file(file, core::read_file(file, 1 << 26).replace(0, 4096, 4096, 'x'));

  EXPECT_TRUE(cache::note_damage(folder.path));
  EXPECT_TRUE(cache::salvage(folder.path));
  cache::Cache cache(folder.path, clock);
  EXPECT_EQ(cache.pending_batch(1'000).ops.size(), count);
  EXPECT_EQ(cache.replica_id(), replica);
  // The books are there again as well, the one with the empty title included.
  EXPECT_EQ(cache.count_books(), count);
}

// As after a power cut: the log has what was not yet moved into the file.
TEST(Salvage, AnEmptiedFileTakesNoEditsOutOfTheLogAndIsNoDeadEnd) {
  const support::ManualClock clock;
  for (const bool is_most_moved : {false, true}) {
    const support::Folder folder, left;
    const auto edit = [&](cache::Cache& cache, int count) {
      for (int i = 0; i < count; ++i)
        cache.record({core::sync::set_field("book", core::Id::random().text(), "title", "Mine")});
    };
    // Closing the last connection moves the log into the file. These 300 edits are therefore in
    // the file that is emptied below, and the log of the next session has only the pages it
    // changed.
    if (is_most_moved) {
      cache::Cache cache(folder.path, clock);
      edit(cache, 300);
    }
    {
      cache::Cache cache(folder.path, clock);
      edit(cache, is_most_moved ? 1 : 30);
      // Copied while the cache is open, since closing it would empty the log.
      std::filesystem::copy(folder.path, left.path, std::filesystem::copy_options::recursive);
    }
    core::write_file(cache::database_in(left.path), "");

    // No damage has been noted yet, so there is nothing to salvage. With all 30 edits in the log,
    // the library simply opens.
    EXPECT_FALSE(cache::salvage(left.path));
    if (is_most_moved) {
      EXPECT_THROW(cache::Cache(left.path, clock), core::DatabaseError);
      EXPECT_TRUE(cache::note_damage(left.path));
      EXPECT_TRUE(cache::salvage(left.path));
    }
    cache::Cache cache(left.path, clock);
    EXPECT_GE(cache.pending_batch(1'000).ops.size(), is_most_moved ? 1u : 30u);  // with others on its page
  }
}
