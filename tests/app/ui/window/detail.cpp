/*
 * Drives the window's main page and sidebar on top of fake clients and a test loop. The page shows
 * the same library model that the tests change directly, so a test either sets navigation and
 * browse state or types and presses as a reader would. It then calls rest() to let delayed work
 * finish, and checks the page's text, the model or the calls the fakes have counted. A small page
 * and a small place defined here show what the window asks of such parts.
 */
#include <gtest/gtest.h>

#include "app/ui/program/views.h"
#include "app/ui/window/views.h"
#include "tests/fakes/clients.h"
#include "tests/fakes/surroundings.h"
#include "view/probe.h"

using namespace app;
using namespace std::chrono_literals;

namespace {

// Members are built in this order, each from those above it: the loop and the fakes have to
// outlive the app, and the app the page.
struct DetailTest : testing::Test {
  support::TestLoop loop;
  fakes::FakeClients fakes;
  fakes::FakeSurroundings computer{loop};
  AppModel root{fakes.clients(), computer.surroundings()};
  // A share in the model of its own, so that the reference below and the page stay valid even when
  // the root lets go of it, as on signing out.
  const std::shared_ptr<LibraryModel> kept_for_page = root.library.peek();
  LibraryModel& library = *kept_for_page;
  Probe page{Detail{library}, {1000, 700}};

  DetailTest() { library.navigation.goTo({}), rest(); }
  // The wait lets delayed requests go out and be answered; settle() alone would only bring the
  // page up to date with what the model already holds.
  void rest() {
    computer.wait(200ms);
    page.settle();
  }
};

TEST_F(DetailTest, AnEmptyListSaysWhy) {
  // With no books at all, each place is empty and only place and query decide the text.
  fakes.library.books.clear();
  const std::tuple<SidebarItem, std::string, std::string> cases[] = {
      {{SidebarItem::library}, "", "Your library starts here"},
      {{SidebarItem::library}, "zzz", "No Results for “zzz”"},
      {{SidebarItem::tag, "sea"}, "", "No books here yet"},
      {{SidebarItem::collection, "Study"}, "", "Nothing on this shelf yet"},
      {{SidebarItem::collection, "Study"}, "tag:sf", "No Results for “tag:sf”"},
      {{SidebarItem::suggestions}, "", "No suggestions yet"},
  };
  for (const auto& [item, query, text] : cases) {
    library.navigation.selection = item;
    library.browse.query = query;
    // The fake's books were changed behind the model's back, so it has to ask again.
    library.reload();
    rest();
    EXPECT_TRUE(page.text().contains(text)) << text << " is not in\n" << page.text();
  }
}

// Once the query is cleared, the model still holds the empty result for "zzz". An empty query with
// an empty list must not be taken for an empty library until the new list has arrived.
TEST_F(DetailTest, AfterASearchInVainTheLibraryNeverSeemsEmpty) {
  library.browse.query = "zzz";
  rest();
  EXPECT_TRUE(page.text().contains("No Results for “zzz”"));
  library.browse.query = "";
  page.settle();
  EXPECT_FALSE(page.text().contains("Your library starts here")) << "before its books are listed again";
  rest();
  EXPECT_FALSE(library.browse.books->empty() || library.browse.isLoading);
}

TEST_F(DetailTest, ASearchThatFindsNothingOnAShelfGoesOnInTheLibrary) {
  library.navigation.selection = {SidebarItem::collection, "Study"};
  page.type("Search", "winter");
  rest();
  EXPECT_TRUE(page.text().contains("Nothing on this shelf matches."));
  page.press("Search Your Library");
  rest();
  EXPECT_TRUE(page.text().contains("Winter Light"));
}

TEST_F(DetailTest, VolumesStandInTheOrderOfTheirSeriesUnlessAnotherIsChosen) {
  // Zero must count as a volume number like any other and come first.
  for (model::BookSummary& book : fakes.library.books)
    if (book.metadata.title == "Winter Light") book.metadata.series->index = 0;
  // Goes to the place, waits for its list and gives the title at its head.
  const auto first = [&](const SidebarItem& place) {
    library.navigation.goTo(place);
    rest();
    return library.browse.books->front().metadata.title;
  };
  const SidebarItem saga{SidebarItem::series, "River Saga"};
  EXPECT_EQ(first(saga), "Winter Light");
  EXPECT_NE(first({}), "Winter Light");
  // Grouping by series orders the volumes within a section too. A section holds positions in the
  // list of books, not the books themselves, hence the lookup.
  library.browse.groupBy = model::GroupKey::series;
  rest();
  const std::size_t volume = library.browse.sections->front().books.front();
  EXPECT_EQ(library.browse.books->at(volume).metadata.title, "Winter Light");
  // An order chosen by the reader wins over the order of volumes, even on the page of the series.
  library.browse.sort = model::BookSort{model::SortKey::published, true};
  EXPECT_EQ(first(saga), "The Salt Road");
}

TEST_F(DetailTest, AnotherSearchOrderOrPlaceIsReadFromItsTop) {
  // Two hundred books, enough to scroll far in either layout.
  for (int number = 100; number < 300; ++number) {
    model::BookSummary& book = fakes.library.books.emplace_back();
    book.id = fakes::id(number);
    book.metadata.title = "Tale " + std::to_string(number);
    book.metadata.tags = {"tales"};
  }
  for (const auto layout : {Browse::Layout::grid, Browse::Layout::table}) {
    library.browse.layout = layout;
    library.browse.query = "Tale";
    // The round before left titles descending; each layout has to start from the default order.
    library.browse.sort = model::BookSort{};
    rest();
    // Moves the first book out of view, where has() no longer finds it. If the new search kept
    // this offset, "Tale 200" would be out of view as well.
    page.scroll("Tale 100", 3'000);
    EXPECT_FALSE(page.has("Tale 100"));
    page.type("Search", "Tale 2");
    rest();
    EXPECT_TRUE(page.has("Tale 200")) << page.dump();
    page.scroll("Tale 200", 1'000);
    // False means descending, so "Tale 299" comes to the top.
    library.browse.sort = model::BookSort{model::SortKey::title, false};
    rest();
    EXPECT_TRUE(page.has("Tale 299")) << page.dump();
    page.scroll("Tale 299", 1'000);
    // The order stays as chosen when the place changes, so the same book is expected first.
    library.navigation.goTo({SidebarItem::tag, "tales"});
    rest();
    EXPECT_TRUE(page.has("Tale 299")) << page.dump();
    library.navigation.goTo({});
  }
}

TEST_F(DetailTest, ASearchLeadsBackFromAPage) {
  library.navigation.openBook(fakes::id(1));
  rest();
  EXPECT_FALSE(page.has("Search"));
  // The open book has no search field, so this must leave the page first and then put the focus
  // into the field of the list.
  library.navigation.search();
  rest();
  EXPECT_TRUE(page.find("Search").focused) << page.dump();
}

TEST_F(DetailTest, SearchFindsWhileTyping) {
  page.type("Search", "clouds");
  rest();
  EXPECT_TRUE(page.text().contains("A Field Guide to Clouds"));
  EXPECT_FALSE(page.text().contains("Winter Light"));
}

TEST_F(DetailTest, KeysLeadFromTheSearchToWhatItFound) {
  for (const auto layout : {Browse::Layout::grid, Browse::Layout::table}) {
    library.browse.layout = layout;
    library.browse.selectedBooks = Ids();
    page.type("Search", "light");
    rest();
    // Pressed while the focus is still in the search field: it selects the first book found.
    page.key("Down");
    EXPECT_EQ(*library.browse.selectedBooks, Ids{fakes::id(2).text()});
    // Empties the search, so that the second layout starts from the full list.
    page.key("Ctrl+A").type("Search", "");
    rest();
  }
}

// Words typed in one place are neither carried to the next nor kept for the return: back in the
// library, "clouds" is gone and the other books are listed again.
TEST_F(DetailTest, TheWordsOfOnePlaceAreNotThoseOfAnother) {
  page.type("Search", "clouds");
  library.navigation.goTo({SidebarItem::suggestions}), rest();
  EXPECT_EQ(page.find("Search").value, "");
  page.type("Search", "salt");
  library.navigation.goTo({"notifications"}), rest();
  EXPECT_EQ(page.find("Search").value, "");
  library.navigation.goTo({}), rest();
  EXPECT_EQ(page.find("Search").value, "");
  EXPECT_TRUE(page.text().contains("Winter Light"));
}

TEST_F(DetailTest, ReturnShowsWhatASearchHasFoundWhereNoBooksAreListed) {
  // Neither place lists books, which shows in the missing Sort menu. Return has to lead to a list
  // that has one.
  for (const SidebarItem& from : {SidebarItem{SidebarItem::suggestions}, SidebarItem{SidebarItem::author, "Ann Lee"}}) {
    library.navigation.selection = from;
    // The round before ended with "clouds" in the query.
    library.browse.query = "";
    rest();
    EXPECT_FALSE(page.has("Sort")) << from.id();
    page.type("Search", "clouds").key("Return");
    rest();
    EXPECT_TRUE(page.text().contains("A Field Guide to Clouds")) << from.id();
    EXPECT_TRUE(page.has("Sort")) << from.id();
  }
}

TEST_F(DetailTest, OrderGroupsAndLayoutAreAsLeftAfterARestart) {
  page.menu("Sort").menu("Sort By").press("Date Added");
  // Ascending is a switch that is on at first, so this press turns the order to descending, the
  // false expected below.
  page.menu("Sort").press("Ascending");
  page.menu("Group By").press("Shelf");
  page.press("Table");
  rest();
  EXPECT_EQ(page.find("Group By").value, "Shelf");

  // The second app shares the fakes and the computer with the first but gets preferences built
  // from the kept ones, as after a restart.
  Preferences kept(computer.kept);
  Surroundings again = computer.surroundings();
  // The list may be fetched by either call, so their sum is compared. It may grow by one only: the
  // kept order must be in place before the first request, and opening the window must not cause a
  // second.
  const int lists = fakes.library.asked("browseGrouped") + fakes.library.asked("libraryStart");
  AppModel restarted(fakes.clients(), {again.after, again.clock, again.desktop, again.decoder, kept});
  LibraryModel& next = *restarted.library.peek();
  next.navigation.goTo({});
  loop.run_steps();  // the list is asked for before there is a window
  Probe window(Detail{next}, {1000, 700});
  rest();
  EXPECT_EQ(fakes.library.asked("browseGrouped") + fakes.library.asked("libraryStart"), lists + 1);
  // The group is kept under its key, not under the label "Shelf" that the menu shows.
  EXPECT_EQ(kept.get("library.groupBy"), "collection");
  EXPECT_EQ(next.browse.sort, (model::BookSort{model::SortKey::added, false}));
  EXPECT_EQ(next.browse.groupBy, model::GroupKey::collection);
  EXPECT_EQ(next.browse.layout, Browse::Layout::table);
}

TEST_F(DetailTest, ANarrowToolbarKeepsItsToolsInAMenu) {
  // Too narrow for the whole toolbar; Sort and Import must then be reached through More and do the
  // same as before.
  page.resize(420, 700);
  page.menu("More").menu("Sort").menu("Sort By").press("Author");
  EXPECT_EQ(library.browse.sort->key, model::SortKey::author);
  page.menu("More").press("Import");
  EXPECT_EQ(computer.desktop.asked.back(), "open files: Add Books");
}

// The least a page needs, with a count of its refreshes.
struct Essay final : Page {
  int refreshed = 0;
  std::string key() const override { return "essay"; }
  std::string title() const override { return "An Essay"; }
  View view() override { return Text("On reading"); }
  void refresh() override { ++refreshed; }
};

TEST_F(DetailTest, APageAboveTheListIsRefreshedAndLeft) {
  const auto essay = std::make_shared<Essay>();
  library.navigation.push(essay);
  page.settle();
  EXPECT_TRUE(page.text().contains("On reading"));
  // Counted from here, since only the calls that follow matter. Ctrl+R belongs to the page on top,
  // and reaches the library's sync once that page is left.
  const int syncs = fakes.library.asked("sync");
  page.key("Ctrl+R");
  EXPECT_EQ(essay->refreshed, 1);
  EXPECT_EQ(fakes.library.asked("sync"), syncs);
  page.press("Back");
  EXPECT_TRUE(library.navigation.path->empty());
  page.key("Ctrl+R");
  EXPECT_EQ(fakes.library.asked("sync"), syncs + 1);
}

// A place that fills in each part the window can ask for and notes the names it is handed. The
// slash in "a/b" shows that a row's name comes back whole.
struct Letters final : Place {
  explicit Letters(LibraryModel& library) : Place(library, "letters", "Post") {}
  // The window's search field is bound to this, so words typed here stay out of the library's own
  // query.
  Prop<std::string> sought{};
  std::string seen, refreshed;
  View rows() override { return Row(rowId("a/b"), Text("From Ann")); }
  void selected(const std::string& name) override { seen = name; }
  std::string title(const std::string& name) override { return "Letters of " + name; }
  View content(const std::string&) override { return Text("Dear reader"); }
  View tools(const std::string&) override {
    return Button("Reply", [] {});
  }
  std::optional<Search> search() override { return Search{sought.bind(), "Search letters"}; }
  void refresh(const std::string& name) override { refreshed = name; }
};

TEST_F(DetailTest, APlaceBringsAllThatTheWindowShowsOfIt) {
  // Navigation owns the place. The reference stays good if the list of places grows, because the
  // object itself is held by pointer.
  auto& letters = static_cast<Letters&>(*library.navigation.places.emplace_back(std::make_unique<Letters>(library)));
  // Without tags the sidebar must leave out their heading too.
  library.browse.tags = Browse::Facets();
  Probe sidebar(Sidebar{library}, {220, 900});
  EXPECT_TRUE(sidebar.text().contains("Post"));
  EXPECT_FALSE(sidebar.has("Tags")) << "a heading without rows";
  sidebar.press("From Ann");
  rest();
  EXPECT_EQ(letters.seen, "a/b");
  EXPECT_TRUE(page.has("Letters of a/b") && page.has("Dear reader") && page.has("Reply")) << page.dump();
  EXPECT_FALSE(page.has("Sort"));
  page.type("Search", "soon").key("Ctrl+R");
  EXPECT_EQ(letters.sought, "soon");
  EXPECT_EQ(letters.refreshed, "a/b");
  // The refresh went to the place alone; the library was not asked to sync.
  EXPECT_EQ(fakes.library.asked("sync"), 0);

  sidebar.press("Books");
  rest();
  EXPECT_EQ(page.find("Search").value, "");
  EXPECT_FALSE(page.has("Reply"));
}

TEST_F(DetailTest, TheAccountMenuLeadsToTheReadersOwnPage) {
  // With a display name the address takes the second line; without one, further down, it becomes
  // the name of the item.
  library.account.user = model::Me{.subject = "reader", .email = "ann@example.org", .display_name = "Ann Lee"};
  rest();
  EXPECT_EQ(page.menu("Account").item("Ann Lee").second_line, "ann@example.org");
  page.key("Escape");
  library.account.user = model::Me{.subject = "reader", .email = "ann@example.org"};
  rest();
  page.menu("Account").press("ann@example.org");
  rest();
  EXPECT_TRUE(page.has("Edit Profile")) << page.text();
  page.press("Back");
  rest();
  page.menu("Account").press("Sign Out");
  // Signing out finishes in steps of the loop, and only then does the root change its phase.
  loop.run_steps();
  EXPECT_EQ(root.phase, AppModel::Phase::signedOut);
}

}  // namespace
