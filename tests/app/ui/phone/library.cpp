/*
 * Checks the library tab: the rows of its root, the lists of books, the shelves and the facets.
 * Rows are found by how their text begins, so a test names a title and not a position. The book
 * lists share library.browse, which is filled again for the list in sight; holding "browse" or
 * "sync" in the fake shows what the page says until the answer comes. Fakes changed directly need
 * reload() before the model knows of it.
 */
#include "tests/app/ui/phone/phone.h"

namespace app {
namespace {

using namespace std::chrono_literals;
using Titles = std::vector<std::string>;

// The fake's books with the ids 1, 2 and 3 in this order. The first two form River Saga, the third
// is on Study.
const std::string road = "The Salt Road", light = "Winter Light", clouds = "A Field Guide to Clouds";
const SidebarItem study{SidebarItem::collection, "Study"}, saga{SidebarItem::series, "River Saga"};

struct PhoneLibrary : Phone {
  PhoneLibrary() {
    fakes.custom_shelves.shelves.push_back({.name = "Study"});
    // A work on the shelf that is no book of the library, so the shelf still has a row after its
    // one book is taken off.
    fakes.custom_shelves.works.push_back({.work_id = fakes::id(900), .title = "Far Shores", .shelves = {"Study"}});
    reload();
  }

  // The name of the first row that begins so; empty: there is none.
  std::string row(const std::string& beginning) {
    // The line break put in front lets the first row be found like the others, and a match in the
    // middle of a row does not count.
    const std::string all = '\n' + window->text();
    const std::size_t at = all.find('\n' + beginning);
    // For the text "A\nB, x" and the beginning "B", at is 2 and the result is "B, x". In the last
    // row the second find returns npos; the length is then huge and substr stops at the end of the
    // text.
    return at == all.npos ? "" : all.substr(at + 1, all.find('\n', at + 1) - at - 1);
  }
  bool shows(const std::string& beginning) { return !row(beginning).empty(); }
  void search(const std::string& text) {
    window->type("Search", text);
    // The search waits for typing to rest, so time has to pass before its results can settle.
    computer.wait(1s);
    settle();
  }
  void choose(const std::string& option) {
    window->menu("View Options").press(option);
    settle();
  }
  void reload() { library.reload(), loop.run_steps(); }
  void addBooks(int count) {
    // Numbers from 10000 on all have five digits, so the order by title is also the order by
    // number, and "Volume 101" fits exactly 10100 to 10199 when there are 200 books or more.
    for (int i = 0; i < count; ++i) {
      model::BookSummary& book = fakes.library.books.emplace_back();
      book.id = fakes::id(10'000 + i);
      book.metadata.title = "Volume " + std::to_string(10'000 + i);
      book.metadata.authors = {{"Writer " + std::to_string(10'000 + i), {}}};
    }
    reload();
  }
  std::optional<model::Shelf> status(int book) { return fakes.library.reading[fakes::id(book)].status; }
};

TEST_F(PhoneLibrary, IsNotCalledEmptyBeforeItWasFetched) {
  open(PhoneTab::library);
  // From here on the test goes through root.shownLibrary(), because library and phone refer to the
  // model of the reader who has signed out.
  root.signOut();
  settle();
  const auto books = std::exchange(fakes.library.books, {});
  fakes.library.errors["sync"] = {.category = core::ErrorCategory::unavailable, .message = "Offline."};
  // The first sync stays under way until it is released, and then it fails with the error set
  // above.
  fakes.library.hold("sync");
  fakes.core.is_signed_in = true;
  fakes.core.account.id = fakes::id(601);
  root.signedIn();
  root.shownLibrary()->navigation.phone->show(route::Books{}, PhoneTab::library);
  // An empty library must not be announced while the first answer is still to come.
  EXPECT_TRUE(settle().text().contains("Fetching your library")) << window->dump();

  fakes.library.release("sync");
  loop.until([&] { return !*root.shownLibrary()->sync.isSyncing; });
  // After the failure it is still unknown whether there are books, so the page tells of the
  // failure instead of an empty library.
  EXPECT_TRUE(settle().text().contains("Couldn't fetch your library")) << window->dump();

  fakes.library.errors.clear();
  fakes.library.books = books;
  window->press("Try Again");
  EXPECT_TRUE(settle().text().contains(road)) << window->dump();
}

TEST_F(PhoneLibrary, EachRowCountsWhatItLeadsTo) {
  // The count is the row's spoken value, apart from its title. Zero is still shown as "0"; an
  // empty string stands for a row without a count.
  const struct {
    std::string title, count;
    PhoneRoute route;
  } rows[] = {{"Want to Read", "0", route::ReadingShelf{model::Shelf::want_to_read}},
              {"Currently Reading", "1", route::ReadingShelf{model::Shelf::reading}},
              {"Study", "1", route::Books{study}},
              {"All Books", "3", route::Books{}},
              {"Highlights", "0", route::Highlights{}},
              {"Daily Review", "0 due", route::dailyReview},
              {"Lists", "", route::lists},
              {"Lore", "", route::lore},
              {"Book Clubs", "", route::clubs},
              {"Authors", "3", route::Facets{PhoneFacetKind::authors}},
              {"Tags", "3", route::Facets{PhoneFacetKind::tags}}};
  Probe& page = open(PhoneTab::library);
  EXPECT_FALSE(page.has("No status"));
  EXPECT_FALSE(page.has("Shelves"));  // as a row to browse
  for (const auto& [title, count, route] : rows) {
    EXPECT_EQ(page.find(title).value, count) << title;
    page.press(title);
    EXPECT_TRUE(isOnTop(route)) << title;
    // The next title can only be pressed on the root, so each round ends there.
    settle().press("Back");
    settle();
  }
}

TEST_F(PhoneLibrary, WhatIsEmptyIsLeftOutAndTheBarShowsWhatWaits) {
  Probe& page = open(PhoneTab::library);
  EXPECT_TRUE(page.has("RECENTLY ADDED") && page.has("BROWSE"));
  EXPECT_FALSE(page.has("Up to date"));
  fakes.library.books.clear();
  fakes.core.pending.queued = 2;
  addBooks(1);
  // Without an author the one remaining book gives nothing to browse by. This comes after the
  // reload inside addBooks, hence the second one.
  fakes.library.books[0].metadata.authors.clear();
  reload();
  settle();
  EXPECT_FALSE(page.has("RECENTLY ADDED") || page.has("BROWSE"));
  EXPECT_TRUE(page.has("New Smart Shelf…") && page.has("2 changes to sync"));
  const int syncs = fakes.library.asked("sync");
  // Pulling the page down by 250 points asks for exactly one more sync.
  page.swipe("Want to Read", 0, 250);
  settle();
  EXPECT_EQ(fakes.library.asked("sync"), syncs + 1);
}

TEST_F(PhoneLibrary, ASmartShelfGoesAtOnceAndOnesOwnAfterAQuestion) {
  fakes.library.shelves.push_back({.id = fakes::id(40), .name = "Seas", .query = "sea"});
  reload();
  Probe& page = open(PhoneTab::library);
  // No question is asked here, unlike below, where the dots in the menu's title announce one.
  page.act("Seas", "Delete Shelf");
  EXPECT_FALSE(settle().has("Seas"));
  page.contextMenu("Study").press("Delete Shelf…");
  EXPECT_TRUE(settle().hasSheet());
  // The question has not been answered yet, so the book must still be on the shelf.
  EXPECT_EQ(fakes.library.book(fakes::id(3)).collections, Titles{"Study"});
}

TEST_F(PhoneLibrary, ThreeClubsAreListedAndInvitationsTakeThePlaceOfTheirCount) {
  for (const char* name : {"Owls", "Larks", "Wrens", "Rooks"}) fakes.clubs.add(name, model::Role::member);
  Probe& page = open(PhoneTab::library);
  EXPECT_FALSE(page.has("Book Clubs"));
  // Adds up the truth values: three of the four are listed, whichever they are.
  EXPECT_EQ(shows("Owls") + shows("Larks") + shows("Wrens") + shows("Rooks"), 3);
  EXPECT_EQ(page.find("All Clubs").value, "4");
  page.press(row("Larks"));
  // Larks was added second, hence index 1.
  EXPECT_TRUE(top().contains(fakes.clubs.pages[1].club.id.text()));
  // A club that only invites the reader; the row then tells of the invitation and no longer gives
  // the number of clubs.
  fakes.clubs.add("Gulls", model::Role::member).club.me->state = model::MemberState::invited;
  settle().press("Back");
  EXPECT_EQ(settle().find("All Clubs").value, "1 invitation");
}

TEST_F(PhoneLibrary, TheListInSightOwnsSelectionAndSearch) {
  Probe& page = open(route::Books{saga});
  search("winter");
  EXPECT_TRUE(shows(light) && !shows(road));
  page.press(row(light));
  settle().press("Back");
  settle();
  EXPECT_TRUE(shows(light) && !shows(road));  // a page takes neither

  // While the answer is held, the shelf may show neither the rows of the list before it nor claim
  // to be empty.
  fakes.library.hold("browse");
  open(route::Books{study});
  EXPECT_FALSE(shows(light) || page.has("Nothing on this shelf yet"));
  fakes.library.release("browse");
  loop.until([&] { return !library.browse.isLoading; });
  settle();
  EXPECT_TRUE(shows(clouds));
  page.press("Back");
  settle();
  // Both books of the series are back, so the search for "winter" ended when another list took its
  // place.
  EXPECT_TRUE(shows(light) && shows(road) && !shows(clouds));

  search("whales");
  EXPECT_TRUE(shows("No Results for “whales”"));
  page.press("Back");
  // The search that found nothing must not reach the count on the root.
  EXPECT_EQ(settle().find("All Books").value, "3");
}

TEST_F(PhoneLibrary, AnotherSearchOrOrderIsReadFromItsTop) {
  addBooks(200);
  Probe& page = open(route::Books{});
  search("Volume");
  page.scroll(row("Volume 10000"), 3'000);
  EXPECT_FALSE(shows("Volume 10000"));
  search("Volume 101");
  // The earlier scroll would hide this row, the first of the hundred that match, if the position
  // were kept.
  EXPECT_TRUE(shows("Volume 10100")) << page.dump();
  page.scroll(row("Volume 10100"), 1'000);
  // Turns the order round, which puts 10199 first; it is in sight only if the list has gone back
  // to its top.
  library.browse.sort = model::BookSort{model::SortKey::title, false};
  settle();
  EXPECT_TRUE(shows("Volume 10199")) << page.dump();
}

TEST_F(PhoneLibrary, ASearchThatFindsNothingOnAShelfGoesOnInTheLibrary) {
  Probe& page = open(route::Books{study});
  search("winter");
  EXPECT_TRUE(shows("Nothing on this shelf matches."));
  page.press("Search Your Library");
  // The words typed on the shelf go along into the search of the whole library.
  EXPECT_EQ(settle().find("Search").value, "winter");
  EXPECT_TRUE(shows(light) && !shows(clouds));
}

TEST_F(PhoneLibrary, ALongListKeepsItsPlaceUnderAnotherOne) {
  addBooks(2'000);
  Probe& page = open(route::Books{});
  for (const char* look : {"Covers", "List"}) {
    choose(look);
    for (int i = 0; i < 5; ++i) page.swipe({200, 700}, {200, 200});
    const std::string first = row("Volume");
    // Makes sure that the swipes have moved the list, without which the comparison below would
    // prove nothing.
    ASSERT_FALSE(first.starts_with("Volume 10000")) << look;
    EXPECT_FALSE(shows("Volume 10100"));  // nor any other far from sight
    const double y = page.place(first).y;
    // The shelf fills the shared model with its own few books, so on return the long list has to
    // find its place anew.
    open(route::Books{study}).press("Back");
    EXPECT_NEAR(settle().place(first).y, y, 1) << look;
  }
}

TEST_F(PhoneLibrary, TheRootIsAsItWasLeftWhileTheLibraryIsListedAgain) {
  Probe& page = open(PhoneTab::library);
  // The wait lets each swipe run out, so that y is measured at rest.
  for (int i = 0; i < 3; ++i) page.swipe({200, 700}, {200, 200}).wait(2s);
  const double y = page.place("Tags").y;
  open(route::Books{saga});
  fakes.library.hold("browse");
  page.press("Back");
  // The root must keep its sections although the books are still being listed; a root that shrank
  // would lose its position.
  EXPECT_TRUE(settle().has("RECENTLY ADDED"));
  fakes.library.release("browse");
  loop.until([&] { return !library.browse.isLoading; });
  EXPECT_NEAR(settle().place("Tags").y, y, 1);
}

TEST_F(PhoneLibrary, RowsAreGroupedAndSwipedAway) {
  Probe& page = open(route::Books{});
  choose("List");
  // The chosen look is written to the preferences, not just held by the page.
  EXPECT_EQ(computer.preferences.get("phone.library.list"), "true");
  page.menu("View Options").menu("Group By").press("Series");
  settle();
  EXPECT_TRUE(shows("River Saga, 2 books"));
  page.swipe(row(road), -300);
  // Gives the row a second to leave after the swipe.
  settle().wait(1s);
  EXPECT_FALSE(shows(road));
  page.press("Undo");
  settle();
  EXPECT_TRUE(shows(road));
}

TEST_F(PhoneLibrary, OnAShelfASwipeOnlyTakesOffTheShelf) {
  Probe& page = open(route::Books{study});
  EXPECT_TRUE(shows("Far Shores") && page.has("Shelf Settings"));
  choose("List");
  page.act(row(clouds), "Remove from Shelf");
  settle();
  // The book is still in the library and has merely lost its collection.
  EXPECT_TRUE(fakes.library.book(fakes::id(3)).collections.empty());
  // Far Shores is still there, so the shelf is not empty yet.
  EXPECT_FALSE(shows("Nothing on this shelf yet"));
  page.act(row("Far Shores"), "Remove from Shelf");
  settle();
  EXPECT_TRUE(shows("Nothing on this shelf yet"));
}

TEST_F(PhoneLibrary, ABooksMenuFitsTheBookAndItsList) {
  // A second author, so that the menu has to offer a way to each of them.
  fakes.library.book(fakes::id(2)).metadata.authors.push_back({"Cy Dahl", {}});
  reload();
  Probe& page = open(route::Books{});
  EXPECT_EQ(page.contextMenu(row(light)).titles(),
            (Titles{"Open Book", "Reading Status", "Add to Shelf", "Go to Ann Lee", "Go to Bo Berg", "Edit Details",
                    "Share", "-", "Delete from Library"}));
  page.longPress(row(light)).menu().menu("Add to Shelf").press("Study");
  open(route::Books{study}).contextMenu(row(clouds)).press("Remove from “Study”");
  settle();
  // One book was added from the menu of all books and the other removed from the shelf's own menu.
  EXPECT_TRUE(shows(light) && !shows(clouds));
  page.contextMenu(row(light)).press("Edit Details");
  EXPECT_EQ(settle().sheet().find("Title").value, light);
}

TEST_F(PhoneLibrary, AReadingShelfOffersWhereItsBooksCanGo) {
  const struct {
    std::optional<model::Shelf> status;
    std::string book;
    Titles moves, swipes;
  } shelves[] = {
      {model::Shelf::reading, road, {"Want to Read", "Read", "Did Not Finish"}, {"Mark as Read", "Remove from Shelf"}},
      {model::Shelf::read, light, {"Want to Read", "Currently Reading", "Did Not Finish"}, {"Remove from Shelf"}},
      {{}, clouds, {"Want to Read", "Currently Reading", "Read", "Did Not Finish"}, {"Mark as Read"}}};
  // The menu leaves out the shelf the book is on, so a book without a status gets all four and has
  // no shelf to be removed from. A book already read is not offered Mark as Read.
  for (const auto& [status, book, moves, swipes] : shelves) {
    Probe& page = open(route::ReadingShelf{status});
    EXPECT_EQ(page.contextMenu(row(book)).menu("Move to").titles(), moves);
    EXPECT_EQ(page.contextMenu(row(book)).has("Remove from Shelf"), status.has_value());
    Titles actions;
    for (const SpokenAction& action : page.find(row(book)).actions) actions.push_back(action.name);
    // Only which actions there are matters here, not their order.
    std::ranges::sort(actions);
    EXPECT_EQ(actions, swipes);
  }
}

TEST_F(PhoneLibrary, AMoveThatFailsIsToldAndTheBookComesBack) {
  Probe& page = open(route::ReadingShelf{model::Shelf::reading});
  fakes.library.errors["setReadingStatusUndoable"] = {.message = "The disk is full"};
  page.act(row(road), "Mark as Read");
  settle();
  // The row returns together with the message, so the failed move leaves the shelf as it was.
  EXPECT_TRUE(shows(road) && shows("Couldn't change the reading status"));
  fakes.library.errors.clear();
  // A swipe to the right does the same as the action above; the book was the only one on this
  // shelf, which is then empty.
  page.swipe(row(road), 300);
  settle();
  EXPECT_EQ(status(1), model::Shelf::read);
  EXPECT_TRUE(shows("Nothing on this shelf"));
}

TEST_F(PhoneLibrary, FacetsAreFilteredWithoutCaseAndAccents) {
  fakes.library.book(fakes::id(3)).metadata.authors = {{"Émile Zola", {}}};
  addBooks(500);
  Probe& page = open(route::Facets{PhoneFacetKind::authors});
  EXPECT_EQ(page.find("Ann Lee").value, "2");
  // Too far down among some 500 authors to be built before the list is filtered.
  EXPECT_FALSE(page.has("Writer 10400"));
  EXPECT_TRUE(page.type("Search", "WRITER 104").has("Writer 10400"));
  // Neither the missing accent, the small letters nor the space at the end may keep the name from
  // being found.
  EXPECT_FALSE(page.type("Search", "emile zola ").has("Ann Lee"));
  page.press("Émile Zola");
  EXPECT_EQ(phone.topPage()->title(), "Émile Zola");
  open(route::Facets{PhoneFacetKind::series}).press("River Saga");
  EXPECT_TRUE(isOnTop(route::Books{saga}));
}

}  // namespace
}  // namespace app
