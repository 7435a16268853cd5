#include "core/cache/projection.h"

#include <algorithm>

#include "core/cache/schema.h"
#include "tests/core/cache/library.h"
#include "tests/core/cache/random_edits.h"
#include "tests/support/seed.h"

using core::sync::create;
using core::sync::set_field;
using support::Library;
using support::remote;

// Three computers edit one library without the service, with clocks that jump; then others get all of it.
TEST(Projection, RowsFollowFromTheOperationsInAnyOrder) {
  std::mt19937 random(support::seed());
  std::vector<model::SyncOp> ops;
  for (int computer = 0; computer < 3; ++computer) {
    const support::Folder folder;
    support::RandomEdits reader(random());
    for (int start = 0; start < 3; ++start) {
      const support::ManualClock clock(1'700'000'000'000 + random() % 2 * 86'400'000 + random() % 2 * 700'000'000'000);
      cache::Cache cache(folder.path, clock);
      for (int i = 0; i < 40; ++i) cache.record(reader.next(cache, clock.unix_ms()));
      if (start == 2) std::ranges::move(cache.pending_batch(10'000).ops, std::back_inserter(ops));
    }
  }

  std::string expected;
  for (int order = 0; order < 3; ++order) {
    Library library;
    library.apply_in_pieces(ops, random);
    const std::string contents = library.contents({"meta"});
    if (order == 0) expected = contents;
    ASSERT_EQ(contents, expected);

    // As after an update of the program.
    core::Transaction transaction(library.file);
    cache::project_all(library.file);
    transaction.commit();
    ASSERT_EQ(library.contents({"meta"}), expected);
    std::ranges::shuffle(ops, random);
  }
}

// An older program keeps the fields of a newer one, and shows nothing of them. Here it knew no series and no notes.
TEST(Projection, WhatAnOlderProgramKeptWithoutKnowingItIsShownAfterTheUpdate) {
  Library library;
  const std::string book = core::Id::random().text(), highlight = core::Id::random().text();
  library.cache.apply_remote(
      {{remote(set_field("book", book, "title", "Sea"), 1),
        remote(set_field("book", book, "series", json::Value::Object{{"name", "Waves"}}), 2),
        remote(create("highlight", highlight, json::Value::Object{{"source", "kobo"}, {"text", "Salt"}}), 3),
        remote(set_field("highlight", highlight, "note", "Foam"), 4)}},
      "c");
  const std::string expected = library.contents();
  const char* const older_rows = R"(
    UPDATE books SET doc = json_remove(doc, '$.metadata.series'), series = NULL, series_fold = NULL;
    UPDATE books_fts SET series = '';
    UPDATE highlights SET doc = json_remove(doc, '$.note');
    UPDATE highlights_fts SET note = '';)";
  for (const char* note : {"DELETE FROM meta WHERE key LIKE 'projected.%'",  // it noted nothing yet
                           "UPDATE meta SET value = 'fewer names' WHERE key LIKE 'projected.%'"}) {
    library.file.script(older_rows);
    library.file.script(note);
    ASSERT_NE(library.contents(), expected);
    library.fail_at_each_change([&] { cache::migrate(library.file); });
    EXPECT_EQ(library.contents(), expected) << note;
  }

  // At all other starts the rows are not read.
  library.file.script(older_rows);
  const std::string left = library.contents();
  cache::migrate(library.file);
  EXPECT_EQ(library.contents(), left);
}
