#include <gtest/gtest.h>

#include "core/model/account.h"
#include "core/model/catalog.h"
#include "core/model/club_offline.h"
#include "core/model/copy_state.h"
#include "core/model/device_ops.h"
#include "core/model/feed.h"
#include "core/model/highlight.h"
#include "core/model/inbox.h"
#include "core/model/lore.h"
#include "core/model/pages.h"
#include "core/model/problem.h"
#include "core/model/session.h"
#include "core/model/storage.h"
#include "core/model/sync.h"
#include "core/model/widget.h"
#include "tests/support/json_types.h"

namespace model {
namespace {

// One type of each source: the linker brings only those along that are referred to, and then all types in them.
template <class... Types>
std::size_t link() {
  return (json::TypeOf<Types>::get().name.size() + ...);
}

TEST(AllTypes, AreReadBackAsTheyWereWritten) {
  ASSERT_TRUE((link<Me, BookSummary, Work, Club, ClubDraft, CopyState, PendingOp, DiscoverSection, FeedItem, Highlight,
                    Notification, LoreEntity, CatalogWork, Profile, Locator, Problem, ReadingProgress, ProfileSummary,
                    Review, StoredSession, Artefact, SyncOp, WidgetSnapshot>()));
  const auto types = support::listed_json_types();
  EXPECT_GT(types.size(), 200u);
  constexpr unsigned seed = 20261226;
  std::mt19937_64 random(seed);
  for (const json::Listed* listed : types) {
    for (int round = 0; round < 20; ++round) {
      const std::string fault = support::round_trip_fault(*listed, random);
      ASSERT_EQ(fault, "") << listed->type->name << ", seed " << seed << ", round " << round;
    }
  }
}

}  // namespace
}  // namespace model
