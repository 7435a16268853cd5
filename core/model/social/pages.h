#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/base/error.h"
#include "core/model/social/people.h"
#include "core/model/social/reviews.h"

// What the core puts together from several answers of the service.
namespace model {

struct WorkPage {
  RatingSummary summary;
  std::optional<RatingView> my_rating;
  std::vector<Review> reviews;  // the first page
  Cursor next_cursor;
};
JSON_DECLARE(WorkPage);

enum class ProfileSection { currently_reading, reviews, read_recently, quotes, lists };
JSON_DECLARE(ProfileSection);

struct ReviewPreview {
  Review review;
  std::optional<std::string> excerpt;  // none of a spoiler
};
JSON_DECLARE(ReviewPreview);
ReviewPreview preview_review(Review review);

// A book that was finished, or rated, or both.
struct ReadEntry {
  Id work_id;
  std::string title;
  std::optional<std::uint8_t> half_stars;
  std::optional<std::string> finished_on;
  std::string at;
};
JSON_DECLARE(ReadEntry);
// The newest first.
std::vector<ReadEntry> merge_read_and_rated(const std::vector<ReadingStatus>& reads,
                                            const std::vector<RatingView>& ratings, std::size_t limit);

struct ProfilePageData {
  Profile profile;
  bool locked = false;  // private to the viewer: it has no sections
  std::vector<ReadingStatus> currently_reading;
  std::vector<ReviewPreview> reviews;
  bool more_reviews = false;
  std::vector<ReadEntry> read_recently;
  std::vector<Quote> quotes;
  std::vector<BookList> lists;
  bool more_lists = false;
  std::vector<ProfileSection> failed;
};
JSON_DECLARE(ProfilePageData);

struct PublicShelfPage {
  CustomShelf shelf;
  Page<CustomShelfWork> works;
};

struct PeopleSearchOutcome {
  enum Kind { results, idle, superseded };  // no query; a newer search has begun. Only results have the members

  std::string query;
  std::vector<PersonResult> items;
  bool cached = false;
  Kind kind = results;
};

// Where a work stands for the reader, at the service.
struct WorkShelf {
  Shelf shelf{};
  std::optional<std::string> finished_on;
  Audience audience{};
  bool operator==(const WorkShelf&) const = default;
};

struct RatedAndRead {
  std::uint8_t half_stars = 0;
  WorkShelf shelf;
};

struct QuotePolicy {
  std::uint32_t max_chars = 0, comment_max_chars = 0, location_label_max_chars = 0;
};
JSON_DECLARE(QuotePolicy);

// A highlight as it would be shared.
struct QuotePreview {
  std::string text;
  bool truncated = false;
  std::uint32_t chars = 0, max_chars = 0;  // graphemes
  std::optional<std::string> location_label;
  std::string attribution;
  std::vector<core::FieldIssue> issues;  // of "highlight" and "comment"
  std::optional<Id> work_id;
  bool operator==(const QuotePreview&) const = default;
};

}  // namespace model
