// The main pages over a service that says all it may say otherwise: see
// LocalService::rephrase.
#include "app/ui/program/views.h"
#include "app/ui/social/lists.h"
#include "core/interface/account.h"
#include "core/interface/clubs.h"
#include "core/interface/community.h"
#include "core/interface/library.h"
#include "core/model/account/onboarding.h"
#include "tests/fakes/surroundings.h"
#include "tests/local/community.h"
#include "view/probe.h"

namespace app {
namespace {

// The fixture builds Ann's program over the rephrased service. Its order matters: the wording is
// changed and onboarding finished before the model is built, so the model starts with both done.
// The destructor drops the model while the computer and the base's loop and clients still exist.
struct OtherService : support::Readers {
  fakes::FakeSurroundings computer{loop};
  std::optional<AppModel> root;

  OtherService() {
    service.rephrase();
    get(ann.clients.account->finishOnboarding(model::onboarding_version));
    root.emplace(ann.clients, computer.surroundings());
  }
  ~OtherService() override { root.reset(); }

  // Waits for the words one after the other, each with a wait of its own. A word that doesn't come
  // makes loop.until throw, which becomes a failure with the window's text; FAIL returns, so the
  // words after it aren't tried, but the calling test goes on.
  void shows(view::Probe& window, std::initializer_list<const char*> words) {
    for (const std::string word : words) try {
        loop.until([&] {
          // Time and redraw belong inside the condition: each try moves the computer on by 20 ms
          // before the text is read again.
          computer.wait(std::chrono::milliseconds(20));
          window.settle();
          return window.text().contains(word);
        });
      } catch (const std::runtime_error&) { FAIL() << "no " << word << " in\n" << window.text(); }
  }
};

TEST_F(OtherService, LeavesNothingOutOfTheMainPages) {
  const core::Id scarlet = support::work("A Study in Scarlet");
  get(bob->follow("ann"));
  view::Probe window(LibraryWindow{*root}, {1300, 6000});
  LibraryModel& library = *root->library.peek();
  Navigation& navigation = library.navigation;
  shows(window, {"Books to start with\nA Study in Scarlet by", "Readers to follow\nMira Okafor", "Popular this week\n",
                 "Clubs to join\nThe Lamplighters", "Lists to explore\nTwo Years of Nights"});
  window.press("Explore"), shows(window, {"Book Clubs\nThe Lamplighters"});
  window.press("Lore"), shows(window, {"The Sign of the Four, 1 book"});
  // Rests on Bob having followed Ann before the window opened.
  navigation.goTo({"notifications"}), shows(window, {"Zoë bob started following you"});

  navigation.openWork(scarlet, "");
  shows(window, {"1887", "See all 4 in Sherlock Holmes", "3.8 stars, 14 ratings", "Review by Mira Okafor"});
  window.press("5 comments"), shows(window.sheet(), {"I have never forgiven the second"});
  window.close();
  navigation.openAuthor("Arthur Conan Doyle"), shows(window, {"Series\nSherlock Holmes, 4 books", "The White Company"});
  navigation.openSeries("", local::sample::id_of("series", "Sherlock Holmes")), shows(window, {"The Valley of Fear"});
  navigation.openProfile("mira_reads");
  shows(window, {"Doctor Thorne, 64 percent read", "Review of A Study in Scarlet", "The Warden, 4 stars", "Chapter 72",
                 "Two Years of Nights", "For the Night Shift"});
  // The at(0) throws on an empty answer, so a missing list ends the test here.
  navigation.push(listPage(library, get(ann.clients.community->userLists("mira_reads", {})).items.at(0).id));
  shows(window, {"For the longest nights of winter."});
  // Ann joins before the page opens, so it is awaited as a member sees it.
  const core::Id club = get(ann.clients.clubs->searchClubs("lamplighters", {})).items.at(0).club.id;
  get(ann.clients.clubs->joinClub(club));
  navigation.openClub(club), shows(window, {"Chapters 1–3"});
  // A picture has no words to wait for in the window, so the cover is asked of the client
  // directly.
  EXPECT_TRUE(get(ann.clients.covers->fetchWorkCover(scarlet, interface::CoverSize::cover)));

  view::Probe settings(SettingsWindow{*root}, {560, 1400});
  settings.press("Reading Profile"), shows(settings, {"Weekly email digest", "Delete Reading Profile…"});
}

}  // namespace
}  // namespace app
