/*
 * Checks how long fetched pages are kept, for whom, and which of them give way when there are too
 * many or they are too large. The fixture puts and looks up catalog pages of one account and moves
 * a manual clock, on which both the age of a page and the order of last use depend.
 */
#include "tests/core/cache/library.h"

using cache::PageKind;
using support::Library;

namespace {

constexpr std::chrono::seconds month(30 * 86'400);

struct Pages : testing::Test {
  Library library;
  cache::Cache& cache = library.cache;

  // Here and in has() the clock moves on by a second, so no two uses have the same time and it is
  // certain which page is the oldest.
  void put(const std::string& key, std::string_view body = "{}", const cache::PageLimits& limits = {}) {
    cache.put_page("me", PageKind::catalog_work, key, body, limits);
    library.clock.advance(std::chrono::seconds(1));
  }
  bool has(const std::string& key) {
    const auto page = cache.get_page("me", PageKind::catalog_work, key);
    library.clock.advance(std::chrono::seconds(1));
    return page.has_value();
  }
};

}  // namespace

TEST_F(Pages, APageIsServedForAMonthToItsAccountOnly) {
  cache.put_page("me", PageKind::timeline, "", "old");
  // After exactly 30 days the page is still served, one second later no more.
  library.clock.advance(month);
  EXPECT_EQ(cache.get_page("me", PageKind::timeline, "")->body, "old");
  library.clock.advance(std::chrono::seconds(1));
  EXPECT_EQ(cache.get_page("me", PageKind::timeline, ""), std::nullopt);

  cache.put_page("me", PageKind::timeline, "", "new");
  const auto page = cache.get_page("me", PageKind::timeline, "");
  EXPECT_EQ(page->body, "new");
  EXPECT_EQ(page->fetched_at, static_cast<std::int64_t>(library.clock.unix_ms() / 1000));
  EXPECT_FALSE(cache.get_page("you", PageKind::timeline, ""));
  EXPECT_FALSE(cache.get_page("me", PageKind::followers, ""));
  cache.drop_page("me", PageKind::timeline, "");
  EXPECT_FALSE(cache.get_page("me", PageKind::timeline, ""));
}

TEST_F(Pages, WhatWasNotLookedAtForLongestGoesFirst) {
  const cache::PageLimits three{.max_entries = 3}, ten_bytes{.max_bytes = 10};
  for (const char* key : {"a", "b", "c"}) put(key);
  EXPECT_TRUE(has("a"));
  // A fourth page under a limit of three: "a" was looked at after it was put, so "b" is the one
  // unused for longest.
  put("d", "{}", three);
  EXPECT_FALSE(has("b"));
  EXPECT_TRUE(has("c") && has("a"));
  put("e", "123456", ten_bytes);  // 2 more fit: c and a are 4 bytes, and d was used before them
  EXPECT_FALSE(has("d"));
  EXPECT_TRUE(has("c") && has("a") && has("e"));
  library.clock.advance(month);
  // Writing a page also clears out those older than a month, though the default limits had room
  // for them.
  put("f");
  EXPECT_EQ(library.rows("SELECT key FROM page_cache"), "f\n");
}

TEST_F(Pages, APageThatNeverFitsLeavesAllOthers) {
  put("a");
  put("b", "{\"older\":1}");
  // One byte more than 16 MiB. The older "b" goes as well, since it would be served as if it were
  // current.
  put("b", std::string((16 << 20) + 1, 'x'));
  EXPECT_TRUE(has("a"));
  EXPECT_FALSE(has("b"));
}

TEST_F(Pages, AFailedWriteLeavesTheOldPage) {
  for (const char* key : {"a", "b", "c"}) put(key, "old");
  // With room for one entry, the write replaces "a" and removes "b" and "c", so it can fail
  // between several changes of rows.
  library.fail_at_each_change([&] { put("a", "new", {.max_entries = 1}); });
  EXPECT_EQ(cache.get_page("me", PageKind::catalog_work, "a")->body, "new");
}
