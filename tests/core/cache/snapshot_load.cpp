/*
 * Checks that a cache filled from a snapshot ends up like one that replayed the operations, and
 * what a load does with unknown entity types, earlier edits, failures and edits made at the same
 * time. One helper reads a filled library back into a snapshot, so that the first test can pass
 * its state to a second library and compare the two. The other tests build snapshots by hand,
 * mostly with a helper that stamps a field value. A load returns how many entities it took, or
 * nullopt if it was refused.
 */
#include <gtest/gtest.h>

#include <thread>

#include "core/cache/entity_rows.h"
#include "core/sync/state.h"
#include "tests/core/cache/library.h"

using core::sync::add_to_set;
using core::sync::create;
using core::sync::delete_entity;
using core::sync::remove_from_set;
using core::sync::set_field;
using model::SyncOp;
using support::id;
using support::Library;
using support::now;
using support::remote;

namespace {

// What the service would say about a library that has everything from it.
model::Snapshot snapshot_of(Library& library) {
  model::Snapshot snapshot;
  snapshot.cursor = "s1";
  for (const char* entity :
       {"book", "highlight", "reading_event", "reading_session", "collection", "shelved_work", "settings"}) {
    const std::string table(cache::entity_table(entity));
    for (core::Statement row = library.file.query("SELECT id, deleted, created_hlc IS NOT NULL FROM " + table);
         row.next();) {
      model::EntitySnapshot& found = snapshot.entities.emplace_back(entity, std::string(row.text(0)));
      // Fields and sets come from entity_state, but creation and deletion are taken from the row.
      // The row's deleted flag has no time, so the stamp is a default one.
      found.state = library.cache.entity_state(found.entity_id);
      found.state.created = row.integer(2);
      if (row.integer(1)) found.state.deleted.emplace();
    }
  }
  return snapshot;
}

model::FieldState field(json::Value value, std::uint64_t ms) {
  return {std::move(value), {ms, 0, "other"}, core::Id::random()};
}

}  // namespace

TEST(SnapshotLoad, EqualsReplayingTheLog) {
  Library replayed, loaded;
  std::vector<SyncOp> ops;
  // The size is read before the push, so the first operation is stamped now, the second now + 1,
  // and so on.
  const auto add = [&](SyncOp op) { ops.push_back(remote(std::move(op), now + ops.size())); };
  for (int i = 0; i < 5; ++i) {
    const std::string entity_id = id.substr(0, 35) + std::to_string(i);
    add(set_field("book", entity_id, "title", "Book " + std::to_string(i)));
    add(add_to_set("book", entity_id, "tags", "Sea"));
    // Books 1 and 3 lose their tag again. The removal names the op_id of the add, so it must come
    // directly after it.
    if (i % 2) add(remove_from_set("book", entity_id, "tags", "Sea", {ops.back().op_id}));
    if (i == 3) add(delete_entity("book", entity_id));
  }
  const std::string highlight = core::Id::random().text();
  add(create("highlight", highlight,
             json::Value::Object{{"source", "app"}, {"kind", "highlight"}, {"text", "So it goes"}, {"book_id", id}}));
  add(add_to_set("highlight", highlight, "tags", "Time"));
  add(set_field("highlight", core::Id::random().text(), "note", "of a highlight that was never made"));
  add(set_field("settings", std::string(core::sync::settings_id), "auto_mark_read_on_finish", true));
  replayed.cache.apply_remote(ops, "s1");

  EXPECT_TRUE(loaded.cache.is_empty());
  // Five books, two highlights and the settings make 8. The deleted book 3 and the highlight
  // without a create count too.
  EXPECT_EQ(loaded.cache.load_snapshot(snapshot_of(replayed)), 8u);
  EXPECT_FALSE(loaded.cache.is_empty());
  EXPECT_EQ(loaded.cache.cursor(), "s1");
  const std::set<std::string> not_carried{"applied_ops", "meta", "highlight_reviews", "created_hlc"};
  EXPECT_EQ(loaded.contents(not_carried), replayed.contents(not_carried));

  loaded.cache.record({set_field("book", id, "title", "Ours")});  // the clock has seen the newest field
  EXPECT_GT(loaded.cache.entity_state(id).fields.at("title").hlc.ms, now);
}

TEST(SnapshotLoad, TakesWhatOtherProgramsLeaveBehind) {
  model::Snapshot snapshot{.cursor = "s1"};
  auto& entities = snapshot.entities;
  entities.push_back({"book", id, {.fields = {{"title", field("Book", now)}}}});
  entities.push_back({"collection", id, {.fields = {{"title", field("Shelf", now + 1)}}}});  // the same id and field
  entities.push_back({"fanfare", id, {}});
  entities.push_back({"highlight", id, {.fields = {{"note", field("N", now)}}}});
  entities.push_back({"book", id.substr(0, 35) + "2", {}});
  Library library;
  // Five entities go in and 4 are counted, because fanfare is not a known type.
  EXPECT_EQ(library.cache.load_snapshot(snapshot), 4u);
  // entity_state is asked by id alone, so the book and the collection share one title, and the
  // later stamp, now + 1, wins.
  EXPECT_EQ(library.cache.entity_state(id).fields.at("title").value, json::Value("Shelf"));
  // Neither book is marked as created: the first gets the stamp of its title, the second has no
  // field to take one from. A highlight gets no creation stamp from a field.
  EXPECT_EQ(library.rows("SELECT quote(created_hlc) FROM books ORDER BY id"), "'1700000000000-000000-other'\nNULL\n");
  EXPECT_EQ(library.rows("SELECT quote(created_hlc) FROM highlights"), "NULL\n");
}

TEST(SnapshotLoad, ALibraryWithAnEditIsLeftAlone) {
  Library library;
  library.cache.record({set_field("collection", id, "name", "Shelf")});
  const std::string before = library.contents();
  // The snapshot holds nothing but a cursor, and even that must not be written.
  EXPECT_EQ(library.cache.load_snapshot({.cursor = "s1"}), std::nullopt);
  EXPECT_EQ(library.contents(), before);
}

TEST(SnapshotLoad, ALoadThatFailsLeavesNothing) {
  Library library;
  model::Snapshot snapshot{.cursor = "s1"};
  // One state with creation, deletion, fields and a set gives the load several kinds of change to
  // fail at.
  model::EntityState state{
      .created = true, .deleted = model::Stamp(), .fields = {{"title", field("T", now)}, {"note", field("N", now)}}};
  state.sets["tags"]["Sea"] = {{core::Id::random()}, {core::Id::random()}};
  snapshot.entities = {{"book", id, state}, {"highlight", id, state}};
  library.fail_at_each_change([&] { library.cache.load_snapshot(snapshot); });
  EXPECT_EQ(library.cache.cursor(), "s1");
}

TEST(SnapshotLoad, EditsMadeDuringTheLoadAreAllThereAfterIt) {
  Library library;
  model::Snapshot snapshot{.cursor = "s1"};
  for (int i = 0; i < 2'000; ++i)
    snapshot.entities.push_back({"book", core::Id::random().text(), {.fields = {{"title", field(i, now)}}}});
  // The library and the snapshot are declared before the thread, so they outlive it.
  std::jthread load([&] { library.cache.load_snapshot(snapshot); });
  for (int i = 0; i < 50; ++i) library.cache.record({set_field("collection", id, "f" + std::to_string(i), i)});
  load.join();
  // Either thread may come first, so the load's own result is not checked. The names f0 to f49
  // differ, which makes 50 fields and 50 queued edits.
  EXPECT_EQ(library.cache.entity_state(id).fields.size(), 50u);
  EXPECT_EQ(library.cache.pending_summary().queued, 50u);
}
