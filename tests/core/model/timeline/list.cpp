/*
 * Checks how a timeline's list takes in first pages, older pages and live updates, and how
 * neighbouring rows fold into one summary. Posts are single digits, so a page is written as "5432"
 * and a list is compared as one string with its cursor behind. New posts wait as pending until a
 * page lists them, and a mark taken before asking for a page tells which news is younger than that
 * page.
 */
#include "core/model/timeline/list.h"

#include <gtest/gtest.h>

#include "tests/core/model/timeline/items.h"

namespace model {
namespace {

using support::numbered;
using Words = std::vector<std::string>;

// Each digit is a post: odd ones are Ann's, even ones Bob's.
std::string actor(int post) { return post % 2 ? "ann" : "bob"; }
TimelinePage page(std::string_view posts, Cursor next = {}, std::uint64_t likes = 0) {
  TimelinePage made{{}, std::move(next)};
  for (const char digit : posts)
    made.items.push_back({{numbered(digit - '0'), {actor(digit - '0')}, WorkRef{numbered(100)}}, {likes}});
  return made;
}
TimelineNew news(int post) { return {numbered(post), actor(post)}; }

std::string shown(const TimelineState& list) {
  std::string text;
  for (const TimelineRow& row : list.rows()) text += std::to_string(support::number_of(row.item.id));
  return text + (list.cursor() ? " " + *list.cursor() : "");
}

// Over "32 old", the page "5543 new" shares post 3, so 5 and 4 go on top, the double 5 counts
// once, and the old cursor stays. "76 new" shares nothing and has more behind it, so there may be
// a gap and the list is replaced; "76" without a cursor leaves no gap and merges.
TEST(TimelineList, AFirstPageIsMergedOrTakesThePlaceOfWhatItDoesNotReach) {
  const struct {
    TimelinePage first;
    const char* shown;
    std::size_t inserted;
    bool replaced;
  } table[] = {
      {page("5543", "new"), "5432 old", 2, false}, {page("76", "new"), "76 new", 2, true},
      {page("76"), "7632 old", 2, false},          {page("", "new"), "32 old", 0, false},
      {page("9", "new"), "32 old", 0, false},  // only what is hidden
  };
  for (const auto& row : table) {
    TimelineState list;
    list.hide(numbered(9));
    list.merge_head(page("32", "old"));
    const TimelineMerge merge = list.merge_head(row.first);
    EXPECT_EQ(shown(list), row.shown);
    EXPECT_EQ(merge.inserted.size(), row.inserted) << row.shown;
    EXPECT_EQ(merge.replaced, row.replaced) << row.shown;
  }
}

TEST(TimelineList, OlderPagesRepeatNothingAndFreshCountsAreTaken) {
  TimelineState list;
  list.replace(page("", "a"));
  list.append(page("54", "b"));
  list.apply(news(3));
  // Post 4 is already listed, and 3 comes twice and also waits as news; it is shown once and is no
  // longer pending.
  list.append(page("4332"));
  EXPECT_EQ(shown(list), "5432");
  EXPECT_EQ(list.pending_count(), 0);

  list.merge_head(page("5", "a", 7));
  list.set_counts(numbered(4), with_like({}, true), 1);
  EXPECT_EQ(list.apply(TimelineUpdated{numbered(5), 7}), TimelineChange::none);
  EXPECT_EQ(list.apply(TimelineUpdated{numbered(9), 7}), TimelineChange::none);
  // The update says nothing of the reader's own like, so liked_by_me stays true while the counts
  // change.
  EXPECT_EQ(list.apply(TimelineUpdated{numbered(4), 2, 3}), TimelineChange::rows);
  EXPECT_EQ(list.row(numbered(4))->counts, (Engagement{2, 3, 0, true}));
  EXPECT_EQ(with_like({.liked_by_me = true}, false), Engagement());
  EXPECT_EQ(list.apply(LiveReset()), TimelineChange::reload);
}

TEST(TimelineList, APostAnnouncedWhileThePageIsOnItsWayGoesOnWaiting) {
  TimelineState list;
  list.replace(page("1"));
  EXPECT_EQ(list.apply(news(1)), TimelineChange::none);
  EXPECT_EQ(list.apply(news(2)), TimelineChange::pending);
  EXPECT_EQ(list.apply(news(2)), TimelineChange::none);
  const TimelineState::Mark asked = list.mark();
  for (const int post : {3, 4, 5, 7}) list.apply(news(post));
  EXPECT_EQ(list.pending_actors(3), (Words{"ann", "bob"}));
  // Post 2 was announced before the mark and isn't in the page, so it is dropped; 3 is listed now;
  // 4, 5 and 7 came after the mark and go on waiting.
  list.merge_head(page("31"), asked);  // the service no longer lists 2
  EXPECT_EQ(list.pending_count(), 3);
  EXPECT_EQ(list.apply(TimelineRemoved{numbered(4)}), TimelineChange::pending);
  EXPECT_EQ(list.pending_actors(3), Words{"ann"});
}

TEST(TimelineList, AHiddenPostNeverReturnsAndAMutedReadersPostsDo) {
  TimelineState list;
  list.replace(page("4321"));
  list.apply(news(6));
  EXPECT_TRUE(list.hide(list.row(numbered(3))->item.id));
  // No row goes away, hence false, yet the id is remembered: news of 5 and the later page are both
  // kept out.
  EXPECT_FALSE(list.hide(numbered(5)));
  list.remove_actor("bob");
  EXPECT_EQ(list.apply(news(5)), TimelineChange::none);
  EXPECT_EQ(list.pending_count(), 0);
  list.replace(page("54321"));
  EXPECT_EQ(shown(list), "1");
  EXPECT_EQ(list.rows_for_work(numbered(100)).size(), 1);
  // Bob's 4 and 2 come back without a new page, while 3 and 5 were hidden one by one and stay
  // away.
  list.restore_actor("bob");
  EXPECT_EQ(shown(list), "421");
}

TEST(TimelineList, APostThatItsAuthorTakesBackReturnsWhenItIsSharedAgain) {
  TimelineState list;
  list.replace(page("21"));
  const TimelineState::Mark before = list.mark();
  EXPECT_EQ(list.apply(TimelineRemoved{numbered(2)}), TimelineChange::rows);
  // This page was asked for before the removal, so its post 2 is out of date and the removal wins.
  list.merge_head(page("21"), before);
  EXPECT_EQ(shown(list), "1");
  EXPECT_EQ(list.apply(news(2)), TimelineChange::pending);
  list.merge_head(page("21"), list.mark());
  EXPECT_EQ(shown(list), "21");
}

TEST(TimelineList, RunsAreOfOneReaderDoingOneThingWithinSixHours) {
  using support::item;
  const auto at = [](const char* time) {
    FeedItem rated = item(RatedItem());
    return rated.created_at = time, rated;
  };
  const FeedItem noon = item(RatedItem()), reading = item(ShelvedItem{Shelf::reading});
  // A run holds at most 8 rows, so nine ratings leave one over. The six hours count from the run's
  // first row: 06:00 is in, and a millisecond earlier is out though it lies next to the 06:00 row.
  // Times that can't be read join nothing, not even each other.
  const std::pair<std::vector<FeedItem>, const char*> table[] = {
      {std::vector(9, noon), "rated 8 books, one"},
      {{noon, at("2025-03-07T06:00:00Z"), at("2025-03-07T05:59:59.999Z")}, "rated 2 books, one"},
      {{noon, at("yesterday"), at("yesterday"), noon}, "one, one, one, one"},
      {{reading, reading, item(ShelvedItem{Shelf::abandoned}), item(ShelvedItem{Shelf::abandoned})},
       "started reading 2 books, shelved 2 books"},
      {{noon, item(RatedItem(), 'A', {}, {"bob"}), item(ReviewedItem()), item(ReviewedItem())}, "one, one, one, one"},
  };
  for (const auto& [items, expected] : table) {
    Words summaries;
    for (const TimelineGroup& group : timeline_groups(support::rows_of(items)))
      summaries.push_back(group.summary.value_or("one"));
    EXPECT_EQ(core::joined(summaries), expected);
  }
}

}  // namespace
}  // namespace model
