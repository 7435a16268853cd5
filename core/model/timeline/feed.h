/*
 * Describes what a timeline is made of: posts, and the suggestions that stand between them. A
 * FeedItem joins the fields common to posts with a variant for its kind and a block of optional
 * details. The layout tells posts apart by the alternative held, the work and the actor's handle,
 * while TimelineState uses the id to settle whether two posts are the same. FeedSuggestion is a
 * similar variant, and both end in an empty unknown alternative.
 */
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "core/model/clubs/club.h"
#include "core/model/refs.h"
#include "core/model/timeline/discover.h"

namespace model {

struct Engagement {
  // TimelineState::update fills the fields by position and carries liked_by_me over from the row,
  // so their order matters.
  std::uint64_t likes = 0, comments = 0, reshares = 0;
  bool liked_by_me = false;
};
JSON_DECLARE(Engagement);

struct FeedYearOrdinal {
  std::int32_t year = 0;
  std::uint32_t n = 0;
};
JSON_DECLARE(FeedYearOrdinal);

struct FeedWorkRating {
  std::uint64_t count = 0;
  double mean_half_stars = 0;
  std::vector<std::uint64_t> histogram;
  std::uint64_t followed_same = 0;
};
JSON_DECLARE(FeedWorkRating);

struct FeedCommentPreview {
  Id id;
  ProfileSummary author;
  std::string excerpt, created_at;
};
JSON_DECLARE(FeedCommentPreview);

struct FeedViewerState {
  std::optional<Shelf> shelf;
  std::optional<std::uint8_t> progress_percent, half_stars;
};
JSON_DECLARE(FeedViewerState);

// What an item may say beside its kind.
struct FeedItemDetail {
  // A note can keep a post on a card of its own, since hides_news in the layout looks for notes
  // that a shared card would not show.
  std::optional<std::string> started_on, note;
  std::optional<std::uint32_t> page_count;
  std::optional<FeedYearOrdinal> year_ordinal;
  std::optional<FeedWorkRating> work_rating;
  std::optional<FeedCommentPreview> top_comment;
  std::optional<bool> saved;
  std::optional<FeedViewerState> mine;
};
JSON_DECLARE(FeedItemDetail);

struct RatedItem {
  std::uint8_t half_stars = 0;
  std::optional<std::string> finished_on;
};
JSON_DECLARE(RatedItem);

struct ReviewedItem {
  Id review_id;
  bool spoiler = false;
  std::optional<std::string> excerpt;
  std::optional<std::uint8_t> half_stars;
};
JSON_DECLARE(ReviewedItem);

struct ShelvedItem {
  // Chooses the card of a post that has a work: read makes a finished one, reading one of
  // progress, and another shelf a book card.
  Shelf shelf{};
  std::optional<std::uint8_t> progress_percent;
  std::optional<std::string> finished_on;
  std::optional<EditionRef> edition;
};
JSON_DECLARE(ShelvedItem);

struct QuotedItem {
  Id quote_id;
  bool spoiler = false;
  std::optional<std::string> text, location_label;
  std::string attribution;
};
JSON_DECLARE(QuotedItem);

struct ClubPickItem {
  ClubRef club;
};
JSON_DECLARE(ClubPickItem);

struct ClubMeetingItem {
  ClubRef club;
  Id meeting_id;
  std::string starts_at;
};
JSON_DECLARE(ClubMeetingItem);

struct ClubPostsItem {
  ClubRef club;
  std::uint32_t post_count = 0, thread_count = 0;
  std::optional<Id> thread_id;
  std::vector<ProfileSummary> authors;
  std::uint32_t other_authors = 0;
};
JSON_DECLARE(ClubPostsItem);

struct ClubDeadlineItem {
  ClubRef club;
  Id pick_id;
  std::uint32_t section = 0, sections = 0;
  std::string due_on;
};
JSON_DECLARE(ClubDeadlineItem);

// Has the fields of ClubMeetingItem but is a type of its own, since finding a variant's
// alternative by type needs that type to occur once. A test for ClubMeetingItem does not match it.
struct ClubMeetingSoonItem : ClubMeetingItem {};
JSON_DECLARE(ClubMeetingSoonItem);

struct ClubPollItem {
  ClubRef club;
  Id poll_id;
  bool open = false;
};
JSON_DECLARE(ClubPollItem);

struct UnknownItem {};
JSON_DECLARE(UnknownItem);

// The order must match the words of the union in feed.cpp. A kind made without a value is a
// RatedItem with zero half_stars, not an UnknownItem.
struct FeedItemKind : std::variant<RatedItem, ReviewedItem, ShelvedItem, QuotedItem, ClubPickItem, ClubMeetingItem,
                                   ClubPostsItem, ClubDeadlineItem, ClubMeetingSoonItem, ClubPollItem, UnknownItem> {
  using variant::variant;
};
JSON_DECLARE(FeedItemKind);

struct FeedItem {
  Id id;
  ProfileSummary actor;
  // A post without a work gets no book card and is not folded with another, as is_step demands a
  // work.
  std::optional<WorkRef> work;
  std::string created_at;
  FeedItemKind kind;
  std::optional<Engagement> engagement;
  FeedItemDetail detail;
};
JSON_DECLARE(FeedItem);
JSON_DECLARE(Page<FeedItem>);

// The first page as the page cache keeps it: there a fault means damage, and the whole page is unreadable.
struct FeedPage : Page<FeedItem> {};
JSON_DECLARE(FeedPage);

struct ClubSuggestion {
  std::string id, explanation;
  Club club;
  std::optional<ClubFriends> friends;
  WorkRef work;
  std::optional<std::uint32_t> sections, sections_due;
  std::optional<std::string> next_meeting_at;
};
JSON_DECLARE(ClubSuggestion);

struct BooksSuggestion {
  std::string id, explanation;
  RecommendationReason reason;
  std::vector<WorkSummary> works;
  std::vector<std::string> traits;
};
JSON_DECLARE(BooksSuggestion);

struct CircleSuggestion {
  std::string id, explanation;
  WorkSummary work;
  std::vector<ProfileSummary> readers;
  std::uint32_t reader_count = 0, period_days = 0;
  std::optional<double> mean_half_stars;
};
JSON_DECLARE(CircleSuggestion);

struct UnknownSuggestion {};
JSON_DECLARE(UnknownSuggestion);

// Its order, too, is that of the words in feed.cpp: club, books, circle, unknown.
struct FeedSuggestion : std::variant<ClubSuggestion, BooksSuggestion, CircleSuggestion, UnknownSuggestion> {
  using variant::variant;
};
JSON_DECLARE(FeedSuggestion);

struct FeedSuggestions {
  std::vector<FeedSuggestion> items;
  std::string generated_at;
};
JSON_DECLARE(FeedSuggestions);

}  // namespace model
