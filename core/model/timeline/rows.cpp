/*
 * Turns a page of the feed into timeline rows, tells what can be done with an item and words the
 * club posts, deadlines and polls. A FeedItem holds a variant, and the functions choose by the
 * kind in it. timeline_rows makes the rows; timeline_groups walks them in the given order and
 * gathers neighbours into runs, with run_verb and goes_on deciding what belongs together. Nothing
 * is kept between calls.
 */
#include "core/model/timeline/rows.h"

#include <algorithm>
#include <limits>

#include "core/base/time.h"
#include "core/base/words.h"
#include "core/model/library/texts.h"
#include "core/model/social/rating.h"

namespace model {
namespace {

constexpr std::size_t longest_run = 8;
constexpr std::uint64_t longest_run_ms = 6 * 60 * 60 * 1000;

// What a run of such items did with its books; empty for items that form no runs.
std::string_view run_verb(const FeedItem& item) {
  // Indexed by the number of the Shelf value, so the order here must follow that of the enum.
  constexpr std::string_view of_shelves[] = {"wants to read", "started reading", "finished", "shelved"};
  if (const auto* shelved = std::get_if<ShelvedItem>(&item.kind)) return of_shelves[static_cast<int>(shelved->shelf)];
  return std::holds_alternative<RatedItem>(item.kind) ? "rated" : "";
}

// The time is measured from the first of the run, not from the row before, which keeps a whole run
// within six hours of its first. With posts at 12:00, 9:00 and 5:00 the third is seven hours from
// the first and is refused, though it is just four from the second.
bool goes_on(const FeedItem& first, const FeedItem& next) {
  if (run_verb(first).empty() || run_verb(first) != run_verb(next) || first.actor.handle != next.actor.handle)
    return false;
  const auto one = core::parse_time(first.created_at), other = core::parse_time(next.created_at);
  // Larger minus smaller serves rows in either order. A time that can't be read ends the run.
  return one && other && std::max(*one, *other) - std::min(*one, *other) <= longest_run_ms;
}

}  // namespace

TimelinePage timeline_rows(const FeedPage& page, std::uint64_t asked) {
  TimelinePage rows{{}, page.next_cursor};
  for (const FeedItem& item : page.items)
    if (!std::holds_alternative<UnknownItem>(item.kind))
      rows.items.push_back({item, item.engagement.value_or(Engagement()), asked, asked});
  return rows;
}

Engagement with_like(Engagement counts, bool liked) {
  // Makes a repeated call harmless: 4 likes become 5 when the reader likes, and stay 5 if the same
  // like is laid over them again.
  if (counts.liked_by_me == liked) return counts;
  counts.liked_by_me = liked;
  if (liked && counts.likes < std::numeric_limits<std::uint64_t>::max()) ++counts.likes;
  if (!liked && counts.likes > 0) --counts.likes;
  return counts;
}

Id work_id(const FeedItem& item) { return item.work ? item.work->id : Id(); }
std::string work_title(const FeedItem& item) { return item.work ? item.work->title : ""; }

// The pointer leads into the item, which must outlive it. Kinds with a member named club are found
// at compile time.
const ClubRef* club_of(const FeedItem& item) {
  return std::visit(
      [](const auto& kind) -> const ClubRef* {
        if constexpr (requires { kind.club; }) return &kind.club;
        return nullptr;
      },
      item.kind);
}

std::optional<std::string> finished_on(const FeedItem& item) {
  if (const auto* rated = std::get_if<RatedItem>(&item.kind)) return rated->finished_on;
  if (const auto* shelved = std::get_if<ShelvedItem>(&item.kind)) return shelved->finished_on;
  return {};
}

std::optional<std::string> finished_label(const FeedItem& item) {
  const auto day = finished_on(item);
  return day ? std::optional(finished_label(*day)) : std::nullopt;
}

std::string club_posts_text(const ClubPostsItem& posts) {
  std::vector<std::string> names;
  for (const ProfileSummary& author : posts.authors) names.push_back(author.display_name);
  // The unnamed authors go in as a last name, so that Ann with two more reads "Ann and 2 others".
  if (posts.other_authors > 0) names.push_back(core::counted(posts.other_authors, "other"));
  std::string text = posts.post_count == 1 ? "New post" : std::to_string(posts.post_count) + " new posts";
  if (!names.empty()) text += " from " + core::listed(names);
  if (posts.thread_count > 1) text += " in " + std::to_string(posts.thread_count) + " threads";
  return text;
}

std::string club_deadline_text(const ClubDeadlineItem& due) {
  const std::string what =
      due.sections < 2 ? "The book" : "Section " + std::to_string(due.section) + " of " + std::to_string(due.sections);
  return what + " is due " + friendly_date(due.due_on);
}

std::string club_poll_text(const ClubPollItem& poll) {
  return poll.open ? "Vote for the next book" : "The poll for the next book has closed";
}

TimelineActions timeline_actions(const FeedItem& item) {
  // Reviews and quotes come first because their likes go to their own ids; further down a like
  // goes to the id of the feed item.
  if (const auto* review = std::get_if<ReviewedItem>(&item.kind))
    return {.can_like = true,
            .can_comment = true,
            .review_id = review->review_id,
            .share_path = "/reviews/" + review->review_id.text()};
  if (const auto* quote = std::get_if<QuotedItem>(&item.kind))
    return {.can_like = true, .quote_id = quote->quote_id, .share_path = "/quotes/" + quote->quote_id.text()};
  if (const ClubRef* club = club_of(item)) return {.share_path = "/clubs/" + club->id.text()};
  TimelineActions actions{.share_path = "/works/" + work_id(item).text()};
  if (item.engagement && !std::holds_alternative<UnknownItem>(item.kind))
    actions.can_like = true, actions.activity_id = item.id;
  return actions;
}

std::vector<TimelineGroup> timeline_groups(std::span<const TimelineRow> rows) {
  std::vector<TimelineGroup> groups;
  // Set together with the first group, so groups.back() never meets an empty list.
  const FeedItem* first = nullptr;
  for (const TimelineRow& row : rows) {
    if (first && groups.back().item_ids.size() < longest_run && goes_on(*first, row.item)) {
      TimelineGroup& group = groups.back();
      group.item_ids.push_back(row.item.id);
      // Worded anew as rows join, so a group of one has no summary. A ninth matching row opens the
      // next group.
      group.summary = std::string(run_verb(*first)) + " " + core::counted(group.item_ids.size(), "book");
    } else {
      first = &row.item;
      groups.push_back({first->id, {first->id}});
    }
  }
  return groups;
}

}  // namespace model
