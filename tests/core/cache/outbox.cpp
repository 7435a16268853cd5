/*
 * Checks the queue of local edits that wait for the service: what a batch holds and in which
 * order, what acknowledging, parking and retrying do to the counts, and which stamps are made anew
 * after a clock ran ahead. Edits go in through record and are read back with pending_batch, mostly
 * by their values, since ids and stamps differ from run to run. Where the cache cannot make or
 * show a state, a second connection reaches into the rows of the same folder.
 */
#include <gtest/gtest.h>

#include "core/cache/meta.h"
#include "core/sync/edits.h"
#include "core/sync/state.h"
#include "tests/core/cache/library.h"

using core::sync::add_to_set;
using core::sync::create;
using core::sync::set_field;
using model::PendingSummary;
using support::id;
using support::Library;
using support::now;

namespace {

// In milliseconds, like the stamps.
constexpr std::uint64_t year = 365ull * 86'400'000;

// The texts keep their JSON quotes, so the title 0 is compared as "0" with its quotes.
std::vector<std::string> values(const std::vector<model::SyncOp>& ops) {
  std::vector<std::string> texts;
  for (const auto& op : ops) texts.push_back(json::encode(op.value));
  return texts;
}

}  // namespace

TEST(Outbox, EditsWaitInTheirOrderUntilTheServiceHasOrRefusesThem) {
  Library library;
  cache::Cache& cache = library.cache;
  EXPECT_EQ(cache.pending_summary(), PendingSummary());
  for (int i = 0; i < 4; ++i) cache.record({set_field("book", id, "title", std::to_string(i))});
  const auto all = cache.pending_batch(500).ops;
  EXPECT_EQ(values(all), (std::vector<std::string>{R"("0")", R"("1")", R"("2")", R"("3")"}));
  EXPECT_EQ(values(cache.pending_batch(2).ops), (std::vector<std::string>{R"("0")", R"("1")"}));

  // The random id belongs to no queued edit; only "0" leaves the queue.
  cache.ack_pushed({{all[0].op_id, core::Id::random()}});
  // The newer edit is parked first, so that the reason in the summary shows which order counts:
  // "no" belongs to "2" and is told, although "never" was noted after it.
  cache.park(all[2].op_id, "no");
  cache.park(all[1].op_id, "never");
  EXPECT_EQ(values(cache.pending_batch(500).ops), std::vector<std::string>{R"("3")"});
  EXPECT_EQ(cache.pending_summary(), (PendingSummary{1, 2, "no"}));  // of the newest edit

  EXPECT_EQ(cache.push_generation(), 0u);
  EXPECT_EQ(cache.retry_parked(), 2u);
  EXPECT_EQ(cache.retry_parked(), 0u);
  // Both retries raised it, also the second, which found nothing parked.
  EXPECT_EQ(cache.push_generation(), 2u);
  EXPECT_EQ(values(cache.pending_batch(500).ops), (std::vector<std::string>{R"("1")", R"("2")", R"("3")"}));
  // The reason stays after the retry, when three edits wait again and none is parked.
  EXPECT_EQ(cache.pending_summary(), (PendingSummary{3, 0, "no"}));
}

TEST(Outbox, OfTheManyPlacesInABookOnlyTheLastGoesOut) {
  Library library;
  const auto place = [&](const std::string& source, double percent) {
    model::ReadingProgress progress = core::sync::manual_progress(percent, "2025-03-07T10:00:00Z");
    progress.source = source;
    library.cache.record({core::sync::set_progress(core::Id::parse(id), progress)});
  };
  place("reader:one", 1);
  place("reader:two", 2);
  library.cache.record({set_field("book", id, "title", "3")});
  place("reader:one", 4);
  // The value of a place is an object, of which the percent is enough here; a title is plain text.
  std::string sent;
  for (const model::SyncOp& op : library.cache.pending_batch(500).ops)
    sent += json::encode(op.value.object() ? op.value["percent"] : op.value) + " ";
  // The 1 is missing, as reader:one has the later place 4. The 2 is the last place of reader:two
  // and stays, ahead of the title, and the 4 stands at the end and not where the 1 was.
  EXPECT_EQ(sent, "2.0 \"3\" 4.0 ");
  EXPECT_EQ(library.cache.pending_summary(), (PendingSummary{3, 0, {}}));
}

TEST(Outbox, AnUnreadableEditIsParkedAndTheOthersGoOut) {
  Library library;
  for (int i = 0; i < 3; ++i) library.cache.record({set_field("book", id, "title", std::to_string(i))});
  // The quotes in the pattern make it find the title and not a digit within an id or a stamp.
  library.file.run("UPDATE pending_ops SET body = '{}' WHERE body LIKE '%\"1\"%'");
  // The unreadable row takes no place in the batch: with a limit of 2, both readable edits still
  // come.
  const auto batch = library.cache.pending_batch(2);
  EXPECT_EQ(values(batch.ops), (std::vector<std::string>{R"("0")", R"("2")"}));
  EXPECT_EQ(batch.parked, 1u);
  EXPECT_EQ(library.cache.pending_summary(), (PendingSummary{2, 1, "missing field `op_id` at line 1 column 2"}));
}

TEST(Outbox, EditsOfAClockThatWasFarAheadGetSoundStampsInTheirOrder) {
  // One folder outlives three caches, as if the program were started three times: in time, a year
  // ahead, and a second after the first start.
  const support::Folder folder;
  const std::string other = "0190a0b1-0000-7000-8000-000000000002";
  {
    const support::ManualClock clock(now);
    cache::Cache cache(folder.path, clock);
    cache.apply_remote({{support::remote(set_field("book", other, "title", "Theirs"), now - 50)}}, "c");
    cache.record({set_field("book", id, "title", "in time")});
  }
  {
    const support::ManualClock clock(now + year);
    cache::Cache cache(folder.path, clock);
    EXPECT_EQ(cache.restamp(), 0u);
    cache.record({create("highlight", id, json::Value::Object{{"source", "manual"}, {"source_key", "k"}}),
                  set_field("book", id, "title", "first")});
    cache.record({add_to_set("book", id, "tags", "Sea"), set_field("book", id, "title", "last")});
  }
  const support::ManualClock clock(now + 1'000);
  cache::Cache cache(folder.path, clock);
  cache.record({set_field("book", other, "title", "Ours")});  // follows the clock that is too far ahead
  // Five of six: the two pairs made a year ahead, and "Ours", which had to follow them. "in time"
  // keeps its stamp.
  EXPECT_EQ(cache.restamp(), 5u);
  EXPECT_EQ(cache.restamp(), 0u);

  const auto queued = cache.pending_batch(500).ops;
  EXPECT_EQ(values(queued), (std::vector<std::string>{R"("in time")", R"({"source":"manual","source_key":"k"})",
                                                      R"("first")", R"({"element":"Sea"})", R"("last")", R"("Ours")"}));
  for (const auto& op : queued) EXPECT_LE(model::Hlc::parse(op.hlc)->ms, now + 1'000) << op.hlc;
  // State and rows must get the same new stamps as the queued edits, or this library and the
  // service would disagree about which edit is the latest.
  const auto title = cache.entity_state(id).fields.at("title");
  EXPECT_EQ(title.value, json::Value("last"));
  EXPECT_EQ(title.hlc.text(), queued[4].hlc);
  EXPECT_EQ(cache.entity_state(other).fields.at("title").hlc.text(), queued[5].hlc);
  core::Database file(folder / "library.sqlite3", core::Database::Access::read);
  EXPECT_EQ(support::text_of_rows(file, "SELECT created_hlc FROM highlights"), queued[1].hlc + "\n");

  // A new edit has the time of the clock again, which it could not have while a stamp a year ahead
  // was the last one known.
  cache.record({set_field("book", id, "title", "later")});
  EXPECT_EQ(cache.entity_state(id).fields.at("title").hlc.ms, now + 1'000);
}

// This computer is slow: its edits have the time of what it saw last, and the service may have them already.
TEST(Outbox, EditsOfASlowClockKeepTheirStamps) {
  Library library;
  library.cache.apply_remote({{support::remote(set_field("book", id, "title", "Theirs"), now + year)}}, "c");
  // The edit has to follow what was seen, so it gets the same milliseconds. They came from another
  // replica and not from this clock, and restamping leaves them.
  library.cache.record({set_field("book", id, "title", "Ours")});
  EXPECT_EQ(library.cache.restamp(), 0u);
  EXPECT_EQ(library.cache.entity_state(id).fields.at("title").hlc.ms, now + year);
}
