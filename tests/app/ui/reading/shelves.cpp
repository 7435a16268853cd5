/*
 * Works custom shelves through the window: making, renaming and deleting them, putting books on
 * and off by menu or drag, and showing works that have no copy in the library. The fixture plants
 * one shelf, "Study", in the fake service. Tests act on the window or change the fake and call
 * changed(), let it rest, then compare the fake's shelves and books with what is shown. Several
 * leave out the rest between two actions so that the second falls into a running save.
 */
#include "app/ui/library/drags.h"
#include "tests/app/ui/reading/window.h"
#include "view/layout.h"

using namespace app;

namespace {

using Names = std::vector<std::string>;

struct Shelves : Window {
  CustomShelvesModel& shelves = library.get<CustomShelvesModel>();
  std::vector<model::MyShelf>& stored = fakes.custom_shelves.shelves;

  // Shelf and layout are set before changed(), which makes the window take them up. Tests also
  // count on book 3 being on "Study" from the start, and book 1 not.
  Shelves() {
    stored = {{.name = "Study", .description = "For the exam"}};
    library.browse.layout = Browse::Layout::table;
    changed();
  }
  Names on(int book) { return fakes.library.book(fakes::id(book)).collections; }
};

TEST_F(Shelves, ARefusedNameIsSaidInTheSheetAndTwoClicksMakeOneShelf) {
  window.contextMenu("The Salt Road").menu("Add to Shelf").press("New Shelf…");
  // The blanks around the name are dropped before it is compared, so " Study " clashes with
  // "Study".
  window.sheet().type("Name", " Study ").type("Description", "Tales").press("Create");
  rest();
  EXPECT_TRUE(window.sheet().has("Problem: You already have a shelf with that name."));
  // The second submit comes while the first is still being saved and must do nothing. Of the two
  // calls counted below, one is the refused "Study" and one made "Sea"; the description typed
  // before the refusal went along.
  window.sheet().type("Name", "Sea").submit("Name").submit("Name");
  rest();
  EXPECT_FALSE(window.hasSheet());
  EXPECT_EQ(fakes.library.asked("createCustomShelf"), 2);
  EXPECT_EQ(stored.back().description, "Tales");
  EXPECT_EQ(on(1), Names{"Sea"});
}

TEST_F(Shelves, WhatIsTypedDuringASaveStaysAndChangesThatShelf) {
  // No rest between submit and typing, so the description comes too late for the call that creates
  // "Sea". The sheet has to stay open and save it as a change to that shelf, not as a third one.
  window.press("New Shelf…").sheet().type("Name", "Sea").submit("Name").type("Description", "Salt");
  rest();
  window.sheet().press("Save");
  rest();
  ASSERT_EQ(stored.size(), 2u);
  EXPECT_EQ(stored.back().description, "Salt");
}

TEST_F(Shelves, NobodyLeavesPastAnUnsavedShelfUnasked) {
  window.press("New Shelf…").sheet().type("Description", "Salt");
  // Keeping comes first because it leaves the sheet open for the round that discards. The optional
  // tells a missing answer from a "no".
  for (const bool discards : {false, true}) {
    std::optional<bool> quits;
    root.quit([&](bool may) { quits = may; });
    rest();
    window.sheet().press(discards ? "Discard Changes" : "Keep Editing");
    rest();
    EXPECT_EQ(quits, discards);
    EXPECT_EQ(window.hasSheet(), !discards);
  }
}

TEST_F(Shelves, TheSelectionFollowsANewNameAndLeavesADeletedShelf) {
  go({SidebarItem::collection, "Study"});
  window.press("Shelf Settings").sheet().type("Name", "Work").type("Description", "").press("Save");
  // Looked at before the rest, while the new name is still being saved. Deleting is possible again
  // in the sheet opened afterwards.
  EXPECT_FALSE(window.sheet().all("Delete Shelf…").at(0).enabled);  // by its old name
  rest();
  EXPECT_EQ(library.navigation.selection->name, "Work");
  EXPECT_EQ(stored.front().description, "");
  window.press("Shelf Settings").sheet().press("Delete Shelf…");
  window.sheet().press("Delete Shelf");
  rest();
  EXPECT_FALSE(window.hasSheet());
  EXPECT_TRUE(stored.empty());
  EXPECT_EQ(*library.navigation.selection, SidebarItem{});
}

TEST_F(Shelves, WhatAnotherDeviceDoesToTheShelfInSightClosesNothingElse) {
  // The id stays while the name changes, so the renamed shelf can be known as the one selected.
  stored = {{.id = fakes::id(80), .name = "Study"}};
  changed();
  go({SidebarItem::collection, "Study"});
  library.browse.selectedBooks = Ids{book(3)};
  library.navigation.openBook(fakes::id(3));
  for (const std::string name : {"Work", ""}) {
    // An empty name stands for deletion. The cast to void is needed because clear() returns
    // nothing and both branches must have the same type.
    name.empty() ? stored.clear() : void(stored[0].name = name);
    changed();
    EXPECT_EQ(*library.navigation.selection, name.empty() ? SidebarItem{} : SidebarItem(SidebarItem::collection, name));
    EXPECT_NE(library.navigation.top(), nullptr);
    EXPECT_EQ(*library.browse.selectedBooks, Ids{book(3)});
  }
}

TEST_F(Shelves, BooksAreDraggedOnAndAMenuTakesThemOffOnlyWhenAllAreOn) {
  library.browse.selectedBooks = Ids{book(1), book(3)};
  rest();
  // Book 3 is on the shelf but book 1 isn't, so the first press adds. By the second press both are
  // on, and it takes both off.
  window.contextMenu("The Salt Road").menu("Add to Shelf").press("Study");
  rest();
  EXPECT_EQ(on(1), Names{"Study"});
  window.contextMenu("The Salt Road").menu("Add to Shelf").press("Study");
  rest();
  EXPECT_EQ(on(3), Names{});
  // Dragging one selected book takes the whole selection along: 1 and 3 land on the shelf, and 2,
  // which isn't selected, stays off.
  window.drag("The Salt Road", "Study");
  rest();
  EXPECT_EQ(on(1), Names{"Study"});
  EXPECT_EQ(on(2), Names{});
  EXPECT_EQ(on(3), Names{"Study"});
}

TEST_F(Shelves, KnowBooksOfAPageThatTheListBehindItLacks) {
  // Another shelf is chosen so that book 3 drops out of the list; the ASSERT makes sure of it. The
  // answer must then come from somewhere other than that list.
  library.navigation.selection = SidebarItem{SidebarItem::collection, "Empty"};
  rest();
  ASSERT_FALSE(library.browse.find(fakes::id(3)));
  EXPECT_TRUE(shelves.allOnShelf("Study", {fakes::id(3)}));
  EXPECT_FALSE(shelves.allOnShelf("Study", {fakes::id(1), fakes::id(3)}));
}

TEST_F(Shelves, ABookUnderTheMouseIsSmallAndHasItsOwnCover) {
  library.browse.selectedBooks = Ids{book(1), book(2), book(3)};
  fakes.covers.files[{fakes::id(1), interface::CoverSize::thumbnail}] = "/road.jpg";
  const Drag drag = dragOf(library, fakes.library.books[0]);
  EXPECT_EQ(droppedIds({.type = drag.type, .text = drag.text}).size(), 3u);
  // The picture gets far more room than it needs, so a width under 300 is its own and not forced
  // by the space around it.
  Probe under(drag.picture, {1000, 1000});
  EXPECT_TRUE(under.text().contains("The Salt Road") && under.text().contains("and 2 other books")) << under.text();
  EXPECT_TRUE(std::ranges::count(computer.decoder.asked, "/road.jpg"));
  EXPECT_LT(view::measure(under.tree().root(), {view::Ideal, view::Ideal}).w, 300);
}

TEST_F(Shelves, AWorkWithoutACopyStandsBelowTheBooksInEitherLayout) {
  const core::Id work = fakes::id(900);
  fakes.book_page.works[work] = {.id = work, .title = "Winter", .authors = {"A", "B", "C"}};
  library.navigation.openWork(work, "");
  rest();
  window.menu("Add to a shelf").press("Study");
  rest();
  EXPECT_TRUE(window.has("Shelves: Study"));

  const std::string tile = "Winter, A, B and C";
  go({SidebarItem::collection, "Study"});
  EXPECT_TRUE(window.has(tile));
  library.browse.layout = Browse::Layout::grid;
  rest();
  // In the grid the work's tile must be as wide as that of a book.
  EXPECT_EQ(window.place(tile).w, window.place("A Field Guide to Clouds, Cora Finch").w);
  library.browse.query = "clouds";
  changed();
  EXPECT_FALSE(window.has(tile));
  // Either layout gets a query of another kind: plain words from title and author, then an author
  // field with an excluded title. Both leave no books, yet the work has to match and show.
  for (const auto layout : {Browse::Layout::grid, Browse::Layout::table}) {
    library.browse.layout = layout;
    library.browse.query = layout == Browse::Layout::grid ? "winter a" : "author:c -title:light";
    changed();
    EXPECT_TRUE(library.browse.books->empty());
    EXPECT_TRUE(window.has(tile)) << window.text();
  }
  library.browse.query = "";
  // Book 3 is taken off first; otherwise the shelf wouldn't be empty once the work is removed.
  fakes.library.book(fakes::id(3)).collections.clear();
  changed();
  EXPECT_FALSE(window.contextMenu(tile).has("Go to C"));
  window.contextMenu(tile).press("Remove from “Study”");
  rest();
  EXPECT_TRUE(window.has("Nothing on this shelf yet"));
}

TEST_F(Shelves, TheShelfSheetMakesAShelfInPlaceAndClosesWithAStatus) {
  Prop<bool> open{true};
  std::optional<model::Shelf> chosen;
  Probe page(Spacer().sheet(open.bind(), [&] {
    return PhoneShelfSheet{.library = library,
                           .subject = subjectOf(fakes.library.books[0]),
                           .options = {model::Shelf::read},
                           .select = [&](auto status) { chosen = status; }};
  }));
  page.sheet().press("New Shelf…").type("Shelf name", "Study").press("Add");
  settle(page);
  EXPECT_TRUE(page.sheet().has("Problem: You already have a shelf with that name."));
  page.sheet().type("Shelf name", " Sea ").press("Add");
  settle(page);
  // The book is put on the shelf just made, without a further press.
  EXPECT_TRUE(page.sheet().find("Sea").selected);
  page.sheet().press("Read");
  EXPECT_EQ(chosen, model::Shelf::read);
  EXPECT_FALSE(*open);
}

}  // namespace
