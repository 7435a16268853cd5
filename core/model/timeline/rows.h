#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "core/model/timeline/feed.h"

// The posts of the timeline, and what can be done with each.
namespace model {

struct TimelineRow {
  FeedItem item;
  Engagement counts;        // as the service last told them
  std::uint64_t asked = 0;  // the caller's moment of asking for them, so that a later like can be laid over them
  std::uint64_t read = 0;   // the same of the item
  bool operator==(const TimelineRow&) const = default;
};
using TimelinePage = Page<TimelineRow>;
TimelinePage timeline_rows(const FeedPage& page, std::uint64_t asked = 0);  // without items of unknown kinds

Engagement with_like(Engagement counts, bool liked);  // the reader's own like counted in, or out

Id work_id(const FeedItem& item);  // both empty without a work
std::string work_title(const FeedItem& item);
const ClubRef* club_of(const FeedItem& item);
std::optional<std::string> finished_on(const FeedItem& item);
std::optional<std::string> finished_label(const FeedItem& item);  // "Finished 7 March 2025"

std::string club_posts_text(const ClubPostsItem& posts);      // "3 new posts from Ann and Bob in 2 threads"
std::string club_deadline_text(const ClubDeadlineItem& due);  // "Section 2 of 5 is due 7 March 2025"
std::string club_poll_text(const ClubPollItem& poll);

struct TimelineActions {
  bool can_like = false, can_comment = false;
  std::optional<Id> review_id{}, quote_id{}, activity_id{};  // where a like goes
  std::string share_path{};                                  // below the public web site
  bool operator==(const TimelineActions&) const = default;
};
TimelineActions timeline_actions(const FeedItem& item);

// Rows in which one reader does the same within a few hours. Each row is in one.
struct TimelineGroup {
  Id id;  // of the first
  std::vector<Id> item_ids;
  std::optional<std::string> summary{};  // "rated 3 books"; none of a single row
  bool operator==(const TimelineGroup&) const = default;
};
std::vector<TimelineGroup> timeline_groups(std::span<const TimelineRow> rows);

}  // namespace model
