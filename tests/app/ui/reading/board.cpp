/*
 * Tests the reading board in a whole window on fakes: cards that move by mouse, key and menu, the
 * prompts and notices around them, and when the board is read again. A change shows on screen
 * first and is settled by the answer, so tests look once right after an action and again after
 * `rest()`. Where a fake is changed directly, `changed()` or a reload tells the program. The last
 * test mixes these steps at random and compares the screen with the store.
 */
#include <random>

#include "app/ui/library/drags.h"
#include "app/ui/reader/model.h"
#include "app/ui/reading/year_model.h"
#include "tests/app/ui/reading/window.h"
#include "tests/support/seed.h"

using namespace app;
using namespace std::chrono_literals;

namespace {

// Starts on the board. `stored()` looks into the fake library and `shown()` at the columns, so
// that the two can be compared while a change is under way.
struct Board : Window {
  ReadingBoardModel& board = library.get<ReadingBoardModel>();
  const std::string road = "The Salt Road by Ann Lee";

  Board() { go({boardKind}); }
  // A book without an entry gets an empty one by this lookup and so counts as having no status.
  std::optional<model::Shelf> stored(int book) { return fakes.library.reading[fakes::id(book)].status; }
  std::optional<model::Shelf> shown(int book) {
    for (const model::BoardColumn& column : *board.columns)
      if (std::ranges::count(column.cards, fakes::id(book), &model::BoardCard::id)) return column.status;
    // Empty is also the answer for a card in the column without a status, so the failure has to be
    // recorded to tell the two apart.
    ADD_FAILURE() << "it stands nowhere";
    return {};
  }
  void prompt(int book, const char* device = "Kobo") {
    fakes.reading.prompts.push_back({fakes::id(book), "Book " + std::to_string(book), device, "Mark it as read?"});
  }
};

TEST_F(Board, ACardStandsInItsNewColumnBeforeTheAnswerAndGoesBackWithAFailure) {
  window.drag(road, "column-read");
  // Looked at before `rest()`: the card has moved though no answer was awaited.
  EXPECT_EQ(shown(1), model::Shelf::read);
  rest();
  EXPECT_EQ(stored(1), model::Shelf::read);

  // Both moves look the same at first; here the answer is a failure, and the card returns to the
  // column of the last move that succeeded.
  fakes.library.errors["setReadingStatusUndoable"] = full;
  window.contextMenu(road).menu("Move to").press("Want to Read");
  EXPECT_EQ(shown(1), model::Shelf::want_to_read);
  rest();
  EXPECT_EQ(shown(1), model::Shelf::read);
  computer.wait(6s);  // until the move before can't be undone any more
  rest();
  EXPECT_TRUE(window.text().contains("Couldn't change the reading status."));
}

TEST_F(Board, KeysCarryACardOverTheBoardAndAClearedStatusComesBack) {
  // Right alone leaves the card where it is; with Ctrl it carries the card on.
  window.press(road).key("Right");
  EXPECT_EQ(shown(1), model::Shelf::reading);
  // The fourth press finds the card in the last column already and changes nothing. The undo
  // therefore takes back the third one, which had cleared the status, and the card returns to
  // `abandoned`.
  for (const auto& status : {std::optional(model::Shelf::read), {model::Shelf::abandoned}, {}, {}}) {
    window.key("Ctrl+Right");
    rest();
    EXPECT_EQ(stored(1), status);
  }
  window.press("toast-action");
  rest();
  EXPECT_EQ(shown(1), model::Shelf::abandoned);
}

TEST_F(Board, ItBeginsWhereBooksStand) {
  for (auto& [book, state] : fakes.library.reading) state.status = {};
  // The board is left and entered again, so that it chooses anew where to begin. With every status
  // cleared, the books all stand in the last column, which must be within the 900 points.
  go({}), window.resize(900, 700), go({boardKind});
  EXPECT_LE(window.place("column-none").right(), 900);
  window.drag(road, "column-abandoned"), rest();
  EXPECT_LE(window.place("column-none").right(), 900);

  go({}), library.navigation.openBook(fakes::id(1)), rest();  // where the board is not read
  library.edits.setReadingStatus(fakes::id(1), model::Shelf::reading);
  go({boardKind});
  EXPECT_GT(window.place("column-reading").x, 220) << "behind the sidebar";
  EXPECT_LE(window.place("column-reading").right(), 900);
}

TEST_F(Board, ItsSearchLeavesWhatHasAllWords) {
  // The words may stand in another order than in the title and the author's name.
  window.type("Search", "lee salt");
  rest();
  EXPECT_TRUE(window.has(road) && !window.text().contains("Winter"));
  // A column in which nothing is found goes while a search is on.
  EXPECT_FALSE(window.has("column-abandoned"));
  window.contextMenu(road).menu("Move to").press("Read");  // the card that is in sight, not the one that stood there
  EXPECT_EQ(shown(1), model::Shelf::read);

  // Ctrl+A selects the old words, so that the typing replaces them.
  window.key("Ctrl+F").key("Ctrl+A").type("Search", "tag:sea");
  rest();
  window.press("Search Your Library");
  rest();
  EXPECT_EQ(*library.browse.query, "tag:sea");
  EXPECT_TRUE(window.text().contains("The Salt Road"));
  // Coming back from the library, the board has dropped its search and shows all columns again.
  go({boardKind});
  EXPECT_TRUE(window.has("column-abandoned") && window.text().contains("Winter"));
}

TEST_F(Board, ItsOptionsTellOfTheYearAndChangeItsGoal) {
  // The year is taken from the model and not written here, so that the goal is set for the year
  // that the sheet shows.
  const int year = ReadingYearModel(library).shownYear;
  fakes.reading_year.years[year] = {
      .goal = 30, .pace = {model::GoalPace::behind, 4}, .finished = {{.title = "Winter"}}};
  window.press("Reading Options").menu().press("Reading Goal…");
  rest();
  EXPECT_TRUE(window.sheet().has("1 book read so far · 4 books behind schedule"));
  // One step of the field is one book: 30 becomes 31.
  window.sheet().act("goal", "raise").press("Save");
  rest();
  EXPECT_EQ(fakes.reading_year.years[year].goal, 31);

  // Away from the board first, so that the link has to lead there as well as open the sheet.
  go({});
  openLink(library, "quarrendel://goal");  // from the desktop's widget
  rest();
  EXPECT_EQ(library.navigation.selection->kind, boardKind);
  EXPECT_TRUE(window.sheet().has("1 book read so far · 4 books behind schedule"));
  openLink(library, "quarrendel://books/" + book(1));
  rest();
  EXPECT_FALSE(board.goal.peek()) << "it would lie over the book";
  EXPECT_EQ(top(), "book/" + book(1));
}

TEST_F(Board, TextFromAnotherProgramChangesNoStatusAndNoShelf) {
  fakes.custom_shelves.shelves = {{.name = "Sea"}};
  changed();
  // The targets must be in sight, or the drops could fail for want of them and prove nothing.
  ASSERT_TRUE(window.has("column-read") && window.has("Sea"));
  EXPECT_ANY_THROW(window.drop("column-read", {.type = "text", .text = book(1)}));  // nobody takes it
  EXPECT_ANY_THROW(window.drop("Sea", {.type = "text", .text = book(1)}));
  EXPECT_ANY_THROW(window.drop("Sea", {.type = workDrag, .text = book(101)}));
  rest();
  // Throwing is not enough: no request may have gone out either.
  EXPECT_EQ(fakes.library.asked("setReadingStatusUndoable") + fakes.library.asked("setCollection"), 0);
}

TEST_F(Board, IsReadOnlyWhileItOrItsRailIsInSight) {
  // Counts how often the board was asked for during one edit, so that what was read before the
  // call plays no part.
  const auto readsAfterAnEdit = [&] {
    const int before = fakes.library.asked("readingBoard");
    library.edits.setReadingStatus(fakes::id(3), model::Shelf::reading);
    changed();
    return fakes.library.asked("readingBoard") > before;
  };
  EXPECT_TRUE(readsAfterAnEdit());
  window.doublePress(road);
  rest();
  EXPECT_EQ(top(), "book/" + book(1));
  EXPECT_FALSE(readsAfterAnEdit());
  go({SidebarItem::tag, "sea"});
  EXPECT_FALSE(readsAfterAnEdit());
  // The start page has the rail, so an edit makes the board be read again; under a book or on a
  // tag's shelf it waits.
  go({});
  EXPECT_TRUE(readsAfterAnEdit());
  window.press("View all Currently Reading");
  EXPECT_EQ(library.navigation.selection->kind, boardKind);
}

TEST_F(Board, AFailedLoadKeepsTheCardsUnderABanner) {
  // The cards of the last good load stay, and the banner leaves with the next one that succeeds.
  fakes.library.errors["readingBoard"] = full;
  changed();
  EXPECT_TRUE(window.has(full.message));
  EXPECT_TRUE(window.has(road));
  fakes.library.errors.clear();
  changed();
  EXPECT_FALSE(window.has(full.message));
}

TEST_F(Board, FinishedBooksAreAskedAboutAndAFailureStopsNoneOfTheOthers) {
  prompt(9), prompt(1), prompt(3);  // the first is gone
  changed();
  // Book 9 fails first, yet 1 and 3 must still be marked. Its prompt remains and keeps the sheet
  // open until it is dismissed.
  window.press("Review…").sheet().press("Mark All as Read");
  rest();
  EXPECT_TRUE(window.text().contains("Couldn't mark “Book 9” as read."));
  fakes.reading.dismissMarkReadPrompt(fakes::id(9));
  changed();
  EXPECT_FALSE(window.hasSheet());
  EXPECT_EQ(shown(1), model::Shelf::read);
  EXPECT_EQ(shown(3), model::Shelf::read);

  prompt(2);
  changed();
  window.press("Not Now");
  EXPECT_TRUE(fakes.reading.prompts.empty());
}

TEST_F(Board, SummariesOfPrompts) {
  // One prompt needs no summary. Several name the device while it is the same for all of them, and
  // speak of "your readers" once they differ.
  prompt(1);
  EXPECT_EQ(promptSummary(fakes.reading.prompts), std::nullopt);
  prompt(2);
  EXPECT_EQ(promptSummary(fakes.reading.prompts), "2 books reached the end on Kobo. Mark them as read?");
  prompt(3, "Kindle");
  EXPECT_EQ(promptSummary(fakes.reading.prompts), "3 books reached the end on your readers. Mark them as read?");
}

TEST_F(Board, AnAutomaticChangeStandsAboveOtherToastsForATimeOfItsOwn) {
  go({SidebarItem::tag, "sea"});
  const auto moved = [](int id, int book, const char* title) {
    return model::ReadingAutoChange{.id = fakes::id(id),
                                    .book_id = fakes::id(book),
                                    .title = title,
                                    .to_status = model::Shelf::reading,
                                    .device_name = "Kobo"};
  };
  const std::string first = "Moved “Road” to Currently Reading — Kobo",
                    second = "Moved “Sea” to Currently Reading — Kobo";
  fakes.reading.auto_changes = {moved(50, 1, "Road")};
  changed();
  computer.wait(8s);
  fakes.reading.auto_changes.push_back(moved(51, 2, "Sea"));
  library.toasts.info("Something else", "else");
  changed();
  window.wait(1s);
  // The newer change lies over the older one and more than 30 points above the ordinary toast.
  EXPECT_LT(window.place(second).y + 30, window.place("Something else").y);
  // The first change was told 17 seconds ago by now. It is covered by the second, which is the one
  // that Undo takes back, and it must come into sight again after that; 10 seconds later nothing
  // is left.
  computer.wait(9s);
  window.press("Undo");
  rest();
  EXPECT_EQ(stored(2), std::nullopt);
  EXPECT_TRUE(window.has(first));
  computer.wait(10s);
  EXPECT_TRUE(fakes.reading.auto_changes.empty());

  // While the book is open in its reader, the board's window keeps quiet about it; the message
  // comes when the reader closes.
  const auto reader = library.reader(fakes::id(1));
  rest();
  fakes.reading.auto_changes = {moved(52, 1, "Road")};
  changed();
  EXPECT_FALSE(window.has(first)) << "the book's own window says it";
  reader->close(), rest();
  EXPECT_TRUE(window.has(first));

  // 300 changes at once. They have to be gone within 30 seconds, which they could not be if each
  // stood for seconds after the other.
  for (int number = 60; number < 360; ++number) fakes.reading.auto_changes.push_back(moved(number, 1, "Road"));
  changed();
  for (int i = 0; i < 3; ++i) computer.wait(10s);
  EXPECT_TRUE(fakes.reading.auto_changes.empty());
}

TEST_F(Board, ASettingThatIsNotStoredSpringsBack) {
  const char* const item = "Mark as Read When a Reader Reaches the End";
  window.menu("Reading Options").press(item);
  rest();
  EXPECT_TRUE(fakes.reading.marks_read_on_finish);
  // The second press would turn the setting off. Since storing fails, the board's value must be on
  // again, as the fake still has it.
  fakes.library.errors["setAutoMarkReadOnFinish"] = full;
  window.menu("Reading Options").press(item);
  rest();
  EXPECT_TRUE(*board.autoMarkReadOnFinish);
}

TEST_F(Board, TheInspectorShowsAndSetsTheStatus) {
  fakes.library.reading[fakes::id(1)].sources = {{{.percent = 42}, "Kobo Libra"}};
  // The first time can be read and is shown by month; the second is no date and is shown as it
  // stands.
  fakes.reading.timeline = {{"2024-03-05T12:00:00Z", "Started reading"}, {"some day", "Finished"}};
  library.navigation.revealBook(fakes::id(1));
  rest();
  Probe inspector(Inspector{library}, {300, 1400});
  inspector.press("Timeline");
  for (const char* text : {"Kobo Libra", "42%", "March 2024", "some day"})
    EXPECT_TRUE(inspector.text().contains(text)) << text;
  inspector.menu("Status").press("Did Not Finish");
  settle(inspector);
  EXPECT_EQ(inspector.find("Status").value, "Did Not Finish");
}

TEST_F(Board, AgreesWithAPlainMapWhateverCrosses) {
  // The same seed gives the same run, so a failure can be repeated with it.
  std::mt19937 random(support::seed());
  const auto columns = model::reading_columns();
  std::set<std::string> seen;  // failures on screen
  library.toasts.current.react([&] {
    if (const auto& toast = library.toasts.current.peek(); toast && toast->message.starts_with("Couldn't change"))
      seen.insert(toast->id);
  });
  std::size_t failures = 0;

  for (int round = 0; round < 15; ++round) {
    for (int step = 0; step < 12; ++step) {
      // Only three books are used, so that changes often meet on the same one before the earlier
      // answer is in.
      const int number = 1 + random() % 3;
      const auto status = columns[random() % columns.size()].status;
      // 0 to 3 are a change behind the board's back, a run of the loop, a drawing of the window
      // and a toast's action; the other three of seven move a card.
      switch (random() % 7) {
        case 0: fakes.library.reading[fakes::id(number)].status = status, library.reload(); break;
        case 1: loop.run_steps(); break;
        case 2: window.settle(); break;
        case 3:
          if (library.toasts.current.peek()) library.toasts.performAction();
          break;
        default:
          // Both must be read before the move. Setting a status that the card already has is no
          // move and so cannot fail.
          const bool fails = random() % 4 == 0, moves = shown(number) != status;
          const auto before = stored(number);
          if (fails) fakes.library.errors = {{"setReadingStatus", full}, {"setReadingStatusUndoable", full}};
          board.move(fakes::id(number), status);
          // The errors are cleared at once: the fake is asked within `move()`, so only this
          // request meets them.
          fakes.library.errors.clear();
          failures += fails && moves;
          // Even a move that fails shows its new column here, since its answer is handled later;
          // the store has kept the old status.
          ASSERT_EQ(shown(number), status);
          ASSERT_EQ(stored(number), fails || !moves ? before : status);
      }
    }
    rest();
    // Toasts are waited out, so that a round leaves none to the next; the bound ends the loop if
    // one never goes.
    for (int times = 0; times < 1'000 && library.toasts.current.peek(); ++times) computer.wait(6s);
    rest();
    // With all answers in, the screen and the store must agree, whatever order the changes came
    // in.
    for (int number = 1; number <= 3; ++number) ASSERT_EQ(shown(number), stored(number));
    ASSERT_EQ(seen.empty(), failures == 0);  // equal ones are told together
  }
  // The reaction writes into `seen`, which ends with this test, so it has to be taken off.
  library.toasts.current.react({});
}

}  // namespace
