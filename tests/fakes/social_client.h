/*
 * Keeps the social state of a test in plain public containers, which the test fills and inspects
 * directly while the code under test goes through the overridden interface methods. Answers come
 * as a core::Call or, where a method needs no waiting, at once as a plain value. The `stored_`
 * fields stand apart from the live ones, so what cachedWorkPage and cachedFeed find is set
 * independently of the rest. FakeTimelineClient shares the same object: it changes feed items,
 * reviews and quotes here and cuts its own list into pages with page_of.
 */
#pragma once
#include "core/base/ascii.h"
#include "core/base/text.h"
#include "core/interface/social.h"
#include "tests/fakes/library.h"

namespace fakes {

// A small service with state. The reader is "me_me"; "ann" and "bo_b" are public, "cora" is private.
class FakeSocialClient final : public interface::SocialClient,
                               public interface::RateReadClient,
                               public interface::PublicShelvesClient {
 public:
  // Keeps a reference and no copy, so the library must outlive this client.
  explicit FakeSocialClient(FakeLibrary& library) : library_(library) {}

  // Optional because there may be no profile: setting it to nullopt gives that state, which the
  // return type of myProfile can also express.
  std::optional<model::MyProfile> me = model::MyProfile{"me_me", "Me", "", {}, model::Audience::followers};
  // Each handle stands twice, as the key and inside the profile, so a test that adds a person must
  // write the same handle in both places.
  std::map<std::string, model::Profile> profiles = {
      {"ann", {"ann", "Ann Lee"}},
      {"bo_b", {"bo_b", "Bo Berg"}},
      {"cora", {"cora", "Cora Finch", "", model::AccountVisibility::private_}}};
  std::map<std::string, model::ProfilePageData> sections;  // of profile pages, by handle
  // The two lists of one person are separate entries: {"ann", true} and {"ann", false} can be
  // filled independently.
  std::map<std::pair<std::string, bool>, People> people;   // by handle and "followers"
  std::set<std::string> blocked;                           // whose profiles are not found
  // A separate container from `blocked`; a test that fills one of them by hand has not filled the
  // other.
  std::vector<std::string> blocked_here;                   // on this computer
  std::vector<model::SuggestedPerson> suggested;
  People requests, recent;
  std::vector<model::CreateReport> reports;
  std::map<std::string, std::string> avatars;  // bytes, by handle

  std::map<core::Id, model::RatingSummary> summaries;  // all by work
  std::map<core::Id, model::RatingView> ratings;       // the reader's own
  std::map<core::Id, model::WorkShelf> shelves;
  // One flat list, searched by id. FakeTimelineClient::setLiked changes liked_by_me and like_count
  // of its elements in place.
  std::vector<model::Review> reviews;  // of all works
  std::vector<model::Quote> quotes;
  // FakeTimelineClient::like writes the engagement of these items, so a like made there shows up
  // here.
  std::vector<model::FeedItem> feed_items;
  std::vector<model::CustomShelf> public_shelves;
  std::map<core::Id, std::vector<model::CustomShelfWork>> shelf_works;
  // Read anew at every page_of call, so a test can lower it to get several pages from few items:
  // with 2, five items come as 2, 2 and 1. It must be above 0, since with 0 a list that isn't
  // empty gives empty pages whose cursor never moves on.
  std::size_t page_size = 20;

  // Loading stores.
  std::map<std::string, model::ProfilePageData> stored_profiles;
  // The key has the same form as in `people`, but the value is a whole PeoplePage instead of
  // People.
  std::map<std::pair<std::string, bool>, PeoplePage> stored_people;
  std::map<core::Id, model::WorkPage> stored_works;
  std::optional<model::FeedPage> stored_feed;

  core::Call<std::optional<model::MyProfile>> myProfile() override;
  core::Call<model::MyProfile> saveProfile(model::ProfileInput input, model::ProfileInput seen) override;
  core::Call<model::Profile> profile(std::string handle) override;
  core::Call<model::ProfilePageData> profilePage(std::string handle) override;
  std::optional<model::ProfilePageData> cachedProfilePage(const std::string& handle) override;
  core::Call<PeoplePage> profilePeople(std::string handle, bool followers, std::optional<std::string> cursor) override;
  std::optional<PeoplePage> cachedProfilePeople(const std::string& handle, bool followers) override;
  std::optional<std::string> avatarURL(const std::string& handle, std::uint32_t) override;
  core::Call<std::string> avatar(std::string url) override;

  core::Call<model::FollowStatus> follow(std::string handle) override;
  core::Call<void> unfollow(std::string handle) override;
  core::Call<People> followRequests() override;
  core::Call<void> answerFollowRequest(std::string handle, bool approve) override;
  core::Call<void> setBlocked(std::string handle, bool block) override;
  // Hands out a copy, so a list the caller already holds doesn't follow later changes.
  std::vector<std::string> blockedHere() override { return blocked_here; }
  core::Call<void> setMuted(std::string handle, bool muted) override;
  core::Call<void> report(model::ReportTargetType type, std::string target, model::ReportReason reason,
                          std::string note) override;

  core::Call<model::PeopleSearchOutcome> searchPeople(std::string text) override;
  void cancelPeopleSearch() override;
  core::Call<std::vector<model::SuggestedPerson>> suggestedPeople(std::uint32_t limit) override;
  core::Call<void> dismissSuggestion(std::string handle) override;
  People recentPeople() override { return recent; }
  People addRecentPerson(model::ProfileSummary person) override;
  People removeRecentPerson(const std::string& handle) override;
  void clearRecentPeople() override { recent.clear(); }

  core::Call<model::WorkPage> workPage(core::Id work) override;
  // Answers at once, without a core::Call, and gives nullopt for a work that has no entry in
  // stored_works.
  std::optional<model::WorkPage> cachedWorkPage(const core::Id& work) override { return look_up(stored_works, work); }
  core::Call<model::Page<model::Review>> moreReviews(core::Id work, std::string cursor) override;
  core::Call<std::optional<model::RatingView>> rate(core::Id work, std::optional<std::int64_t> half_stars,
                                                    std::optional<model::Audience> audience) override;
  core::Call<model::Review> review(core::Id id) override;
  core::Call<model::Review> postReview(core::Id work, model::CreateReview draft, core::Id attempt) override;
  core::Call<model::Review> editReview(core::Id id, std::uint32_t version, model::CreateReview draft) override;
  core::Call<void> deleteReview(core::Id id) override;

  core::Call<model::Quote> quote(core::Id id) override;
  core::Call<void> setQuoteLiked(core::Id id, bool liked) override;
  core::Call<void> deleteQuote(core::Id id) override;

  core::Call<model::FeedPage> feed(std::optional<std::string> cursor) override;
  // Gives nullopt as long as stored_feed is empty, whatever feed_items holds.
  std::optional<model::FeedPage> cachedFeed() override { return stored_feed; }

  std::optional<model::WorkShelf> whereItStands(const core::Id& work,
                                                const std::optional<model::WorkShelf>& said) override;
  core::Call<std::optional<model::WorkShelf>> myWorkShelf(core::Id work) override;
  core::Call<model::WorkShelf> setWorkShelf(core::Id work, model::Shelf shelf, std::optional<model::WorkShelf> current,
                                            std::string today) override;
  core::Call<model::RatedAndRead> rateAndMarkRead(core::Id work, std::optional<core::Id>, std::int64_t half_stars,
                                                  std::optional<std::string> read_on, std::string) override;

  core::Call<model::Page<model::CustomShelf>> userCustomShelves(std::string handle,
                                                                std::optional<std::string> cursor) override;
  core::Call<model::PublicShelfPage> customShelfPage(std::string, core::Id shelf,
                                                     std::optional<std::string> cursor) override;

  // The cursor is the number of the page's first item.
  template <class T>
  model::Page<T> page_of(const std::vector<T>& all, const std::optional<std::string>& cursor) const {
    // No cursor means the start. A cursor past the end is cut to the size, which gives an empty
    // last page instead of iterators out of range. Text that isn't a number makes std::stoul throw
    // a standard exception, not a core::Failure.
    const std::size_t first = std::min(cursor ? std::stoul(*cursor) : 0, all.size());
    // With 45 items and a page size of 20, the cursor "40" gives first = 40 and end = min(60, 45)
    // = 45, a page of five.
    const std::size_t end = std::min(first + page_size, all.size());
    // The inner braces build the vector of items from the two iterators; next_cursor stays unset
    // until the next line.
    model::Page<T> page{{all.begin() + first, all.begin() + end}};
    // Set while items remain, so a list that ends exactly on a page border has no empty page after
    // it: of 40 items, the second page ends at 40 and gets no cursor.
    if (end < all.size()) page.next_cursor = std::to_string(end);
    return page;
  }
  // Public because FakeTimelineClient::shareProgress calls it before it records anything.
  void need_profile() const;

 private:
  static std::string key(std::string_view handle);
  template <class Key, class T>
  static std::optional<T> look_up(const std::map<Key, T>& all, const std::type_identity_t<Key>& key) {
    // Copies the value out, so the caller can't change the map through the result. The key's
    // type_identity_t keeps it out of template deduction: Key comes from the map alone, and a
    // caller may pass a braced pair or a string literal.
    return all.contains(key) ? std::optional(all.at(key)) : std::nullopt;
  }
  template <class T>
  static T there(std::optional<T> found) {
    // Turns an empty lookup into a not_found failure, so that a caller can wrap look_up in it and
    // go on with a plain value.
    if (!found) throw core::Failure(core::ErrorCategory::not_found, "not found");
    return *found;
  }

  // Returns a reference, so a caller can change the profile in place, while `seen` returns a copy
  // whose changes don't reach the stored one.
  model::Profile& other(const std::string& handle);
  model::Profile seen(const std::string& handle);
  model::FollowStatus set_following(const std::string& handle, model::FollowStatus status);
  // These are copies; a change to a review has to be made in `reviews` itself.
  std::vector<model::Review> reviews_of(const core::Id& work) const;
  std::optional<model::RatingView> set_rating(const core::Id& work, std::optional<std::int64_t> half_stars,
                                              std::optional<model::Audience> audience);
  static model::Review change(model::Review& review, const model::CreateReview& draft);

  FakeLibrary& library_;
};

}  // namespace fakes
