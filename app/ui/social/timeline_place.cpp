/*
 * Offers the timeline as a place of the library and chooses what it shows from the state of the
 * reader's profile. A present profile leads to the page for finding readers, a missing one to an
 * offer to make it, and until either is known there is a spinner or an error with a retry. Opening
 * that page and refreshing the place both load suggestions, under one limit.
 */
#include "app/ui/design/empty.h"
#include "app/ui/design/texts.h"
#include "app/ui/social/people_views.h"

namespace app {
namespace {

constexpr std::uint32_t suggestionLimit = 10;

struct TimelineContent {
  PeopleModel& people;

  View body() const {
    SocialModel& social = people.social;
    // This comes before the search test because the page for a present profile holds its own
    // search; the separate results below serve the other states.
    if (social.profileState == SocialModel::ProfileState::present)
      return Scroll(View(TimelineEmptyView{people}).fillWidth()).task([this] {
        people.loadSuggestions(suggestionLimit);
      });
    if (people.isSearching())
      return Scroll(View(PeopleSearchResults{people}).padding(16).limit({.max_w = 680}).fillWidth());
    if (social.profileState == SocialModel::ProfileState::missing)
      return EmptyTimeline([&social] { social.editProfile(); });
    // Neither present nor missing is left here. No error means that the answer is still awaited,
    // and past this line `meError` holds a value, which the next one reads.
    if (!social.meError) return Spinner().label("Loading your Timeline").fill();
    return EmptyState("exclamationmark.icloud", "Couldn't load your Timeline", readable(**social.meError),
                      Button("Try Again", [&social] { social.loadMe(); }).buttonLook(ProminentButton));
  }
};

struct Timeline final : Place {
  explicit Timeline(LibraryModel& library) : Place(library, "timeline", "") {}

  View rows() override { return Row(rowId(), Label("Timeline", "house")); }
  std::string title(const std::string&) override { return "Timeline"; }
  View content(const std::string&) override { return TimelineContent{library.get<PeopleModel>()}; }
  std::optional<Search> search() override { return peopleSearch(library.get<PeopleModel>()); }
  bool refresh(const std::string&) override {
    library.get<SocialModel>().loadMe();
    library.get<PeopleModel>().loadSuggestions(suggestionLimit);
    return true;
  }
};

}  // namespace

std::unique_ptr<Place> timelinePlace(LibraryModel& library) {
  return library.clients.social ? std::make_unique<Timeline>(library) : nullptr;
}

}  // namespace app
