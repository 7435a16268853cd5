#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/time.h"
#include "core/model/timeline/rows.h"

// What the cards of the timeline say. They hold no counts, so a like leaves them equal.
namespace model {

enum class TimelineCardKind { finished, review, progress, quote, rated, book, group, note, plain };
enum class TimelineBadge { finished, reviewed, progress, quote, shelf, rated };

struct TimelineStat {
  std::string value, label;
  bool operator==(const TimelineStat&) const = default;
};

struct TimelineStarBar {
  std::uint8_t stars = 0;
  double share = 0;  // of the longest bar
  bool highlighted = false;
  bool operator==(const TimelineStarBar&) const = default;
};

struct TimelineGroupBook {
  Id row_id, work_id;
  std::string title;
  bool in_common = false;
  bool operator==(const TimelineGroupBook&) const = default;
};

struct TimelineJourney {
  std::uint8_t percent = 0;
  std::optional<std::uint8_t> my_percent;
  std::string initials, leading, trailing, accessibility_label;
  bool operator==(const TimelineJourney&) const = default;
};

struct TimelineEntry {
  Id id;  // of its first row
  TimelineCardKind kind = TimelineCardKind::plain;
  std::vector<Id> item_ids;
  Id main_id;  // the row that it is about
  ProfileSummary actor;
  std::string actor_name;  // "You" on the reader's own
  bool is_mine = false;
  std::optional<TimelineBadge> badge;
  std::string verb;
  Id work_id;  // both empty without a work
  std::string work_title;
  std::optional<Id> like_row_id;
  std::optional<std::uint8_t> half_stars, my_half_stars;
  std::vector<TimelineStat> stats;
  std::optional<std::string> read_on;
  std::optional<TimelineJourney> journey;
  std::optional<std::string> note;
  std::optional<Id> note_row_id;
  std::optional<std::string> together, buddy_read;
  bool offers_want_to_read = false;
  std::optional<std::string> rating_line;
  std::vector<TimelineStarBar> star_bars;
  bool offers_review = false;
  std::vector<TimelineGroupBook> group_books;
  std::optional<std::string> in_common, in_common_line;
  std::optional<FeedCommentPreview> top_comment;
  bool saved = false;
  std::optional<std::string> source_line;
  std::string accessibility_label;  // never with a spoiler
  bool operator==(const TimelineEntry&) const = default;
};
// Of the rows that the layout has folded into a card of this kind. `me` is the reader's handle, or empty.
TimelineEntry timeline_entry(TimelineCardKind kind, std::span<const FeedItem* const> items, std::string_view me,
                             core::Day today);

enum class FeedSuggestionKind { club, books, circle };

struct FeedSuggestionCard {
  std::string id;
  FeedSuggestionKind kind{};
  std::string explanation;
  std::optional<Club> club{};
  std::optional<std::string> members_line{}, join_title{}, parts_line{};
  std::optional<std::uint32_t> sections{}, sections_due{};
  std::optional<std::string> next_meeting_at{};
  std::vector<ProfileSummary> people{};
  std::optional<std::string> people_line{};
  std::optional<WorkSummary> work{};  // of a circle, or what the club reads
  std::vector<WorkSummary> works{};
  std::vector<std::string> traits{};
  std::optional<std::uint8_t> mean_half_stars{};
  bool operator==(const FeedSuggestionCard&) const = default;
};
std::optional<FeedSuggestionCard> suggestion_card(const FeedSuggestion& suggestion);  // none of an unknown kind

}  // namespace model
