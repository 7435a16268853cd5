/*
 * Tests how the cache takes in local edits: a list is stored whole or not at all, a known op id
 * counts once, and an accepted edit outlasts a killed process. Most tests record ops through a
 * Library's cache, then compare its contents, its queue of pending ops or the state of one entity.
 * The later tests do the same with threads, an open write transaction and a forked child, where
 * the queue and the readable state must still agree.
 */
#include <gtest/gtest.h>
#include <signal.h>
#include <sys/wait.h>
#include <unistd.h>

#include <thread>

#include "core/base/error.h"
#include "core/sync/edits.h"
#include "core/sync/state.h"
#include "tests/core/cache/library.h"
#include "tests/support/loop.h"

using core::FieldIssue;
using core::sync::add_to_set;
using core::sync::create;
using core::sync::delete_entity;
using core::sync::set_field;
using support::id;
using support::Library;

TEST(Record, AllEditsOfAListAreRecordedOrNone) {
  Library library;
  const std::string before = library.contents();
  try {
    // The failure names both bad ops, so the check goes on past the first one. The good edits
    // before and after them must not be stored either.
    library.cache.record({set_field("book", id, "title", "T"), create("book", id, {}), set_field("book", id, "size", 3),
                          set_field("book", id, "language", "en")});
    ADD_FAILURE();
  } catch (const core::Failure& failure) {
    EXPECT_EQ(failure.error().issues,
              (std::vector<FieldIssue>{{"op", "Create ops are server-only"}, {"size", "field size is server-owned"}}));
  }
  EXPECT_EQ(library.contents(), before);
  library.cache.record({});
  EXPECT_EQ(library.contents(), before);
}

TEST(Record, AnEditWithAnIdThatWasRecordedChangesNothing) {
  Library library;
  auto edit = set_field("book", id, "title", "T");
  // A fixed id makes the copies one op: the list of two queues 1, and the later value "other"
  // leaves the title at "T".
  edit.op_id = core::Id::random();
  library.cache.record({edit, edit});
  EXPECT_EQ(library.cache.pending_summary().queued, 1u);
  const std::string before = library.contents();
  edit.value = "other";
  library.cache.record({edit});
  library.cache.apply_remote({{support::remote(edit, 1)}}, "c");  // another id
  library.cache.delete_meta("sync.cursor");
  EXPECT_EQ(library.cache.entity_state(id).fields.at("title").value, json::Value("T"));
  EXPECT_EQ(library.cache.pending_summary().queued, 1u);
}

TEST(Record, WhoeverListensHearsOfEditsThatWereQueued) {
  support::TestLoop loop;
  Library library;
  std::vector<model::Edited> heard;
  const auto listening = library.cache.edited.listen([&](model::Edited what) { heard.push_back(what); });
  auto title = set_field("book", id, "title", "T");
  title.op_id = core::Id::random();
  const auto page =
      core::sync::set_progress(core::Id::parse(id), core::sync::manual_progress(40, "2026-05-01T10:00:00Z"));
  library.cache.record({title, page});
  library.cache.record({title});  // known
  library.cache.record({page});
  EXPECT_ANY_THROW(library.cache.record({create("book", id, {})}));
  library.cache.apply_remote({{support::remote(title, 1)}}, "c");
  loop.run_steps();
  // Five calls, one of them refused, give two notices, and the list is compared only once the loop
  // has run.
  EXPECT_EQ(heard, (std::vector{model::Edited::library, model::Edited::progress}));
}

TEST(Record, AnEditThatFailsLeavesNothing) {
  Library library;
  library.fail_at_each_change([&] {
    library.cache.record(
        {set_field("book", id, "title", "T"), add_to_set("book", id, "tags", "Sea"), delete_entity("highlight", id)});
  });
  EXPECT_EQ(library.cache.pending_summary().queued, 3u);
}

// Edits that meet are queued in the order of their stamps, and readers wait for neither.
TEST(Record, ThreadsEditAndReadSideBySide) {
  Library library;
  {
    // A jthread joins when it is destroyed, so the end of this block waits for all writers before
    // the rows are counted.
    std::vector<std::jthread> threads;
    for (int thread = 0; thread < 4; ++thread)
      threads.emplace_back([&, thread] {
        for (int i = 0; i < 25; ++i) {
          library.cache.record({set_field("collection", id, "f" + std::to_string(thread), i)});
          EXPECT_EQ(library.cache.entity_state(id).fields.at("f" + std::to_string(thread)).value, json::Value(i));
        }
      });
  }
  // 4 threads with 25 edits each need 100 different stamps.
  EXPECT_EQ(library.rows("SELECT count(DISTINCT hlc) FROM pending_ops"), "100\n");
  // Pairs each row with its successor by rowid and counts those where the later row has the
  // smaller stamp.
  EXPECT_EQ(
      library.rows("SELECT count(*) FROM pending_ops a JOIN pending_ops b ON b.rowid = a.rowid + 1 AND b.hlc < a.hlc"),
      "0\n");
}

TEST(Record, NothingWaitsForAWriterToRead) {
  Library library;
  library.cache.record({set_field("book", id, "title", "T")});
  // The delete below is still uncommitted when the cache reads, so the title must come from the
  // last committed state.
  const core::Transaction writing(library.file);
  library.file.run("DELETE FROM fields");
  EXPECT_EQ(library.cache.entity_state(id).fields.at("title").value, json::Value("T"));
  EXPECT_EQ(library.cache.pending_summary().queued, 1u);
}

// Another process edits and says so after each edit; then it is killed wherever it stands.
TEST(Record, AKilledProgramLosesNoEditThatItHadAccepted) {
  const support::Folder folder;
  int accepted = 0;
  for (int round = 0; round < 5; ++round) {
    // Made before the fork, so that both processes share it.
    int pipe[2];
    ASSERT_EQ(::pipe(pipe), 0);
    const pid_t child = fork();
    ASSERT_GE(child, 0);
    if (child == 0) {
      const support::ManualClock clock;
      // Opened after the fork, as an SQLite connection must not be carried into a child.
      cache::Cache cache(folder.path, clock);
      for (int i = accepted;; ++i) {
        cache.record({set_field("collection", id, "f" + std::to_string(i), i),
                      add_to_set("book", id, "tags", std::to_string(i))});
        // Sends one byte, the terminator of the empty string, and only after record has returned.
        if (write(pipe[1], "", 1) != 1) _exit(1);
      }
    }
    // While the parent held a writing end, its read would never see the end of the pipe.
    close(pipe[1]);
    for (char said; accepted < 20 * (round + 1) && read(pipe[0], &said, 1) == 1;) ++accepted;
    kill(child, SIGKILL);
    // Bytes still in the pipe stand for accepted edits too.
    for (char said; read(pipe[0], &said, 1) == 1;) ++accepted;
    close(pipe[0]);
    waitpid(child, nullptr, 0);

    const support::ManualClock clock;
    cache::Cache cache(folder.path, clock);
    const auto state = cache.entity_state(id);
    const int stored = static_cast<int>(state.fields.size());
    EXPECT_GE(stored, accepted);
    EXPECT_LE(stored, accepted + 1);  // one may have been stored without a word about it
    // Each list adds one field and one tag, so unequal counts would mean that half a list was
    // kept.
    EXPECT_EQ(core::sync::members(state, "tags").size(), state.fields.size());
    EXPECT_EQ(cache.pending_summary().queued, 2 * state.fields.size());
    // The next child goes on behind the last stored number, so no field name comes twice.
    accepted = stored;
  }
}
