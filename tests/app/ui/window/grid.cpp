/*
 * Drives a CoverGrid through a Probe, which finds elements by their spoken names, and checks both
 * what the page shows and what the library model holds afterwards. The tests share the Screen
 * fixture's library, loop, computer and fakes. They set library.browse or library.navigation
 * directly, or press keys and covers, and settle the page before they look at it. Books changed in
 * the fake service reach the page only through library.reload() or a newly started AppModel.
 */
#include "app/ui/library/drags.h"
#include "tests/app/ui/screen.h"

namespace app {
namespace {

using CoverGridTest = Screen;

TEST_F(CoverGridTest, HomeStandsOnlyWhileNothingIsChosen) {
  Probe page(CoverGrid{library});
  const auto is_home = [&] {
    computer.wait(std::chrono::seconds(1));
    settle(page);
    return std::vector{page.has("Currently Reading"), page.has("Recently Added"), page.has("All Books, 3 books")};
  };
  // All three headings are compared at once, so a page that keeps or loses just one of them fails
  // too.
  const std::vector<bool> all{true, true, true}, none{false, false, false};
  EXPECT_EQ(is_home(), all) << page.dump();
  EXPECT_EQ(page.all("The Salt Road by Ann Lee").size(), 1u) << page.dump();  // the only one that is being read

  // The query, the group and the tag are tried one by one, and each is taken back before the next,
  // so every failure has a single cause.
  library.browse.query = "a";
  EXPECT_EQ(is_home(), none);
  library.browse.query = "";
  library.browse.groupBy = model::GroupKey::author;
  EXPECT_EQ(is_home(), none);
  library.browse.groupBy = model::GroupKey::none;
  library.navigation.selection = SidebarItem{SidebarItem::tag, "sea"};
  EXPECT_EQ(is_home(), none);
  library.navigation.selection = SidebarItem{};
  EXPECT_EQ(is_home(), all);
  page.press("View all Recently Added");
  EXPECT_EQ(is_home(), none);
  EXPECT_EQ(*library.browse.sort, (model::BookSort{model::SortKey::added, false}));
  // The place is the same as before, yet going there must end the sort that "View all" set. The
  // next round tries it again by way of a tag.
  library.navigation.goTo({});
  EXPECT_EQ(is_home(), all);
  page.press("View all Recently Added");
  library.navigation.goTo({SidebarItem::tag, "sea"});
  library.navigation.goTo({});
  EXPECT_EQ(is_home(), all);
  page.press("View all Recently Added");
  // A second AppModel on the same clients and surroundings stands for the next start. "View all"
  // is still in force here, so this shows that its sort is not kept.
  EXPECT_EQ(*AppModel(fakes.clients(), computer.surroundings()).library.peek()->browse.sort, model::BookSort());
}

TEST_F(CoverGridTest, AClickSelectsOneBookAndADoubleClickOpensIt) {
  library.browse.sort = model::BookSort{model::SortKey::published, true};
  loop.run_steps();
  // Neither of the two selected books is the one to be clicked. The click must therefore replace
  // the whole set, giving {2} and not {1, 2, 3}.
  library.browse.selectedBooks = Ids{book(1), book(3)};
  Probe page(CoverGrid{library});
  const std::string light = "Winter Light, Ann Lee and Bo Berg";
  EXPECT_FALSE(page.find(light).selected);
  page.press(light);
  EXPECT_EQ(*library.browse.selectedBooks, Ids{book(2)});
  EXPECT_TRUE(page.find(light).selected);
  EXPECT_EQ(top(), "");
  page.doublePress(light);
  EXPECT_EQ(top(), "book/" + book(2));
  // The page has to go first, or the last check would already hold from the double click and prove
  // nothing about Return.
  library.navigation.closePagesOf({fakes::id(2)});
  page.key("Return");
  EXPECT_EQ(top(), "book/" + book(2));
}

TEST_F(CoverGridTest, OneCoverIsSelectedAtATimeAndItsMenuIsForItAlone) {
  library.browse.sort = model::BookSort{model::SortKey::title, false};
  loop.run_steps();
  Probe page(CoverGrid{library});
  const std::string road = "The Salt Road, Ann Lee", light = "Winter Light, Ann Lee and Bo Berg",
                    clouds = "A Field Guide to Clouds, Cora Finch";
  // Clicks the centre of a cover, because the modifiers have to come with the click.
  const auto click = [&](const std::string& name, unsigned modifiers) {
    const Rect place = page.place(name);
    page.click(Point{place.x + place.w / 2, place.y + place.h / 2}, modifiers);
  };
  click(road, NoModifier);
  // Ctrl does not extend the selection as it does in the table: after books 1 and 3 were clicked,
  // only 3 is left. Shift and Ctrl+A have no more effect and leave {2}.
  click(clouds, Ctrl);
  EXPECT_EQ(*library.browse.selectedBooks, Ids{book(3)});
  click(light, Shift);
  page.key("Ctrl+A");
  EXPECT_EQ(*library.browse.selectedBooks, Ids{book(2)});
  // Delete goes by the selection. If an earlier click had left The Salt Road selected, it would
  // vanish together with Winter Light.
  page.key("Delete");
  settle(page);
  EXPECT_TRUE(page.has(road));
  EXPECT_FALSE(page.has(light));

  library.browse.selectedBooks = Ids{book(1), book(3)};  // in the table
  page.settle();
  // Two books are selected, but the menu speaks of one. The table would say "Delete 2 Books from
  // Library".
  EXPECT_TRUE(page.contextMenu(clouds).has("Delete from Library"));
}

TEST_F(CoverGridTest, ABookThatWasAddedLatelyHasItsOwnMenu) {
  // The selected book is by Ann Lee and Bo Berg and the menu is opened on another. An entry for Bo
  // Berg would mean that the menu was built from the selection.
  library.browse.selectedBooks = Ids{book(2)};
  Probe page(CoverGrid{library});
  settle(page);
  EXPECT_FALSE(page.contextMenu("A Field Guide to Clouds, Cora Finch").has("Go to Bo Berg"));
  EXPECT_TRUE(page.menu().has("Go to Cora Finch"));
  page.key("Escape");
  EXPECT_TRUE(page.contextMenu("The Salt Road by Ann Lee").has("Share")) << "of what is being read";
}

TEST_F(CoverGridTest, ABookThatWasAddedLatelyGoesOntoAShelfByTheMouse) {
  std::string dropped;
  // The comma stores the text first and then answers true. The variable is captured by reference,
  // so it has to outlive the page.
  const View shelf = Text("Shelf").onDrop({bookDrag}, [&](const Drop& drop) { return dropped = drop.text, true; });
  // The target and the grid stand in one view, since a Probe drags only within its own page.
  Probe page(VStack({shelf, CoverGrid{library}}));
  settle(page);
  page.drag("A Field Guide to Clouds, Cora Finch", "Shelf");
  EXPECT_EQ(dropped, book(3));
}

TEST_F(CoverGridTest, ABookThatIsToBeShownComesIntoSight) {
  // Two hundred more books make the page far longer than the window, so that number 250 is not in
  // sight by itself.
  for (int number = 100; number < 300; ++number) {
    model::BookSummary& book = fakes.library.books.emplace_back();
    book.id = fakes::id(number);
    book.metadata.title = "Tale " + std::to_string(number);
  }
  library.reload();
  Probe page(CoverGrid{library});
  settle(page);
  library.navigation.revealBook(fakes::id(250));
  settle(page);
  EXPECT_TRUE(page.has("Tale 250")) << page.dump();
  // A request to reveal a book is used up once it is met. If it were still there, the second
  // reload would pull the page back to Tale 250.
  page.scroll("Tale 250", -10'000);
  library.reload();
  settle(page);
  EXPECT_FALSE(page.has("Tale 250")) << "once only";
}

TEST_F(CoverGridTest, KeysBringABookIntoSightThatWasAddedLatelyToo) {
  Probe page(CoverGrid{library}, {379, 500});
  settle(page);
  ASSERT_TRUE(page.has("Recently Added"));
  page.key("Tab").key("End");
  const Rect light = page.place("Winter Light, Ann Lee and Bo Berg");
  // The whole cover must be visible, not just an edge: its top at 0 or below and its bottom at 500
  // or above.
  EXPECT_TRUE(light.y >= 0 && light.y + light.h <= 500) << page.dump();
}

TEST_F(CoverGridTest, AFileThatTheServiceCouldNotReadIsNotProcessedForEver) {
  // With no title of its own, the book shows its state in that place.
  fakes.library.books[0].metadata.title = "";
  for (const auto& [status, title] : {std::pair("pending", "Processing…"), {"failed", "Unreadable File"}}) {
    fakes.library.books[0].status = status;
    library.reload();
    loop.run_steps();
    Probe page(CoverGrid{library}, {800, 1600});
    settle(page);
    EXPECT_TRUE(page.text().contains(title)) << page.text();
    // status is a plain char pointer. Without the std::string, == would compare addresses and not
    // letters.
    EXPECT_EQ(page.text().contains("couldn't be read"), status == std::string("failed"));
  }
}

TEST_F(CoverGridTest, InANarrowWindowTwoCoversStandSideBySide) {
  // Here false sorts downward: Winter Light, The Salt Road, A Field Guide to Clouds. The first two
  // fill the first row of two, so an equal y means that they are side by side.
  library.browse.sort = model::BookSort{model::SortKey::title, false};
  loop.run_steps();
  Probe page(CoverGrid{library}, {379, 800});
  EXPECT_EQ(page.place("Winter Light, Ann Lee and Bo Berg").y, page.place("The Salt Road, Ann Lee").y);
}

TEST_F(CoverGridTest, ALongListBeginsWithWhatAWindowShows) {
  // 147 copies with ids of their own join the three books, which makes 150.
  for (int number = 4; number <= 150; ++number) {
    model::BookSummary book = fakes::three_books()[0];
    book.id = fakes::id(number);
    fakes.library.books.push_back(book);
  }
  // As long as "browse" is held the model has only the first 100 books, but the heading must
  // already count all 150. The release lets the other 50 in.
  fakes.library.hold("browse");
  AppModel started(fakes.clients(), computer.surroundings());
  // Hides the fixture's library on purpose: the test is about what a fresh start loads.
  LibraryModel& library = *started.library.peek();
  library.navigation.goTo({});
  Probe page(CoverGrid{library});
  settle(page);
  EXPECT_EQ(library.browse.books->size(), 100u);
  EXPECT_TRUE(page.has("All Books, 150 books")) << page.dump();
  EXPECT_TRUE(page.has("Recently Added"));
  fakes.library.release("browse");
  loop.until([&] { return library.browse.books->size() == 150; });
}

TEST_F(CoverGridTest, AGroupClosesAndOpens) {
  library.browse.groupBy = model::GroupKey::author;
  loop.run_steps();
  Probe page(CoverGrid{library});
  const std::string clouds = "A Field Guide to Clouds, Cora Finch";
  EXPECT_TRUE(page.has(clouds));
  page.press("Cora Finch, 1 book");
  // The header keeps its name in both states and tells the difference by its value, so the same
  // press opens the group again.
  EXPECT_EQ(page.find("Cora Finch, 1 book").value, "Collapsed");
  EXPECT_FALSE(page.has(clouds));
  page.press("Cora Finch, 1 book");
  EXPECT_TRUE(page.has(clouds));
}

}  // namespace
}  // namespace app
