/*
 * Runs each client method as a lambda handed to library_.later under the method's own name, and
 * the lambda reads or changes plain fields. Likes go through the private `like` to the feed items
 * of social_, and setLiked carries them on to the matching review or quote. Recommendations are
 * filtered by not_interested first and then paged by social_.page_of.
 */
#include "tests/fakes/timeline_client.h"

namespace fakes {

// What can be liked, and which review or quote it belongs to, is derived from the item passed in.
// The check comes before the first change, so a refused like leaves the feed, reviews and quotes
// as they were.
core::Call<void> FakeTimelineClient::setLiked(model::FeedItem item, bool liked) {
  return library_.later("setLiked", [&] {
    const model::TimelineActions actions = model::timeline_actions(item);
    if (!actions.can_like) throw core::Failure(core::ErrorCategory::not_found, "This can't be liked yet.");
    like(item.id, liked);
    // std::exchange sets the flag and returns the old one, so the count moves only on a real
    // change: a review with 3 likes goes to 4 on the first like and stays at 4 on a second.
    for (model::Review& review : social_.reviews)
      if (review.id == actions.review_id && std::exchange(review.liked_by_me, liked) != liked)
        review.like_count += liked ? 1 : -1;
    // For a quote just the flag is set; no count is adjusted here.
    for (model::Quote& quote : social_.quotes)
      if (quote.id == actions.quote_id) quote.liked_by_me = liked;
  });
}

// Changes the feed item alone; reviews and quotes keep their flags, unlike in setLiked.
core::Call<void> FakeTimelineClient::setActivityLiked(core::Id activity, bool liked) {
  return library_.later("setActivityLiked", [&] { like(activity, liked); });
}

// Appends without looking for duplicates, so a test can see how often and in what order quotes
// were saved.
core::Call<void> FakeTimelineClient::saveQuoteToHighlights(core::Id quote) {
  return library_.later("saveQuoteToHighlights", [&] { saved_quotes.push_back(quote); });
}

core::Call<void> FakeTimelineClient::shareProgress(core::Id work, int percent, std::optional<std::string> note) {
  return library_.later("shareProgress", [&] {
    // Comes first, so that if it throws, no progress is recorded.
    social_.need_profile();
    shared_progress.push_back({work, percent, note});
  });
}

core::Call<std::vector<model::FeedSuggestionCard>> FakeTimelineClient::feedSuggestions() {
  return library_.later("feedSuggestions", [&] { return suggestions; });
}

// An unknown id removes nothing and isn't an error.
core::Call<void> FakeTimelineClient::dismissFeedSuggestion(std::string id) {
  return library_.later("dismissFeedSuggestion",
                        [&] { std::erase_if(suggestions, [&](const auto& card) { return card.id == id; }); });
}

core::Call<model::Discover> FakeTimelineClient::discover() {
  // The page is built from `sections` at each call, so sections changed by a test show in the next
  // answer.
  return library_.later("discover", [&] { return model::discover_page({sections}); });
}

core::Call<model::RecommendationPage> FakeTimelineClient::recommendations(std::optional<std::string> cursor,
                                                                          std::uint32_t) {
  return library_.later("recommendations", [&] {
    // Filters a copy before paging, so pages stay full and the cursor counts the books that are
    // left. Of 25 books with 2 unwanted, the first page holds 20 with cursor "20", the second the
    // last 3. The page size comes from social_, not from the unnamed argument.
    auto wanted = recommended;
    std::erase_if(wanted, [&](const auto& book) { return not_interested.contains(book.work.id); });
    const auto page = social_.page_of(wanted, cursor);
    return model::RecommendationPage{page.items, page.next_cursor, personalized};
  });
}

core::Call<void> FakeTimelineClient::notInterested(core::Id work) {
  return library_.later("notInterested", [&] { not_interested.insert(work); });
}

// `recommended` itself was never changed, so the book returns to its old place in the list.
// Undoing a work that wasn't marked does nothing.
core::Call<void> FakeTimelineClient::undoNotInterested(core::Id work) {
  return library_.later("undoNotInterested", [&] { not_interested.erase(work); });
}

core::Call<model::RecommendationSettings> FakeTimelineClient::recommendationSettings() {
  return library_.later("recommendationSettings", [&] { return model::RecommendationSettings{personalized}; });
}

core::Call<model::RecommendationSettings> FakeTimelineClient::setPersonalizedRecommendations(bool on) {
  // The assignment stores the setting and also yields the value that is returned.
  return library_.later("setPersonalizedRecommendations",
                        [&] { return model::RecommendationSettings{personalized = on}; });
}

// Takes the engagement by reference, so the assignment below changes the feed item itself. An item
// without engagement starts from default counts.
void FakeTimelineClient::like(const core::Id& item, bool liked) {
  auto& counts = FakeLibrary::find(social_.feed_items, item, "no such post").engagement;
  counts = model::with_like(counts.value_or(model::Engagement()), liked);
}

}  // namespace fakes
