#include <gtest/gtest.h>

#include "core/model/account/account.h"
#include "core/model/account/session.h"
#include "core/model/catalog/pages.h"
#include "core/model/catalog/records.h"
#include "core/model/clubs/offline.h"
#include "core/model/devices/pending_ops.h"
#include "core/model/highlights/highlight.h"
#include "core/model/library/storage.h"
#include "core/model/lore/records.h"
#include "core/model/problem.h"
#include "core/model/reader/copy_state.h"
#include "core/model/social/imports.h"
#include "core/model/social/inbox.h"
#include "core/model/social/push.h"
#include "core/model/social/report.h"
#include "core/model/sync/ops.h"
#include "core/model/timeline/feed.h"
#include "core/model/widget.h"
#include "tests/support/json_types.h"
#include "tests/support/seed.h"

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
  std::mt19937_64 random(support::seed());
  for (const json::Listed* listed : types) {
    for (int round = 0; round < 20; ++round) {
      const std::string fault = support::round_trip_fault(*listed, random);
      ASSERT_EQ(fault, "") << listed->type->name << ", round " << round;
    }
  }
}

}  // namespace
}  // namespace model
