/*
 * Drives the library window and its sheets through a probe, over fake clients with three books.
 * Tests act either by a press or through the model, then let the computer's time pass or the
 * window settle before they read the text. Most cases are about questions: when the window must
 * ask before it deletes, discards or quits, and what each answer leaves behind. They check the
 * sheet and the fakes together, since a sheet that closes doesn't prove that the data was spared.
 */
#include <gtest/gtest.h>

#include "app/ui/library/calibre_import.h"
#include "app/ui/program/views.h"
#include "tests/fakes/clients.h"
#include "tests/fakes/surroundings.h"
#include "view/probe.h"

using namespace app;
using namespace std::chrono_literals;

namespace {

// The window is declared last and so goes first, before the model it draws and the fakes under
// that.
struct WindowTest : testing::Test {
  support::TestLoop loop;
  fakes::FakeClients fakes;
  fakes::FakeSurroundings computer{loop};
  std::unique_ptr<AppModel> root;
  // Belongs to the root, and is null if the root has no library.
  LibraryModel* library = nullptr;
  std::unique_ptr<Probe> window;

  void open(const interface::Clients& clients) {
    root = std::make_unique<AppModel>(clients, computer.surroundings());
    library = root->library.peek().get();
    if (library) library->navigation.goTo({});
    window = std::make_unique<Probe>(LibraryWindow{*root}, Size{1200, 760});
    rest();
  }
  // Lets work that is put off for a moment come due, then draws. A bare settle() shows just what
  // is already there.
  void rest() {
    computer.wait(200ms);
    window->settle();
  }
};

TEST_F(WindowTest, WithoutAnAccountThereIsNoLibrary) {
  interface::Clients clients = fakes.clients();
  clients.account = nullptr;
  open(clients);
  EXPECT_TRUE(window->text().contains("The Salt Road"));
  // The root may let go of the library here, so only the window is used from now on.
  library->account.signOut();
  rest();
  EXPECT_TRUE(window->text().contains("Signed Out"));
  EXPECT_FALSE(window->text().contains("The Salt Road"));
}

TEST_F(WindowTest, AnErrorIsShownUntilItIsRead) {
  open(fakes.clients());
  // Reported through the library, yet kept at the root as its last error, which OK has to clear as
  // well as the sheet.
  library->account.presentError({.category = core::ErrorCategory::internal, .message = "The book is damaged."});
  window->settle();
  EXPECT_TRUE(window->sheet().text().contains("The book is damaged."));
  window->sheet().press("OK");
  EXPECT_FALSE(window->hasSheet());
  EXPECT_FALSE(root->lastError);
}

TEST_F(WindowTest, DeletingAsksWhenItCannotBeUndone) {
  interface::Clients clients = fakes.clients();
  // Without the undo client nothing can bring a book back, so deleting has to ask first.
  clients.undo = nullptr;
  open(clients);
  library->edits.requestDelete({fakes::id(1), fakes::id(2)});
  window->settle();
  EXPECT_TRUE(window->sheet().text().contains("This removes them from your library"));
  // Closing the question means no: all three books stay. The pending ids must go too, or the next
  // question would be about them as well.
  window->close();
  EXPECT_EQ(fakes.library.books.size(), 3u);
  EXPECT_TRUE(library->edits.pendingDeletion->empty());

  library->edits.requestDelete({fakes::id(1)});
  window->settle();
  window->sheet().press("Delete Book");
  rest();
  EXPECT_EQ(fakes.library.books.size(), 2u);
  EXPECT_FALSE(window->hasSheet());
  EXPECT_FALSE(window->text().contains("The Salt Road"));
}

TEST_F(WindowTest, DeletingManyBooksAsksThoughItCanBeUndone) {
  open(fakes.clients());
  Edits::Books books;
  // The number on the button comes from the ids asked for: only three of the 21 are books in the
  // fake library.
  for (int i = 1; i <= 21; ++i) books.push_back(fakes::id(i));
  library->edits.requestDelete(books);
  window->settle();
  // Undo is there, but with so many books nothing may go before the answer.
  EXPECT_EQ(fakes.library.books.size(), 3u);
  window->sheet().press("Delete 21 Books");
  rest();
  EXPECT_TRUE(fakes.undo.currentUndo());
}

TEST_F(WindowTest, TheDetailsBesideAPageAreThoseOfItsBook) {
  open(fakes.clients());
  // The editor follows the page with a delay, so each look rests first. An empty id stands for no
  // editor.
  const auto edited = [this] {
    rest();
    const auto& editor = library->editing.editor.peek();
    return editor ? editor->book->id : core::Id();
  };
  // Book 1 is selected while the page of book 2 opens, and the page wins. A work that isn't in the
  // library has no editor, and Back brings that of book 2 again.
  library->browse.selectedBooks = Ids{fakes::id(1).text()};
  library->navigation.openBook(fakes::id(2));
  EXPECT_EQ(edited(), fakes::id(2));
  library->navigation.openWork(fakes::id(900), "Not in the library");
  EXPECT_EQ(edited(), core::Id());
  window->press("Back");
  EXPECT_EQ(edited(), fakes::id(2));
}

TEST_F(WindowTest, EditsThatCannotBeSavedAreKeptOrDiscardedByChoice) {
  open(fakes.clients());
  // An empty title can't be saved, so choosing another book has to bring up the question.
  const auto leaveEdited = [&] {
    library->browse.selectedBooks = Ids{fakes::id(1).text()};
    library->editing.editor->draft.edit([](model::MetadataInput& draft) { draft.title = ""; });
    library->browse.selectedBooks = Ids{fakes::id(2).text()};
    rest();
  };
  leaveEdited();
  ASSERT_TRUE(window->hasSheet());
  // Closing the sheet goes back to book 1 with its draft as it was, and doesn't count as a wish to
  // discard.
  window->close();  // as by Esc
  rest();
  EXPECT_FALSE(window->hasSheet());
  EXPECT_EQ(library->editing.editor->book->id, fakes::id(1));
  EXPECT_EQ(library->editing.editor->draft->title, "");

  leaveEdited();
  // The draft goes, and the stored title was never touched.
  window->sheet().press("Discard Changes");
  rest();
  EXPECT_FALSE(window->hasSheet());
  EXPECT_EQ(fakes.library.book(fakes::id(1)).metadata.title, "The Salt Road");
}

TEST_F(WindowTest, DroppedBooksAreAddedAndThoseThatFailAreNamed) {
  open(fakes.clients());
  // Two of the four are taken: the ending counts in capitals too, while "pdf" is a mere name
  // without an ending and is refused like the text file.
  window->drop("Suggestions", files({"/a/One.EPUB", "/a/two.pdf", "/a/notes.txt", "/a/pdf"}));
  rest();
  EXPECT_EQ(fakes.library.asked("importFile"), 2);
  EXPECT_TRUE(window->text().contains("One"));
  EXPECT_TRUE(window->text().contains("Only EPUB, PDF, MOBI and AZW3 files can be added"));
  EXPECT_FALSE(window->hasSheet());

  // Both files now fail for the same reason, so they share one line in the sheet.
  fakes.library.errors["importFile"] = {.category = core::ErrorCategory::internal, .message = "It is damaged."};
  window->drop("Suggestions", files({"/a/three.mobi", "/a/four.epub"}));
  rest();
  EXPECT_TRUE(window->sheet().text().contains("2 of 2 files couldn't be added"));
  EXPECT_TRUE(window->sheet().text().contains("• three.mobi, four.epub: It is damaged."));
  window->sheet().press("OK");
  EXPECT_FALSE(window->hasSheet());

  // A service out of reach says nothing about the file. The import waits and shows 0 of 1 done,
  // without a sheet to answer.
  fakes.library.errors["importFile"] = {
      .category = core::ErrorCategory::unavailable, .message = "network: 10.0.0.1", .cause = core::Cause::unreachable};
  window->drop("Suggestions", files({"/a/five.epub"}));
  rest();
  EXPECT_FALSE(window->hasSheet());
  EXPECT_TRUE(window->text().contains("Importing 0 of 1 · waiting for the service"));
}

TEST_F(WindowTest, ASearchBecomesAShelf) {
  open(fakes.clients());
  library->browse.query = "tag:sea";
  window->press("New Smart Shelf…");
  EXPECT_EQ(window->sheet().find("Query").value, "tag:sea");
  // The open bracket makes the query invalid: the sheet tells the place, and Create stays off
  // until it is mended.
  window->sheet().type("Name", "At Sea").type("Query", "tag:(");
  EXPECT_TRUE(window->sheet().text().contains("(at "));
  EXPECT_FALSE(window->sheet().find("Create").enabled);
  window->sheet().type("Query", "tag:sea").press("Create");
  EXPECT_FALSE(window->sheet().find("Create").enabled) << "a second click would create another";
  rest();
  EXPECT_FALSE(window->hasSheet());
  EXPECT_TRUE(window->find("At Sea").selected);
  // The new shelf is selected in place of the search, so the query is emptied.
  EXPECT_EQ(library->browse.query.peek(), "");
}

TEST_F(WindowTest, AQueryTypedForANewShelfIsNotLostUnasked) {
  open(fakes.clients());
  library->browse.query = "tag:sea";
  // The query is still the one from the search, so nothing typed would be lost and Escape closes
  // at once. Once it is changed, Escape has to ask, and Cancel returns to the text as typed.
  window->press("New Smart Shelf…").sheet().key("Escape");
  EXPECT_FALSE(window->hasSheet());
  window->press("New Smart Shelf…").sheet().type("Query", "tag:sea -status:read").key("Escape");
  window->sheet().press("Cancel");
  EXPECT_EQ(window->sheet().find("Query").value, "tag:sea -status:read");
  // Quitting meets the same unsaved text. To keep editing is to say no, which the callback has to
  // hear as false.
  root->quit([](bool may) { EXPECT_FALSE(may); }), rest();
  EXPECT_TRUE(window->sheet().text().contains("Your smart shelf isn't saved yet."));
  window->sheet().press("Keep Editing"), rest();
  window->sheet().key("Escape");
  window->sheet().press("Discard Changes");
  EXPECT_FALSE(window->hasSheet());
}

// Nobody may be there to answer, as at the session's end.
TEST_F(WindowTest, WhatWasTypedIsStoredBeforeAnythingIsAskedAtTheEnd) {
  open(fakes.clients());
  int times = 0;
  root->comeForward = [&] { ++times; };
  // The import never ends, so both ways of ending have something to ask about.
  fakes.library.hold("importCalibreLibrary");
  library->get<CalibreImportModel>().start("/books", {}, false);
  library->browse.selectedBooks = Ids{fakes::id(1).text()};
  rest();
  // Both take the same callback. Keeping the import going refuses the first end, so the program is
  // still there for the second.
  for (const auto end : {&AppModel::quit, &AppModel::save}) {
    std::optional<bool> ended;
    ASSERT_TRUE(library->editing.editor.peek());
    // Each pass adds another "!", so there is a new change to store each time.
    library->editing.editor.peek()->draft.edit([](auto& draft) { draft.title += "!"; });
    const int saved = fakes.library.asked("updateMetadata"), asked = times;
    (root.get()->*end)([&](bool may) { ended = may; });
    rest();
    // The title is stored while the question is still open: no answer has been given, and ended is
    // still empty.
    EXPECT_EQ(fakes.library.asked("updateMetadata"), saved + 1);
    EXPECT_EQ(times, asked + 1) << "its window may be put away";
    EXPECT_FALSE(ended);
    window->sheet().press("Keep Importing");
    EXPECT_EQ(ended, false);
  }
}

}  // namespace
