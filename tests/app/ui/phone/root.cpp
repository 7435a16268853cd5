/*
 * Checks the frame of the phone: the four tabs with their stacks of pages, links, the
 * notifications, the sheet for editing details and the fit of the screens. Each tab keeps its own
 * stack, and a reload has to take deleted shelves out of all of them while renamed ones stay. Two
 * tests act at random from a seed, one comparing the stacks with a small record of what should
 * exist, the other looking for a state without a way back. After signing out, models must be
 * fetched from root again, as the fixture's references belong to the first reader.
 */
#include <random>

#include "app/ui/reading/shelves_model.h"
#include "app/ui/social/inbox_model.h"
#include "tests/app/ui/phone/phone.h"
#include "tests/support/seed.h"
#include "tests/view/random_actions.h"
#include "view/layout.h"

namespace app {
namespace {

using fakes::id;
constexpr PhoneTab home = PhoneTab::home, profile = PhoneTab::profile, explore = PhoneTab::explore;

struct PhoneRoot : Phone {
  // Counts the pages above the tab's root, so 0 means that the root is in sight.
  std::size_t depth(PhoneTab tab) const { return phone.path(tab).size(); }
  Navigation& navigation = library.navigation;
};

TEST_F(PhoneRoot, ATabIsAsItWasLeftAndPressedAgainLeadsToItsRoot) {
  Probe& page = open(route::Facets{PhoneFacetKind::tags});
  navigation.openBook(id(1));
  navigation.openBook(id(1));
  phone.push(route::clubs);
  // The facets, the book and the clubs: opening the book that is already on top adds no second
  // page.
  EXPECT_EQ(depth(PhoneTab::library), 3u);
  // On the phone the pages lie on the tabs' stacks, and the navigation's own stack stays empty.
  EXPECT_EQ(navigation.top(), nullptr);
  settle().type("Search", "doyle").press("tab-home");
  EXPECT_TRUE(settle().has("Notifications"));
  EXPECT_FALSE(page.has("Back"));

  page.press("tab-library");
  EXPECT_EQ(settle().find("Search").value, "doyle");
  page.press("Back");
  EXPECT_EQ(top(), "book/" + id(1).text());
  // The tab is already in sight, so this press clears its stack instead of merely showing it.
  page.press("tab-library");
  EXPECT_EQ(depth(PhoneTab::library), 0u);
}

TEST_F(PhoneRoot, TheTabsMakeRoomForAKeyboardOnTheScreen) {
  Probe& page = open(route::Books{});
  page.resize(390, 700);
  EXPECT_TRUE(page.has("tab-home"));
  // Typing puts the cursor into a field; a loss of height after this can mean a keyboard.
  page.type("Search", "salt");
  const struct {
    int w, h;
    bool tabs;
  } steps[] = {{390, 450, false}, {390, 520, false}, {700, 180, false}, {700, 390, true}, {390, 660, true}};
  // The sizes follow one another. From 700 high, a loss of 180 hides the tabs and one of 40 does
  // not. At 700 wide the phone lies on its side: 180 is then the height with a keyboard and 390
  // that without.
  for (const auto& [w, h, tabs] : steps) EXPECT_EQ(page.resize(w, h).has("tab-home"), tabs) << w << " x " << h;
}

TEST_F(PhoneRoot, LinksLeadToTheirTabs) {
  const std::string book = id(1).text(), other = id(900).text();
  const struct {
    std::string link;
    PhoneTab tab;
    // The rows build on each other, since the stacks are not cleared: after the link to join, the
    // top of home is still the work that the second row opened. The year is no route::Page, so
    // top() is empty for it and the check after the loop looks at the route.
    std::string page;
  } cases[] = {{"quarrendel://books/" + book, home, "book/" + book},
               {"quarrendel://works/" + other, home, "work/" + other},
               {"https://quarrendel.example/clubs/" + other, explore, "club/" + other},
               {"https://quarrendel.example/clubs/join/0123456789abcdef", home, "work/" + other},
               {"quarrendel://goal", profile, ""}};
  for (const auto& [link, tab, page] : cases) {
    // Starts each link from explore, so that the links to home and profile have to change the tab.
    phone.tab = explore;
    EXPECT_TRUE(openLink(library, link)) << link;
    EXPECT_EQ(*phone.tab, tab) << link;
    EXPECT_EQ(top(), page) << link;
  }
  EXPECT_TRUE(std::holds_alternative<route::Year>(*phone.top()));
  navigation.goTo(highlightsItem({HighlightScope::book, book}));
  EXPECT_TRUE(isOnTop(route::Highlights{{HighlightScope::book, book}}));
  navigation.revealBook(id(2));
  EXPECT_EQ(*phone.tab, PhoneTab::library);
  EXPECT_EQ(top(), "book/" + id(2).text());
  // The book is shown as a page, so no inspector may open beside it.
  EXPECT_FALSE(*navigation.showInspector);
}

TEST_F(PhoneRoot, TheBellCountsUpTo99AndOpensTheNotifications) {
  Probe& page = open(home);
  EXPECT_EQ(page.find("Notifications").value, "");
  library.get<NotificationsModel>().unread = 150;
  page.settle();
  // 150 is cut to 99, while no unread ones give an empty value and not "0 unread".
  EXPECT_EQ(page.find("Notifications").value, "99 unread");
  page.press("Notifications");
  EXPECT_TRUE(isOnTop(route::notifications));
}

TEST_F(PhoneRoot, EditDetailsClosesOnlyWhenAllIsSaved) {
  // A tag that no book has: the list behind the sheet is empty, so editing cannot depend on the
  // book being listed there.
  Probe& page = open(route::Books{{SidebarItem::tag, "of no book"}});
  library.editing.editDetails(id(1));
  settle().sheet().type("Title", "").press("Done");
  // An empty title is refused before anything is saved, and the sheet stays with the issue at that
  // field.
  ASSERT_TRUE(settle().hasSheet());
  EXPECT_TRUE(library.editing.editor->issue("title"));

  fakes.library.errors["updateMetadata"] = {core::ErrorCategory::internal, "The disk is full."};
  page.sheet().type("Title", "Mine").press("Done");
  EXPECT_TRUE(settle().sheet().text().contains("disk is full")) << page.sheet().dump();
  page.sheet().press("OK");
  // OK closes the message alone. What was typed must survive the failure, because the next Done
  // saves "Mine" without typing it again.
  ASSERT_TRUE(settle().hasSheet());

  fakes.library.errors.clear();
  page.sheet().press("Done");
  EXPECT_FALSE(settle().hasSheet());
  EXPECT_EQ(fakes.library.book(id(1)).metadata.title, "Mine");

  library.editing.editDetails(id(2));
  settle().sheet().press("Ratings & Reviews");
  EXPECT_FALSE(settle().hasSheet());
  // This button leaves the editor for the page of the same book.
  EXPECT_EQ(top(), "book/" + id(2).text());
}

TEST_F(PhoneRoot, WhatIsTypedStaysWhileTheLibraryIsListedAgain) {
  Probe& page = open(route::Books{{SidebarItem::tag, "of no book"}});
  library.editing.editDetails(id(1));
  settle().sheet().type("Title", "Half a ti");
  // The list is read anew under the open sheet, which must not fill its fields from the stored
  // book again.
  library.reload();  // as after each sync
  ASSERT_TRUE(settle().hasSheet());
  EXPECT_EQ(page.sheet().find("Title").value, "Half a ti");
  EXPECT_NE(fakes.library.book(id(1)).metadata.title, "Half a ti");
}

TEST_F(PhoneRoot, AShelfThatAnotherDeviceHasDeletedLeavesEveryStackAndARenamedOneStays) {
  fakes.library.shelves = {{id(70), "Smart", "a"}};
  // The id lets a shelf be recognised under a new name; the other one has just a name and will be
  // deleted.
  fakes.custom_shelves.shelves = {{.id = id(80), .name = "Stays"}, {.name = "Goes"}};
  library.reload();
  open(home);
  phone.push(route::Books{{SidebarItem::shelf, id(70).text()}});
  open(route::Books{{SidebarItem::collection, "Stays"}});
  open(route::Books{{SidebarItem::collection, "Goes"}});
  // A reload that finds nothing changed must leave the stacks alone; the depths below are the
  // starting point for the second one.
  library.reload();
  settle();
  EXPECT_EQ(depth(home), 1u);
  EXPECT_EQ(depth(PhoneTab::library), 2u);

  fakes.library.shelves.clear();
  fakes.custom_shelves.shelves.pop_back();
  fakes.custom_shelves.shelves[0].name = "Renamed";
  library.reload();
  settle();
  EXPECT_EQ(depth(home), 0u);
  EXPECT_EQ(depth(PhoneTab::library), 1u);
  // The route on the stack is rewritten to the new name, and the selection below has to agree with
  // it.
  EXPECT_TRUE(isOnTop(route::Books{{SidebarItem::collection, "Renamed"}}));
  EXPECT_EQ(navigation.selection->name, "Renamed");
}

TEST_F(PhoneRoot, NoStackHoldsWhatIsGoneAndTheListInSightIsThatOfItsRoute) {
  // A copy, since each round deletes books and the next needs all of them.
  const auto all_books = fakes.library.books;
  open(home);
  for (unsigned round = 1; round <= 12; ++round) {
    SCOPED_TRACE("round " + std::to_string(round));
    root.signOut();
    settle();
    fakes.library.books = all_books;
    fakes.library.shelves = {{id(70), "Smart", "a"}};
    fakes.custom_shelves.shelves = {{.name = "Shelf"}};
    fakes.core.is_signed_in = true;
    // A different account in each round, 601 to 612.
    fakes.core.account.id = id(600 + int(round));
    root.signedIn();
    settle();
    LibraryModel& reader = *root.shownLibrary();
    PhoneNavigator& tabs = *reader.navigation.phone;
    ASSERT_EQ(*tabs.tab, home);
    // The stacks of the reader before must not pass to the new one.
    for (int tab = 0; tab < 4; ++tab) ASSERT_TRUE(tabs.path(PhoneTab(tab)).empty());

    // The same seed and round give the same steps again, so the trace and the step number are
    // enough to repeat a failure.
    std::mt19937 random(support::seed() + round);
    // These three record what should exist: the deleted books, the shelf's present name and
    // whether the smart shelf is still there. The steps below keep them up to date, and the checks
    // compare each stack with them.
    std::set<core::Id> deleted;
    std::string shelf = "Shelf";
    bool has_smart = true;
    for (int step = 0; step < 40; ++step) {
      const core::Id book = id(1 + int(random() % 3));
      switch (random() % 12) {
        case 0:
        case 1: tabs.select(PhoneTab(random() % 4)); break;
        case 2:
          if (!deleted.contains(book)) reader.navigation.openBook(book);
          break;
        case 3:
          if (!deleted.contains(book)) openLink(reader, "quarrendel://books/" + book.text());
          break;
        case 4: tabs.push(route::Books{}); break;
        case 5: tabs.push(route::Books{{SidebarItem::collection, shelf}}); break;
        case 6:
          if (has_smart) tabs.push(route::Books{{SidebarItem::shelf, id(70).text()}});
          break;
        case 7: tabs.push(route::Books{{SidebarItem::tag, std::to_string(random() % 2)}}); break;
        case 8:
          if (window->has("Back")) window->press("Back");
          break;
        case 9:
          // insert reports true only for a book not deleted before, so no book is deleted twice.
          if (deleted.insert(book).second) reader.edits.requestDelete({book}), reader.edits.confirmDelete();
          break;
        case 10:
          // exchange returns the old value and clears it, so the smart shelf is deleted once in a
          // round.
          if (std::exchange(has_smart, false)) reader.edits.deleteShelf(id(70));
          break;
        default:
          CustomShelvesModel& shelves = reader.get<CustomShelvesModel>();
          shelves.editCustomShelf(shelf);
          // Renames the shelf in the record and in the editor together, from "Shelf" to "Shelfx"
          // and so on. The editor has to be opened under the old name first.
          shelves.shelfEditor->name = shelf += "x";
          shelves.saveEditor();
      }
      settle();
      // Goes through the hidden tabs too, as a page left there would come to light only later.
      for (int tab = 0; tab < 4; ++tab)
        for (const auto& [shown, number] : tabs.path(PhoneTab(tab))) {
          if (const auto* list = std::get_if<route::Books>(&shown)) {
            ASSERT_TRUE(list->item.kind != SidebarItem::collection || list->item.name == shelf) << step;
            ASSERT_TRUE(list->item.kind != SidebarItem::shelf || has_smart) << step;
          } else if (const auto* page = std::get_if<route::Page>(&shown)) {
            for (const core::Id& gone : deleted) ASSERT_FALSE(page->page->isOf(gone)) << step;
          }
        }
      if (const auto* list = std::get_if<route::Books>(tabs.top())) {
        // The lists share one selection, so after each step it must be that of the list on top,
        // also when a page above it has just gone.
        ASSERT_EQ(reader.navigation.selection->id(), list->item.id()) << step;
      }
    }
  }
}

std::vector<PhoneRoute> allRoutes() {
  std::vector<PhoneRoute> all{
      route::Books{},      route::ReadingShelf{model::Shelf::reading},      route::Facets{PhoneFacetKind::authors},
      route::Highlights{}, route::Highlights{{HighlightScope::favourites}}, route::Highlight{id(900)},
      route::Year{2023}};
  // Takes the values from 0 to lore, so lore has to remain the last of them for a new screen to be
  // included.
  for (int single = 0; single <= route::lore; ++single) all.push_back(route::Single(single));
  return all;
}

// What a sideways rail has scrolled away is cut off, and does not count.
void expectWithin(Probe& page, const Spoken& shown, double width) {
  const bool is_leaf = shown.element && shown.children.empty();
  // Picks what begins inside the width but ends beyond it by more than a point: at 360 wide, an
  // element from 340 to 400. What begins beyond the edge is left out.
  if (is_leaf && shown.place.x < width && shown.place.x + shown.place.w > width + 1) {
    bringIntoSight(*shown.element);
    page.settle();
    // Measured anew, because shown still holds the place from before the scrolling. An element
    // that ends beyond the edge even now does not fit.
    const Rect now = speakOf(*shown.element).place;
    EXPECT_LE(now.x + now.w, width + 1) << describe(shown);
  }
  for (const Spoken& child : shown.children) expectWithin(page, child, width);
}

TEST_F(PhoneRoot, EveryScreenFitsTheWidthAndCanBeLeft) {
  Probe& page = open(home);
  // The same window is resized, so the screens must also adapt to a change of width and letters.
  for (const auto& [width, text] : {std::pair(390., 1.), {360., 1.}, {360., 2.0}}) {
    SCOPED_TRACE(std::to_string(width) + " points, text " + std::to_string(text));
    page.resize(width, 740).with(textScale, text);
    for (const PhoneTab tab : {home, profile, explore, PhoneTab::library})
      open(tab), expectWithin(page, semantics(page.tree().root()), width);
    for (const PhoneRoute& route : allRoutes()) {
      SCOPED_TRACE("route " + std::to_string(route.index()));
      open(route);
      expectWithin(page, semantics(page.tree().root()), width);
      // The bar has to end at the lower edge of the 740 points, however long the page above it is.
      EXPECT_NEAR(page.place("Tabs").y + page.place("Tabs").h, 740, 1);
      page.press("Back");
      EXPECT_EQ(depth(PhoneTab::library), 0u);
    }
  }
}

TEST_F(PhoneRoot, ARestlessReaderCanAlwaysGetBackToTheTabs) {
  Probe& page = open(home);
  const std::vector<PhoneRoute> routes = allRoutes();
  // Ends early if the random actions have signed the reader out, as there are no tabs to return to
  // then.
  for (unsigned round = 1; round <= 16 && root.shownLibrary(); ++round) {
    SCOPED_TRACE("round " + std::to_string(round));
    std::mt19937 random(support::seed() + round);
    page.with(textScale, round % 3 ? 1 : 2.0);
    phone.tab = PhoneTab(round % 4);
    // The first four rounds begin once on each tab as it stands, the later ones on a page picked
    // at random.
    if (round > 4) phone.push(routes[random() % routes.size()]);
    // Makes signing out fail, so that a press on it does not simply end the test.
    fakes.library.errors["signOut"] = {core::ErrorCategory::internal, "Not now."};
    for (int step = 0; step < 60; ++step) {
      page.resize(round % 2 ? 390 : 360, 740);
      actAtRandom(page, random);
      loop.run_steps();
    }
    page.resize(390, 844);
    // Closing a sheet with changes may bring up a question, so this goes on until no sheet is
    // left, ten times at most.
    for (int i = 0; i < 10 && settle().hasSheet(); ++i) {
      const std::string discard = page.sheet().has("Discard") ? "Discard" : "Discard Changes";
      page.sheet().has(discard) ? page.sheet().press(discard) : page.close();
    }
    ASSERT_FALSE(page.hasSheet()) << page.sheet().dump();
    if (!root.shownLibrary()) break;
    // The first press shows home, the second clears its stack; if home was in sight already, the
    // first one does both.
    page.press("tab-home").press("tab-home");
    EXPECT_EQ(depth(home), 0u);
  }
}

}  // namespace
}  // namespace app
