/*
 * Checks how lists, grids, tables and stacked pages answer to mouse and keys: selecting, opening,
 * menus, reordering, sorting, columns and going back. A view is bound to Props that the test owns,
 * a Probe plays clicks and keys against it, and the result is read from the bound Prop and from
 * what the page shows. The binding goes both ways, so some tests also write the selection, the
 * path or the column text themselves and check how the view goes on from there. What the callbacks
 * capture has to be declared before the Probe and outlive it.
 */
#include "view/lists.h"

#include <gtest/gtest.h>

#include "view/input.h"
#include "view/layout.h"
#include "view/probe.h"

using namespace view;

namespace {

// Id and shown text are the same, so one string serves to press a row, to find it and to compare
// the selection.
Items letters(size_t n) {
  const auto letter = [](size_t i) { return "row " + std::to_string(i); };
  return {n, letter, [letter](size_t i) { return Text(letter(i)); }};
}

struct Click {
  const char* row;
  unsigned modifiers = NoModifier;
};

// Without modifiers the Probe presses by name; with them the click needs a point, for which the
// middle of the row is taken.
void click(Probe& page, const Click& c) {
  if (!c.modifiers) return void(page.press(c.row));
  const Rect place = page.place(c.row);
  page.click({place.x + place.w / 2, place.y + place.h / 2}, c.modifiers);
}

}  // namespace

TEST(List, SelectsByMouseAndKeys) {
  struct Case {
    std::vector<Click> clicks;
    std::vector<const char*> keys;
    Ids expected;
  };
  // The rows run first, row 0 to row 999, last. Ctrl adds or removes one row. Shift reaches from
  // the last plain click: after row 3, Shift on row 1 and then on row 4 leaves 3 and 4, not 1 to
  // 4. Shift with the arrows also shrinks again.
  const Case cases[] = {
      {{{"row 1"}}, {}, {"row 1"}},
      {{{"row 1"}, {"row 3"}}, {}, {"row 3"}},
      {{{"row 1"}, {"row 3", Ctrl}}, {}, {"row 1", "row 3"}},
      {{{"row 1", Ctrl}, {"row 3", Ctrl}}, {}, {"row 0", "row 1", "row 3"}},
      {{{"row 1"}, {"row 3", Ctrl}, {"row 1", Ctrl}}, {}, {"row 3"}},
      {{{"row 1"}, {"row 3", Shift}}, {}, {"row 1", "row 2", "row 3"}},
      {{{"row 3"}, {"row 1", Shift}, {"row 4", Shift}}, {}, {"row 3", "row 4"}},
      {{{"row 1"}}, {"Down", "Down"}, {"row 3"}},
      {{{"row 1"}}, {"Shift+Down", "Shift+Down", "Shift+Up"}, {"row 1", "row 2"}},
      {{}, {"Tab", "Shift+Down", "Shift+Down"}, {"row 0", "row 1", "row 2"}},
      {{{"row 1"}}, {"Up", "Up"}, {"first"}},
      {{{"row 1"}}, {"End"}, {"last"}},
      {{{"last"}}, {"Up"}, {"row 999"}},
      {{{"row 1"}}, {"End", "Home"}, {"first"}},
  };
  for (const Case& c : cases) {
    // Where no plain click comes first, row 0 is selected beforehand, so that Ctrl has something
    // to add to and the keys have a place to start from.
    Prop<Ids> selected{c.clicks.empty() || c.clicks[0].modifiers ? Ids{"row 0"} : Ids{}};
    Probe page(
        List(selected.bind(), {Row("first", "first"), Section("Many", {Rows(letters(1000))}), Row("last", "last")}));
    for (const Click& each : c.clicks) click(page, each);
    std::string what;
    for (const char* key : c.keys) page.key(key), what += key + std::string(" ");
    EXPECT_EQ(*selected, c.expected) << what;
    // A row far down is built only when the list has scrolled to it, so finding it shows that End
    // or Up brought it into sight.
    for (const std::string& id : c.expected) EXPECT_TRUE(page.find(id).selected) << "in sight: " << id;
  }
}

TEST(List, IsScrolledToItsRowWhenTheKeysAreLedThereAndNotWhenAPageAboveCloses) {
  Prop<Ids> selected;
  Prop<std::vector<std::string>> path;
  const View grid = SelectableGrid(Scroll(LazyGrid({.least = 200, .gap = 0}, letters(98))), selected.bind());
  Probe page(
      Pages(VStack({Button("Search", [] {}), grid}), path.bind(), [](const std::string&) { return Text("Book"); }),
      {800, 400});
  // Being built is not enough, as a margin above the window is built too; the row must also reach
  // below the top edge.
  const auto sees = [&page](const char* row) { return page.has(row) && page.place(row).bottom() > 0; };
  // The first Tab goes to Search, the second to the grid, where Down selects the first cell.
  page.key("Tab").key("Tab").key("Down");
  ASSERT_EQ(*selected, Ids{"row 0"});
  page.scroll("row 0", 1000);
  ASSERT_FALSE(sees("row 0"));
  // Opening and closing a page above may give the grid its focus back, but that must not undo the
  // reader's scrolling.
  path = {"Book"};
  page.settle();
  path.edit([](auto& pages) { pages.clear(); });
  page.settle();
  EXPECT_FALSE(sees("row 0"));
  // Leaving the grid and coming back by key is different: now the selected cell is scrolled to.
  page.key("Shift+Tab").key("Tab");
  EXPECT_TRUE(sees("row 0"));
}

TEST(List, TheCellsOfAGridAreSelectedByKeys) {
  Prop<Ids> selected;
  std::string opened;
  const View above = Button("above", [] {});
  Probe page(SelectableGrid(Scroll(VStack({above, LazyGrid({.least = 200, .gap = 0}, letters(98))})), selected.bind(),
                            {.open = [&](const std::string& id) { opened = id; }}),
             {800, 400});
  page.key("Tab");
  EXPECT_TRUE(page.find("above").focused);
  // At 800 there are 4 columns, so Down adds 4 and Up takes 4 away. The last line holds only rows
  // 96 and 97: Down from row 95 would be 99 and stops at 97. Up in the first line stays where it
  // is, and Shift+Right moves on without making a range.
  const std::pair<const char*, Ids> steps[] = {
      {"Tab", {}},          {"Down", {"row 0"}},   {"Down", {"row 4"}},        {"Right", {"row 5"}},
      {"Up", {"row 1"}},    {"Up", {"row 1"}},     {"Left", {"row 0"}},        {"End", {"row 97"}},
      {"Up", {"row 93"}},   {"Right", {"row 94"}}, {"Right", {"row 95"}},      {"Down", {"row 97"}},
      {"Down", {"row 97"}}, {"Home", {"row 0"}},   {"Shift+Right", {"row 1"}},
  };
  for (const auto& [key, expected] : steps) {
    page.key(key);
    EXPECT_EQ(*selected, expected) << key;
    for (const std::string& id : expected) EXPECT_TRUE(page.has(id)) << "in sight after " << key;
  }
  page.key("Return");
  EXPECT_EQ(opened, "row 1");

  // The keys start from the bound selection, not from the cell they last reached: row 8 leads to
  // row 9.
  selected = Ids{"row 8"};  // by others: the keys go on from there
  page.settle();
  page.key("Shift+Right");
  EXPECT_EQ(*selected, Ids{"row 9"});
}

TEST(List, KeysGoOnWhereARowHasGone) {
  struct Case {
    const char *used, *key, *expected;
  };
  // With the used row gone, Down takes the one that followed and Up the one before. At either end,
  // where that side is empty, the nearest remaining row is taken.
  for (const auto& [used, key, expected] : {Case{"row 3", "Down", "row 4"},
                                            {"row 3", "Up", "row 2"},
                                            {"row 0", "Up", "row 1"},
                                            {"row 9", "Down", "row 8"},
                                            {"row 9", "Up", "row 8"}}) {
    Prop<Ids> selected;
    Prop<std::vector<std::string>> rows;
    for (int i = 0; i < 10; ++i) rows.edit([i](auto& all) { all.push_back("row " + std::to_string(i)); });
    // The rows are read inside the lambda, so the list can be built again from the edited ones.
    Probe page(Later{
        [&] { return List(selected.bind(), {ForEach(*rows, [](const std::string& id) { return Row(id, id); })}); }});
    page.press(used);
    // The row and the selection go before one settle, so the list has to remember the place by
    // itself.
    rows.edit([used](auto& all) { std::erase(all, used); });
    selected = Ids{};
    page.settle();
    page.key(key);
    EXPECT_EQ(*selected, Ids{expected}) << used << " " << key;

    // None of the former ids is left, so the old place counts no more and Down begins at the top.
    rows = std::vector<std::string>{"a", "b", "c"};  // another shelf
    page.settle();
    page.key("Down");
    EXPECT_EQ(*selected, Ids{"a"});
  }
}

TEST(List, KeysGoOnInTheNextGrid) {
  Prop<Ids> selected{Ids{"row 1"}};
  const auto group = [](const std::string& name, size_t n) {
    Items cells = letters(n);
    // Only the ids are renamed; the cells still show "row 0" and so on in each group. Ids have to
    // differ for the selection to tell the groups apart.
    if (!name.empty()) cells.id = [name](size_t i) { return name + std::to_string(i); };
    return LazyGrid({.least = 200, .gap = 0}, cells);
  };
  Probe page(
      SelectableGrid(Scroll(VStack({group("", 6), group("none", 0), group("b", 1), group("c", 3)})), selected.bind()),
      {800, 400});
  page.key("Tab");
  // The lines are row 0 to 3, row 4 and 5, b0, and c0 to c2. The empty grid is passed over. Down
  // from row 5 finds no second column in the next grid and takes b0; Up from b0 gives row 4, the
  // first column of the last line above.
  const std::pair<const char*, const char*> steps[] = {
      {"Down", "row 5"}, {"Down", "b0"},  {"Down", "c0"},  {"Right", "c1"},    {"Up", "b0"},
      {"Up", "row 4"},   {"Up", "row 0"}, {"Up", "row 0"}, {"PageDown", "c0"}, {"PageUp", "row 0"}};
  for (const auto& [key, expected] : steps) {
    page.key(key);
    EXPECT_EQ(*selected, Ids{expected}) << key;
  }
}

TEST(List, OneCellOfAGridIsSelectedByAClick) {
  Prop<Ids> selected;
  std::string opened;
  Items cells = letters(8);
  // The old functions are copied into the lambda before make is replaced; captured by reference,
  // make would call itself.
  cells.make = [id = cells.id, make = cells.make](size_t i) { return GridCell(id(i), make(i)); };
  Probe page(SelectableGrid(Scroll(LazyGrid({.least = 200, .gap = 0}, cells)), selected.bind(),
                            {.open = [&](const std::string& id) { opened = id; }}),
             {800, 400});
  // Shift and Ctrl neither extend nor add here: each click leaves just its own cell selected.
  for (const Click& each : {Click{"row 1"}, Click{"row 4", Shift}, Click{"row 2", Ctrl}}) click(page, each);
  EXPECT_EQ(*selected, Ids{"row 2"});
  page.doublePress("row 6");
  EXPECT_EQ(opened, "row 6");
  EXPECT_EQ(*selected, Ids{"row 6"});
}

TEST(List, OpensAndOffersAMenuForTheSelection) {
  Prop<Ids> selected{Ids{"row 1", "row 2"}};
  std::vector<std::string> opened;
  Probe page(List(selected.bind(), {Rows(letters(20))},
                  {.open = [&](const std::string& id) { opened.push_back(id); },
                   .menu = [](const Ids& ids) { return Button("Delete " + std::to_string(ids.size()), [] {}); }}));
  // On a selected row the menu is for the whole selection, on another row for that one alone.
  EXPECT_TRUE(page.contextMenu("row 2").has("Delete 2"));
  EXPECT_TRUE(page.contextMenu("row 5").has("Delete 1"));
  // The double press also sets where the keys stand, so Down goes to row 4 and Return opens it.
  page.doublePress("row 3").key("Down").key("Return");
  EXPECT_EQ(opened, (std::vector<std::string>{"row 3", "row 4"}));
  EXPECT_EQ(*selected, Ids{"row 4"});
}

TEST(List, TheRowWhoseMenuOpensIsSelected) {
  const auto menu = [](const Ids&) { return Button("Delete", [] {}); };
  for (const bool sidebar : {false, true}) {
    Prop<Ids> selected{Ids{"row 1", "row 2"}};
    Probe page(List(selected.bind(), {Rows(letters(9))}, {.menu = menu, .sidebar = sidebar}));
    const auto right_click = [&](const char* row) {
      const Rect place = page.place(row);
      // Only the press is sent, and the selection is read at once: it must change before any
      // release.
      page.tree().input().pointer({.kind = PointerEvent::press, .at = {place.x + 5, place.y + 5}, .button = 2});
      return *selected;
    };
    EXPECT_EQ(right_click("row 2"), (Ids{"row 1", "row 2"}));
    // In a sidebar the selection stays as it was, even for a menu on a row outside it.
    EXPECT_EQ(right_click("row 5"), sidebar ? (Ids{"row 1", "row 2"}) : Ids{"row 5"});
  }
}

TEST(List, ARowThatCannotBeSelectedHasNotTheMenuOfTheSelectedOne) {
  Prop<std::string> selected{"shelf"};
  const auto menu = [](const Ids& ids) { return Button("Delete " + *ids.begin(), [] {}); };
  // The second entry is a plain Text without an id, so it can be neither selected nor handed to
  // the menu.
  Probe page(List(selected.bind(), {Row("shelf", Text("Shelf")), Text("New Shelf…")}, {.menu = menu}));
  EXPECT_TRUE(page.contextMenu("Shelf").has("Delete shelf"));
  page.key("Escape");
  const Rect place = page.place("New Shelf…");
  // The shelf is still selected, but its menu must not appear here; false says that none opened.
  EXPECT_FALSE(page.tree().input().contextMenu(Point{place.x + 1, place.y + 1}));
}

TEST(List, TheMenuKeyOpensTheMenuOfTheRowWhereTheKeysStand) {
  Prop<Ids> selected;
  Probe page(List(selected.bind(), {Rows(letters(20))},
                  {.menu = [](const Ids& ids) { return Button("Delete " + *ids.begin(), [] {}); }}));
  // Nothing was selected before, yet the menu gets an id: Tab alone puts the keys on the first
  // row. The builder reads *ids.begin(), which needs at least one.
  page.key("Tab").key("Shift+F10");
  EXPECT_TRUE(page.menu().has("Delete row 0"));
  page.key("Escape").key("End").key("Menu");
  EXPECT_TRUE(page.menu().has("Delete row 19"));
}

TEST(List, AClickBesideTheRowsSelectsNone) {
  Prop<Ids> selected;
  Probe page(List(selected.bind(), {Rows(letters(3))}), {400, 400});
  page.press("row 1").swipe("row 2", 60);
  EXPECT_EQ(*selected, Ids{"row 1"}) << "a swipe aside is none beside them";
  const Rect row = page.place("row 1");
  // Half a unit below the row lies the line to the next one, which still counts as part of the
  // rows.
  page.click({row.x + 50, row.bottom() + 0.5});
  EXPECT_EQ(*selected, Ids{"row 1"}) << "nor is the line between two";
  // Three rows end well above 350, so this hits the empty rest of the list and clears the
  // selection.
  page.click({200, 350});
  EXPECT_EQ(*selected, Ids{});
}

TEST(List, ButtonsInARowDoNotSelectIt) {
  Prop<std::string> selected;
  int stars = 0;
  Probe page(List(selected.bind(),
                  {Row("a", HStack({Text("Emma"), Button("Star", [&] { ++stars; })})), Row("b", "Persuasion", 3)}));
  // The button takes the press for itself; the text beside it lets the press reach the row.
  page.press("Star");
  EXPECT_EQ(stars, 1);
  EXPECT_EQ(*selected, "");
  page.press("Emma");
  EXPECT_EQ(*selected, "a");
  EXPECT_EQ(page.find("Persuasion").value, "3");
}

TEST(List, RowsAreReorderedByMouseAndKeys) {
  Prop<std::vector<std::string>> order{{"a", "b", "c", "d"}};
  Prop<std::string> selected;
  struct Page {
    Prop<std::vector<std::string>>* order;
    Prop<std::string>* selected;
    View body() const {
      return List(selected->bind(), {ForEach(order->get(), [](const std::string& id) { return Row(id, id); })},
                  {.reorder = [this](size_t from, size_t to) {
                    // The target index counts with the row already taken out. Dragging a to c
                    // gives 0 and 2: without a the rest is b, c, d, and inserting at 2 makes b, c,
                    // a, d. The id is copied first because erasing would destroy it.
                    order->edit([&](auto& all) {
                      const std::string one = all[from];
                      all.erase(all.begin() + long(from));
                      all.insert(all.begin() + long(to), one);
                    });
                  }});
    }
  };
  Probe page(Page{&order, &selected});
  page.drag("a", "c");
  EXPECT_EQ(*order, (std::vector<std::string>{"b", "c", "a", "d"}));
  page.drag("d", "b");
  EXPECT_EQ(*order, (std::vector<std::string>{"d", "b", "c", "a"}));
  // From index 1, two steps bring b to the end and the third changes nothing.
  page.press("b").key("Alt+Down").key("Alt+Down").key("Alt+Down");
  EXPECT_EQ(*order, (std::vector<std::string>{"d", "c", "a", "b"}));
}

namespace {

// The cells and bindings refer to this object, so it must stay where it is for as long as the
// table is shown.
struct Books {
  Prop<Ids> selected;
  Prop<SortOrder> sort{SortOrder{"title", true}};
  Prop<std::string> columns;
  int starred = -1;

  View table() {
    const auto text = [](const char* name) { return [name](size_t i) { return Text(name + std::to_string(i)); }; };
    // Ids count within their section, while cells get an index that runs through the whole table:
    // after the 2 rows of Austen, "e0" shows "Book 2" and "e499" shows "Book 501".
    const auto id = [](const char* section) { return [section](size_t i) { return section + std::to_string(i); }; };
    return Table(
        {{.id = "title", .title = "Title", .cell = text("Book "), .least = 100, .sortable = true, .always = true},
         {.id = "author", .title = "Author", .cell = text("Author "), .sortable = true},
         {.id = "added", .title = "Added", .cell = text("Day "), .hidden = true},
         {.id = "star",
          .title = "Star",
          .cell = [this](size_t i) { return Button("Star " + std::to_string(i), [this, i] { starred = int(i); }); }}},
        {{"Austen", {2, id("a"), {}}}, {"Nobody", {0, id("n"), {}}}, {"Eliot", {500, id("e"), {}}}},
        {.selected = selected.bind(), .sort = sort.bind(), .columns = columns.bind()});
  }
};

}  // namespace

TEST(Table, AnotherOrderIsReadFromItsTop) {
  Books books;
  Probe page(books.table());
  page.scroll("Book 1", 3'000);
  EXPECT_FALSE(page.has("Book 1"));
  // The rows themselves stay as they are; the new sort order alone must bring the table back to
  // its top.
  page.press("Author");
  EXPECT_TRUE(page.has("Book 1")) << page.dump();
}

TEST(Table, ArrowKeysLeaveItsLastColumnsInSight) {
  Books books;
  Probe page(books.table(), {170, 400});
  page.press("Book 1");
  // At 170 the columns do not all fit, so Star has to be scrolled in sideways.
  bringIntoSight(*page.find("Star").element);
  // Showing the newly selected row may scroll up or down, but not back to the first column. The
  // selection passes the empty section, from a1 to e0.
  page.key("Down");
  EXPECT_EQ(*books.selected, Ids{"e0"});
  EXPECT_LE(page.place("Star").right(), 170);
}

TEST(Table, ItsScrollBarsLeaveWhatIsSelected) {
  Books books;
  Probe page(books.table(), {400, 400});
  // The point is near the right edge, on the upright bar, not on a row, so the table scrolls and
  // a1 stays selected.
  page.press("Book 1").click({395, 380});
  EXPECT_FALSE(page.has("Book 1")) << "scrolled";
  EXPECT_EQ(*books.selected, Ids{"a1"});
  // Narrower, the table gets a bar along its bottom as well; a click near its right end brings in
  // the last column.
  page.resize(170, 400).click({160, 395});
  EXPECT_LE(page.place("Star").right(), 170) << "scrolled aside";
  EXPECT_EQ(*books.selected, Ids{"a1"});
}

TEST(Table, SelectsAcrossSections) {
  Books books;
  Probe page(books.table());
  page.press("Book 1");
  EXPECT_EQ(*books.selected, Ids{"a1"}) << page.dump();
  page.key("Shift+Down");
  EXPECT_EQ(*books.selected, (Ids{"a1", "e0"}));
  EXPECT_TRUE(page.find("Book 2").selected);
  // The button is handed the running index, so the row with id "e0" reports 2.
  page.press("Star 2");
  EXPECT_EQ(books.starred, 2);
  page.key("End");
  EXPECT_EQ(*books.selected, Ids{"e499"});
  EXPECT_TRUE(page.has("Book 501"));
  EXPECT_FALSE(page.has("Book 1"));
}

TEST(Table, AClickOnAHeaderSorts) {
  Books books;
  Probe page(books.table());
  EXPECT_EQ(page.find("Title").value, "ascending");
  page.press("Title");
  EXPECT_EQ(*books.sort, (SortOrder{"title", false}));
  // A newly chosen column begins ascending, whatever the direction of the former one.
  page.press("Author");
  EXPECT_EQ(*books.sort, (SortOrder{"author", true}));
  EXPECT_EQ(page.find("Title").value, "");
  page.press("Star");
  EXPECT_EQ(*books.sort, (SortOrder{"author", true})) << "cannot be sorted by this";
}

TEST(Table, ColumnsAreHiddenMovedAndResizedAndKeptAsText) {
  Books books;
  Probe page(books.table());
  EXPECT_FALSE(page.has("Added"));
  // Title is marked as always shown, so the menu does not offer it.
  EXPECT_FALSE(page.contextMenu("Author").has("Title")) << "cannot be hidden";
  page.contextMenu("Author").press("Added");
  EXPECT_TRUE(page.has("Day 0"));
  page.contextMenu("Title").press("Author");
  EXPECT_FALSE(page.has("Author 0"));
  // The text lists the columns in order, hidden ones with a minus in front, so a hidden column
  // keeps its place.
  EXPECT_EQ(*books.columns, "title,-author,added,star");
  page.drag("Added", "Title");
  EXPECT_EQ(*books.columns, "added,title,-author,star");
  EXPECT_LT(page.place("Day 0").x, page.place("Book 0").x);
  // Hidden Author does not count as a step: the first Ctrl+Right passes Title, the second Star,
  // and Ctrl+Left goes back before Star.
  page.key("Tab").key("Ctrl+Right").key("Ctrl+Right").key("Ctrl+Left");
  EXPECT_EQ(*books.columns, "title,-author,added,star");
  page.key("Ctrl+Left");

  const Rect title = page.place("Title");
  // The x values are offsets from the point first pressed, 3 inside the right edge of the header,
  // which is where its width can be dragged.
  for (const auto& [kind, x] : {std::pair{PointerEvent::press, 0.0},
                                {PointerEvent::move, -40.0},
                                {PointerEvent::move, -5000.0},
                                {PointerEvent::release, -5000.0}}) {
    page.tree().input().pointer({.kind = kind, .at = {title.right() - 3 + x, title.y + 5}});
    page.settle();
  }
  // Dragged far past its left edge, Title stops at its least width of 100, and the width is
  // written behind a colon.
  EXPECT_EQ(*books.columns, "added,title:100,-author,star") << "not below its least width";
  EXPECT_EQ(page.place("Title").w, 100);

  // Text from outside may be empty, name unknown or repeated columns, or hold negative and
  // enormous widths. Title must show in any case, even where "-title" asks to hide it.
  for (const char* damaged : {"", "nonsense", "title:-5,title,,:,author:1e99,-title", "title:99999999999999999999"}) {
    books.columns = damaged;
    page.settle();
    EXPECT_TRUE(page.has("Book 0")) << damaged;
  }
}

TEST(Pages, TheWayBackKeepsWhatLiesBelow) {
  Prop<std::vector<std::string>> path;
  Prop<std::string> typed;
  struct Counter {
    State<int> count{0};
    View body() const {
      return Button("Count " + std::to_string(count), [this] { count = count + 1; });
    }
  };
  Probe page(Pages(
      VStack({Counter{}, Button("Open", [&] { path = {"with"}; })}), path.bind(), [&](const std::string& name) -> View {
        const View text = VStack({Text("Page " + name), Button("Deeper", [&] { path = {"with", "without"}; })});
        return name == "with" ? text.title("With a bar") : text;
      }));
  EXPECT_FALSE(page.has("Back"));
  // Counting first gives the lowest page a state of its own, so that a page built anew would be
  // noticed by "Count 0".
  page.press("Count 0").press("Open");
  EXPECT_FALSE(page.has("Count 1"));
  EXPECT_TRUE(page.has("With a bar"));
  // One way back is wanted both on a page with a title, which has a bar, and on one without.
  EXPECT_EQ(page.all("Back").size(), 1u) << page.dump();
  page.press("Deeper");
  EXPECT_TRUE(page.has("Page without"));
  EXPECT_EQ(page.all("Back").size(), 1u) << page.dump();
  // Back takes one name off the path, leaving "with"; Alt+Left then empties it, and the counter
  // still stands at 1.
  page.press("Back");
  EXPECT_TRUE(page.has("Page with"));
  page.key("Alt+Left");
  EXPECT_TRUE(path->empty());
  EXPECT_TRUE(page.has("Count 1"));
  EXPECT_FALSE(page.has("Back"));
}
