/*
 * Checks the sidebar on its own, without the window around it: pressing rows must set
 * library->navigation.selection, and changes of navigation or of the lists must show in the rows.
 * Tests fill the fake service first and then call open(), which starts a new AppModel and returns
 * a Probe of the sidebar. Fakes and surroundings outlive each start, so a second open() sees what
 * the first one kept.
 */
#include <gtest/gtest.h>

#include "app/ui/highlights/model.h"
#include "app/ui/program/views.h"
#include "app/ui/window/views.h"
#include "tests/fakes/clients.h"
#include "tests/fakes/surroundings.h"
#include "view/probe.h"

using namespace app;

namespace {

struct SidebarTest : testing::Test {
  support::TestLoop loop;
  fakes::FakeClients fakes;
  fakes::FakeSurroundings computer{loop};
  std::unique_ptr<AppModel> root;
  // Belongs to root. It is null before open(), and each further open() replaces it, so older
  // pointers and Probes must not be used after that.
  LibraryModel* library = nullptr;

  Probe open() {
    root = std::make_unique<AppModel>(fakes.clients(), computer.surroundings());
    library = root->library.peek().get();
    library->navigation.goTo({});
    loop.run_steps();
    return Probe(Sidebar{*library}, {220, 700});
  }
};

TEST_F(SidebarTest, LeadsToWhatTheLibraryHolds) {
  fakes.library.shelves = {{fakes::id(9), "Unread novels", "clouds", {}}};
  Probe sidebar = open();
  // A row's name ends with its number of books where it has one. Books comes last because it is
  // chosen at the start, and pressing it first would prove nothing.
  const std::pair<const char*, SidebarItem> rows[] = {{"Suggestions", {SidebarItem::suggestions}},
                                                      {"Unread novels", {SidebarItem::shelf, fakes::id(9).text()}},
                                                      {"River Saga, 2", {SidebarItem::series, "River Saga"}},
                                                      {"Bo Berg, 1", {SidebarItem::author, "Bo Berg"}},
                                                      {"Fantasy, 2", {SidebarItem::genre, "Fantasy"}},
                                                      {"to lend, 1", {SidebarItem::tag, "to lend"}},
                                                      {"Books", {SidebarItem::library}}};
  for (const auto& [row, item] : rows) {
    sidebar.press(row);
    EXPECT_EQ(library->navigation.selection, item) << row;
    EXPECT_TRUE(sidebar.find(row).selected) << row;
  }
}

TEST_F(SidebarTest, TheChosenRowLeadsBackFromAPageAboveIt) {
  Probe sidebar = open();
  library->navigation.openAuthor("Bo Berg");
  library->navigation.openWork(fakes::id(1), "The Salt Road");
  ASSERT_TRUE(library->navigation.top());
  // Books is already the chosen row, so the selection does not change. The press must still close
  // the pages above it.
  sidebar.press("Books");
  EXPECT_FALSE(library->navigation.top());
}

TEST_F(SidebarTest, AShelfIsDeletedFromItsMenu) {
  fakes.library.shelves = {{fakes::id(9), "Unread novels", "clouds", {}}};
  Probe sidebar = open();
  sidebar.contextMenu("Unread novels").press("Delete Shelf");
  loop.run_steps();
  sidebar.settle();
  EXPECT_FALSE(sidebar.has("Unread novels"));
  EXPECT_TRUE(sidebar.has("New Smart Shelf…"));
}

TEST_F(SidebarTest, ThousandsOfAuthorsAreMadeWhenTheyAreInSight) {
  // All copies get an author of their own, which makes 5,000 rows. A dump below 20,000 characters
  // has fewer than four for each, so most rows cannot have been made.
  fakes.library.books.resize(5'000, fakes.library.books[0]);
  for (int i = 0; i < 5'000; ++i)
    fakes.library.books[std::size_t(i)].metadata.authors = {{"A " + std::to_string(i), {}}};
  Probe sidebar = open();
  EXPECT_LT(sidebar.dump().size(), 20'000u);
  // End must reach the last row of the list, a tag, though the rows between were never drawn.
  sidebar.press("Books").key("Down").key("End");
  EXPECT_EQ(library->navigation.selection, (SidebarItem{SidebarItem::tag, "weather"}));
}

TEST_F(SidebarTest, AKeyMayComeBeforeAShorterListIsDrawn) {
  fakes.library.highlights = {{.id = fakes::id(500), .text = "salt", .tags = {"dune"}}};
  Probe sidebar = open();
  computer.wait(std::chrono::seconds(1)), sidebar.settle();
  sidebar.press("dune, 1").key("Down");
  const SidebarItem here = library->navigation.selection;
  // Both sources of tags are emptied, and the sidebar is not settled before the key. End thus
  // meets a drawn list that is longer than the model's, and must leave the selection alone.
  library->get<HighlightsModel>().tags = Browse::Facets();
  library->browse.tags = Browse::Facets();
  sidebar.key("End");
  EXPECT_EQ(library->navigation.selection, here);
}

TEST_F(SidebarTest, ShowsThePlaceToWhichAnotherWayLeads) {
  // The ids run from 100 to 139, so "Shelf 39" is number 139. It lies below the window's 700 until
  // navigation leads there.
  for (int i = 0; i < 40; ++i)
    fakes.library.shelves.push_back({fakes::id(100 + i), "Shelf " + std::to_string(i), "clouds", {}});
  Probe sidebar = open();
  EXPECT_GT(sidebar.find("Shelf 39").place.y, 700);
  library->navigation.goTo({SidebarItem::shelf, fakes::id(139).text()});
  sidebar.settle();
  EXPECT_LT(sidebar.find("Shelf 39").place.y, 700);
}

TEST_F(SidebarTest, AFoldedSectionStaysSo) {
  open().press("Authors");
  // This is a new AppModel, so the fold must have been kept outside the first one.
  Probe next = open();
  EXPECT_FALSE(next.has("Ann Lee, 2"));
  next.press("Authors");
  EXPECT_TRUE(next.has("Ann Lee, 2"));
}

TEST_F(SidebarTest, AFoldedSectionFoldsNoOtherThatComesBeforeIt) {
  const auto books = fakes.library.books;
  // Without series, that section is missing when Authors is folded. It later comes back above
  // Authors, and a fold remembered by position would then close the wrong section.
  for (model::BookSummary& book : fakes.library.books) book.metadata.series.reset();
  Probe sidebar = open();
  sidebar.press("Authors");
  fakes.library.books = books;
  library->reload();
  loop.run_steps();
  sidebar.settle();
  EXPECT_TRUE(sidebar.has("River Saga, 2"));
  EXPECT_FALSE(sidebar.has("Ann Lee, 2"));
}

}  // namespace
