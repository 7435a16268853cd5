#include <chrono>

#include "app/ui/reader/model.h"
#include "tests/app/ui/library/screen.h"

using namespace app;
using namespace std::chrono_literals;

namespace {

struct AccountChange : Screen {
  static constexpr const char* of_first[] = {"The Salt Road", "Winter Light", "Clouds", "Ann Lee", "Bo Berg", "Cora",
                                             "River Saga",    "Fantasy",      "Study",  "weather", "At Sea",  "Ada"};
  std::unique_ptr<Probe> window;

  AccountChange() {
    fakes.library.shelves = {{fakes::id(50), "At Sea", "tag:sea", {}}};
    fakes.core.account.display_name = "Ada";
    window = std::make_unique<Probe>(LibraryWindow{library}, Size{1200, 760});
    library.browse.reload();
    settle(*window);
  }

  void second() {  // has the computer now
    model::BookSummary book;
    book.id = fakes::id(9);
    book.metadata.title = "Night Trains";
    fakes.library.books = {book};
    fakes.library.shelves.clear();
    fakes.core.account.display_name = "Ben";
  }

  std::string shown() const { return window->text() + (window->hasSheet() ? window->sheet().text() : ""); }
  // Looks at the window between all steps of the loop.
  void look(int turns = 40) {
    window->settle();
    const std::string now = shown();
    for (const char* text : of_first) EXPECT_FALSE(now.contains(text)) << text << '\n' << window->dump();
    if (turns && !HasFailure()) loop.post([this, turns] { look(turns - 1); });
  }
  void lookOn(std::chrono::milliseconds time) {
    look();
    computer.wait(time);
    look();
    loop.run_steps();
  }

  void signIn() {
    library.auth->show(AuthModel::Screen::signIn);
    library.auth->email = "ben@example.org";
    library.auth->password = "Trains at night 7";
    library.auth->submit();
  }
};

TEST_F(AccountChange, NothingOfTheFirstReaderIsSeenByTheSecond) {
  // All that may hold on to something: a page, a search, a selection, an open reader, messages, a question.
  library.auth->email = "ada@example.org";  // from signing in
  library.navigation.selection = SidebarItem{SidebarItem::author, "Ann Lee"};
  settle(*window);
  library.browse.selectedBooks = Ids{book(1)};
  library.navigation.showInspector = true;
  const auto reader = library.reader(fakes::id(2));
  library.toasts.info("Added “Winter Light”", "one");
  library.toasts.failure({.message = "Couldn't change “The Salt Road”."});
  library.account.presentError({.category = core::ErrorCategory::internal, .message = "“Winter Light” is damaged."});
  settle(*window);
  ASSERT_TRUE(shown().contains("The Salt Road"));

  fakes.library.hold("sync");
  library.sync.start();
  library.account.signOut();
  second();
  lookOn(1s);
  EXPECT_EQ(library.account.phase, Account::Phase::signedOut);
  EXPECT_TRUE(reader->isClosed);
  EXPECT_FALSE(fakes.core.is_signed_in);
  EXPECT_EQ(library.auth->email, "");

  signIn();
  lookOn(1s);
  EXPECT_TRUE(library.sync.isSyncing);
  EXPECT_TRUE(window->text().contains("Night Trains")) << window->dump();
  EXPECT_EQ(library.account.user->email, "ben@example.org");
  fakes.library.release("sync");
}

TEST_F(AccountChange, ASignInThatEndedByItselfLeavesNothingToAnother) {
  library.browse.selectedBooks = Ids{book(1)};
  library.editing.editor->draft.edit([](model::MetadataInput& draft) { draft.title = "The Salt Road, signed"; });
  settle(*window);
  library.account.presentError({.category = core::ErrorCategory::unauthenticated, .message = "Sign in again."}, true);
  EXPECT_TRUE(library.account.lastError);
  EXPECT_EQ(library.auth->screen, AuthModel::Screen::signIn);
  second();
  lookOn(1s);
  fakes.library.hold("sync");
  signIn();
  lookOn(1s);
  EXPECT_TRUE(window->text().contains("Night Trains")) << window->dump();
  EXPECT_EQ(fakes.library.asked("updateMetadata"), 0) << "the first reader's edit is none of the second's books";
  fakes.library.release("sync");
}

TEST_F(AccountChange, TheSameReaderFindsAnEditAgain) {
  library.browse.selectedBooks = Ids{book(1)};
  library.editing.editor->draft.edit([](model::MetadataInput& draft) { draft.title = "The Salt Road, signed"; });
  library.account.presentError({.category = core::ErrorCategory::unauthenticated, .message = "Sign in again."});
  settle(*window);
  signIn();
  settle(*window);
  computer.wait(1s);
  EXPECT_EQ(fakes.library.book(fakes::id(1)).metadata.title, "The Salt Road, signed");
}

TEST_F(AccountChange, AnEditIsAskedAboutAlsoWhenTheSignInHasEndedByItself) {
  library.browse.selectedBooks = Ids{book(1)};
  library.editing.editor->draft.edit([](model::MetadataInput& draft) { draft.title = ""; });  // can't be saved
  library.account.presentError({.category = core::ErrorCategory::unauthenticated, .message = "Sign in again."});
  settle(*window);
  std::vector<bool> answers;
  const auto quit = [&] {
    library.quit([&](bool may_quit) { answers.push_back(may_quit); });
    settle(*window);
  };
  quit();
  window->sheet().press("Keep Editing");
  settle(*window);
  EXPECT_EQ(answers, std::vector{false});
  quit();
  quit();  // who asked before is told, too
  window->sheet().press("Discard Changes");
  settle(*window);
  EXPECT_EQ(answers, (std::vector{false, false, true}));
}

TEST_F(AccountChange, AnEmptyLibraryIsNotAnnouncedBeforeItWasRead) {
  library.account.signOut();
  computer.wait(1s);
  window->settle();
  fakes.library.hold("browse");
  signIn();
  computer.wait(1s);
  window->settle();
  EXPECT_FALSE(window->text().contains("Your library starts here")) << window->dump();
  fakes.library.release("browse");
}

TEST_F(AccountChange, NorBeforeTheFirstSyncHasBroughtItHere) {
  library.account.signOut();
  computer.wait(1s);
  fakes.library.books.clear();
  fakes.library.hold("sync");
  signIn();
  computer.wait(1s);
  window->settle();
  EXPECT_TRUE(window->text().contains("Fetching your library")) << window->dump();
  fakes.library.books = fakes::three_books();
  fakes.library.release("sync");
  loop.until([&] {
    window->settle();
    EXPECT_FALSE(window->text().contains("Your library starts here"));
    return window->text().contains("The Salt Road");
  });
}

TEST_F(AccountChange, WhatEndsLaterSaysNothing) {
  library.edits.requestDelete({fakes::id(1)});
  settle(*window);
  ASSERT_TRUE(library.toasts.current);
  fakes.undo.commit_failure = {"“The Salt Road” couldn't be deleted."};
  fakes.library.hold("deleteBooksUndoable");
  library.edits.requestDelete({fakes::id(2)});
  library.account.signOut();
  second();
  computer.wait(1s);
  signIn();
  fakes.library.release("deleteBooksUndoable");
  lookOn(1s);
  EXPECT_EQ(library.account.phase, Account::Phase::ready);
  EXPECT_FALSE(library.toasts.current);
}

// Whatever is on its way when the account goes: no flag stays set, and all of it works for the next reader.
TEST_F(AccountChange, NothingWaitsOn) {
  const std::pair<const char*, std::function<void()>> waits[] = {
      {"me", [&] { library.account.refreshUser(); }},
      {"browse", [&] { library.browse.query = "salt"; }},
      {"browseGrouped", [&] { library.browse.groupBy = model::GroupKey::tag; }},
      {"listBooks", [&] { library.navigation.openWork(fakes::id(77), "Emma"); }},
      {"authors", [&] { library.browse.reload(); }},
      {"collections", [&] { library.browse.reload(); }},
      {"sync", [&] { library.sync.start(); }},
      {"queryBooks", [&] { library.sync.settle(); }},
      {"backgroundSync", [&] { library.sync.background(1s, [] {}); }},
      {"retryParked", [&] { library.sync.retryParked(); }},
      {"importFile", [&] { library.imports.importFiles({"/a.epub", "/b.epub"}); }},
      {"replaceTags", [&] { library.edits.addTag("north", fakes::id(2)); }},
      {"createShelf", [&] { library.edits.createShelf("North", "tag:north", [](const auto&) {}); }},
      {"deleteBooksUndoable", [&] { library.edits.requestDelete({fakes::id(1)}); }},
  };
  for (const auto& [method, begin] : waits) {
    SCOPED_TRACE(method);
    const int asked = fakes.library.asked(method);
    fakes.library.hold(method);
    begin();
    computer.wait(1s);
    EXPECT_GT(fakes.library.asked(method), asked) << "nothing was waiting";
    library.account.signOut();
    computer.wait(1s);
    EXPECT_EQ(library.account.phase, Account::Phase::signedOut);
    EXPECT_FALSE(library.browse.isLoading || library.sync.isSyncing || library.sync.progress ||
                 library.imports.importing || library.auth->busy);
    fakes.library.release(method);
    signIn();
    computer.wait(1s);
    EXPECT_TRUE(library.account.user);
    EXPECT_FALSE(library.browse.isLoading || library.sync.isSyncing || library.imports.importing);
    EXPECT_EQ(library.browse.books->size(), fakes.library.books.size());
    EXPECT_FALSE(library.browse.authors->empty() || library.browse.collections->empty());
  }
}

TEST_F(AccountChange, TheAccountGoesAfterTheLastPlacesAreSaved) {
  const auto reader = library.reader(fakes::id(1));
  reader->open();
  settle(*window);
  ASSERT_TRUE(reader->book.get());
  computer.wait(5s);
  fakes.library.hold("flush");
  library.account.signOut();
  loop.run_steps();
  EXPECT_EQ(fakes.library.asked("signOut"), 0);
  fakes.library.release("flush");
  loop.until([&] { return fakes.library.asked("signOut") == 1; });
  EXPECT_TRUE(library.readers().empty());
}

TEST_F(AccountChange, SigningInWaitsUntilTheOtherIsSignedOut) {
  fakes.library.hold("signOut");
  library.account.signOut();
  loop.run_steps();
  library.auth->show(AuthModel::Screen::signIn);
  EXPECT_TRUE(library.auth->busy);
  fakes.library.release("signOut");
  loop.until([&] { return !library.auth->busy.peek(); });
}

}  // namespace
