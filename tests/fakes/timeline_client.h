/*
 * Records what was saved and shared, and serves suggestions, sections and recommendations from
 * public fields that a test fills beforehand or reads afterwards. It owns no feed, reviews or
 * quotes: those, and the page size, belong to the FakeSocialClient given to the constructor, so
 * both clients show the same state.
 */
#pragma once
#include "core/interface/timeline.h"
#include "core/model/timeline/discover_page.h"
#include "tests/fakes/social_client.h"

namespace fakes {

// Its likes change the feed, the reviews and the quotes of `social`.
class FakeTimelineClient final : public interface::TimelineClient, public interface::RecommendationsClient {
 public:
  // Both arguments are kept as references and must outlive this client. Both clients should get
  // the same library.
  FakeTimelineClient(FakeLibrary& library, FakeSocialClient& social) : library_(library), social_(social) {}

  struct Progress {
    core::Id work;
    int percent = 0;
    std::optional<std::string> note;
    // Lets a test compare a recorded entry, or the whole vector, with what it expects.
    bool operator==(const Progress&) const = default;
  };
  std::vector<Progress> shared_progress;
  std::vector<core::Id> saved_quotes;
  std::vector<model::FeedSuggestionCard> suggestions;
  std::vector<model::DiscoverSection> sections;
  std::vector<model::Recommendation> recommended;
  // Works hidden from recommendations. They stay in `recommended`, so erasing an id here is enough
  // to bring a book back.
  std::set<core::Id> not_interested;
  // Reported with the settings and with each page of recommendations; it doesn't change which
  // books are listed.
  bool personalized = true;

  core::Call<void> setLiked(model::FeedItem item, bool liked) override;
  core::Call<void> setActivityLiked(core::Id activity, bool liked) override;
  core::Call<void> saveQuoteToHighlights(core::Id quote) override;
  core::Call<void> shareProgress(core::Id work, int percent, std::optional<std::string> note) override;
  core::Call<std::vector<model::FeedSuggestionCard>> feedSuggestions() override;
  core::Call<void> dismissFeedSuggestion(std::string id) override;
  core::Call<model::Discover> discover() override;

  core::Call<model::RecommendationPage> recommendations(std::optional<std::string> cursor, std::uint32_t) override;
  core::Call<void> notInterested(core::Id work) override;
  core::Call<void> undoNotInterested(core::Id work) override;
  core::Call<model::RecommendationSettings> recommendationSettings() override;
  core::Call<model::RecommendationSettings> setPersonalizedRecommendations(bool on) override;

 private:
  // The shared step of setLiked and setActivityLiked: it updates the engagement of one feed item.
  void like(const core::Id& item, bool liked);

  FakeLibrary& library_;
  FakeSocialClient& social_;
};

}  // namespace fakes
