/*
 * Plain data for what readers say and keep about works. The first group describes stored things,
 * such as reviews, shelves and lists; Page wraps them when they come in pieces; the last group
 * holds what a request to create or change one carries. The structs check nothing themselves.
 * Optional members keep "not given" apart from zero, false or an empty text, and the field lists
 * in reviews.cpp must follow changes made here.
 */
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/model/page.h"
#include "core/model/refs.h"

namespace model {

struct Review {
  Id id;
  WorkRef work;
  ProfileSummary author;
  std::optional<Id> edition_id;
  std::string body;
  bool spoiler = false;
  std::uint32_t spoiler_spans = 0;
  // No value means that the review comes without a rating; rating_label words that as "Not rated".
  std::optional<std::uint8_t> half_stars;
  Audience audience{};
  bool comments_enabled = false;
  ModerationState moderation_state{};
  std::uint32_t version = 0;
  std::string created_at;
  std::optional<std::string> edited_at;
  std::uint64_t like_count = 0, comment_count = 0;
  bool liked_by_me = false;
};
JSON_DECLARE(Review);

struct Quote {
  Id id;
  WorkRef work;
  std::vector<std::string> authors;
  ProfileSummary author;
  std::optional<Id> edition_id;
  std::string text;
  std::optional<std::string> comment;
  std::uint32_t comment_spoiler_spans = 0;
  std::optional<std::string> location_label;
  // Text of its own: changing authors or location_label in this object does not change it.
  std::string attribution;
  bool spoiler = false;
  Audience audience{};
  bool comments_enabled = false;
  ModerationState moderation_state{};
  std::string created_at;
  std::uint64_t like_count = 0, comment_count = 0;
  bool liked_by_me = false;
};
JSON_DECLARE(Quote);

struct Comment {
  Id id, review_id;
  // May be absent, unlike review_id, so code that follows replies upwards has to stop at a comment
  // without a parent.
  std::optional<Id> parent_id;
  std::uint32_t depth = 0;
  ProfileSummary author;
  std::string body;
  ModerationState moderation_state{};
  std::string created_at;
};
JSON_DECLARE(Comment);

struct RatingView {
  Id id;
  WorkRef work;
  std::optional<Id> edition_id;
  // Not optional as in Review, so a default object holds 0, which rating_label words as "Not
  // rated".
  std::uint8_t half_stars = 0;
  Audience audience{};
  ModerationState moderation_state{};
  std::string created_at, updated_at;
};
JSON_DECLARE(RatingView);

struct RatingSummary {
  Id work_id;
  std::uint64_t count = 0;
  // Having no mean is kept apart from a mean of zero, so test it before use.
  std::optional<double> mean_half_stars;
  // Nothing here ties its length to count, and it starts out empty: check the size before reading
  // a bar.
  std::vector<std::uint64_t> histogram;
  std::optional<std::string> computed_at;
  bool withheld = false;
};
JSON_DECLARE(RatingSummary);

struct ReadingStatus {
  WorkRef work;
  Shelf shelf{};
  std::optional<std::uint8_t> progress_percent;
  // Days as text, and either may be missing without the other.
  std::optional<std::string> finished_on, started_on;
  Audience audience{};
  std::string updated_at;
  std::optional<EditionRef> edition;
};
JSON_DECLARE(ReadingStatus);

struct CustomShelf {
  Id id;
  ProfileSummary owner;
  std::string name, description;
  Audience audience{};
  ModerationState moderation_state{};
  std::uint64_t work_count = 0;
  std::vector<CatalogCover> covers;
  std::string updated_at;
};
JSON_DECLARE(CustomShelf);

struct CustomShelfWork {
  WorkRef work;
  std::vector<std::string> authors;
  std::optional<CatalogCover> cover;
  std::string added_at;
};
JSON_DECLARE(CustomShelfWork);

struct BookList {
  Id id;
  ProfileSummary owner;
  std::string title, description;
  Audience audience{};
  ModerationState moderation_state{};
  std::uint64_t item_count = 0;
  std::string created_at, updated_at;
};
JSON_DECLARE(BookList);

struct ListItem {
  WorkRef work;
  std::int64_t position = 0;
  std::string note, added_at;
};
JSON_DECLARE(ListItem);

// Each type of item needs its own declaration, with a matching entry in reviews.cpp.
JSON_DECLARE(Page<Review>);
JSON_DECLARE(Page<Quote>);
JSON_DECLARE(Page<RatingView>);
JSON_DECLARE(Page<ReadingStatus>);
JSON_DECLARE(Page<Comment>);
JSON_DECLARE(Page<CustomShelf>);
JSON_DECLARE(Page<CustomShelfWork>);
JSON_DECLARE(Page<BookList>);
JSON_DECLARE(Page<ListItem>);

struct CreateReview {
  std::string body;
  bool spoiler = false;
  std::optional<Audience> audience;
  std::optional<Id> edition_id;
  // Wider than the eight bits of Review, so a wrong number such as 300 arrives here whole and can
  // be refused, where eight bits would turn it into 44.
  std::optional<std::int64_t> half_stars;
  std::optional<bool> comments_enabled;
};
JSON_DECLARE(CreateReview);

// With each member optional, a change can name just some of them, and setting spoiler to false
// differs from leaving it out.
struct UpdateReview {
  std::optional<std::string> body;
  std::optional<bool> spoiler;
  std::optional<Audience> audience;
  std::optional<bool> comments_enabled;
};
JSON_DECLARE(UpdateReview);

struct PutRating {
  std::int64_t half_stars = 0;
  std::optional<Audience> audience;
  std::optional<Id> edition_id;
};
JSON_DECLARE(PutRating);

struct PutReadingStatus {
  Shelf shelf{};
  std::optional<std::int64_t> progress_percent;
  // Not checked by its type; check_read_on gives the text of a day in its stored form.
  std::optional<std::string> finished_on;
  std::optional<Audience> audience;
  bool announce = false;
  std::optional<Id> edition_id;
  std::optional<std::string> started_on, note;
};
JSON_DECLARE(PutReadingStatus);

struct CreateComment {
  std::string body;
  std::optional<Id> parent_id;
};
JSON_DECLARE(CreateComment);

struct CreateQuote {
  std::string text;
  // Optional because a blank comment or label counts as none, as the validators in quote.cpp have
  // it.
  std::optional<std::string> comment, location_label;
  bool spoiler = false;
  std::optional<Audience> audience;
  std::optional<Id> edition_id;
  std::optional<bool> comments_enabled;
};
JSON_DECLARE(CreateQuote);

struct CreateList {
  std::string title;
  std::optional<std::string> description;
  std::optional<Audience> audience;
};
JSON_DECLARE(CreateList);

// An empty description is a value of its own here, distinct from a description that is not given.
struct UpdateList {
  std::optional<std::string> title, description;
  std::optional<Audience> audience;
};
JSON_DECLARE(UpdateList);

struct PutListItem {
  // Zero is a position like others, so only a missing value can say that none was given.
  std::optional<std::int64_t> position;
  std::optional<std::string> note;
};
JSON_DECLARE(PutListItem);

}  // namespace model
