/*
 * Holds the data of two sorts of suggestion: a page of mixed sections, and a paged list of
 * recommended works with the setting and feedback that go with it. A section and the reason for a
 * book are each a variant, so code must visit or test the alternative before it reads the fields.
 * discover_page takes a Discover first, to drop empty sections and fill in explanations, and the
 * helpers beside it then turn ids and reasons into words.
 */
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "core/model/catalog/records.h"
#include "core/model/clubs/club.h"
#include "core/model/social/people.h"
#include "core/model/social/reviews.h"

namespace json {
class Reader;
class Writer;
}  // namespace json

namespace model {

// section_id looks its word up by the number of the enumerator: for_you is 0 and clubs is 4. A new
// id needs its word at the same place in that table.
enum class SectionId { for_you, continue_series, readers, popular_this_week, clubs, lists, unknown };
JSON_DECLARE(SectionId);

enum class ClubMatch { name, name_prefix, name_word, book, author, name_fuzzy, description, other };
JSON_DECLARE(ClubMatch);

enum class FeedbackKind { not_interested };
JSON_DECLARE(FeedbackKind);

struct PopularInGenre {
  std::string genre;
};
JSON_DECLARE(PopularInGenre);
struct Popular {};
JSON_DECLARE(Popular);
struct InGenre {
  std::string genre;
};
JSON_DECLARE(InGenre);
struct FromCatalog {
  std::optional<std::string> genre;
};
JSON_DECLARE(FromCatalog);
struct NextInSeries {
  Id series_id;
  std::string series;
  std::optional<std::string> label;
};
JSON_DECLARE(NextInSeries);
struct Trending {
  std::optional<std::uint64_t> readers;
};
JSON_DECLARE(Trending);
struct BecauseYouLiked {
  Id work_id;
  std::string title;
};
JSON_DECLARE(BecauseYouLiked);
struct MoreByAuthor {
  std::string author;
};
JSON_DECLARE(MoreByAuthor);
struct FollowedReaders {};
JSON_DECLARE(FollowedReaders);
struct PickedForYou {};
JSON_DECLARE(PickedForYou);
struct UnknownReason {};
JSON_DECLARE(UnknownReason);

// The order of the alternatives is a rule: reason_kind uses index() to look into a table, where
// NextInSeries is 4 and UnknownReason is 10. A BookReason made without a value holds the first
// alternative, PopularInGenre with an empty genre, and not UnknownReason.
struct BookReason : std::variant<PopularInGenre, Popular, InGenre, FromCatalog, NextInSeries, Trending, BecauseYouLiked,
                                 MoreByAuthor, FollowedReaders, PickedForYou, UnknownReason> {
  using variant::variant;
};
JSON_DECLARE(BookReason);

struct DiscoverBook {
  Id work_id;
  std::string title;
  std::vector<std::string> authors;
  std::optional<std::string> first_published;
  std::optional<CatalogCover> cover;
  BookReason reason;
  // May arrive blank; discover_page then writes one from the reason.
  std::string explanation;
};
JSON_DECLARE(DiscoverBook);

struct DiscoverList {
  BookList list;
  std::vector<WorkRef> works;
  std::string explanation;
};
JSON_DECLARE(DiscoverList);

struct DiscoveredClub {
  Club club;
  std::optional<ClubFriends> friends;
  std::optional<ClubMatch> matched;
};
JSON_DECLARE(DiscoveredClub);

// discover_page unpacks a section of whichever type as id, title and items, so the four section
// types must keep exactly three members, with the vector last.
struct BooksSection {
  SectionId id{};
  std::string title;
  std::vector<DiscoverBook> books;
};
JSON_DECLARE(BooksSection);

struct PeopleSection {
  SectionId id{};
  std::string title;
  std::vector<SuggestedPerson> people;
};
JSON_DECLARE(PeopleSection);

struct ClubsSection {
  SectionId id{};
  std::string title;
  std::vector<DiscoveredClub> clubs;
};
JSON_DECLARE(ClubsSection);

struct ListsSection {
  SectionId id{};
  std::string title;
  std::vector<DiscoverList> lists;
};
JSON_DECLARE(ListsSection);

struct DiscoverSection : std::variant<BooksSection, PeopleSection, ClubsSection, ListsSection> {
  using variant::variant;
};
JSON_DECLARE(DiscoverSection);

struct Discover {
  std::vector<DiscoverSection> sections;
};
JSON_DECLARE(Discover);
JSON_DECLARE(Page<DiscoveredClub>);

// Why a work is recommended. A kind that this program does not know keeps its text.
struct ReasonKind {
  enum Kind {
    because_you_liked,
    next_in_series,
    more_by_author,
    followed_readers,
    genre_match,
    trope_match,
    popular,
    for_you,
    other
  };
  Kind kind = other;
  std::string text;  // of another kind

  static ReasonKind from_word(std::string_view word);  // as the service calls it, in its exact case
  std::string_view word() const;

  // Compares the text too, so two kinds that are both other are equal only when their texts match.
  bool operator==(const ReasonKind&) const = default;
};
bool json_read(json::Reader&, ReasonKind&);
void json_write(json::Writer&, const ReasonKind&);

struct ReasonWork {
  Id id;
  std::string title;
};
JSON_DECLARE(ReasonWork);

struct RecommendationReason {
  ReasonKind kind;
  std::string text;
  std::optional<ReasonWork> work;
  std::optional<std::string> author, series, genre, trope;
};
JSON_DECLARE(RecommendationReason);

struct Recommendation {
  WorkSummary work;
  RecommendationReason reason;
};
JSON_DECLARE(Recommendation);

struct RecommendationPage {
  std::vector<Recommendation> items;
  Cursor next_cursor;
  bool personalized = false;
  std::string generated_at;
};
JSON_DECLARE(RecommendationPage);

struct RecommendationSettings {
  bool personalized = false;
  std::optional<std::string> updated_at;
};
JSON_DECLARE(RecommendationSettings);

struct PutRecommendationSettings {
  bool personalized = false;
};
JSON_DECLARE(PutRecommendationSettings);

struct PostRecommendationFeedback {
  Id work_id;
  FeedbackKind kind{};
};
JSON_DECLARE(PostRecommendationFeedback);

}  // namespace model
