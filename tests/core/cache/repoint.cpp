/*
 * Tests what becomes of a local highlight when one with the same source and key has already
 * arrived from remote under another id. Each test applies the remote highlight, records its own,
 * and hands repoint_highlight both ids and the op that was refused. If the texts are equal or one
 * begins the other, both become one highlight under the known id; with a different text, the local
 * one keeps its id and gets a new key.
 */
#include "core/cache/error.h"
#include "core/sync/highlight.h"
#include "tests/core/cache/library.h"

using core::Id;
using core::sync::add_to_set;
using core::sync::create;
using core::sync::remove_from_set;
using core::sync::set_field;
using json::Value;
using support::Library;

namespace {

const Id ours = Id::parse("0190a0b1-0000-7000-8000-000000000001"),
         known = Id::parse("0190a0b1-0000-7000-8000-000000000002");

}  // namespace

TEST(Repoint, EditsOfAHighlightGoOnUnderTheKnownId) {
  Library library;
  cache::Cache& cache = library.cache;
  const Value::Object fields{{"source", "manual"}, {"source_key", "k"}, {"text", "So it goes"}};
  cache.record({create("highlight", ours.text(), fields), set_field("highlight", ours.text(), "note", "N"),
                set_field("highlight", ours.text(), "colour", "blue"),
                add_to_set("highlight", ours.text(), "tags", "Sea")});
  // The remote note has the later stamp, so it must still win after the queued note "N" has moved
  // to the same highlight.
  cache.apply_remote(
      {{support::remote(create("highlight", known.text(), fields), 1),
        support::remote(set_field("highlight", known.text(), "note", "theirs, later"), 1'800'000'000'000)}},
      "c");
  // The body of this parked row is no JSON. pending_batch leaves it out, hence 4 ops below, yet
  // its entity_id names the old id as well.
  library.file.run("INSERT INTO pending_ops(op_id, hlc, entity_id, body, parked) VALUES ('x', '', ?, '{', 1)",
                   ours.text());
  const auto queued = cache.pending_batch(10).ops;
  ASSERT_EQ(queued.size(), 4u);

  const std::string before = library.contents();
  // An id cannot be moved onto itself: the call throws and changes nothing.
  EXPECT_THROW(cache.repoint_highlight(ours, ours, queued[0].op_id), cache::CacheError);
  EXPECT_EQ(library.contents(), before);
  std::uint32_t moved = 0;
  library.fail_at_each_change([&] { moved = cache.repoint_highlight(ours, known, queued[2].op_id); });
  // Of the four ops, the create falls away because the known highlight exists, and the colour
  // because it was the refused op. The note and the tag move.
  EXPECT_EQ(moved, 2u);

  const auto left = cache.pending_batch(10).ops;
  ASSERT_EQ(left.size(), 2u);
  // Only the entity changes. With their stamps kept, moved edits compare with remote ones just as
  // before.
  for (const auto& [now, then] : {std::pair(left[0], queued[1]), std::pair(left[1], queued[3])}) {
    EXPECT_EQ(now.entity_id, known.text());
    EXPECT_EQ(std::tie(now.op_id, now.hlc, now.value), std::tie(then.op_id, then.hlc, then.value));
  }
  const auto highlight = cache.highlight(known);
  ASSERT_TRUE(highlight);
  EXPECT_EQ(highlight->note, "theirs, later");
  EXPECT_EQ(highlight->colour, std::nullopt);
  EXPECT_EQ(highlight->tags, std::vector<std::string>{"Sea"});
  // No row of the queue may name the old id any more, the parked one included.
  EXPECT_EQ(library.contents({"pending_ops"}).find(ours.text()), std::string::npos);
}

TEST(Repoint, AHighlightThatWasLengthenedOnTheReaderStaysOneWithAllThatItSays) {
  // The longer text wins from either side. A note that contains the other is kept alone, as "N,
  // and more" is; unrelated notes are joined by an empty line, the remote one first.
  const struct {
    const char *there, *here, *text, *note;  // notes stand behind "|"
  } cases[] = {{"So it|", "So it goes|", "So it goes", ""},
               {"So it goes|", "So it|", "So it goes", ""},
               {"So it goes|", "So it goes|N", "So it goes", "N"},
               {"So it|N, and more", "So it goes|N", "So it goes", "N, and more"},
               {"So it|Edited since", "So it goes|N", "So it goes", "Edited since\n\nN"}};
  for (const auto& [there, here, text, note] : cases) {
    Library library;
    cache::Cache& cache = library.cache;
    // Splits at the bar: "So it|N" gives the text "So it" and the note "N", and "So it|" an empty
    // note.
    const auto made = [](const Id& id, const std::string& words) {
      const std::size_t end = words.find('|');
      return create("highlight", id.text(),
                    Value::Object{{"source", "kobo"},
                                  {"source_key", "k"},
                                  {"text", words.substr(0, end)},
                                  {"note", words.substr(end + 1)}});
    };
    cache.apply_remote({{support::remote(made(known, there), 1'600'000'000'000)}}, "c");
    cache.record({made(ours, here), set_field("highlight", ours.text(), "colour", "blue")});
    // Here the create itself is refused, so what its text and note add must reach the known
    // highlight in another way.
    const auto refused = cache.pending_batch(10).ops.at(0).op_id;
    library.fail_at_each_change([&] { cache.repoint_highlight(ours, known, refused); });

    const auto all = cache.list_highlights({});
    ASSERT_EQ(all.size(), 1u) << here;
    // A missing note and an empty one count as the same.
    EXPECT_EQ(std::tuple(all[0].id, all[0].text, all[0].note.value_or(""), all[0].colour),
              std::tuple(known, text, note, "blue"));
    for (const model::SyncOp& op : cache.pending_batch(10).ops) EXPECT_EQ(op.entity_id, known.text());
  }
}

TEST(Repoint, AnotherHighlightAtTheSamePlaceGetsAKeyOfItsOwn) {
  Library library;
  cache::Cache& cache = library.cache;
  const auto made = [](const Id& id, const char* text) {
    return create("highlight", id.text(),
                  Value::Object{{"source", "kindle_clippings"}, {"source_key", "k"}, {"text", text}});
  };
  // Both highlights have the key "k", but neither text begins the other, so they must not be
  // merged.
  cache.apply_remote({{support::remote(made(known, "So it goes"), 1)}}, "c");
  cache.record({made(ours, "Poo-tee-weet?"), set_field("highlight", ours.text(), "note", "N")});
  const auto refused = cache.pending_batch(10).ops.at(0).op_id;
  library.fail_at_each_change([&] { cache.repoint_highlight(ours, known, refused); });

  const auto highlight = cache.highlight(ours);
  ASSERT_TRUE(highlight);
  EXPECT_EQ(std::tie(highlight->text, highlight->note), std::tuple("Poo-tee-weet?", "N"));
  // The new key is derived from the old key and the text.
  EXPECT_EQ(highlight->source_key, core::sync::key_beside("k", "Poo-tee-weet?"));
  const auto queued = cache.pending_batch(10).ops;
  ASSERT_EQ(queued.size(), 2u);
  // The create waits in the queue under the new key too; sent with "k", it would meet the same
  // highlight again.
  EXPECT_EQ(queued[0].value["source_key"], Value(highlight->source_key));
  EXPECT_EQ(cache.highlight(known)->text, "So it goes");
}
