/*
 * Drives the command palette inside a whole LibraryWindow. Text is typed into the sheet's field,
 * rows are read back from the spoken tree, and effects are checked on the library, the root model
 * and the Palette itself. Many tests hold the fake service's "search" so that keys arrive before
 * the books do, then release it and run the loop until the answer has been taken in.
 */
#include "app/ui/window/palette.h"

#include "tests/app/ui/screen.h"

using namespace app;

namespace {

struct PaletteTest : Screen {
  // The same object that the window uses, so tests can look at shown, chosen and answered without
  // going through the sheet.
  Palette& palette = library.get<Palette>();
  Probe window{LibraryWindow{root}, {1400, 900}};

  // Opens the palette if no sheet is up. Any sheet counts, so this must not be called while a
  // command's own sheet, such as that of a new shelf, is open.
  Probe& type(const std::string& text) {
    if (!window.hasSheet()) window.press("Commands");
    window.sheet().type("palette-field", text);
    settle(window);
    return window.sheet();
  }
  // Returns no sheet, unlike type(), because the command may just have closed it.
  void enter(const std::string& text) {
    type(text).submit("palette-field");
    settle(window);
  }
  // Walks the tree depth first and stops at each button, so the titles come in tree order and
  // nothing inside a row is taken for another one.
  static void collect(const Spoken& element, std::vector<std::string>& titles) {
    if (element.role == Role::button) return titles.push_back(element.label);
    for (const Spoken& child : element.children) collect(child, titles);
  }
  std::vector<std::string> rows() {
    std::vector<std::string> titles;
    collect(semantics(window.sheet().tree().root()), titles);
    return titles;
  }
  // Changes the fake service only. A search finds the book at once, but rows made from the
  // library's own lists, such as authors, need library.reload().
  void add(const std::string& title, const std::string& author) {
    model::BookSummary& book = fakes.library.books.emplace_back();
    book.id = fakes.library.new_id();
    book.metadata.title = title;
    book.metadata.authors = {{author, {}}};
  }
  // A book may open as a page in this window or be handed on to opened. Without a page, opened
  // must hold this book and no other.
  bool isOpen(int book) {
    const Page* page = library.navigation.top();
    return page ? page->isOf(fakes::id(book)) : opened == std::vector{fakes::id(book)};
  }
};

TEST_F(PaletteTest, ListsTheCommandsThatHoldTheTextAndThenBooks) {
  // A book without a title is listed as “Processing…”, which is what the search for "zola" finds
  // below.
  add("", "Émile Zola");
  add("Ιθάκη", "Οδυσσέας");
  fakes.library.shelves = {{.id = fakes::id(50), .name = "Unread"}};
  library.reload();
  settle(window);
  // The text is matched with the whole title of a command: "r: ΟΔΥΣ" runs across the end of
  // "Author: " into the name. Outer blanks, case and accents do not count, so EMILE finds Émile.
  const std::pair<const char*, std::vector<std::string>> cases[] = {
      {"  sync now\t", {"Sync Now"}},
      {"shelf", {"New Smart Shelf…", "Shelf: Unread"}},
      {"series", {"Series: River Saga"}},
      {"show", {"Show Table", "Show Inspector"}},
      {"EMILE", {"Author: Émile Zola"}},
      {"zola", {"Author: Émile Zola", "Open “Processing…”"}},
      {"r: ΟΔΥΣ", {"Author: Οδυσσέας"}},
      {"salt", {"Open “The Salt Road”"}},
      {"go-library", {}},
      {"?", {}},
  };
  for (const auto& [text, titles] : cases) {
    type(text);
    EXPECT_EQ(rows(), titles) << text;
  }

  // Taken before the blanks are typed, to show that a blank text lists the commands without asking
  // the service for books.
  const int searches = fakes.library.asked("search");
  type(" \t");
  const auto all = rows();
  // The next check reads ten rows from the beginning and would run past the end of a shorter list.
  ASSERT_GE(all.size(), 10u);
  EXPECT_EQ(std::vector(all.begin(), all.begin() + 10),
            (std::vector<std::string>{"Sync Now", "Import Books…", "Show Table", "Show Inspector", "New Smart Shelf…",
                                      "Go to Library", "Go to Devices", "Find Readers…", "Go to Suggestions",
                                      "Shelf: Unread"}));
  EXPECT_EQ(fakes.library.asked("search"), searches);
}

TEST_F(PaletteTest, ListsEightBooksAtMostAndNoneOfAFailedSearch) {
  // No command contains "tide", so all eight rows are books, out of twelve that match.
  for (int i = 0; i < 12; ++i) add("Tide " + std::to_string(i), "Bo Berg");
  type("tide");
  EXPECT_EQ(rows().size(), 8u);
  // "tid" would match the same twelve books. Empty rows therefore come from the error, and the
  // books of the previous answer must not stay either.
  fakes.library.errors["search"] = {core::ErrorCategory::internal, "Damaged."};
  enter("tid");
  EXPECT_TRUE(rows().empty());
  fakes.library.hold("search");
  // "Sign Out" matches as well, and the search is going to fail. The loop ends with either
  // outcome, so a wrong sign-out is reported by the check and does not hang the test.
  enter("sign");
  fakes.library.release("search");
  loop.until([&] { return !root.library.peek() || palette.answered.peek() == "sign"; });
  EXPECT_TRUE(root.library.peek()) << "it was signed out in place of a book";
  EXPECT_TRUE(palette.shown);
  EXPECT_FALSE(root.lastError);
}

TEST_F(PaletteTest, ReturnOpensABookBeforeItSignsOut) {
  add("The Sign of the Four", "Bo Berg");
  type("sign");
  // Sign Out stands below the book, although other commands stand above the books.
  EXPECT_EQ(rows(), (std::vector<std::string>{"Open “The Sign of the Four”", "Sign Out"}));
  fakes.library.hold("search");
  enter("sig");  // the books are not there yet
  fakes.library.release("search");
  loop.until([&] { return !palette.shown.peek(); });
  // Had Return not waited, Sign Out could have been the row it took. The library is still there,
  // so it was the book.
  EXPECT_TRUE(root.library.peek());
  library.navigation.goTo({});
  settle(window);
  enter("sign out");
  EXPECT_FALSE(root.library.peek());
}

TEST_F(PaletteTest, FollowsTheLibraryWhileItIsOpen) {
  // No author matches yet. The row has to appear through the reload alone, with nothing typed
  // again.
  type("author: d");
  add("Ice", "Dora Holm");
  library.reload();
  settle(window);
  EXPECT_EQ(rows(), std::vector<std::string>{"Author: Dora Holm"});
}

TEST_F(PaletteTest, ReturnOrAClickClosesItAndRunsTheCommand) {
  enter("show");
  EXPECT_FALSE(window.hasSheet());
  EXPECT_EQ(library.browse.layout, Browse::Layout::table);
  // The command changes its name with the layout: Show Table has become Show Covers.
  type("show").press("Show Covers");
  EXPECT_EQ(library.browse.layout, Browse::Layout::grid);
  enter("river");
  EXPECT_EQ(library.navigation.selection, (SidebarItem{SidebarItem::series, "River Saga"}));
  enter("new sm");
  EXPECT_TRUE(window.sheet().has("Query"));
}

TEST_F(PaletteTest, ArrowsMoveTheRowThatReturnTakes) {
  // Gives the title of the selected row, or an empty string if there is none. Rows are looked up
  // by title, so titles must differ.
  const auto chosen = [&] {
    for (const std::string& title : rows())
      if (window.sheet().find(title).selected) return title;
    return std::string();
  };
  type("show");
  EXPECT_EQ(chosen(), "Show Table");
  // The choice stops at both ends and does not wrap round: a second Down stays on the last of two
  // rows, a second Up on the first.
  const std::pair<const char*, const char*> steps[] = {
      {"Down", "Show Inspector"}, {"Down", "Show Inspector"}, {"Up", "Show Table"}, {"Up", "Show Table"}};
  for (const auto& [key, title] : steps) {
    window.sheet().key(key);
    EXPECT_EQ(chosen(), title) << key;
  }
  window.sheet().key("Down");
  type("river");  // another text begins anew
  const auto found = rows();
  ASSERT_GT(found.size(), 2u);
  EXPECT_EQ(chosen(), found[0]);
  type("nothing like it");
  EXPECT_TRUE(window.sheet().has("No command or book matches."));
  fakes.library.hold("search");
  type("nothing like it at all");
  EXPECT_TRUE(window.sheet().has("No command or book matches."));  // or it would be read out at each key
  fakes.library.release("search");
  type("");
  for (int i = 0; i < 15; ++i) window.sheet().key("Down");  // also into sight
  EXPECT_EQ(chosen(), "Sign Out");
  // The authors begin with Ann Lee, so one step down is Bo Berg.
  type("author:").key("Down").submit("palette-field");
  EXPECT_FALSE(palette.shown);
  EXPECT_EQ(library.navigation.selection, (SidebarItem{SidebarItem::author, "Bo Berg"}));
}

TEST_F(PaletteTest, ReturnWaitsForTheBooksOfWhatWasTypedLast) {
  type("salt");
  fakes.library.hold("search");
  type("clouds");
  // Three answers could be taken by mistake: the one for "salt", which is there, and the held ones
  // for "clouds" and "winter". Only the last may be opened.
  enter("winter");
  EXPECT_TRUE(palette.shown);
  fakes.library.release("search");
  loop.until([&] { return !palette.shown.peek(); });
  EXPECT_TRUE(isOpen(2));
}

TEST_F(PaletteTest, TheChosenRowIsOneOfThoseThatAreThere) {
  for (int i = 0; i < 8; ++i) add("Tide " + std::to_string(i), "Bo Berg");
  type("tide");
  fakes.library.hold("search");
  type("winter");
  // The eight old rows stay while the search is held, so seven steps lead to index 7. The answer
  // then leaves one row, and Return must take that one and not reach past the end.
  for (int i = 0; i < 7; ++i) window.sheet().key("Down");
  EXPECT_EQ(palette.chosen, 7u);
  fakes.library.release("search");
  loop.until([&] { return palette.books->size() == 1; });
  settle(window);
  window.sheet().submit("palette-field");
  settle(window);
  EXPECT_TRUE(isOpen(2));
}

TEST_F(PaletteTest, EscapeRunsNothingAlsoAfterAReturnThatWaits) {
  fakes.library.hold("search");
  enter("winter");
  // Escape must also drop the Return that is waiting. Otherwise the late answer, or the next text,
  // would open a book.
  window.sheet().key("Escape");
  EXPECT_FALSE(window.hasSheet());
  fakes.library.release("search");
  window.press("Commands");
  EXPECT_EQ(window.sheet().find("palette-field").value, "");
  type("salt");
  EXPECT_TRUE(palette.shown);
  EXPECT_TRUE(opened.empty());
  EXPECT_FALSE(library.navigation.top());
}

}  // namespace
