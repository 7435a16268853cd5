/*
 * Drives a BookTable through a Probe and checks selection, sorting, columns, menus and deletion
 * against the library model and the fake service. The tests share the Screen fixture. Since a book
 * can stand in several rows when the table is grouped, cells() and middle() pick one row by its
 * order where a name alone would not do.
 */
#include "tests/app/ui/screen.h"

namespace app {
namespace {

using BookTableTest = Screen;

// Other elements can carry the title as well, so only cells are kept, one for each row of the
// book. at() throws if the row is missing.
std::vector<Spoken> cells(Probe& page, const std::string& title) {
  std::vector<Spoken> found = page.all(title);
  std::erase_if(found, [](const Spoken& spoken) { return spoken.role != Role::cell; });
  return found;
}
Point middle(const Spoken& cell) { return {cell.place.x + cell.place.w / 2, cell.place.y + cell.place.h / 2}; }

TEST_F(BookTableTest, ABookOfTwoGroupsIsSelectedWhereTheReaderPickedIt) {
  library.browse.groupBy = model::GroupKey::author;
  loop.run_steps();
  // The selection knows only the book's id, and Winter Light stands under both of its authors.
  // With no row picked yet, the first one is marked.
  library.browse.selectedBooks = Ids{book(2)};
  Probe page(BookTable{library});
  ASSERT_EQ(cells(page, "Winter Light").size(), 2u) << page.dump();
  EXPECT_TRUE(cells(page, "Winter Light").at(0).selected);
  EXPECT_FALSE(cells(page, "Winter Light").at(1).selected);

  // The ids stay {2} and only the mark moves, so the table has to remember the row as well as the
  // book.
  page.click(middle(cells(page, "Winter Light").at(1)));
  EXPECT_FALSE(cells(page, "Winter Light").at(0).selected);
  EXPECT_TRUE(cells(page, "Winter Light").at(1).selected);
  EXPECT_EQ(*library.browse.selectedBooks, Ids{book(2)});

  library.browse.groupBy = model::GroupKey::none;
  settle(page);
  EXPECT_EQ(cells(page, "Winter Light").size(), 1u);
  // The row that was picked is gone with the groups. The mark must fall back to the one that is
  // left.
  EXPECT_TRUE(cells(page, "Winter Light").at(0).selected);
}

TEST_F(BookTableTest, TheTableAndItsRowsHaveSpokenNames) {
  Probe page(BookTable{library});
  EXPECT_EQ(page.find("Books").role, Role::table);
  EXPECT_TRUE(page.dump().contains("row \"Winter Light, Ann Lee and Bo Berg, River Saga #2, ")) << page.dump();
}

TEST_F(BookTableTest, HeadersSortTheLibraryAndColumnsStayAsLeft) {
  // Outside the block, because it is compared after the first table is gone.
  double width = 0;
  {
    Probe page(BookTable{library});
    EXPECT_EQ(page.find("Title").value, "ascending");
    // The first press sorts by this column and the second turns the order round, hence false.
    page.press("Published").press("Published");
    EXPECT_EQ(*library.browse.sort, (model::BookSort{model::SortKey::published, false}));
    EXPECT_FALSE(page.has("Added"));
    page.contextMenu("Published").press("Added");
    EXPECT_TRUE(page.has("Added"));
    page.contextMenu("Published").press("Tags");
    // Read the width only after the last change. "raise" makes the column wider without a mouse.
    page.drag("Series", "Author").act("Author", "raise");
    width = page.place("Author").w;
  }
  // Read anew from what was kept, so columns that lived only in the old object would be lost here.
  computer.preferences = Preferences(computer.kept);  // the program starts again
  Probe page(BookTable{library});
  EXPECT_TRUE(page.has("Added"));
  EXPECT_TRUE(page.has("2023-11-14")) << "the day of the stamp";
  EXPECT_FALSE(page.has("Tags"));
  EXPECT_LT(page.place("Series").x, page.place("Author").x);
  EXPECT_EQ(page.place("Author").w, width);
}

TEST_F(BookTableTest, SeveralBooksHaveOneMenuAndReturnShowsTheInspector) {
  Probe page(BookTable{library});
  // Ctrl adds to the selection here, while in the grid it does not.
  page.press("The Salt Road").click(middle(cells(page, "Winter Light").at(0)), Ctrl);
  EXPECT_EQ(*library.browse.selectedBooks, (Ids{book(1), book(2)}));
  EXPECT_TRUE(page.contextMenu("Winter Light").has("Delete 2 Books from Library"));
  // This row is outside the selection, so its menu is for one book although two are selected.
  EXPECT_TRUE(page.contextMenu("A Field Guide to Clouds").has("Delete from Library"));
  page.key("Return");
  EXPECT_TRUE(library.navigation.showInspector);
  EXPECT_EQ(top(), "");
}

TEST_F(BookTableTest, ADoubleClickOpensAndDeleteAsksForTheSelection) {
  Probe page(BookTable{library});
  // Two clicks below the rows hit no book and must open nothing.
  page.click({400, 600}).click({400, 600});
  EXPECT_FALSE(library.navigation.showInspector);
  page.doublePress("The Salt Road");
  EXPECT_EQ(top(), "book/" + book(1));
  page.key("Delete");
  settle(page);
  EXPECT_FALSE(page.has("The Salt Road"));
  EXPECT_TRUE(page.has("Winter Light"));
}

TEST_F(BookTableTest, DeleteOnAShelfTakesTheBookOffItAndKeepsIt) {
  library.navigation.goTo({SidebarItem::collection, "Study"});
  loop.run_steps();
  Probe page(BookTable{library});
  page.press("A Field Guide to Clouds").key("Delete");
  settle(page);
  EXPECT_FALSE(page.has("A Field Guide to Clouds"));
  // The book has left the collection and not the library: the service still has all three, and
  // number 3 is in no collection. Outside a collection the same key deletes the book.
  EXPECT_EQ(fakes.library.books.size(), 3u);
  EXPECT_TRUE(fakes.library.book(fakes::id(3)).collections.empty());
}

}  // namespace
}  // namespace app
