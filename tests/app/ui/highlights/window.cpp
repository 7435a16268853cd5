/*
 * Presses, types and reads in a laid-out library window over the fake services, checking both what
 * the reader sees and what reaches the store. A test acts through the page or the model, lets the
 * window settle with rest(), and then looks at the page, at `stored` or at the number of requests.
 * Errors put into the fake make a method fail until they are cleared, and held methods keep their
 * answers back until released, which lets a test act in the middle of an import. A second AppModel
 * on the same clients plays the next start of the program.
 */
#include "app/ui/highlights/files.h"
#include "app/ui/highlights/review_model.h"
#include "app/ui/library/drafts.h"
#include "core/base/files.h"
#include "tests/app/ui/highlights/marked.h"
#include "tests/support/folder.h"
#include "tests/support/repeated.h"

namespace app {
namespace {

// Starts at the list of all highlights. The page is a member, so it is built after the base has
// filled and loaded the library.
struct HighlightsWindow : Marked {
  Probe page{LibraryWindow{root}, {1400, 1000}};
  HighlightFiles& files = library.get<HighlightFiles>();
  const support::Folder folder;

  void rest() { settle(page); }
  void go(SidebarItem item) { library.navigation.goTo(std::move(item)), rest(); }
  // Sets the selection in the model instead of clicking a row; settling then swaps the detail,
  // which is the moment when typed notes and tags are stored.
  void select(int number) { model.selectedID = mark(number).text(), rest(); }
  // The path must be in place before the press, since the desktop fake hands it out as the chosen
  // file. Does not wait for the import to end.
  void import(const std::string& name) {
    computer.desktop.files = {folder / name};
    page.press("Import File…");
  }
  // Runs the loop until an error is there, as settling the page alone may come before the failure.
  // The text is read before OK closes the sheet.
  std::string alert() {
    loop.until([&] { return bool(model.lastError); });
    rest();
    const std::string text = page.sheet().text();
    page.sheet().press("OK");
    return text;
  }
  HighlightsWindow() { go(highlightsItem({})); }
};

}  // namespace

TEST_F(HighlightsWindow, ANoteIsStoredWhenItsDetailGoesOrComesBackWithIt) {
  select(1);
  page.type("highlight-note", " First ");
  select(2);
  EXPECT_EQ(stored[0].note, "First");

  // The note cannot be stored when its detail goes, so the reader gets an alert and finds the text
  // in the field on return.
  fakes.library.errors["setHighlightNote"] = full;
  page.type("highlight-note", "Second");
  select(1);
  EXPECT_TRUE(alert().contains(full.message));
  select(2);
  EXPECT_EQ(page.find("highlight-note").value, "Second");

  // With the store still failing, signing out has to ask about the unsaved note. Once the errors
  // are cleared the same sign-out stores it and needs no answer.
  root.signOut();
  rest();
  EXPECT_TRUE(page.sheet().text().contains("“Second”"));
  page.sheet().press("Keep Editing");
  rest();
  ASSERT_TRUE(root.shownLibrary());
  fakes.library.errors.clear();
  root.signOut();
  rest();
  EXPECT_FALSE(root.shownLibrary());
  EXPECT_EQ(stored[1].note, "Second");
}

TEST_F(HighlightsWindow, APassageThatWasBeingCopiedWhenTheProgramEndedIsThereAgain) {
  model.adding = true;
  model.draft = {.text = "It was a bright cold day", .note = "Ask Ann", .book = fakes::id(2)};
  // A draft is kept only after this pause in typing, so the next start would find nothing without
  // the wait.
  computer.wait(DraftKeeper::pause), rest();
  AppModel next(fakes.clients(), computer.surroundings());
  HighlightsModel& after = next.library.peek()->get<HighlightsModel>();
  // Opening the sheet from the page of one book must not put that book into the restored draft,
  // which names another.
  after.scope = HighlightScope{HighlightScope::book, book(1)};
  after.adding = true;
  EXPECT_EQ(after.draft, model.draft.peek());
  // Closing the sheet gives the draft up, and the kept copy has to go with it.
  after.adding = false;
  computer.wait(DraftKeeper::pause), rest();
  EXPECT_TRUE(fakes.drafts.kept.empty());
}

TEST_F(HighlightsWindow, ANoteThatWasBeingTypedWhenTheProgramEndedIsStoredAtTheNextStart) {
  select(1);
  page.type("highlight-note", "Half a thou");
  computer.wait(DraftKeeper::pause), rest();
  // So far the text is in the kept draft alone, as if the program had ended before the detail
  // went.
  EXPECT_EQ(stored[0].note, std::nullopt);
  stored[0].note = "Ask Ann";  // on another computer
  AppModel next(fakes.clients(), computer.surroundings());
  // Getting the model is enough to make it take up the kept note; no view of it is needed.
  next.library.peek()->get<HighlightsModel>();
  computer.wait(DraftKeeper::pause), rest();
  // Neither text is lost: the typed one comes first, then a blank line and the note found in the
  // store.
  EXPECT_EQ(stored[0].note, "Half a thou\n\nAsk Ann");
  EXPECT_TRUE(fakes.drafts.kept.empty());
}

TEST_F(HighlightsWindow, ANoteKeepsItsLastBlankForWhoGoesOnAfterALookIntoTheBook) {
  select(1);
  page.type("highlight-note", "So ").press("Save Note");
  rest();
  // The stored note is trimmed while the field keeps its blank, so typing can go on after "So "
  // without the words running together.
  EXPECT_EQ(stored[0].note, "So");
  EXPECT_EQ(page.find("highlight-note").value, "So ");
  select(2);
  EXPECT_EQ(page.find("highlight-note").value, "");
}

TEST_F(HighlightsWindow, SaysThatAHighlightWasAddedWhereTheListLacksIt) {
  const auto add = [&] {
    page.press("Add Highlight").sheet().type("Quote", "Brand new").press("Add");
    rest(), rest();
    return page.text().contains("Your highlight was added.");
  };
  // In the list of all highlights the new one appears and is selected, so no message is needed.
  // Among the favourites it is missing, as it has no star, and the message takes its place.
  EXPECT_FALSE(add());
  EXPECT_EQ(model.selected()->text, "Brand new");
  go(highlightsItem({HighlightScope::favourites}));
  EXPECT_TRUE(add());
}

TEST_F(HighlightsWindow, WhatASearchFindsIsReadFromItsTop) {
  // Of these 200 texts, "tale 2" matches the hundred from 200 to 299. The list is scrolled far
  // down first, so tale 200 is in sight only if the search brings the list back to its top.
  for (int number = 100; number < 300; ++number)
    stored.push_back({.id = mark(number), .source = "reader", .text = "tale " + std::to_string(number)});
  model.reload();
  rest();
  page.scroll("highlights-list", 3'000).type("Search", "tale 2");
  computer.wait(std::chrono::seconds(1));
  rest();
  EXPECT_TRUE(page.has("tale 200, Unknown book, Not linked to a book")) << page.dump();
  page.key("Down");
  EXPECT_EQ(*model.selectedID, mark(200).text()) << "many buttons stand between the field and the list";
}

TEST_F(HighlightsWindow, ATagThatWasTypedIsStoredWhenItsDetailGoes) {
  select(1);
  // The tag is typed but not confirmed. Leaving the detail stores it as one tag, blank included,
  // and the field is empty for the next highlight.
  page.type("highlight-add-tag", "to cite");
  select(2);
  EXPECT_EQ(stored[0].tags, std::vector<std::string>{"to cite"});
  EXPECT_EQ(page.find("highlight-add-tag").value, "");
}

TEST_F(HighlightsWindow, TheNoteStandsInSightBelowALongPassage) {
  // A low window and some 330 characters of passage; the field's lower edge must still lie above
  // the window's.
  page.resize(1100, 760);
  stored[0].text = support::repeated(8, "The lamps were lit before the rain came. ");
  model.reload();
  select(1);
  EXPECT_LT(page.find("highlight-note").place.bottom(), 760);
}

TEST_F(HighlightsWindow, WhatAnotherComputerWroteJoinsANoteThatIsBeingTyped) {
  select(1);
  page.type("highlight-note", "Good");
  // Changed in the store while the field holds unsaved text; the reload must join the two in the
  // field. Leaving then stores the joined text once, without adding the other note again.
  stored[0].note = "Ask Ann";
  model.reload();
  rest();
  EXPECT_EQ(page.find("highlight-note").value, "Good\n\nAsk Ann");
  select(2);
  EXPECT_EQ(stored[0].note, "Good\n\nAsk Ann");
}

TEST_F(HighlightsWindow, TheAddSheetClosesOnlyWhenItsHighlightIsStored) {
  go(highlightsItem({HighlightScope::book, book(2)}));
  // A refused highlight leaves the sheet open with the reason in it, so the quote can be sent
  // again without retyping.
  fakes.library.errors["createHighlight"] = full;
  page.press("Add Highlight").sheet().type("Quote", "By hand").press("Add");
  rest();
  EXPECT_TRUE(page.sheet().text().contains(full.message));
  fakes.library.errors.clear();
  page.sheet().press("Add");
  // A second add while the first is on its way must not store the quote twice, hence six
  // highlights and not seven.
  model.add();
  rest();
  EXPECT_FALSE(page.hasSheet());
  ASSERT_EQ(stored.size(), 6u);
  // The book was never chosen in the sheet; it comes from the book whose highlights are listed.
  EXPECT_EQ(stored[5].book_id, fakes::id(2));
  EXPECT_EQ(page.find("highlight-passage").label, "By hand");
}

TEST_F(HighlightsWindow, AnEmptyListOffersToTakeItsFiltersAwayOnlyWhenItHasSome) {
  go(highlightsItem({HighlightScope::favourites}));
  EXPECT_TRUE(page.has("No highlights here"));
  // The favourites are a place and not a filter, so there is nothing to take away; a search or a
  // colour is one.
  EXPECT_FALSE(page.has("Show All"));
  page.type("Search", "whale");
  rest();
  EXPECT_TRUE(page.has("No Results for “whale”"));
  page.type("Search", "");
  go(highlightsItem({}));
  model.colour = "purple";
  rest();
  page.press("Show All");
  // Checked before the page settles: the message for an empty list must go at once, not when the
  // full list has been read.
  EXPECT_FALSE(page.has("No highlights here"));  // nor is it heard
  rest();
  EXPECT_EQ(model.items->size(), 5u);
}

TEST_F(HighlightsWindow, OneIsLinkedDeletedAndBroughtBack) {
  select(5);
  page.press("Link to Book…").sheet().type("Search your library", "winter");
  rest();
  page.sheet().press("Winter Light, Ann Lee and Bo Berg");
  rest();
  EXPECT_EQ(stored[4].book_id, fakes::id(2));
  EXPECT_FALSE(page.has("Not Linked"));

  // select() changes only the model, so the list is pressed to bring the keyboard to it before
  // Delete.
  page.press("highlights-list");
  select(5);
  page.key("Delete");
  rest();
  EXPECT_TRUE(page.has("Select a highlight"));
  page.press("Undo");
  rest();
  EXPECT_EQ(model.items->size(), 5u);
}

TEST_F(HighlightsWindow, ABadFileGetsItsSentenceAndNoRequest) {
  core::write_file(folder / "empty.csv", "");
  core::write_file(folder / "large.csv", "");
  // Grows the file to 64 GiB without writing its content, so it has to be refused by its size
  // before it is read. The suffix is needed because the shift does not fit into a 32-bit int.
  resize_file(folder / "large.csv", 1ull << 36);
  for (const auto& [name, words] : {std::pair{"empty.csv", "The file is empty."},
                                    {"large.csv", "larger than 10 MB"},
                                    {"gone.csv", "“gone.csv” couldn't be read: No such file"}}) {
    import(name);
    EXPECT_TRUE(alert().contains(words)) << name;
  }
  // All three files are turned down on this computer, before the service hears of an import.
  EXPECT_EQ(fakes.library.asked("startHighlightImport"), 0);

  computer.desktop.files = {folder / "no folder/out.md"};
  page.menu("Export").press("CSV");
  EXPECT_TRUE(alert().contains("“out.md” couldn't be saved"));
}

TEST_F(HighlightsWindow, AnExportWithoutTheNewestChangesSaysSo) {
  // One change is queued and cannot be sent. The export is still written, and the toast warns that
  // the file may lack it.
  fakes.library.errors["sync"] = full;
  fakes.core.pending.queued = 1;
  computer.desktop.files = {folder / "out.md"};
  page.menu("Export").press("Markdown (Obsidian)");
  loop.until([&] { return exists(folder / "out.md"); });
  EXPECT_TRUE(core::read_file(folder / "out.md", 1000).contains("passage 5"));
  EXPECT_TRUE(library.toasts.current->message.contains("may be missing from this file"));
}

TEST_F(HighlightsWindow, AnExportDuringAnImportEndsNeither) {
  core::write_file(folder / "in.csv", "brought");
  // Keeps the imports unfinished until release(), so that the export runs while they are under way
  // and must not reset their progress.
  fakes.library.hold("waitForHighlightImport");
  import("in.csv");
  loop.until([&] { return fakes.library.asked("waitForHighlightImport") == 1; });
  computer.desktop.files = {folder / "out.md"};
  page.menu("Export").press("Markdown (Obsidian)");
  loop.run_steps();
  files.importFile(folder / "in.csv");  // the end of the first leaves this one's state alone
  loop.until([&] { return fakes.library.asked("waitForHighlightImport") == 2; });
  rest();
  EXPECT_TRUE(core::read_file(folder / "out.md", 1000).contains("passage 5"));
  EXPECT_TRUE(files.isImporting);
  EXPECT_TRUE(page.has("Importing… 1 of 1 rows"));
  fakes.library.release("waitForHighlightImport");
  loop.until([&] { return !files.isImporting; });
  rest();
  EXPECT_TRUE(page.has("1 new, 0 updated, 0 unchanged · 1 not matched to a book"));
  EXPECT_EQ(model.items->back().text, "brought");
}

TEST_F(HighlightsWindow, AfterASignOutNothingComesOfAnImportOrExport) {
  core::write_file(folder / "in.csv", "brought");
  // Both requests are left open across the sign-out and answered only after it.
  for (const char* method : {"startHighlightImport", "exportHighlights"}) fakes.library.hold(method);
  import("in.csv");
  loop.until([&] { return fakes.library.asked("startHighlightImport") == 1; });
  computer.desktop.files = {folder / "out.md"};
  page.menu("Export").press("JSON");
  rest();
  // Holding the library also keeps `files` valid, which is still read below after the root has let
  // go of it.
  const auto old = root.library.peek();  // as its window may hold it
  root.signOut();
  rest();
  for (const char* method : {"startHighlightImport", "exportHighlights"}) fakes.library.release(method);
  loop.until([&] { return !files.isImporting && !files.isExporting; });
  // The import ends after its first answer instead of going on to wait for the result, and the
  // export writes nothing.
  EXPECT_EQ(fakes.library.asked("waitForHighlightImport"), 0);
  EXPECT_EQ(computer.desktop.files.size(), 1u);
  EXPECT_FALSE(exists(folder / "out.md"));
}

TEST_F(HighlightsWindow, TheReviewTakesOneChoiceForACardAndSaysWhatFailed) {
  openLink(library, "quarrendel://review");
  rest();
  // Two keys without a rest between them: the 3 answers the first card, and the 1 must not fall on
  // the next card before it is shown.
  page.key("3").key("1");
  rest();
  EXPECT_EQ(fakes.highlights.reviewed,
            (std::map<core::Id, model::ReviewChoice>{{mark(1), model::ReviewChoice::more_often}}));
  EXPECT_TRUE(page.find("passage 2").live);  // the next one is read out

  fakes.library.errors["chooseReview"] = fakes.library.errors["setHighlightNote"] = full;
  page.key("2");
  EXPECT_TRUE(alert().contains(full.message));
  // A refused choice leaves its card in place, so nothing counts as reviewed that was not stored.
  EXPECT_EQ(page.find("review-progress").label, "2 of 5");
  page.menu("review-actions").press("Add Note");
  page.sheet().type("review-note", "Mine").press("Save");
  rest();
  EXPECT_TRUE(page.sheet().text().contains(full.message));
  fakes.library.errors.clear();
  page.sheet().press("Save");
  rest();
  EXPECT_TRUE(page.has("Note: Mine"));

  page.menu("review-actions").press("Skip");
  // Answers cards three to five. With the first card that makes four reviewed, and the second is
  // the one skipped.
  for (const char* key : {"1", "2", "4"}) page.key(key), rest();
  EXPECT_TRUE(page.has("That’s today’s review"));
  EXPECT_TRUE(page.has("You reviewed 4 highlights today and skipped 1. More come back tomorrow."));
  page.press("Check Again");
  rest();
  // The skipped card comes back as the last of the five.
  EXPECT_EQ(page.find("review-progress").label, "5 of 5");
}

TEST_F(HighlightsWindow, TheChoicesOfTheReviewStayInPlaceAndNeverAgainCanBeUndone) {
  stored[0].text = std::string(3000, 'a');
  openLink(library, "quarrendel://review");
  rest();
  // Both buttons must stand where they stood when a card of 3000 characters gives way to a short
  // one, so a second press does not hit another choice.
  const auto places = [&] {
    return std::pair(page.place("Keep the usual schedule"), page.place("Don’t show this again"));
  };
  const auto first = places();
  EXPECT_LE(first.second.bottom(), 1000);
  page.press("Don’t show this again");
  rest();
  EXPECT_TRUE(page.find("passage 2").live);
  EXPECT_EQ(places(), first);
  EXPECT_TRUE(stored[0].review->retired);
  page.press("Keep the usual schedule");  // nothing lies over it
  rest();
  // The second card has been answered meanwhile, yet the toast's action must still bring back the
  // first.
  page.press("toast-action");
  rest();
  EXPECT_FALSE(stored[0].review->retired);
}

TEST_F(HighlightsWindow, ANoteOfTheReviewJoinsWhatAnotherComputerHasWrittenMeanwhile) {
  openLink(library, "quarrendel://review");
  rest();
  page.menu("review-actions").press("Add Note");
  page.sheet().type("review-note", "Mine");
  // No reload follows, so the review cannot know of this note beforehand and has to join the two
  // when it saves.
  stored[0].note = "Theirs";
  page.sheet().press("Save");
  rest();
  EXPECT_EQ(stored[0].note, "Mine\n\nTheirs");
  EXPECT_FALSE(page.hasSheet());
}

TEST_F(HighlightsWindow, TheInspectorAndTheBooksPageLeadToItsHighlights) {
  library.navigation.revealBook(fakes::id(1));
  rest();
  // The inspector shows three of the book's four highlights; Show All lists the four, without
  // passage 5, which has no book.
  EXPECT_TRUE(page.has("passage 3"));
  EXPECT_FALSE(page.has("passage 4"));
  page.press("Show All");
  rest();
  EXPECT_EQ(library.navigation.title(), "The Salt Road");
  EXPECT_EQ(model.items->size(), 4u);

  library.navigation.openBook(fakes::id(1));
  rest();
  page.press("Show all 4 highlights");
  EXPECT_EQ(top(), "");
}

TEST_F(HighlightsWindow, ALongListBuildsOnlyWhatIsInSight) {
  for (int i = 0; i < 5000; ++i)
    stored.push_back({.id = fakes::id(2000 + i),
                      .book_id = fakes::id(2),
                      .text = "more",
                      .location = model::Location{.chapter = std::to_string(i / 2)}});
  // The requests for books stand in for the rows that were built. With 5005 highlights, two to a
  // chapter in the added ones, fewer than 100 may be made.
  const int before = fakes.library.asked("book");
  model.setOrder(HighlightsModel::Order::location);
  rest();
  EXPECT_EQ(model.items->size(), 5005u);
  EXPECT_LT(fakes.library.asked("book") - before, 100);
}

}  // namespace app
