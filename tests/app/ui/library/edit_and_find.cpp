// From the first list to a changed title, without a window.
#include "tests/app/ui/screen.h"

using namespace app;
using namespace std::chrono_literals;

namespace {

struct Library : Screen {
  std::vector<std::string> titles() const {
    std::vector<std::string> titles;
    for (const model::BookSummary& book : *library.browse.books) titles.push_back(book.metadata.title);
    return titles;
  }
};
using Titles = std::vector<std::string>;

// Nothing calls save here: selecting book 1 is what saves book 2. The list is then sorted anew,
// which moves the changed title from third place to second.
TEST_F(Library, ATitleChangedInTheInspectorIsSavedWhenTheReaderGoesOn) {
  EXPECT_EQ(titles(), (Titles{"A Field Guide to Clouds", "The Salt Road", "Winter Light"}));
  library.browse.selectedBooks = Ids{fakes::id(2).text()};
  ASSERT_TRUE(library.editing.editor.get());
  library.editing.editor->draft.edit([](model::MetadataInput& draft) { draft.title = "Summer Light"; });
  library.browse.selectedBooks = Ids{fakes::id(1).text()};
  loop.run_steps();
  EXPECT_EQ(titles(), (Titles{"A Field Guide to Clouds", "Summer Light", "The Salt Road"}));
  EXPECT_EQ(library.editing.editor->book->id, fakes::id(1));
}

TEST_F(Library, TypingSearchesAfterAPause) {
  // Two changes in a row, with no time passing between them. All three books stay listed until the
  // wait is over.
  library.browse.query = "sal";
  library.browse.query = "salt";
  EXPECT_EQ(titles().size(), 3u);
  computer.wait(100ms);
  EXPECT_EQ(titles(), Titles{"The Salt Road"});
}

TEST_F(Library, ABookThatIsThereOnceMoreWhileItsDeletionBecomesFinalLeavesTheListAfterIt) {
  const model::BookSummary road = fakes.library.books.front();
  library.edits.requestDelete({road.id});
  loop.run_steps();
  // The second deletion makes the first one final. With that step held and the book put back, the
  // list shows it once more; after the release the list has to refresh by itself, down to one
  // title.
  fakes.library.hold("commitUndo");
  fakes.library.books.push_back(road);
  library.edits.requestDelete({fakes::id(2)});
  loop.run_steps();
  EXPECT_EQ(titles(), (Titles{"A Field Guide to Clouds", "The Salt Road"}));
  std::erase(fakes.library.books, road);
  fakes.library.release("commitUndo");
  loop.until([&] { return titles().size() == 1; });
}

TEST_F(Library, AfterSigningOutNothingIsListed) {
  library.browse.selectedBooks = Ids{fakes::id(2).text()};
  // A selection and a filter are left standing, and the long wait below gives late work a chance
  // to run after the library is gone.
  library.navigation.selection = SidebarItem{SidebarItem::author, "Ann Lee"};
  library.account.signOut();
  loop.run_steps();
  computer.wait(10s);
  EXPECT_EQ(root.phase, AppModel::Phase::signedOut);
  EXPECT_FALSE(fakes.core.isSignedIn());
  EXPECT_FALSE(root.library);
}

}  // namespace
