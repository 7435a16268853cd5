/*
 * Follows an import from calibre from the choice of a library to the line that sums it up, mostly
 * by what the window shows. The library is one that the fake calibre names or one picked in the
 * desktop's dialog; progress is fed in by hand, and a prepared report decides the outcome. Holding
 * a call at the library fake keeps an import running, so that stopping, quitting and signing out
 * can be tried in its midst.
 */
#include "app/ui/library/calibre_import.h"

#include "app/ui/library/leave_question.h"
#include "app/ui/social/model.h"
#include "tests/app/ui/screen.h"

namespace app {
namespace {

using interface::CalibreProgress;
using enum interface::CalibreStage;

struct CalibreImport : Screen {
  // Belongs to the first library, so after a sign-out it may be used only while something still
  // holds that library.
  CalibreImportModel& import = library.get<CalibreImportModel>();
  fakes::FakeCalibreClient& calibre = fakes.calibre;
  Probe page{LibraryWindow{root}, {820, 700}};

  // Settles first, so that the label is that of the present state and not of the last drawing.
  std::string said() { return settle(page), page.find("calibre-import-summary").label; }
  void startSlowly() {
    fakes.library.hold("importCalibreLibrary");
    import.start("/books/Calibre Library/", {}, false);
  }
};

TEST_F(CalibreImport, TheEmptyLibraryTakesTheOneThatCalibreNamesElseAsks) {
  fakes.library.books.clear();
  library.reload();
  settle(page);
  calibre.libraries = {{"/books"}, {"/older"}};
  library.get<SocialModel>().me = std::nullopt;  // the import itself tells that ratings need a profile
  // Two presses in a row may start only one import: the list checked below has a single entry for
  // "/books".
  page.press("Import from calibre…").press("Import from calibre…");
  EXPECT_EQ(said(),
            "Added 88 books from calibre. Changes to books that came before aren’t brought. 2 books have no readable "
            "file there.");
  EXPECT_TRUE(computer.desktop.asked.empty());

  // "/older" is still named but isn't imported instead: when the first library can't be read, the
  // dialog opens. No file is set for it yet, which counts as cancelling and adds no import.
  calibre.unreadable = {"/books"};
  page.press("Import from calibre…");  // and cancels the dialog
  settle(page);
  computer.desktop.files = {"/chosen"};
  // Without rated books the last value of the import turns false, as the entry for "/chosen"
  // shows.
  calibre.info.rated = 0;
  page.press("Import from calibre…");
  settle(page);
  const auto columns = calibre.info.read_columns;
  EXPECT_EQ(calibre.imports,
            (std::vector<fakes::FakeCalibreClient::Import>{{"/books", columns, true}, {"/chosen", columns, false}}));

  fakes.library.errors["calibreLibraryInfo"] = {core::ErrorCategory::invalid_input, "That is no library."};
  computer.desktop.files = {"/empty"};
  page.press("Import from calibre…");
  settle(page);
  EXPECT_TRUE(page.sheet().text().contains("That is no library."));
  EXPECT_EQ(calibre.imports.size(), 2);
}

TEST_F(CalibreImport, AsksForAnotherLibraryWhereTheFirstHasNoNewBooks) {
  calibre.libraries = {{"/books"}};
  // Every book that could be imported already has been, so nothing is new in "/books" and the
  // dialog opens, naming the library by the last part of its path.
  calibre.info.imported = calibre.info.importable;
  computer.desktop.files = {"/other"};
  import.importFromCalibre();
  settle(page);
  EXPECT_TRUE(computer.desktop.asked.at(0).contains("“books” has no new books."));
  ASSERT_EQ(calibre.imports.size(), 1);
  EXPECT_EQ(calibre.imports[0].library, "/other");
}

TEST_F(CalibreImport, AsksForAnotherLibraryWhereTheRestOfTheFirstCantBeAdded) {
  calibre.libraries = {{"/books"}};
  // One book is left to import, so "/books" is tried first. The report then says that one book
  // failed, which accounts for the one left, and the next call goes to the dialog instead.
  calibre.info.imported = calibre.info.importable - 1;
  calibre.report = {.skipped = 117, .failed = {{"Emma", "Its file is damaged."}}};
  computer.desktop.files = {"/other"};
  const auto libraryOfNext = [&] {
    import.importFromCalibre();
    settle(page);
    return calibre.imports.back().library;
  };
  EXPECT_EQ(libraryOfNext(), "/books");
  EXPECT_EQ(libraryOfNext(), "/other");
  // Now two books are left and only one is known to fail, so "/books" is worth another try.
  --calibre.info.imported;  // another book is there
  EXPECT_EQ(libraryOfNext(), "/books");
}

TEST_F(CalibreImport, TheBarShowsThatTheLibraryIsLookedAt) {
  calibre.libraries = {{"/books"}};
  // Keeps the look at the library unanswered, so that the second call finds it under way and asks
  // for nothing more. Stopping at this point has to leave no import at all.
  fakes.library.hold("calibreLibraryInfo");
  import.importFromCalibre(), import.importFromCalibre();
  EXPECT_EQ(said(), "Reading your calibre library…");
  EXPECT_EQ(fakes.library.asked("calibreLibraryInfo"), 1);
  page.press("Stop Import");
  EXPECT_TRUE(said().starts_with("Import stopped."));
  EXPECT_TRUE(calibre.imports.empty());
}

TEST_F(CalibreImport, TheBarCountsUntilItIsStopped) {
  startSlowly();
  EXPECT_EQ(said(), "Reading your calibre library…");
  // The path given at the start ends in a slash, and the name shown is still its last folder.
  EXPECT_TRUE(page.has("calibre: Calibre Library"));
  // Uploading names the book in work, one more than are done: 0 of 10 reads "1 of 10". Applying
  // shows the count as it is, and with a total of 0 it falls back to the line for reading.
  const std::pair<CalibreProgress, std::string> steps[] = {{{applying, 0, 0}, "Reading your calibre library…"},
                                                           {{uploading, 0, 10}, "Uploading 1 of 10"},
                                                           {{applying, 7, 7}, "Adding calibre’s details · 7 of 7"},
                                                           {{ratings, 0, 1}, "Bringing your ratings…"},
                                                           {{done, 7, 7}, "Finishing…"},
                                                           {{uploading, 4, 10, "Emma"}, "Uploading 5 of 10 · Emma"}};
  for (const auto& [progress, line] : steps) {
    calibre.on_progress(progress);
    EXPECT_EQ(said(), line);
  }
  // Comes from the last step, 4 done of 10, although the line already speaks of the fifth book.
  EXPECT_EQ(import.fraction(), 0.4);
  import.dismiss(), import.importFromCalibre(), import.start("/other", {}, false);
  // The one import is that of startSlowly: while it runs, dismissing and both ways of starting
  // another do nothing.
  EXPECT_EQ(calibre.imports.size(), 1);

  const int syncs = fakes.library.asked("sync");
  page.press("Stop Import");
  calibre.on_progress({uploading, 5, 10});  // late
  EXPECT_EQ(said(), "Import stopped. Books already added stay; import again to continue.");
  EXPECT_EQ(fakes.library.asked("sync"), syncs + 1);  // fetches those books
  page.press("Dismiss");
  EXPECT_FALSE(page.has("calibre-import-bar"));
}

TEST_F(CalibreImport, TheEndIsToldWithWhatIsMissing) {
  // Added and matched books are told as one number, so 2 and 1 give "Added 3 books". Skipped books
  // with nothing added give "Everything was already here", and a count of zero leaves its sentence
  // out, except for the added books.
  const std::pair<interface::CalibreImportReport, std::string> ends[] = {
      {{}, "Added 0 books from calibre."},
      {{.no_file = 40}, "Added 0 books from calibre. 40 books have no readable file there."},
      {{.skipped = 3}, "Everything was already here. Changes to books that came before aren’t brought."},
      {{.matched = 1, .skipped = 3, .ratings_added = 1, .ratings_note = "A note."},
       "Added 1 book from calibre. Changes to books that came before aren’t brought. 1 rating, private. A note."},
      {{.added = 2,
        .matched = 1,
        .failed{120, {"Emma", "Its file is missing."}},
        .marked_read = 1,
        .ratings_added = 5,
        .ratings_waiting = 2},
       "Added 3 books from calibre. 1 book on your Read shelf. 5 ratings, private. 2 more ratings will fit within the "
       "hour: import again then. 120 books couldn’t be added."}};
  for (const auto& [report, line] : ends) {
    calibre.report = report;
    import.start("/books", {}, true);
    EXPECT_EQ(said(), line);
    EXPECT_EQ(page.has("What couldn’t be added"), !report.failed.empty());
  }
  page.press("What couldn’t be added").wait(std::chrono::seconds(1));
  // All 120 failures are counted in the line, but the opened list shows 50 of them, and the bar
  // keeps a limited height.
  EXPECT_EQ(page.all("Emma: Its file is missing.").size(), 50);
  EXPECT_LT(page.place("calibre-import-bar").h, 350);

  fakes.library.errors["importCalibreLibrary"] = {core::ErrorCategory::invalid_input, "Your storage is full."};
  import.start("/books", {}, true);
  EXPECT_EQ(said(), "Your storage is full.");
}

TEST_F(CalibreImport, WhoWantsToLeaveLeavesOnceItHasEnded) {
  startSlowly();
  // Stays empty until quit has answered, which tells "not yet" from "no". Nobody presses anything
  // in the sheet: the end of the import is enough to let the reader leave.
  std::optional<bool> left;
  root.quit([&](bool mayLeave) { left = mayLeave; });
  settle(page);
  EXPECT_TRUE(page.sheet().text().contains("Books are still being added"));
  fakes.library.release("importCalibreLibrary");
  loop.until([&] { return !import.isRunning(); });
  computer.wait(LibraryModel::sendTime);
  EXPECT_EQ(left, true);
}

TEST_F(CalibreImport, SigningOutEndsItAndTheNextReaderSeesNothingOfIt) {
  startSlowly();
  const auto kept = root.library.peek();  // as by a window that is not drawn yet
  root.signOut();
  ASSERT_TRUE(root.library.peek()) << "it asks first";
  library.get<LeaveQuestion>().answer(true);
  settle(page);
  ASSERT_FALSE(root.library.peek());
  EXPECT_FALSE(import.isRunning());
  root.signedIn();
  // Progress and start both reach the old model, which lives on only through kept. The late title
  // must not show in the new window, and a start after the account's end is ignored, so the count
  // stays at 1.
  calibre.on_progress({uploading, 1, 10, "Her Diary"});
  import.start("/books", {}, false);
  settle(page);
  EXPECT_EQ(calibre.imports.size(), 1);
  EXPECT_FALSE(page.has("calibre-import-bar"));
}

}  // namespace
}  // namespace app
