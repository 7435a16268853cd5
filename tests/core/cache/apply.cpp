/*
 * Feeds sync operations into a library and checks what is left in its tables, its state and its
 * cursor. The operations are built as local changes, and remote gives them the stamp and the id of
 * another device. They then go in through apply_remote, which skips malformed ones and moves the
 * cursor, or through cache::apply, which can be told to throw instead. The result must depend on
 * the set of operations alone, not on their order, their grouping or their repetition.
 */
#include "core/cache/apply.h"

#include <algorithm>
#include <random>

#include "core/cache/error.h"
#include "core/cache/schema.h"
#include "tests/core/cache/library.h"
#include "tests/support/seed.h"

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

// Changes of a few entities by three devices, some of them at the same time; and some that no device understands.
std::vector<SyncOp> random_ops(std::mt19937& random, int count) {
  const auto pick = [&](int below) { return static_cast<int>(random() % below); };
  const std::vector<std::string> kinds{"book",         "highlight", "collection", "reading_event", "reading_session",
                                       "shelved_work", "settings",  "unknown"};
  std::vector<SyncOp> ops;
  while (static_cast<int>(ops.size()) < count) {
    const int kind = pick(static_cast<int>(kinds.size()));
    const std::string& entity = kinds[kind];
    // 34 characters and two digits make an id of 36. Eight kinds with three ids each are 24
    // entities, so that 120 operations meet on the same ones again and again.
    const std::string entity_id = id.substr(0, 34) + std::to_string(kind) + std::to_string(pick(3));
    const std::string set = entity == "shelved_work" ? "collections" : "tags", element = pick(2) ? "Sea" : "sea é";
    SyncOp op;
    switch (pick(8)) {
      case 0: op = create(entity, entity_id, json::Value::Object{{"text", pick(9)}, {"note", "n"}}); break;
      case 1: op = delete_entity(entity, entity_id); break;
      case 2:
      case 3: op = add_to_set(entity, entity_id, set, element); break;
      case 4: {
        // A removal names the adds it has seen, here about half of the earlier ones to this
        // entity. They may have added the other element, so removals that do not fit are tried as
        // well.
        std::vector<core::Id> observed;
        for (const SyncOp& other : ops)
          if (other.kind == model::OpKind::add_to_set && other.entity_id == entity_id && pick(2))
            observed.push_back(other.op_id);
        op = remove_from_set(entity, entity_id, set, element, observed);
        break;
      }
      default: op = set_field(entity, entity_id, pick(2) ? "title" : "note", std::to_string(pick(100)));
    }
    // 40 times, 3 devices and 2 counters give 240 stamps for 120 operations, so some operations
    // will share a stamp and the outcome must still not depend on which came first.
    ops.push_back(remote(std::move(op), now + pick(40), std::string(1, static_cast<char>('a' + pick(3))), pick(2)));
  }
  return ops;
}

}  // namespace

TEST(Apply, AnyOrderSplitAndRepetitionGivesTheSameLibrary) {
  std::mt19937 random(support::seed());
  for (int round = 0; round < 8; ++round) {
    std::vector<SyncOp> ops = random_ops(random, 120);
    std::string expected;
    for (int order = 0; order < 3; ++order) {
      Library library;
      library.apply_in_pieces(ops, random);
      // The highest clock value in meta is compared too: the clock must end at the same point
      // however the operations were split.
      const std::string contents =
          library.contents({"meta"}) + library.rows("SELECT max(value) FROM meta WHERE key GLOB 'hlc*'");
      // The first round takes the order in which the operations were made; the two after it are
      // shuffled.
      if (order == 0) expected = contents;
      ASSERT_EQ(contents, expected);
      std::ranges::shuffle(ops, random);
    }
  }
}

TEST(Apply, WhatBreaksTheRulesIsSkippedFromTheServiceAndRefusedHere) {
  // bad_stamp is copied before no_field loses its field, so it is a good operation until its stamp
  // is spoiled at the end.
  SyncOp no_field = set_field("book", id, "title", "T"), bad_stamp = no_field;
  no_field.field.reset();
  // The last two cases are one over their limits: 257 bytes and 1025 observed tags. The tags are
  // one id repeated, so the limit is on entries and not on different ids.
  const std::pair<SyncOp, std::string> cases[] = {
      {set_field("private_note", id, "text", "x"), "unknown entity private_note"},
      {set_field("book", "", "title", "x"), "empty entity_id"},
      {create("highlight", id, json::Value::List{}), "create value must be an object"},
      {no_field, "set_field without field"},
      {set_field("book", id, "tags", "x"), "tags is a set; use add_to_set/remove_from_set"},
      {add_to_set("book", id, "title", "x"), "title is not a set field"},
      {add_to_set("book", id, "tags", std::string(257, 'x')), "element must be 1..=256 bytes"},
      {remove_from_set("book", id, "tags", "x", std::vector(1025, core::Id::random())), "at most 1024 observed tags"},
  };
  Library library;
  for (const auto& [fault, reason] : cases) {
    const SyncOp bad = remote(fault, now), good = remote(set_field("book", id, "title", "T"), now);
    try {
      cache::apply(library.file, {{good, bad}}, cache::Malformed::fails);
      ADD_FAILURE() << reason;
    } catch (const cache::CacheError& error) {
      EXPECT_EQ(error.error().message, "op " + bad.op_id.text() + ": " + reason);
    }
    // The call that threw had already applied good. Without forgetting it, the next line would
    // count it as known and not as new.
    library.file.run("DELETE FROM applied_ops");
    EXPECT_EQ(library.cache.apply_remote({{bad, good}}, "c1"), (cache::Applied{1, 0, 1})) << reason;
    // The three numbers are new, already known and skipped. bad is skipped a second time and does
    // not become known, while good counts twice as known. The cursor moves on in spite of bad, or
    // the same page would come again for ever.
    EXPECT_EQ(library.cache.apply_remote({{bad, good, good}}, "c2"), (cache::Applied{0, 2, 1})) << reason;
    EXPECT_EQ(library.cache.cursor(), "c2");
  }
  bad_stamp = remote(bad_stamp, now);
  bad_stamp.hlc = "yesterday";
  EXPECT_EQ(library.cache.apply_remote({{bad_stamp}}, "c3"), (cache::Applied{0, 0, 1}));
}

TEST(Apply, TheFirstCreateIsKeptAndADeletionIsForGood) {
  Library library;
  // The create at now + 2 comes first in the page, but the one at now + 1 gives created_hlc. The
  // note set after the deletion is kept in the state without bringing the highlight back.
  const SyncOp ops[] = {remote(create("highlight", id, {}), now + 2), remote(create("highlight", id, {}), now + 1),
                        remote(delete_entity("highlight", id), now + 3),
                        remote(set_field("highlight", id, "note", "late"), now + 4)};
  library.cache.apply_remote(ops, "c");
  EXPECT_EQ(library.rows("SELECT created_hlc || ' ' || deleted FROM highlights"), "1700000000001-000000-other 1\n");
  EXPECT_EQ(library.cache.entity_state(id).fields.at("note").value, json::Value("late"));
}

TEST(Apply, AStampFromTheFutureIsAcceptedAndTheClockFollowsIt) {
  Library library;
  library.cache.apply_remote({{remote(set_field("book", id, "title", "Theirs"), now + 600'000, "zz", 7)}}, "c");
  library.cache.record({set_field("book", id, "title", "Ours")});
  const auto title = library.cache.entity_state(id).fields.at("title");
  EXPECT_EQ(title.value, json::Value("Ours"));
  EXPECT_EQ(title.hlc.ms, now + 600'000);
  // The time stays at the remote 600 seconds ahead, since the own clock is behind it, and the
  // counter goes on from 7: 8 for taking in the stamp, 9 for the new change. So the later local
  // title wins.
  EXPECT_EQ(title.hlc.counter, 9u);
}

TEST(Apply, APageThatFailsLeavesNothing) {
  Library library;
  // A field, a set, a create and a deletion, so that the failure can strike at different writes.
  // The operations are made once and tried again with the same ids; the cursor shows that the last
  // try went through.
  const SyncOp ops[] = {remote(set_field("book", id, "title", "T"), now),
                        remote(add_to_set("book", id, "tags", "Sea"), now),
                        remote(create("highlight", id, json::Value::Object{{"text", "x"}}), now),
                        remote(delete_entity("reading_event", id), now)};
  library.fail_at_each_change([&] { library.cache.apply_remote(ops, "c"); });
  EXPECT_EQ(library.cache.cursor(), "c");
}
