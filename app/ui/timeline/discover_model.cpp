/*
 * Loads the sections of suggestions and the reader's own profile as two refreshes, and answers
 * what a book may be offered for. load() starts both, while countFollows() repeats only the
 * profile. The profile's count and the handles noted by followed() decide together which text
 * intro() gives.
 */
#include "app/ui/timeline/discover_model.h"

#include <algorithm>

#include "app/ui/social/people_model.h"
#include "app/ui/social/rate_read.h"
#include "core/interface/social.h"
#include "core/interface/timeline.h"

namespace app {

DiscoverModel::DiscoverModel(LibraryModel& library)
    : social(library.get<SocialModel>()),
      sections_(
          [this, &library] {
            // Taken when the request starts and copied to asked only with the sections it brought,
            // so after a failed load asked still belongs to the sections that stay.
            asking_ = library.wishes.now();
            return library.clients.timeline->discover();
          },
          [this](core::Result<model::Discover> page) {
            if (page) asked = asking_, sections.edit([&](auto& all) { all = std::move(page->sections); });
            // A failure for want of a profile does not end the first load; success or another
            // failure does.
            if (page || !page.error().is_profile_required()) loaded_ = true;
          }),
      profile_([this] { return social.client.profile(social.myHandle().value_or("")); },
               [this](const core::Result<model::Profile>& mine) {
                 if (mine) follows_ = mine->following_count > 0;
               }) {}

void DiscoverModel::load() {
  sections_.run();
  countFollows();
}

void DiscoverModel::countFollows() {
  if (social.me.peek()) profile_.run();
}

void DiscoverModel::followed(const std::string& handle) {
  followed_.edit([&](std::set<std::string>& all) { all.insert(handle); });
}

void DiscoverModel::dropFollowed(const PeopleModel& people) {
  sections.edit([&](std::vector<model::DiscoverSection>& all) {
    for (model::DiscoverSection& one : all)
      if (auto* const suggested = std::get_if<model::PeopleSection>(&one)) people.dropFollowed(suggested->people);
  });
}

std::optional<std::string> DiscoverModel::intro(model::DiscoverPlacement placement) const {
  const auto isFollowed = [this](const std::string& handle) {
    return social.following(handle, model::FollowStatus::none, 0) != model::FollowStatus::none;
  };
  // With a following_count of 0, one handle in followed_ that social still reports as followed or
  // requested is enough; one let go since then no longer counts.
  return model::discover_intro(placement, follows_ || std::ranges::any_of(*followed_, isFollowed));
}

bool DiscoverModel::isInLibrary(const core::Id& work) const {
  const LibraryModel& library = social.library;
  return library.covers && library.covers->isOwned(work);
}

bool DiscoverModel::canWantToRead(const core::Id& work) const {
  LibraryModel& library = social.library;
  if (!library.clients.rate_read || isInLibrary(work)) return false;
  // No shelf passes as want_to_read, so a work without one gives true, and one on the reading
  // shelf gives false.
  return library.get<RateRead>().of(work).shelf().value_or(model::Shelf::want_to_read) == model::Shelf::want_to_read;
}

bool DiscoverModel::isWanted(const core::Id& work) const {
  return social.library.clients.rate_read &&
         social.library.get<RateRead>().of(work).shelf() == model::Shelf::want_to_read;
}

void DiscoverModel::wantToRead(const core::Id& work) {
  if (!canWantToRead(work)) return;
  isPicking = true;
  social.library.get<RateRead>().of(work).wantToRead();
}

}  // namespace app
