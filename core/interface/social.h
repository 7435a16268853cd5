#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/base/call.h"
#include "core/model/social/forms.h"
#include "core/model/social/pages.h"
#include "core/model/timeline/feed.h"

namespace interface {

// Readers and what they say of works. Handles may begin with at signs and have capitals. What is called "cached" gives
// the last answer for that page, also offline.
class SocialClient {
 public:
  using People = std::vector<model::ProfileSummary>;
  using PeoplePage = model::Page<model::ProfileSummary>;
  virtual ~SocialClient() = default;

  virtual core::Call<std::optional<model::MyProfile>> myProfile() = 0;  // nothing: the reader has made none yet
  // Changes what differs from what the form showed before the reader typed, also of a profile that has come since.
  virtual core::Call<model::MyProfile> saveProfile(model::ProfileInput, model::ProfileInput seen = {}) = 0;
  virtual core::Call<model::Profile> profile(std::string handle) = 0;
  virtual core::Call<model::ProfilePageData> profilePage(std::string handle) = 0;
  virtual std::optional<model::ProfilePageData> cachedProfilePage(const std::string& handle) = 0;
  // Those who follow the reader, or whom the reader follows.
  virtual core::Call<PeoplePage> profilePeople(std::string handle, bool followers,
                                               std::optional<std::string> cursor) = 0;
  virtual std::optional<PeoplePage> cachedProfilePeople(const std::string& handle, bool followers) = 0;
  virtual std::optional<std::string> avatarURL(const std::string& handle, std::uint32_t pixels) = 0;
  virtual core::Call<std::string> avatar(std::string url) = 0;  // its bytes, from the disk while they are fresh

  virtual core::Call<model::FollowStatus> follow(std::string handle) = 0;
  virtual core::Call<void> unfollow(std::string handle) = 0;
  virtual core::Call<People> followRequests() = 0;
  virtual core::Call<void> answerFollowRequest(std::string handle, bool approve) = 0;
  virtual core::Call<void> setBlocked(std::string handle, bool blocked) = 0;
  virtual std::vector<std::string> blockedHere() = 0;  // on this computer: the service tells of no block
  virtual core::Call<void> setMuted(std::string handle, bool muted) = 0;
  virtual core::Call<void> report(model::ReportTargetType, std::string target, model::ReportReason,
                                  std::string note) = 0;

  // For every keystroke. Only the newest call gives results; an older one answers "superseded".
  virtual core::Call<model::PeopleSearchOutcome> searchPeople(std::string text) = 0;
  virtual void cancelPeopleSearch() = 0;
  virtual core::Call<std::vector<model::SuggestedPerson>> suggestedPeople(std::uint32_t limit) = 0;
  virtual core::Call<void> dismissSuggestion(std::string handle) = 0;
  virtual People recentPeople() = 0;
  virtual People addRecentPerson(model::ProfileSummary) = 0;  // these two give the new list
  virtual People removeRecentPerson(const std::string& handle) = 0;
  virtual void clearRecentPeople() = 0;

  virtual core::Call<model::WorkPage> workPage(core::Id work) = 0;
  virtual std::optional<model::WorkPage> cachedWorkPage(const core::Id& work) = 0;
  virtual core::Call<model::Page<model::Review>> moreReviews(core::Id work, std::string cursor) = 0;
  // 2 to 10 half stars; nothing takes the rating back.
  virtual core::Call<std::optional<model::RatingView>> rate(core::Id work, std::optional<std::int64_t> half_stars,
                                                            std::optional<model::Audience>) = 0;
  virtual core::Call<model::Review> review(core::Id) = 0;
  // One text with one id of an attempt is posted once, however often it is sent; as wherever an `attempt` is taken.
  virtual core::Call<model::Review> postReview(core::Id work, model::CreateReview draft, core::Id attempt = {}) = 0;
  // Changes only the version that the reader has seen, and never the rating.
  virtual core::Call<model::Review> editReview(core::Id, std::uint32_t version, model::CreateReview draft) = 0;
  virtual core::Call<void> deleteReview(core::Id) = 0;

  virtual core::Call<model::Quote> quote(core::Id) = 0;
  virtual core::Call<void> setQuoteLiked(core::Id, bool liked) = 0;
  virtual core::Call<void> deleteQuote(core::Id) = 0;

  virtual core::Call<model::FeedPage> feed(std::optional<std::string> cursor) = 0;
  virtual std::optional<model::FeedPage> cachedFeed() = 0;
};

// The reader's own shelf and rating of a work at the service. The library is told of each change, and the service of
// each in the library. Days are "YYYY-MM-DD".
class RateReadClient {
 public:
  virtual ~RateReadClient() = default;
  // As the library says, with or without a copy, else as the service, whose answer is `said`. Of what is being read,
  // the day is that on which an e-reader has come to its end.
  virtual std::optional<model::WorkShelf> whereItStands(const core::Id& work,
                                                        const std::optional<model::WorkShelf>& said) = 0;
  virtual core::Call<std::optional<model::WorkShelf>> myWorkShelf(core::Id work) = 0;
  // `current` is what the service has said: its audience stays, and the day stays while the work stays read.
  virtual core::Call<model::WorkShelf> setWorkShelf(core::Id work, model::Shelf,
                                                    std::optional<model::WorkShelf> current, std::string today) = 0;
  // Both or neither. A work that was abandoned is only rated.
  virtual core::Call<model::RatedAndRead> rateAndMarkRead(core::Id work, std::optional<core::Id> book,
                                                          std::int64_t half_stars, std::optional<std::string> read_on,
                                                          std::string today) = 0;
};

// The shelves that other readers have made.
class PublicShelvesClient {
 public:
  virtual ~PublicShelvesClient() = default;
  virtual core::Call<model::Page<model::CustomShelf>> userCustomShelves(std::string handle,
                                                                        std::optional<std::string> cursor) = 0;
  virtual core::Call<model::PublicShelfPage> customShelfPage(std::string handle, core::Id shelf,
                                                             std::optional<std::string> cursor) = 0;
};

}  // namespace interface
