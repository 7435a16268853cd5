/*
 * Writes fields, adds and removals into a fresh SQLite database and reads them back through
 * read_entity, to check that the outcome hangs on stamps and operation ids, not on the order of
 * arrival.
 */
#include "core/cache/entity_rows.h"

#include <gtest/gtest.h>

#include "core/cache/schema.h"
#include "core/sync/state.h"
#include "tests/support/folder.h"

namespace {

const std::string low = "0190a0b1-0000-7000-8000-000000000001", high = "0190a0b1-0000-7000-8000-000000000002";

// The folder is declared before the database, so it exists when the file is opened and outlives
// the connection.
struct EntityRows : testing::Test {
  support::Folder folder;
  core::Database database{folder / "library.sqlite3"};
  EntityRows() { cache::migrate(database); }
};

}  // namespace

TEST_F(EntityRows, TheLastWriterWinsInEitherOrder) {
  // The stamp decides first: in the first four rows the older write has the higher operation id
  // and still loses. Node sorts before node because case counts, and a before ab. In the last row
  // the stamps are equal, so the higher id wins.
  const struct {
    const char *older, *newer;
    std::string older_op, newer_op;
  } cases[] = {
      {"0000000000001-000000-a", "0000000000002-000000-a", high, low},
      {"0000000000001-000009-a", "0000000000001-000010-a", high, low},
      {"0000000000001-000000-Node", "0000000000001-000000-node", high, low},
      {"0000000000001-000000-a", "0000000000001-000000-ab", high, low},
      {"0000000000001-000000-a", "0000000000001-000000-a", low, high},
  };
  int number = 0;
  for (const auto& [older, newer, older_op, newer_op] : cases) {
    for (const bool newer_first : {false, true}) {
      // A new entity for each run, or rows of the run before would compete.
      const std::string id = std::to_string(++number);
      if (newer_first) cache::write_field(database, id, "title", "new", newer, newer_op);
      cache::write_field(database, id, "title", "old", older, older_op);
      if (!newer_first) cache::write_field(database, id, "title", "new", newer, newer_op);
      const auto field = cache::read_entity(database, id).fields.at("title");
      EXPECT_EQ(field.value, json::Value("new")) << newer;
      EXPECT_EQ(field.hlc.text(), newer);
      EXPECT_EQ(field.op_id.text(), newer_op);
    }
  }
}

TEST_F(EntityRows, ADamagedRowIsReadAroundAndWrittenAnew) {
  // The stamp zzz cannot be read, so title is dropped; note has a good stamp but cut-off JSON, so
  // it stays as null.
  database.run("INSERT INTO fields VALUES ('b', 'title', '\"T\"', 'zzz', ?1), ('b', 'note', '{', ?2, ?1)", low,
               "0000000000001-000000-a");
  const auto damaged = cache::read_entity(database, "b");
  EXPECT_FALSE(damaged.fields.contains("title"));
  EXPECT_TRUE(damaged.fields.at("note").value.is_null());
  // As text, zzz sorts after this stamp, so a bare text comparison would keep the damaged row.
  cache::write_field(database, "b", "title", "new", "0000000000001-000000-a", low);
  EXPECT_EQ(cache::read_entity(database, "b").fields.at("title").value, json::Value("new"));
}

TEST_F(EntityRows, ARemovalCancelsTheAddsThatItNames) {
  cache::write_removal(database, "b", "tags", low);  // comes before what it removes
  EXPECT_TRUE(cache::read_entity(database, "b").sets.at("tags").empty());
  cache::write_add(database, "b", "tags", "Sea", low);
  EXPECT_EQ(core::sync::members(cache::read_entity(database, "b"), "tags"), std::vector<std::string>());
  // The removal names one add and not the tag itself, so the same tag under another id stands.
  cache::write_add(database, "b", "tags", "Sea", high);
  const auto state = cache::read_entity(database, "b");
  EXPECT_EQ(core::sync::observed(state, "tags", "Sea"), std::vector{core::Id::parse(high)});
  EXPECT_EQ(state.sets.at("tags").at("Sea").removed, std::set{core::Id::parse(low)});
}
