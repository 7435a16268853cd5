/*
 * Checks that a page of the feed decodes although some items can't be understood, and that it can
 * be stored and read again. An answer of the service is read leniently and loses just the bad
 * items, whereas a stored page is read strictly. Cursors and suggestions are checked by decoding
 * and writing them again.
 */
#include "core/model/timeline/feed.h"

#include <gtest/gtest.h>

#include "tests/core/model/rewritten.h"

namespace model {
namespace {

constexpr std::string_view id = "0a1b2c3d-0000-4000-8000-00000000000f";

std::string item(std::string_view kind) {
  return R"({"id":")" + std::string(id) +
         R"(","actor":{"handle":"ada","display_name":"Ada"},"created_at":"2026-05-01")" + std::string(kind) + "}";
}

TEST(Feed, KeepsAPageWithoutTheItemsThatItDoesNotKnow) {
  const std::string rated =
      item(R"(,"type":"rated","half_stars":7,"engagement":{"likes":1,"comments":0},"note":"Again!")");
  // Only the first of five items can be kept: the others have an unknown type, a rating out of
  // range, no object at all or no club data.
  const std::string answer = R"({"items":[)" + rated + "," + item(R"(,"type":"baked_a_cake","half_stars":"x")") + "," +
                             item(R"(,"type":"rated","half_stars":300)") + ",42," + item(R"(,"type":"club_posts")") +
                             R"(],"has_more_new":true,"next_cursor":"c2"})";
  Page<FeedItem> page;
  json::Error error;
  ASSERT_TRUE(json::decode(answer, page, error)) << error.message;
  ASSERT_EQ(page.items.size(), 1u);
  EXPECT_EQ(std::get<RatedItem>(page.items[0].kind).half_stars, 7);
  EXPECT_EQ(page.items[0].detail.note, "Again!");
  EXPECT_FALSE(page.items[0].engagement->liked_by_me);

  FeedPage stored;
  ASSERT_TRUE(json::decode(json::encode(page), stored, error)) << error.message;
  EXPECT_EQ(static_cast<const Page<FeedItem>&>(stored), page);
  EXPECT_FALSE(json::decode(answer, stored, error)) << "the page cache holds no such item";
  // Leniency ends at broken JSON, which fails the whole page.
  EXPECT_FALSE(json::decode(R"({"items":[{]})", page, error));
}

TEST(Feed, EndsWhereTheServiceGivesNoCursor) {
  for (const std::string_view cursor : {"", R"(,"next_cursor":null)", R"(,"next_cursor":"")"}) {
    // A missing, null or empty cursor is written back as none.
    EXPECT_EQ(rewritten<Page<FeedItem>>(R"({"items":[])" + std::string(cursor) + "}"), R"({"items":[]})") << cursor;
  }
}

TEST(Feed, KeepsSuggestionsOfKnownKinds) {
  // The club is of a known kind but lacks its data, so it goes as well.
  EXPECT_EQ(rewritten<FeedSuggestions>(
                R"({"items":[{"type":"quiz","id":"1"},{"type":"club","id":"2"}],"generated_at":"now"})"),
            R"({"items":[],"generated_at":"now"})");
}

}  // namespace
}  // namespace model
