/*
 * Opens the explore and profile tabs of the phone window over fake services and checks what the
 * page says and how often a service was asked. Tests set suggestions, clubs, errors or the reading
 * year in the fakes, and the page shows a later change only after something has made it ask again:
 * another visit, a raised counter or a call such as loadMe. Presses and typing go through the
 * probe, and settle has to run before the result of an answer is read.
 */
#include "app/ui/account/settings.h"
#include "app/ui/catalog/explore_model.h"
#include "app/ui/library/enrichment.h"
#include "app/ui/library/settings_model.h"
#include "app/ui/social/model.h"
#include "app/ui/timeline/explore.h"
#include "tests/app/ui/phone/phone.h"

namespace app {
namespace {

using PhoneExplore = Phone;
using PhoneProfile = Phone;

// Matches any part of the page's text, so a text that must be absent has to be one that no other
// part of the page contains.
bool says(Probe& page, const std::string& text) { return page.text().contains(text); }

TEST_F(PhoneExplore, SuggestsReadersClubsAndGenresAndAsksForThemOnce) {
  fakes.social.suggested = {{{"ann", "Ann Lee"}, {}, "Reads what you read"}};
  fakes.clubs.add("Night Owls", {});
  Probe& page = open(PhoneTab::explore);
  for (const char* text : {"Readers to Follow", "@ann", "Night Owls"}) EXPECT_TRUE(says(page, text)) << text;
  EXPECT_FALSE(says(page, "Find your next book"));

  // Kept as a starting point: the check after the return compares with this number, not with 1.
  const int asked = fakes.library.asked("suggestedPeople");  // the timeline asks too
  page.press("Fantasy, 2 books");
  EXPECT_TRUE(isOnTop(route::Books{phoneFacet(PhoneFacetKind::genres).item("Fantasy")}));
  settle().press("tab-explore");
  settle();
  EXPECT_EQ(fakes.library.asked("suggestedPeople"), asked);
  EXPECT_EQ(fakes.library.asked("clubDiscovery"), 1);
}

TEST_F(PhoneExplore, AsksAgainForReadersWhomTheServiceCouldNotName) {
  fakes.social.suggested = {{{"ann", "Ann Lee"}, {}, "Reads what you read"}};
  // The suggestion stays in the fake, so it is the error alone that keeps @ann off the first page.
  fakes.library.errors["suggestedPeople"] = {core::ErrorCategory::unavailable, "offline"};
  EXPECT_FALSE(says(open(PhoneTab::explore), "@ann"));
  fakes.library.errors.clear();
  // Leaves explore so that the next open is a return. A failed request must not count as already
  // answered, while a successful one is not repeated.
  open(PhoneTab::library);
  EXPECT_TRUE(says(open(PhoneTab::explore), "@ann"));
}

TEST_F(PhoneExplore, FindsClubsAndReadersWhenTheServiceReturns) {
  fakes.social.suggested = {{{"ann", "Ann Lee"}, {}, "Reads what you read"}};
  fakes.clubs.add("Night Owls", {});
  fakes.library.errors["suggestedPeople"] =
      fakes.library.errors["clubDiscovery"] = {core::ErrorCategory::unavailable, "offline"};
  Probe& page = open(PhoneTab::explore);
  EXPECT_FALSE(says(page, "Night Owls"));
  fakes.library.errors.clear();
  // The page stays open here, so the raised counter, and not a new visit, has to bring both the
  // clubs and the readers.
  library.sync.returns = library.sync.returns.peek() + 1;
  settle();
  EXPECT_TRUE(says(page, "Night Owls") && says(page, "@ann"));
}

TEST_F(PhoneExplore, InvitesToSearchWithoutGenresAndReadersThoughThereAreClubs) {
  library.browse.genres.set({});
  // Without books in the fake, a fresh listing has no genres to bring back either.
  fakes.library.books.clear();
  fakes.clubs.add("Night Owls", {});
  // Spaces alone are no search: the clubs and the invitation must stay where results would
  // otherwise stand.
  Probe& page = open(PhoneTab::explore).type("Search", "  ");
  EXPECT_TRUE(says(page, "Night Owls") && says(page, "Find your next book"));
  EXPECT_FALSE(says(page, "Your Genres") || says(page, "Readers to Follow"));
}

TEST_F(PhoneExplore, SearchesOnlyInTheChosenScope) {
  using namespace std::chrono_literals;
  fakes.clubs.add("Annotators", {});
  // Lets a second pass on the fake computer, for a search that waits until typing rests, and only
  // then settles and returns the page.
  const auto pause = [this]() -> Probe& { return computer.wait(1s), settle(); };
  Probe& page = open(PhoneTab::explore);
  EXPECT_FALSE(page.has("Readers"));
  // Readers is chosen and left again before there is any text, which must not lead to a request
  // for people.
  page.press("Search").press("Readers").press("Books").type("Search", "ann");
  EXPECT_FALSE(says(pause(), "Your Genres"));
  EXPECT_EQ(fakes.library.asked("searchPeople") + fakes.library.asked("searchClubs"), 0);

  // The typed "ann" is kept and fits both Ann Lee and Annotators, so the chosen scope alone
  // decides which of them appears.
  page.press("Readers");
  EXPECT_TRUE(says(pause(), "Ann Lee"));
  EXPECT_EQ(fakes.library.asked("searchClubs"), 0);
  page.press("Clubs");
  EXPECT_TRUE(says(pause(), "Annotators"));
  EXPECT_FALSE(says(page, "Ann Lee"));

  // The scope is still Clubs from the last press; a search for books started elsewhere has to set
  // it back.
  searchAllBooks(library, "emma");
  EXPECT_EQ(*library.get<ExploreModel>().scope, ExploreModel::Scope::books);
}

TEST_F(PhoneExplore, TheSeriesOfAnAuthorFitWithTheLargestText) {
  fakes.book_page.authors = {{.id = fakes::id(200),
                              .name = "Ann Lee",
                              .series = {{.id = fakes::id(300),
                                          .name = "The Wanderer Chronicles",
                                          .books_line = "12 books",
                                          .work_ids = {fakes::id(1), fakes::id(2), fakes::id(3), fakes::id(4)},
                                          .progress_line = "10 in your library"}}}};
  open(PhoneTab::explore, 360);
  library.navigation.openAuthor("Ann Lee", fakes::id(200));
  for (const double letters : {1.0, 1.2, 1.4, 1.6, 2.0}) {
    window->with(textScale, letters);
    const Rect card = settle().place("The Wanderer Chronicles, 12 books, 10 in your library");
    // The space at the right must be at least that at the left: a card that begins at 16 may end
    // at 344 at most.
    EXPECT_TRUE(card.x >= 0 && card.right() + card.x <= 360) << letters << ": " << card.x << " to " << card.right();
  }
}

TEST_F(PhoneProfile, ThePageFollowsANewHandleAlsoWhenItHadNotLoaded) {
  fakes.library.errors["profilePage"] = {core::ErrorCategory::not_found, "not found"};
  EXPECT_TRUE(says(open(PhoneTab::profile), "No reader called @me_me"));
  fakes.library.errors.clear();
  // "second" meets a page that failed to load, "third" one that has loaded; both must follow the
  // new handle.
  for (const std::string handle : {"second", "third"}) {
    fakes.social.me->handle = handle;
    library.get<SocialModel>().loadMe();
    EXPECT_TRUE(says(settle(), "@" + handle)) << window->text();
    EXPECT_TRUE(window->has("Set a Goal"));
  }
}

TEST_F(PhoneProfile, ShowsFiveClubsAndLeadsToAll) {
  // Makes seven clubs, Circle A to Circle G, so that E is the fifth and last one listed and F the
  // first left out.
  for (char name = 'A'; name < 'H'; ++name) fakes.clubs.add(std::string("Circle ") + name, model::Role::member);
  Probe& page = open(PhoneTab::profile, 360);
  EXPECT_TRUE(says(page, "Circle E"));
  EXPECT_FALSE(says(page, "Circle F"));
  page.press("All Clubs");
  EXPECT_TRUE(isOnTop(route::clubs));
}

TEST_F(PhoneProfile, WithoutAProfileTheYearStandsAboveTheWayToOne) {
  fakes.social.me.reset();
  library.get<SocialModel>().loadMe();
  Probe& page = open(PhoneTab::profile);
  // A smaller y is higher on the page.
  EXPECT_LT(page.place("Set a Goal").y, page.place("Create Profile").y);
  EXPECT_FALSE(page.has("All Clubs"));
  page.press("Create Profile");
  EXPECT_TRUE(says(settle().sheet(), "Your Reader Profile"));
}

TEST_F(PhoneProfile, TheYearIsReadAgainOnReturnAndAfterChangesInSight) {
  Probe& page = open(PhoneTab::profile);
  // A reference into the fake: setting the goal changes what the next reading returns, not what
  // the page already holds.
  model::ReadingYear& year = fakes.reading_year.years.begin()->second;
  open(PhoneTab::home);
  year.goal = 20;
  EXPECT_TRUE(open(PhoneTab::profile).has("Change Goal"));
  year.goal.reset();
  // The page is in sight all the time now, so the signal has to make it read the year again.
  library.get<LibraryChanges>().rise();
  settle();
  EXPECT_TRUE(page.has("Set a Goal"));
  const int next = fakes.reading_year.years.begin()->first + 1;
  // 366 days reach the next year even from the first day of a leap year; the minute that follows
  // gives the open page time to notice.
  computer.clock.advance(std::chrono::hours(24 * 366)), computer.wait(std::chrono::minutes(1)), settle();
  EXPECT_TRUE(says(page, std::to_string(next) + " READING"));
}

TEST_F(PhoneProfile, TheMenuSetsGoalAndSpoilersAndSignsOut) {
  // The button is handed in from outside the page, and its empty action suffices because only its
  // place in the menu is checked.
  Probe& page = open(PhoneTab::profile).with(widgetSettings, Button("Widgets When Locked", [] {}));
  EXPECT_TRUE(page.menu("Settings").has("Widgets When Locked"));
  page.menu("Settings").press("Set Reading Goal…");
  // Saves the goal that the sheet proposes; the menu then offers to change it instead of setting
  // one.
  page.sheet().press("Save");
  EXPECT_TRUE(settle().menu("Settings").has("Change Reading Goal…"));
  page.menu("Settings").press("Always Show Spoilers");
  settle();
  EXPECT_TRUE(*library.settings->alwaysShowSpoilers);
  page.menu("Settings").press("Sign Out");
  EXPECT_FALSE(settle().has("tab-profile"));
}

}  // namespace
}  // namespace app
