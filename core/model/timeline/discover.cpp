/*
 * Gives the discover sections and the recommendations their JSON form. Nearly all of it is one
 * macro line for each type. ReasonKind has hand-written functions instead, so that a reason whose
 * word is not in the table is read without failing and written back unchanged.
 */
#include "core/model/timeline/discover.h"

#include <algorithm>
#include <iterator>

#include "core/json/codec.h"
#include "core/json/reader.h"
#include "core/json/writer.h"

namespace model {
namespace {

// Indexed by ReasonKind::Kind, so the order must match its enumerators. There is no word for other
// here, as it is kept in the object.
constexpr std::string_view reason_words[] = {"because_you_liked", "next_in_series", "more_by_author",
                                             "followed_readers",  "genre_match",    "trope_match",
                                             "popular",           "for_you"};

}  // namespace

// In the enums and unions below, words stand by position for enumerators or alternatives, so a new
// one needs its word at the same place.
JSON_OPEN_ENUM(SectionId, "for_you", "continue_series", "readers", "popular_this_week", "clubs", "lists", "unknown")
JSON_OPEN_ENUM(ClubMatch, "name", "name_prefix", "name_word", "book", "author", "name_fuzzy", "description", "other")
JSON_ENUM(FeedbackKind, "not_interested")
JSON_RECORD(PopularInGenre, F(genre))
JSON_EMPTY(Popular)
JSON_RECORD(InGenre, F(genre))
JSON_RECORD(FromCatalog, F(genre))
JSON_RECORD(NextInSeries, F(series_id), F(series), F(label))
JSON_RECORD(Trending, F(readers))
JSON_RECORD(BecauseYouLiked, F(work_id), F(title))
JSON_RECORD(MoreByAuthor, F(author))
JSON_EMPTY(FollowedReaders)
JSON_EMPTY(PickedForYou)
JSON_EMPTY(UnknownReason)
JSON_OPEN_UNION(BookReason, "kind", "popular_in_genre", "popular", "in_genre", "catalog", "next_in_series", "trending",
                "because_you_liked", "more_by_author", "followed_readers", "picked_for_you", "unknown")
JSON_RECORD(DiscoverBook, F(work_id), F(title), F(authors), F(first_published), F(cover), F(reason),
            F(explanation, omit))
JSON_RECORD(DiscoverList, F(list), F(works), F(explanation))
JSON_RECORD(DiscoveredClub, F(club), F(friends), F(matched))
JSON_RECORD(BooksSection, F(id), F(title), F(books, tolerant, also("works")))
JSON_RECORD(PeopleSection, F(id), F(title), F(people, tolerant, also("readers")))
JSON_RECORD(ClubsSection, F(id), F(title), F(clubs, tolerant))
JSON_RECORD(ListsSection, F(id), F(title), F(lists, tolerant))
JSON_UNION(DiscoverSection, "kind", "books", "people", "clubs", "lists")
JSON_RECORD(Discover, F(sections, tolerant))
JSON_RECORD(Page<DiscoveredClub>, F(items, tolerant), F(next_cursor))

ReasonKind ReasonKind::from_word(std::string_view word) {
  const auto known = std::ranges::find(reason_words, word);
  // "genre_match" is found at index 4 and becomes the Kind of value 4 with an empty text; a word
  // such as "mood" becomes other and is kept in text.
  if (known == std::end(reason_words)) return {other, std::string(word)};
  return {static_cast<Kind>(known - reason_words), {}};
}

// other is tested first, since it has no entry in the table. Its view points into this object and
// ends with it, while the table's words last.
std::string_view ReasonKind::word() const { return kind == other ? std::string_view(text) : reason_words[kind]; }

bool json_read(json::Reader& reader, ReasonKind& to) {
  std::string_view text;
  if (!reader.text(text)) return false;
  // Cannot fail: a new word becomes other, so only a value that is not text is turned down.
  to = ReasonKind::from_word(text);
  return true;
}

void json_write(json::Writer& writer, const ReasonKind& from) { writer.text(from.word()); }

JSON_RECORD(ReasonWork, F(id), F(title))
JSON_RECORD(RecommendationReason, F(kind), F(text), F(work), F(author), F(series), F(genre), F(trope))
JSON_RECORD(Recommendation, F(work), F(reason))
JSON_RECORD(RecommendationPage, F(items, tolerant), F(next_cursor), F(personalized), F(generated_at))
JSON_RECORD(RecommendationSettings, F(personalized), F(updated_at))
JSON_RECORD(PutRecommendationSettings, F(personalized))
JSON_RECORD(PostRecommendationFeedback, F(work_id), F(kind))

}  // namespace model
