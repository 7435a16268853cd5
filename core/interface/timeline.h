#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/base/call.h"
#include "core/model/timeline/cards.h"
#include "core/model/timeline/discover.h"

namespace interface {

// What can be done on the timeline, and what is suggested there. Its pages come from SocialClient::feed.
class TimelineClient {
 public:
  virtual ~TimelineClient() = default;

  virtual core::Call<void> setLiked(model::FeedItem, bool liked) = 0;  // its review, its quote, or the post itself
  virtual core::Call<void> setActivityLiked(core::Id activity, bool liked) = 0;
  virtual core::Call<void> saveQuoteToHighlights(core::Id quote) = 0;  // the next sync brings it
  // Posts it, and changes nothing in the library. At 100 percent the work is read.
  virtual core::Call<void> shareProgress(core::Id work, int percent, std::optional<std::string> note) = 0;

  virtual core::Call<std::vector<model::FeedSuggestionCard>> feedSuggestions() = 0;
  virtual core::Call<void> dismissFeedSuggestion(std::string id) = 0;
  virtual core::Call<model::Discover> discover() = 0;  // as model::discover_page leaves it
};

class RecommendationsClient {
 public:
  virtual ~RecommendationsClient() = default;
  virtual core::Call<model::RecommendationPage> recommendations(std::optional<std::string> cursor,
                                                                std::uint32_t limit) = 0;
  virtual core::Call<void> notInterested(core::Id work) = 0;
  virtual core::Call<void> undoNotInterested(core::Id work) = 0;
  virtual core::Call<model::RecommendationSettings> recommendationSettings() = 0;
  virtual core::Call<model::RecommendationSettings> setPersonalizedRecommendations(bool on) = 0;  // as it is now
};

}  // namespace interface
