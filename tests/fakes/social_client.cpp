/*
 * Plays the social service in memory for one user, whose profile is me, with everyone else in
 * profiles. Handles go through key before most lookups, so "@Wren" and "wren" mean the same
 * person. Calls that need the user's own profile run need_profile first, and the code after it may
 * then read me freely. Profile pages, first pages of people and of the feed, and work pages are
 * kept when they load, apart from the live data, for the cached answers. Blocking someone hides
 * them from profiles, searches, suggestions and reviews.
 */
#include "tests/fakes/social_client.h"

#include "core/base/merge.h"
#include "core/json/value.h"
#include "core/model/social/handle.h"

namespace fakes {

core::Call<std::optional<model::MyProfile>> FakeSocialClient::myProfile() {
  return library_.later("myProfile", [&] { return me; });
}

core::Call<model::MyProfile> FakeSocialClient::saveProfile(model::ProfileInput input, model::ProfileInput seen) {
  using Input = model::ProfileInput;
  return library_.later("saveProfile", [&] {
    // An edit of an existing profile is merged from three sides: what the user saw, what they
    // entered and what is stored now. A first save has nothing to merge with.
    if (me)
      input = core::merged(seen, input, model::profile_input(*me), &Input::handle, &Input::display_name, &Input::bio,
                           &Input::account_visibility);
    // The user's own profile is held in me, apart from profiles, so saving again under the same
    // handle is not a clash.
    if (profiles.contains(key(input.handle)))
      throw core::Failure(core::CoreError::invalid({{"handle", "That handle is taken."}}));
    // The old values are copied before me is replaced, and fields left out of the input keep them.
    // On a first save they are the defaults of an empty profile.
    const model::MyProfile old = me.value_or(model::MyProfile{});
    return *(me = {key(input.handle), input.display_name, input.bio,
                   input.account_visibility.value_or(old.account_visibility),
                   input.default_audience.value_or(old.default_audience),
                   input.discoverable.value_or(old.discoverable)});
  });
}

core::Call<model::Profile> FakeSocialClient::profile(std::string handle) {
  return library_.later("profile", [&] { return seen(handle); });
}

core::Call<model::ProfilePageData> FakeSocialClient::profilePage(std::string handle) {
  return library_.later("profilePage", [&] {
    const model::Profile profile = seen(handle);
    // A private account stays locked while a follow request is pending: only an accepted follow,
    // or being that person, opens it.
    const bool locked = profile.account_visibility == model::AccountVisibility::private_ &&
                        !profile.relationship.is_self &&
                        profile.relationship.following != model::FollowStatus::accepted;
    // A locked page drops the sections a test has stored, but the profile is filled in below
    // either way, so the caller can still show whose page it is.
    model::ProfilePageData page = locked ? model::ProfilePageData{} : sections[key(handle)];
    page.profile = profile, page.locked = locked;
    // Locked pages are kept as well, so the cached answer matches what was last loaded.
    return stored_profiles[key(handle)] = page;
  });
}

std::optional<model::ProfilePageData> FakeSocialClient::cachedProfilePage(const std::string& handle) {
  return look_up(stored_profiles, key(handle));
}

auto FakeSocialClient::profilePeople(std::string handle, bool followers, std::optional<std::string> cursor)
    -> core::Call<PeoplePage> {
  return library_.later("profilePeople", [&] {
    if (blocked.contains(key(handle))) throw core::Failure(core::ErrorCategory::not_found, "not found");
    const PeoplePage page = page_of(people[{key(handle), followers}], cursor);
    // Only the first page is kept, so the cached list begins at the top and not wherever the last
    // request stopped.
    if (!cursor) stored_people[{key(handle), followers}] = page;
    return page;
  });
}

auto FakeSocialClient::cachedProfilePeople(const std::string& handle, bool followers) -> std::optional<PeoplePage> {
  return look_up(stored_people, {key(handle), followers});
}

std::optional<std::string> FakeSocialClient::avatarURL(const std::string& handle, std::uint32_t) {
  // The handle itself serves as the URL, so avatars must be keyed by the handle exactly as it was
  // passed in here.
  return handle.empty() ? std::nullopt : std::optional(handle);
}

core::Call<std::string> FakeSocialClient::avatar(std::string url) {
  return library_.later("avatar", [&] { return there(look_up(avatars, url)); });
}

core::Call<model::FollowStatus> FakeSocialClient::follow(std::string handle) {
  return library_.later("follow", [&] {
    need_profile();
    // A private account has to approve the request, so the follow is only pending. A public one is
    // followed at once and gains a follower.
    const bool is_private = other(handle).account_visibility == model::AccountVisibility::private_;
    return set_following(handle, is_private ? model::FollowStatus::pending : model::FollowStatus::accepted);
  });
}

core::Call<void> FakeSocialClient::unfollow(std::string handle) {
  return library_.later("unfollow", [&] { set_following(handle, model::FollowStatus::none); });
}

auto FakeSocialClient::followRequests() -> core::Call<People> {
  return library_.later("followRequests", [&] { return requests; });
}

core::Call<void> FakeSocialClient::answerFollowRequest(std::string handle, bool approve) {
  return library_.later("answerFollowRequest", [&] {
    // The comparison lowers only the handle passed in, so requests must hold handles in the form
    // that key gives.
    std::erase_if(requests, [&](const auto& person) { return person.handle == key(handle); });
    // Turning the request down also clears the flag, so it ends up false whatever it was before.
    other(handle).relationship.followed_by = approve;
  });
}

core::Call<void> FakeSocialClient::setBlocked(std::string handle, bool block) {
  return library_.later("setBlocked", [&] {
    need_profile();
    // Taking the handle out first keeps blocked_here free of duplicates when someone is blocked
    // twice, and moves them to its end.
    std::erase(blocked_here, key(handle));
    // Unblocking stops here: the follows that blocking removed do not come back.
    if (!block) return void(blocked.erase(key(handle)));
    blocked_here.push_back(key(handle));
    // Blocking ends the follow in both directions. These lines reach the profile through other,
    // which does not look at blocked.
    set_following(handle, model::FollowStatus::none);
    other(handle).relationship.followed_by = false;
    // The kept page has to go too, or cachedProfilePage would still show someone who is now
    // blocked.
    blocked.insert(key(handle)), stored_profiles.erase(key(handle));
  });
}

core::Call<void> FakeSocialClient::setMuted(std::string handle, bool muted) {
  return library_.later("setMuted", [&] { need_profile(), other(handle).relationship.muted = muted; });
}

core::Call<void> FakeSocialClient::report(model::ReportTargetType type, std::string target, model::ReportReason reason,
                                          std::string note) {
  return library_.later("report", [&] { need_profile(), reports.push_back({type, target, reason, note}); });
}

core::Call<model::PeopleSearchOutcome> FakeSocialClient::searchPeople(std::string text) {
  return library_.later("searchPeople", [&] {
    model::PeopleSearchOutcome outcome{model::normalize_people_query(text).value_or("")};
    const std::string query = key(outcome.query);
    // An empty query would be found in every name, so it gives the idle outcome instead of a list
    // of everybody.
    if (query.empty()) return model::PeopleSearchOutcome{.kind = outcome.idle};
    for (const auto& [handle, each] : profiles) {
      // Handles are taken to be lower case as keys of the map, so only the display name is
      // lowered. The query may match anywhere: "re" finds "wren".
      if (!blocked.contains(handle) && (handle.contains(query) || core::lower(each.display_name).contains(query)))
        outcome.items.push_back({handle, each.display_name, each.account_visibility, each.relationship});
    }
    return outcome;
  });
}

void FakeSocialClient::cancelPeopleSearch() {
  // There is no running search to stop. The call still goes through the library, and its result is
  // dropped because the method returns nothing.
  std::ignore = library_.now("cancelPeopleSearch", [] {});
}

core::Call<std::vector<model::SuggestedPerson>> FakeSocialClient::suggestedPeople(std::uint32_t limit) {
  return library_.later("suggestedPeople", [&] {
    std::vector<model::SuggestedPerson> all;
    for (model::SuggestedPerson each : suggested) {
      // Each suggestion is a copy whose relationship is refreshed from profiles, so a follow made
      // since shows up. Someone without a profile there keeps the relationship the test gave.
      if (profiles.contains(each.person.handle)) each.person.relationship = other(each.person.handle).relationship;
      // Blocked people are skipped without using up the limit: with a limit of 2 and the first of
      // three blocked, the other two are returned.
      if (all.size() < limit && !blocked.contains(each.person.handle)) all.push_back(each);
    }
    return all;
  });
}

core::Call<void> FakeSocialClient::dismissSuggestion(std::string handle) {
  return library_.later("dismissSuggestion", [&] {
    std::erase_if(suggested, [&](const auto& each) { return each.person.handle == key(handle); });
  });
}

auto FakeSocialClient::addRecentPerson(model::ProfileSummary person) -> People {
  // Removing the person first means that someone already listed moves to the front instead of
  // appearing twice.
  removeRecentPerson(person.handle);
  recent.insert(recent.begin(), person);
  return recent;
}

auto FakeSocialClient::removeRecentPerson(const std::string& handle) -> People {
  std::erase_if(recent, [&](const auto& person) { return person.handle == handle; });
  return recent;
}

core::Call<model::WorkPage> FakeSocialClient::workPage(core::Id work) {
  return library_.later("workPage", [&] {
    // No cursor asks for the first page of reviews. It is joined with the summary and the user's
    // own rating, and the whole is kept under the work's id.
    const auto page = page_of(reviews_of(work), {});
    return stored_works[work] = {summaries[work], look_up(ratings, work), page.items, page.next_cursor};
  });
}

core::Call<model::Page<model::Review>> FakeSocialClient::moreReviews(core::Id work, std::string cursor) {
  return library_.later("moreReviews", [&] { return page_of(reviews_of(work), cursor); });
}

core::Call<std::optional<model::RatingView>> FakeSocialClient::rate(core::Id work,
                                                                    std::optional<std::int64_t> half_stars,
                                                                    std::optional<model::Audience> audience) {
  return library_.later("rate", [&] { return set_rating(work, half_stars, audience); });
}

core::Call<model::Review> FakeSocialClient::review(core::Id id) {
  return library_.later("review", [&] { return FakeLibrary::find(reviews, id, "no such review"); });
}

core::Call<model::Review> FakeSocialClient::postReview(core::Id work, model::CreateReview draft, core::Id) {
  return library_.later("postReview", [&] {
    need_profile();
    // One review per person and work. The profile check above has to come first, since this reads
    // the user's handle from me.
    if (std::ranges::count(reviews_of(work), me->handle, [](const auto& each) { return each.author.handle; }))
      throw core::Failure(core::ErrorCategory::conflict, "you have reviewed this work already");
    // The rating is set before the review is made, so stars out of range fail while nothing has
    // been added, and the lines below can copy the stored value.
    if (draft.half_stars) set_rating(work, draft.half_stars, draft.audience);
    model::Review made{.id = library_.new_id(),
                       .work = {work, ""},
                       .author = {me->handle, me->display_name},
                       .audience = me->default_audience,
                       .comments_enabled = true,
                       .created_at = "2024-03-05T10:00:00Z"};
    // This also covers a draft without stars: a rating given earlier still shows on the new
    // review.
    if (ratings.contains(work)) made.half_stars = ratings[work].half_stars;
    // The newest review goes to the front. change then works on the stored element, not on made,
    // and raises its version by one.
    return change(*reviews.insert(reviews.begin(), made), draft);
  });
}

core::Call<model::Review> FakeSocialClient::editReview(core::Id id, std::uint32_t version, model::CreateReview draft) {
  return library_.later("editReview", [&] {
    model::Review& review = FakeLibrary::find(reviews, id, "no such review");
    // The caller has to name the version it edited. If version 1 is stored, a first edit with 1
    // succeeds and makes it 2, and another edit that still says 1 is refused as a conflict.
    if (review.version != version)
      throw core::Failure(core::ErrorCategory::conflict,
                          "This was changed somewhere else. Reload it, then make your edit again.");
    return change(review, draft);
  });
}

core::Call<void> FakeSocialClient::deleteReview(core::Id id) {
  // Deleting an id that is not there does nothing, so the call can be repeated.
  return library_.later("deleteReview", [&] { std::erase_if(reviews, [&](auto& each) { return each.id == id; }); });
}

core::Call<model::Quote> FakeSocialClient::quote(core::Id id) {
  return library_.later("quote", [&] { return FakeLibrary::find(quotes, id, "no such quote"); });
}

core::Call<void> FakeSocialClient::setQuoteLiked(core::Id id, bool liked) {
  return library_.later("setQuoteLiked", [&] { FakeLibrary::find(quotes, id, "no such quote").liked_by_me = liked; });
}

core::Call<void> FakeSocialClient::deleteQuote(core::Id id) {
  return library_.later("deleteQuote", [&] { std::erase_if(quotes, [&](auto& each) { return each.id == id; }); });
}

core::Call<model::FeedPage> FakeSocialClient::feed(std::optional<std::string> cursor) {
  return library_.later("feed", [&] {
    need_profile();
    const model::FeedPage page{page_of(feed_items, cursor)};
    // Only the first page is kept, because later pages would not make sense as the start of a
    // cached feed.
    if (!cursor) stored_feed = page;
    return page;
  });
}

std::optional<model::WorkShelf> FakeSocialClient::whereItStands(const core::Id& work,
                                                                const std::optional<model::WorkShelf>& said) {
  // The first local copy of the work decides. If it has a status, that overrides the shelf the
  // caller passed in; without a copy or a status the passed value is returned unchanged.
  const auto copy = std::ranges::find(library_.books, work, &model::BookSummary::work_id);
  const auto reading = copy == library_.books.end() ? std::nullopt : look_up(library_.reading, copy->id);
  // Starting from the passed shelf keeps its audience, and its finishing day too when the copy has
  // none.
  model::WorkShelf now = said.value_or(model::WorkShelf());
  if (!reading || !reading->status) return said;
  now.shelf = *reading->status;
  // Keeps the date part of a timestamp: "2024-03-05T10:00:00Z" becomes "2024-03-05".
  if (reading->finished_at) now.finished_on = reading->finished_at->substr(0, 10);
  return now;
}

core::Call<std::optional<model::WorkShelf>> FakeSocialClient::myWorkShelf(core::Id work) {
  return library_.later("myWorkShelf", [&] { return look_up(shelves, work); });
}

core::Call<model::WorkShelf> FakeSocialClient::setWorkShelf(core::Id work, model::Shelf shelf,
                                                            std::optional<model::WorkShelf> current,
                                                            std::string today) {
  return library_.later("setWorkShelf", [&] {
    need_profile();
    std::optional<std::string> day;
    // Only the read shelf has a finishing day. A work that was already on it keeps its day, even
    // an empty one, while one that is newly read gets today. Moving to another shelf clears it.
    if (shelf == model::Shelf::read) day = current && current->shelf == shelf ? current->finished_on : today;
    // The audience follows the shelf the caller knows of, and the profile's default applies only
    // when there is none.
    return shelves[work] = {shelf, day, current ? current->audience : me->default_audience};
  });
}

core::Call<model::RatedAndRead> FakeSocialClient::rateAndMarkRead(core::Id work, std::optional<core::Id>,
                                                                  std::int64_t half_stars,
                                                                  std::optional<std::string> read_on, std::string) {
  return library_.later("rateAndMarkRead", [&] {
    // With stars given, set_rating either throws or returns a rating, so the result can be
    // dereferenced.
    const model::RatingView rating = *set_rating(work, half_stars, {});
    // An existing shelf entry keeps its audience. Only a new one takes over the audience of the
    // rating.
    model::WorkShelf& shelf = shelves.try_emplace(work, model::WorkShelf{.audience = rating.audience}).first->second;
    // A book that was given up can be rated without becoming read, and its finishing day is left
    // alone as well.
    if (shelf.shelf != model::Shelf::abandoned) shelf.shelf = model::Shelf::read, shelf.finished_on = read_on;
    return model::RatedAndRead{rating.half_stars, shelf};
  });
}

core::Call<model::Page<model::CustomShelf>> FakeSocialClient::userCustomShelves(std::string handle,
                                                                                std::optional<std::string> cursor) {
  return library_.later("userCustomShelves", [&] {
    // The list is copied and filtered by owner before it is cut into pages, so the cursor runs
    // over this person's shelves only.
    auto owned = public_shelves;
    std::erase_if(owned, [&](const auto& shelf) { return shelf.owner.handle != key(handle); });
    return page_of(owned, cursor);
  });
}

core::Call<model::PublicShelfPage> FakeSocialClient::customShelfPage(std::string, core::Id shelf,
                                                                     std::optional<std::string> cursor) {
  return library_.later("customShelfPage", [&] {
    return model::PublicShelfPage{FakeLibrary::find(public_shelves, shelf, "no such shelf"),
                                  page_of(shelf_works[shelf], cursor)};
  });
}

void FakeSocialClient::need_profile() const {
  if (!me) throw core::Failure(core::CoreError::profile_required());
}

std::string FakeSocialClient::key(std::string_view handle) {
  // Strips every leading @ and lowers the rest: "@@Wren" gives "wren". With nothing but @ signs
  // the search finds no end, and std::min turns that into the full length, so the result is empty
  // instead of a range error.
  return core::lower_ascii(handle.substr(std::min(handle.find_first_not_of('@'), handle.size())));
}

model::Profile& FakeSocialClient::other(const std::string& handle) {
  // The check comes first because operator[] would add an empty profile for an unknown handle. The
  // second lookup is what gives a reference into the map, so that callers change the stored
  // profile.
  there(look_up(profiles, key(handle)));
  return profiles[key(handle)];
}

model::Profile FakeSocialClient::seen(const std::string& handle) {
  // The user's own profile is put together from me. Nobody's follows of the user are counted, but
  // the accounts the user follows are, leaving out pending requests.
  if (me && me->handle == key(handle)) {
    const auto following = std::ranges::count(profiles, model::FollowStatus::accepted,
                                              [](const auto& each) { return each.second.relationship.following; });
    return {me->handle, me->display_name,         me->bio,          me->account_visibility,
            0,          std::uint64_t(following), {.is_self = true}};
  }
  // Someone blocked is treated just like a handle that does not exist.
  return there(blocked.contains(key(handle)) ? std::nullopt : look_up(profiles, key(handle)));
}

model::FollowStatus FakeSocialClient::set_following(const std::string& handle, model::FollowStatus status) {
  model::Profile& profile = other(handle);
  // The new status counts up before the old one counts down, so accepting twice changes nothing: 5
  // goes to 6 and back to 5. Leaving an accepted follow takes 5 to 4, and the check for zero keeps
  // the unsigned count from wrapping.
  if (status == model::FollowStatus::accepted) ++profile.follower_count;
  if (profile.relationship.following == model::FollowStatus::accepted && profile.follower_count)
    --profile.follower_count;
  // The status is replaced last, since the lines above still need the old one.
  return profile.relationship.following = status;
}

std::vector<model::Review> FakeSocialClient::reviews_of(const core::Id& work) const {
  // Filters a copy, so reviews by blocked people are only hidden and return when the block is
  // lifted.
  auto all = reviews;
  std::erase_if(all, [&](const auto& each) { return each.work.id != work || blocked.contains(each.author.handle); });
  return all;
}

std::optional<model::RatingView> FakeSocialClient::set_rating(const core::Id& work,
                                                              std::optional<std::int64_t> half_stars,
                                                              std::optional<model::Audience> audience) {
  need_profile();
  // No stars means that the rating is withdrawn, and the empty result tells the caller so.
  if (!half_stars) return ratings.erase(work), std::nullopt;
  // The range is checked before an entry is made, so a bad value leaves an older rating as it was.
  // It also means that the cast to eight bits below loses nothing.
  if (*half_stars < 2 || *half_stars > 10) throw core::Failure(core::CoreError::invalid({{"half_stars", "2 to 10"}}));
  // A first rating starts with the profile's default audience, while a later one finds its entry
  // and keeps the audience unless a new one is passed.
  model::RatingView& rating =
      ratings.try_emplace(work, model::RatingView{.audience = me->default_audience}).first->second;
  rating.work.id = work, rating.half_stars = static_cast<std::uint8_t>(*half_stars);
  rating.audience = audience.value_or(rating.audience);
  return rating;
}

model::Review FakeSocialClient::change(model::Review& review, const model::CreateReview& draft) {
  // Body and spoiler mark are replaced outright, while audience and comment setting stay when the
  // draft leaves them out. The version goes up each time, which is what lets editReview notice an
  // outdated edit.
  review.body = draft.body, review.spoiler = draft.spoiler, ++review.version;
  review.audience = draft.audience.value_or(review.audience);
  review.comments_enabled = draft.comments_enabled.value_or(review.comments_enabled);
  return review;
}

}  // namespace fakes
