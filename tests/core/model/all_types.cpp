/*
 * Runs generic checks over the JSON types that are registered in the program, so a new type is
 * covered without a test of its own. The first test sends random values of each listed type
 * through a round trip. The second picks out the types shaped like a page, puts an unreadable row
 * in front, and expects the page to come back as it was. Both draw from a generator started with
 * the shared seed.
 */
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
  // Summing the lengths of the names is just a way to use TypeOf for each type, which makes the
  // linker resolve it.
  return (json::TypeOf<Types>::get().name.size() + ...);
}

TEST(AllTypes, AreReadBackAsTheyWereWritten) {
  // The extra parentheses keep the commas between the types from splitting the macro's argument.
  ASSERT_TRUE((link<Me, BookSummary, Work, Club, ClubDraft, CopyState, PendingOp, DiscoverSection, FeedItem, Highlight,
                    Notification, LoreEntity, CatalogWork, Profile, Locator, Problem, ReadingProgress, ProfileSummary,
                    Review, StoredSession, Artefact, SyncOp, WidgetSnapshot>()));
  const auto types = support::listed_json_types();
  // Without this floor, a list that came out nearly empty would pass the loop below unnoticed.
  EXPECT_GT(types.size(), 200u);
  std::mt19937_64 random(support::seed());
  for (const json::Listed* listed : types) {
    for (int round = 0; round < 20; ++round) {
      const std::string fault = support::round_trip_fault(*listed, random);
      ASSERT_EQ(fault, "") << listed->type->name << ", round " << round;
    }
  }
}

// Those of the service, that is: a stored one with an odd row is damaged.
TEST(AllTypes, APageLeavesOutTheRowsThatCannotBeRead) {
  std::mt19937_64 random(support::seed());
  int pages = 0;
  for (const json::Listed* listed : support::listed_json_types()) {
    const json::Type& type = *listed->type;
    const auto has = [&](std::string_view key) { return std::ranges::count(type.fields, key, &json::Field::key) > 0; };
    // A page is known by its two fields, not by a list of names kept here.
    if (!has("items") || !has("next_cursor") || type.name == "FeedPage") continue;
    ++pages;
    // The type is known only at run time, so the object is held as void and freed by the drop that
    // belongs to its make.
    const auto fresh = [&] { return std::unique_ptr<void, void (*)(void*)>(listed->make(), listed->drop); };
    const auto page = fresh(), again = fresh();
    json::Error error;
    ASSERT_TRUE(json::read_whole(support::random_json(type, random), type, page.get(), error)) << error.message;
    json::Value value = json::to_value(type, page.get());
    json::Value::List& rows = *value.object()->at("items").list();
    // An object with nothing but an id goes first, so rows a and b become odd, a, b; reading must
    // drop the first and still go on to the others.
    rows.insert(rows.begin(), json::Value::Object{{"id", "odd"}});
    ASSERT_TRUE(json::from_value(value, type, again.get(), error)) << type.name << ": " << error.message;
    EXPECT_TRUE(json::equal(type, page.get(), again.get())) << type.name;
  }
  EXPECT_GT(pages, 20);
}

}  // namespace
}  // namespace model
