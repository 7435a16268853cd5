/*
 * Checks that edits to a book's details survive slow saves, other devices, deletions and a reader
 * who moves on. The editor is driven first by itself, then through the selection in a library with
 * a window, and last by random steps that are compared with a record of what must hold. Another
 * device is played by writing straight into fakes.library.books, which the program learns of when
 * it saves or reloads. Holding a method delays its answer, which makes room for typing during a
 * save.
 */
#include "app/ui/library/editor.h"

#include <random>

#include "tests/app/ui/screen.h"
#include "tests/support/seed.h"

namespace app {

using namespace std::chrono_literals;

// The editor is built directly on the first book, without a selection that could save it, so the
// tests call save() themselves.
struct Editor : Screen {
  MetadataEditor editor{library, fakes.library.books[0], "book"};

  void type(const std::string& title) {
    editor.draft.edit([&](model::MetadataInput& draft) { draft.title = title; });
  }
};

TEST_F(Editor, WhatIsTypedWhileItSavesStays) {
  std::optional<bool> saved;
  type("The Salt Roads");
  fakes.library.hold("updateMetadata");
  editor.save([&](bool ok) { saved = ok; });
  // The save carries the title as it was when it began. This later one and the unfinished tag must
  // stay in the form, which therefore counts as dirty even after the save succeeded.
  type("The Salt Roads of Ann");
  editor.newTag = "travel";
  fakes.library.release("updateMetadata");
  loop.until([&] { return saved.has_value(); });
  EXPECT_EQ(saved, true);
  EXPECT_EQ(fakes.library.books[0].metadata.title, "The Salt Roads");
  EXPECT_EQ(editor.draft->title, "The Salt Roads of Ann");
  EXPECT_EQ(*editor.newTag, "travel");
  EXPECT_TRUE(editor.isDirty());
}

TEST_F(Editor, WhatOtherDevicesDoMeanwhileIsKept) {
  // Refers into the fake's own vector, so it serves to write as the other device and to read what
  // the save left. It holds only as long as no book is added or removed.
  model::BookMetadata& elsewhere = fakes.library.books[0].metadata;
  type("The Salt Roads");
  editor.tags = std::vector<std::string>{"travel"};  // without "sea"
  elsewhere.publisher = "North Press";
  elsewhere.tags = {"sea", "lent"};
  std::optional<bool> saved;
  editor.save([&](bool ok) { saved = ok; });
  loop.until([&] { return saved.has_value(); });
  EXPECT_EQ(elsewhere.title, "The Salt Roads");
  EXPECT_EQ(elsewhere.publisher, "North Press");
  // Tags are merged by what changed on each side: the reader took “sea” away and added “travel”,
  // the other device added “lent”. Writing the form's list as it stands would have lost “lent”.
  EXPECT_EQ(elsewhere.tags, (std::vector<std::string>{"travel", "lent"}));
  EXPECT_FALSE(editor.isDirty());
}

struct EditingTest : Screen {
  Probe window{LibraryWindow{root}, {1200, 760}};

  EditingTest() { rest(); }
  // Lets timers run out and the window catch up. The tests call it after a step and before they
  // look at the result.
  void rest() {
    computer.wait(200ms);
    settle(window);
  }
  void select(int number) {
    library.browse.selectedBooks = Ids{book(number)};
    rest();
  }
  void type(const std::string& title) {
    library.editing.editor->draft.edit([&](model::MetadataInput& draft) { draft.title = title; });
  }
};

TEST_F(EditingTest, TheFormOfABookDeletedElsewhereStaysUntilTheReaderGoesOn) {
  select(1);
  type("The Salt Roads");
  // Taken out of the fake directly and not by a request, so the program first hears of it through
  // the reload.
  fakes.library.books.erase(fakes.library.books.begin());
  library.reload();
  rest();
  EXPECT_TRUE(window.sheet().text().contains("isn't in your library")) << window.sheet().text();
  window.sheet().press("Keep Editing");
  rest();
  EXPECT_FALSE(window.hasSheet());
  EXPECT_EQ(window.find("Title").value, "The Salt Roads") << "to be copied";
  // Keeping the form only put the question off: going on to another book asks again, because the
  // text has nowhere to be saved.
  select(2);
  window.sheet().press("Discard Changes");
  rest();
  EXPECT_FALSE(window.hasSheet());
  EXPECT_EQ(window.find("Title").value, "Winter Light");
}

TEST_F(EditingTest, EditDetailsGoesToTheFirstFieldAndOtherWaysDoNot) {
  library.editing.editDetails(fakes::id(1));
  rest();
  EXPECT_TRUE(window.find("Title").focused) << window.dump();
  select(2);
  rest();
  EXPECT_FALSE(window.find("Title").focused);
  // Book 1 was opened for editing before. Coming back to it by selection must not take the focus
  // again.
  select(1);
  rest();
  EXPECT_FALSE(window.find("Title").focused);
}

TEST_F(EditingTest, WhoKeepsEditingStaysInTheListOfTheBook) {
  const SidebarItem shelf{SidebarItem::collection, "Study"};
  library.navigation.goTo(shelf);
  rest();
  select(3);
  // A book can't be saved without a title, so leaving it raises the question instead of saving
  // quietly.
  type("");
  library.browse.selectedBooks = Ids();
  rest();
  window.sheet().press("Keep Editing");
  rest();
  EXPECT_EQ(*library.navigation.selection, shelf);
  // The selection had already been cleared, so keeping the form has to bring it back, and without
  // leaving the shelf.
  EXPECT_EQ(*library.browse.selectedBooks, Ids{book(3)});
  EXPECT_EQ(library.editing.editor->draft->title, "");
}

TEST_F(EditingTest, TheFormOfABookThatIsNotListedTakesOverWhatIsNew) {
  // With the suggestions chosen, the book is opened from outside any list, so its form can't rely
  // on the list to learn of the new publisher.
  library.navigation.selection = SidebarItem{SidebarItem::suggestions};
  library.navigation.openBook(fakes::id(1));
  library.editing.editDetails(fakes::id(1));
  rest();
  type("The Salt Roads");
  fakes.library.books[0].metadata.publisher = "North Press";
  library.reload();
  rest();
  EXPECT_EQ(library.editing.editor->draft->title, "The Salt Roads");
  EXPECT_EQ(library.editing.editor->draft->publisher, "North Press");
}

TEST_F(EditingTest, ADeletedBookTakesItsEditsWithItAndBringsThemBack) {
  // Moves on to book 2 between the deletion and its undoing, so the edits can't simply come back
  // into a form that stayed open.
  const auto deleteAndUndo = [this] {
    library.edits.requestDelete({fakes::id(1)});
    rest();
    EXPECT_FALSE(window.hasSheet());
    select(2);
    library.toasts.performAction();
    rest();
  };
  select(1);
  type("The Salt Roads");
  deleteAndUndo();
  EXPECT_EQ(library.clients.core->book(fakes::id(1))->metadata.title, "The Salt Roads");
  // Undoing saves the title to book 1 but leaves the reader at book 2.
  EXPECT_EQ(library.editing.editor->draft->title, "Winter Light");
  select(1);
  // An empty title can't be saved when the book returns, so this time the undoing has to end in a
  // question.
  type("");
  deleteAndUndo();
  EXPECT_TRUE(window.hasSheet()) << "it can't be saved so";
}

TEST_F(EditingTest, WhoLeavesWithoutSavingIsAskedAndMayStay) {
  select(1);
  type("");
  library.account.signOut();
  rest();
  window.sheet().press("Keep Editing");
  rest();
  EXPECT_EQ(root.phase, AppModel::Phase::ready);
  EXPECT_EQ(library.editing.editor->draft->title, "");
  library.account.signOut();
  rest();
  window.sheet().press("Discard Changes");
  rest();
  EXPECT_EQ(root.phase, AppModel::Phase::signedOut);
}

// A restless reader, another device, and a disk that is full now and then. What was typed is in the library or in the
// form until the reader throws it away; what the other device wrote stands unless the reader typed over it.
struct Restless : EditingTest {
  // What must hold for one book: the values expected in the library, and beside them those that
  // the reader typed last. A typed value becomes the expected one when compare() first sees it
  // stored.
  struct Truth {
    std::string title, publisher;
    std::optional<std::string> typed_title, typed_publisher;  // and not yet seen in the library
  };
  std::map<core::Id, Truth> truth;
  std::set<std::pair<core::Id, std::string>> tags;  // of the other device
  std::mt19937 random{support::seed()};
  int words = 0;

  // Gives 0 to count - 1. The count must not be zero, as it is divided by.
  std::size_t any(std::size_t count) { return random() % count; }
  // The running number makes each text unique, so a stored value shows who wrote it and when.
  std::string word(const char* who) { return who + std::to_string(++words); }

  // With “theirs 3” expected and “mine 4” typed, a stored “mine 4” settles it: that is expected
  // from now on and typed is cleared. If “theirs 3” is still stored, the form must show “mine 4”.
  // A null in_form means that the book isn't being edited, so typed text that isn't stored is
  // lost.
  static void compare(const std::string& stored, std::string& expected, std::optional<std::string>& typed,
                      const std::string* in_form) {
    if (typed && stored == *typed) expected = *std::exchange(typed, {});
    EXPECT_EQ(stored, expected);
    if (!typed) return;
    ASSERT_TRUE(in_form) << *typed << " is lost";
    EXPECT_EQ(*in_form, *typed);
  }
  void check() {
    const auto editor = library.editing.editor.peek();
    for (auto& [id, truth] : truth) {
      const auto stored = std::ranges::find(fakes.library.books, id, &model::BookSummary::id);
      const bool is_edited = editor && editor->book.peek().id == id;
      // A copy of its own, because the draft holds an optional and compare() wants the address of
      // a string.
      const std::string publisher = is_edited ? editor->draft.peek().publisher.value_or("") : "";
      if (stored == fakes.library.books.end()) {
        // For a book that is gone, typed text can only live in its open form.
        EXPECT_TRUE(is_edited || (!truth.typed_title && !truth.typed_publisher)) << "typed for a book that is gone";
        continue;
      }
      compare(stored->metadata.title, truth.title, truth.typed_title,
              is_edited ? &editor->draft.peek().title : nullptr);
      compare(stored->metadata.publisher.value_or(""), truth.publisher, truth.typed_publisher,
              is_edited ? &publisher : nullptr);
    }
    for (const auto& [id, tag] : tags) {
      const auto stored = std::ranges::find(fakes.library.books, id, &model::BookSummary::id);
      EXPECT_TRUE(stored == fakes.library.books.end() || std::ranges::count(stored->metadata.tags, tag)) << tag;
    }
  }
  void forget(const core::Id& book) { truth[book].typed_title = truth[book].typed_publisher = std::nullopt; }

  void answerAlerts() {
    for (int answers = 0; window.hasSheet(); ++answers) {
      // An answer may lead to another alert, but a chain of more than three counts as endless.
      ASSERT_LT(answers, 3) << "an alert comes back for ever\n" << window.sheet().dump();
      const bool asks = window.sheet().has("Keep Editing"), discards = asks && any(2);
      // Must come before the press, while unsavedEdits still names the book whose text is thrown
      // away.
      if (discards) forget(library.editing.unsavedEdits.peek()->id);
      window.sheet().press(!asks ? "OK" : discards ? "Discard Changes" : "Keep Editing");
      rest();
    }
  }

  model::BookSummary& somewhere() {  // mostly where the reader is
    std::vector<model::BookSummary>& books = fakes.library.books;
    const auto editor = library.editing.editor.peek();
    const auto edited =
        editor ? std::ranges::find(books, editor->book.peek().id, &model::BookSummary::id) : books.end();
    // Picks the edited book two times out of three if it is still stored, as that is where the
    // writes collide.
    return edited != books.end() && any(3) ? *edited : books[any(books.size())];
  }
  void release() {
    fakes.library.release("updateMetadata");
    // Looks up the editor anew each time, since it can be replaced or closed while the loop runs.
    loop.until([&] { return !library.editing.editor.peek() || !library.editing.editor.peek()->isSaving.peek(); });
  }

  // Draws one of fourteen cases, the more frequent ones having several numbers. Typing returns
  // without a rest, so the next step can strike before any timer has run.
  void step() {
    std::vector<model::BookSummary>& books = fakes.library.books;
    const auto editor = library.editing.editor.peek();
    const SidebarItem places[] = {{},
                                  {SidebarItem::author, "Ann Lee"},
                                  {SidebarItem::tag, "sea"},
                                  {SidebarItem::series, "River Saga"},
                                  {SidebarItem::suggestions}};
    const core::CoreError full{.category = core::ErrorCategory::internal, .message = "The disk is full."};
    switch (any(14)) {
      case 0:
      case 1:
      case 2:
        if (!editor) break;
        if (any(3)) {
          truth[editor->book.peek().id].typed_title = any(6) ? word("mine ") : "";  // which cannot be saved
          type(*truth[editor->book.peek().id].typed_title);
        } else {
          const std::string text = word("my press ");
          truth[editor->book.peek().id].typed_publisher = text;
          editor->draft.edit([&](model::MetadataInput& draft) { draft.publisher = text; });
        }
        return;  // goes on at once
      case 3: library.browse.query = std::vector<std::string>{"", "", "light", "mine", "zzz"}[any(5)]; break;
      case 4: library.navigation.selection = places[any(5)]; break;
      case 5:
      case 6:
      case 11:
        if (const auto& listed = library.browse.books.peek(); !listed.empty()) {
          Ids chosen;
          // Seven times in eight i starts at 1 and one book is picked. Otherwise it starts at 0, 1
          // or 2, for two picks, one or none.
          for (std::size_t i = any(8) ? 1 : any(3); i < 2; ++i) chosen.insert(listed[any(listed.size())].id.text());
          library.browse.selectedBooks = chosen;
        }
        break;
      case 7:
      case 8: {
        // Has to come before the other device writes: typed text that was already stored would be
        // overwritten unseen, and would later look lost.
        check();  // what was stored until now
        model::BookSummary& book = somewhere();
        if (any(2)) book.metadata.title = truth[book.id].title = word("theirs ");
        if (any(2)) book.metadata.publisher = truth[book.id].publisher = word("their press ");
        if (any(2)) tags.emplace(book.id, book.metadata.tags.emplace_back(word("tag ")));
        if (any(2)) library.reload();
        break;
      }
      case 9:
        // An error set here stays until this case is drawn again and clears it, so saves can fail
        // over many steps.
        for (const char* method : {"updateMetadata", "replaceTags"})
          if (any(2))
            fakes.library.errors[method] = full;
          else
            fakes.library.errors.erase(method);
        break;
      case 10:
        // Stops deleting below five books, so somewhere() has one to choose from.
        if (books.size() < 5) break;
        if (const core::Id gone = somewhere().id; any(2)) {
          library.edits.requestDelete({gone});
          // If the deletion is undone, the typed text has to return with the book; if not, it goes
          // with it. The deletion from elsewhere below forgets nothing, so there the form must
          // keep the text.
          if (any(2))
            rest(), library.toasts.performAction();
          else
            forget(gone);
        } else {
          books.erase(std::ranges::find(books, gone, &model::BookSummary::id));
          library.reload();
        }
        break;
      default:
        if (any(2)) library.editing.save();
        // The hold can outlast this step, so typing, deletions and selections also happen during a
        // save.
        if (any(2)) fakes.library.hold("updateMetadata");
        if (any(2)) release();
    }
    rest();
  }
};

TEST_F(Restless, NothingTypedIsLostAndNoOtherDeviceOverwritten) {
  // Adds fifty copies under the ids 10 to 59, so that many steps with deletions still find enough
  // books.
  for (int number = 10; number < 60; ++number) {
    model::BookSummary book = fakes.library.books[std::size_t(number) % 3];
    book.id = fakes::id(number);
    fakes.library.books.push_back(book);
  }
  for (const model::BookSummary& book : fakes.library.books)
    truth[book.id] = {book.metadata.title, book.metadata.publisher.value_or("")};
  library.reload();
  rest();
  for (int round = 0; round < 3; ++round) {
    // Stops at the first failure, so that the trace names the step where it went wrong.
    for (int i = 0; i < 150 && !HasFailure(); ++i) {
      SCOPED_TRACE("round " + std::to_string(round) + ", step " + std::to_string(i));
      step();
      answerAlerts();
      check();
    }
    release();
  }
}

}  // namespace app
