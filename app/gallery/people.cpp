/*
 * Fills the sample social service with one full profile and three follow suggestions, and builds
 * the page that shows them. The page takes its models from the gallery's library and asks for the
 * suggestions in its task.
 */
#include "app/gallery/gallery.h"
#include "app/ui/social/people_views.h"
#include "app/ui/social/profile_views.h"

namespace gallery {

void addReaders(fakes::FakeSocialClient& service) {
  service.profiles["ann"].bio = "I read on ferries.";
  service.sections["ann"] = {
      .currently_reading = {{.work = {fakes::id(102), "Winter Light"}, .progress_percent = 42}},
      .reviews = {{{.id = fakes::id(401), .work = {fakes::id(101), "The Salt Road"}, .half_stars = 9},
                   "The long way home has seldom been so short."}}};
  service.suggested = {{{"ann", "Ann Lee"}, model::SharedWork{}, "Also read The Salt Road"},
                       {{"bo_b", "Bo Berg"}, model::PopularReader{}, "Popular on Quarrendel"},
                       {{"cora", "Cora Finch", model::AccountVisibility::private_}, model::NewReader{}, "New here"}};
}

namespace {

struct ReadersPage {
  SocialModel& social;
  PeopleModel& people;
  // Empty means no sheet. Each press of the button stores a new model here, which opens the sheet
  // through the binding.
  State<std::shared_ptr<ProfilePageModel>> profile{};
  State<bool> hidden{false};

  View body() const {
    const View all =
        examples({{"Who to follow", hidden ? Button("Show Again", [this] { hidden = false; })
                                           : WhoToFollowModule(people, [this] { hidden = true; })},
                  {"A profile as a sheet",
                   Button("Ann Lee…", [this] { profile = std::make_shared<ProfilePageModel>(social, "ann"); })},
                  {"Search", PeopleSearchField{people}}})
            .task([this] { people.loadSuggestions(10); })
            .sheet(profile.bind(), [](const auto& page) { return ProfileView(page); }, {.width = 520, .height = 620});
    // Wraps the whole page with the same social model that the profile sheet is given.
    return SocialSheets{social, all};
  }
};

}  // namespace

View Readers(Gallery& gallery) {
  return ReadersPage{gallery.library->get<SocialModel>(), gallery.library->get<PeopleModel>()};
}

}  // namespace gallery
