/*
 * Feeds remote operations into a cache and looks at the rows derived from them: the highlight, its
 * tags, its search entry and its review times. The fixture stamps each operation later than the
 * one before, so within a test the order of the apply calls is also the order in which writes win.
 */
#include "core/base/time.h"
#include "core/sync/review.h"
#include "tests/core/cache/library.h"

using core::sync::add_to_set;
using core::sync::create;
using core::sync::delete_entity;
using core::sync::set_field;
using json::Value;
using support::id;
using support::Library;
using support::now;
using support::remote;

namespace {

const core::Id highlight_id = core::Id::parse(id);

struct HighlightProjection : testing::Test {
  Library library;
  std::uint64_t time = now;

  void apply(model::SyncOp op) { library.cache.apply_remote({{remote(std::move(op), ++time)}}, "c"); }
  // Joining NULL to text with || gives NULL for the whole row, so quote turns it into the word
  // NULL and keeps it apart from ''. The last query gives a line only while the search index finds
  // the highlight.
  std::string rows() {
    return library.rows(
               "SELECT live || ' ' || quote(source_key) || ' ' || quote(source_title) || ' ' || quote(loc_sort) "
               "FROM highlights") +
           library.rows("SELECT tag || '=' || tag_fold FROM highlight_tags ORDER BY tag") +
           library.rows(
               "SELECT text || '|' || note || '|' || tags FROM highlights_fts WHERE highlights_fts MATCH 'sea'");
  }
};

}  // namespace

TEST_F(HighlightProjection, AHighlightIsThereFromItsCreationToItsDeletion) {
  // A field that arrives before the creation is kept in a row with live = 0, and the note is still
  // there once the highlight is created.
  apply(set_field("highlight", id, "note", "first"));
  EXPECT_EQ(rows(), "0 NULL '' NULL\n");
  EXPECT_EQ(library.cache.highlight(highlight_id), std::nullopt);

  apply(create("highlight", id,
               Value::Object{{"source", "kobo"},
                             {"source_key", ""},
                             {"text", "The Sea"},
                             {"location", Value::Object{{"scheme", "page"}, {"start", 12}}}}));
  apply(add_to_set("highlight", id, "tags", "Poetry"));
  apply(add_to_set("highlight", id, "tags", "poetry"));
  // The empty source_key is stored as NULL, the page 12 as the real number 12.0, and tags that
  // differ in case stay two rows with one fold.
  const std::string there = "1 NULL '' 12.0\nPoetry=poetry\npoetry=poetry\nThe Sea|first|Poetry poetry\n";
  EXPECT_EQ(rows(), there);

  // Hidden while its deletion can be undone, whatever else comes in.
  library.cache.set_highlight_hidden(highlight_id, true);
  apply(set_field("highlight", id, "note", "second"));
  // The first character is live: 2 means hidden, 1 shown, 0 deleted or not yet created.
  EXPECT_EQ(rows()[0], '2');
  EXPECT_TRUE(library.cache.list_highlights({}).empty());
  library.cache.set_highlight_hidden(highlight_id, false);
  EXPECT_EQ(library.cache.list_highlights({}).size(), 1u);

  library.cache.set_highlight_hidden(highlight_id, true);
  apply(delete_entity("highlight", id));
  // Taking back the hiding after the deletion must not bring the highlight back: live ends at 0,
  // without tags or search entry.
  library.cache.set_highlight_hidden(highlight_id, false);
  EXPECT_EQ(rows(), "0 NULL '' 12.0\n");
  const auto deleted = library.cache.highlight(highlight_id);
  ASSERT_TRUE(deleted);
  EXPECT_TRUE(deleted->deleted);
  EXPECT_EQ(deleted->note, "second");
}

TEST_F(HighlightProjection, AReviewIsNotedOnceForEachTimeItHappened) {
  const auto review = [&](std::uint64_t seconds) {
    return json::to_value(core::sync::schedule({}, model::ReviewChoice::keep, seconds));
  };
  const auto first = remote(set_field("highlight", id, "review", review(now / 1000)), now);
  // Both operations carry the same review value, so the second time can only come from the stamp:
  // 5'999 ms later counts as 5 whole seconds.
  library.cache.apply_remote({{first, remote(first, now + 5'999)}}, "c");
  // Neither the repeated operation, nor a review at second 0, nor a cleared review adds a time.
  library.cache.apply_remote({{first, remote(set_field("highlight", id, "review", review(0)), now + 9'000),
                               remote(set_field("highlight", id, "review", nullptr), now + 9'000)}},
                             "c");
  EXPECT_EQ(library.cache.review_times(), (std::vector<std::uint64_t>{now / 1000, now / 1000 + 5}));
}
