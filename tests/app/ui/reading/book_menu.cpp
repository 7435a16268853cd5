/*
 * Opens the context menu for one or more books over a plain text and checks its titles, what a
 * press changes in the fake library and that the change can be undone. Work started by a press is
 * finished by running the loop, so the fake is read after that.
 */
#include "app/ui/reading/views.h"
#include "tests/app/ui/screen.h"

namespace app {
namespace {

using BookMenuTest = Screen;
using Titles = std::vector<std::string>;

struct Target {  // something to open the menu on
  LibraryModel& library;
  Ids books;
  View body() const { return Text("Books").contextMenu(BookMenu(library, books)); }
};

TEST_F(BookMenuTest, OffersWhatCanBeDoneWithSoManyBooks) {
  Probe one(Target{library, {book(2)}});
  EXPECT_EQ(one.contextMenu("Books").titles(),
            (Titles{"Open Book", "Go to Ann Lee", "Go to Bo Berg", "Show Inspector", "-", "Send to Device", "-",
                    "Add to Shelf", "Reading Status", "Share", "-", "Delete from Library"}));
  // A selected shelf adds the entry that removes books from it. With two books, opening, "Go to",
  // the reading status and sharing drop out, and the delete entry counts them.
  library.navigation.selection = SidebarItem{SidebarItem::collection, "Study"};
  Probe two(Target{library, {book(2), book(3)}});
  EXPECT_EQ(two.contextMenu("Books").titles(), (Titles{"Show Inspector", "-", "Send to Device", "-", "Add to Shelf",
                                                       "-", "Remove from “Study”", "Delete 2 Books from Library"}));
  two.contextMenu("Books").press("Remove from “Study”");
  loop.run_steps();
  EXPECT_TRUE(fakes.library.book(fakes::id(3)).collections.empty());
}

TEST_F(BookMenuTest, ChangesTheReadingStatus) {
  Probe page(Target{library, {book(1)}});
  const auto status = [&] { return fakes.library.reading[fakes::id(1)].status; };
  EXPECT_TRUE(page.contextMenu("Books").menu("Reading Status").item("Currently Reading").checked);
  page.contextMenu("Books").menu("Reading Status").press("Read");
  loop.run_steps();
  EXPECT_EQ(status(), model::Shelf::read);
  page.contextMenu("Books").menu("Reading Status").press("No status");
  loop.run_steps();
  EXPECT_EQ(status(), std::nullopt);
  // The toast's action takes back just the last step: from no status to Read, not to Currently
  // Reading.
  library.toasts.performAction();
  loop.run_steps();
  EXPECT_EQ(status(), model::Shelf::read);
}

}  // namespace
}  // namespace app
