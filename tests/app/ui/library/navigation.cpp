/*
 * Drives the library's navigation against fake services and checks which page, sidebar selection,
 * search text and selected book come of it. The page on top is compared by its key, such as
 * "book/" with an id. Links, files from the desktop and direct calls all act on that one state, so
 * some cases clear the path or the selection before they go on. Where the result comes later, the
 * test first lets time pass with computer.wait.
 */
#include "app/ui/library/navigation.h"

#include "tests/app/ui/screen.h"

using namespace app;
using namespace std::chrono_literals;

namespace {

using NavigationTest = Screen;

TEST_F(NavigationTest, LinksOpenTheLibrarysBookOrTheWebPage) {
  const std::string here = fakes::id(1).text(), work = fakes::id(101).text(), other = fakes::id(900).text();
  const std::string site = "https://quarrendel.example/";
  // `shown` is the key expected on top, `page` the address that the desktop is asked to open. With
  // both empty the link is still taken, as an invitation is. Work 101 leads to book 1, while the
  // id 900 gets a page of its own kind.
  const struct {
    std::string link, shown, page;
  } cases[] = {
      {"quarrendel://books/" + here, "book/" + here, ""},
      {"quarrendel://works/" + work, "book/" + here, ""},
      {site + "works/" + work + "?from=mail", "book/" + here, ""},
      {site + "works/" + other, "work/" + other, ""},
      {site + "reviews/" + other, "", site + "reviews/" + other},
      {"https://elsewhere.example/lists/" + other, "list/" + other, ""},
      {"quarrendel://series/" + other, "series/" + other, ""},
      {site + "clubs/" + other, "club/" + other, ""},
      {site + "clubs/join/0123456789abcdef#x", "", ""},
      {"0123456789abcdef", "", ""},  // an invitation's code
      {site + "@Ann_Lee", "profile/ann_lee", ""},
      {"quarrendel://goal", "", ""},
  };
  for (const auto& [link, shown, page] : cases) {
    // Otherwise the page or the request left by the link before could be taken for this one's.
    library.navigation.path = std::vector<std::shared_ptr<Page>>();
    computer.desktop.asked.clear();
    EXPECT_TRUE(openLink(library, link)) << link;
    computer.wait(0s);
    EXPECT_EQ(top(), shown) << link;
    EXPECT_EQ(computer.desktop.asked.empty() ? "" : computer.desktop.asked[0], page.empty() ? "" : "open " + page)
        << link;
  }
  // Refused are an address without a path, a path for authors, and a book's path with one part too
  // many.
  for (const std::string& link :
       {std::string("https://elsewhere.example/"), site + "authors/" + other, "quarrendel://books/" + here + "/more"})
    EXPECT_FALSE(openLink(library, link)) << link;
}

TEST_F(NavigationTest, ALinkWaitsForTheSignInAndItsFirstSync) {
  root.signOut();
  computer.wait(1s);
  root.open({}, {"quarrendel://books/" + book(2)});
  fakes.library.hold("sync");
  root.signedIn();
  computer.wait(1s);
  EXPECT_FALSE(root.library->navigation.top());
  fakes.library.release("sync");
  loop.until([&] { return root.library->navigation.top() != nullptr; });
  EXPECT_EQ(root.library->navigation.top()->key(), "book/" + book(2));
  // With the page closed, the second sign-in would show it again if the link were still kept.
  root.library->navigation.closePagesOf({fakes::id(2)});
  root.signedIn();
  computer.wait(1s);
  EXPECT_FALSE(root.library->navigation.top()) << "it is opened once";
}

TEST_F(NavigationTest, FilesThatTheDesktopOpensLeadToTheLibrary) {
  library.navigation.goTo({SidebarItem::suggestions});
  library.navigation.openBook(fakes::id(2));
  library.browse.query = "clouds";
  root.open({"/books/new.epub"}, {});
  EXPECT_EQ(library.navigation.selection.peek(), SidebarItem{});
  EXPECT_EQ(library.browse.query, "") << "which would hide the new book";
  EXPECT_EQ(top(), "");
  root.signOut();
  computer.wait(1s);
  root.open({"/books/newer.epub"}, {});
  root.signedIn();
  EXPECT_EQ(root.library->navigation.selection.peek(), SidebarItem{});
}

TEST_F(NavigationTest, AnAuthorHasAPageAndASeriesWithoutIdIsListed) {
  library.navigation.openAuthor(" Ann Lee\t", {});
  // The first name is trimmed. The blank and the empty one must leave the author's page on top as
  // it is.
  library.navigation.openAuthor(" ", {});
  library.navigation.openSeries("", {});
  EXPECT_EQ(top(), "author/Ann Lee");
  library.navigation.openSeries("River Saga", {});
  computer.wait(0s);
  EXPECT_EQ(library.browse.books->size(), 2u);
}

TEST_F(NavigationTest, ASearchThatLedToAPageHidesNothingOfWhatTheReaderGoesToNext) {
  // The search is dropped on the way to a tag, but kept for the plain list and the suggestions.
  const struct {
    SidebarItem to;
    const char* query;
  } cases[] = {{{SidebarItem::tag, "sea"}, ""}, {{}, "clouds"}, {{SidebarItem::suggestions}, "clouds"}};
  for (const auto& [to, query] : cases) {
    library.navigation.goTo({});
    library.browse.query = "clouds";
    library.navigation.openBook(fakes::id(3));
    library.navigation.goTo(to);
    EXPECT_EQ(*library.browse.query, query) << to.id();
  }
}

TEST_F(NavigationTest, ABookIsRevealedWhereverTheReaderIs) {
  library.navigation.selection = SidebarItem{SidebarItem::author, "Cora Finch"};
  library.browse.query = "clouds";
  computer.wait(1s);
  // The editor has to be there at once. The list follows within the second, narrowed neither by
  // the author nor by the search.
  library.navigation.revealBook(fakes::id(1));
  EXPECT_TRUE(library.editing.editor.get()) << "before it is listed";
  computer.wait(1s);
  EXPECT_EQ(library.browse.books->size(), 3u);
  EXPECT_EQ(library.browse.selectedBooks, Ids{book(1)});
  ASSERT_TRUE(library.editing.editor.get());
  EXPECT_EQ(library.editing.editor->book->id, fakes::id(1));
  library.navigation.selection = SidebarItem{SidebarItem::author, "Cora Finch"};
  EXPECT_TRUE(library.browse.selectedBooks->empty());
}

}  // namespace
