#include "core/cache/projection.h"

#include <algorithm>

#include "tests/core/cache/library.h"
#include "tests/core/cache/random_edits.h"
#include "tests/support/seed.h"

using support::Library;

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
