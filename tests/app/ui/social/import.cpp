/*
 * Plays a reading-history import through the library window and the settings window, both on one
 * root, against fakes that stand in for the service, the desktop and the clock. A test first sets
 * the service's files, rows, errors or held calls, then presses controls by their visible names
 * and compares the text shown with the model's state. Live news goes through the fixture's hear(),
 * which only queues it, so a test has to rest or run steps before it looks. A held call stays
 * unanswered until it is released, and that is how the moments in the middle of an import are
 * reached.
 */
#include "app/ui/social/import.h"

#include <random>

#include "app/ui/account/reading_profile.h"
#include "app/ui/library/calibre_import.h"
#include "tests/app/ui/screen.h"
#include "tests/support/seed.h"

namespace app {
namespace {

using namespace std::chrono_literals;
using fakes::id;
using model::ImportOutcome;
using model::ImportState;

// An error set under a method's name stays there until it is cleared, and its message is the text
// the tests look for on the screen.
const core::CoreError outage{core::ErrorCategory::unavailable, "The service is away."};

struct History : Screen {
  fakes::FakeCommunityClient& service = fakes.community;
  ImportModel& import = library.get<ImportModel>();
  // Both windows show the same ImportModel, so a sheet could turn up in either one. Several tests
  // check that the other window stays without it.
  Probe page{LibraryWindow{root}, {1100, 1400}}, settings{SettingsWindow{root}, {560, 1400}};

  History() {
    // The second data row of a.csv has an author and no title, which makes the one row left out.
    // The only column of b.csv is called Name, which is not recognised as a title, so the layout
    // has to be chosen by hand.
    service.files = {{"/a.csv", "title,author\nEmma\n,nobody\nKim"}, {"/b.csv", "Name\nEmma"}};
    service.import_rows = {{.id = id(1),
                            .title = "Emma (Highbury, #1)",
                            .authors = {"Jane Austen"},
                            .matched_by = model::ImportMatchedBy::title,
                            .outcome = ImportOutcome::added},
                           {.id = id(2), .line = 3, .outcome = ImportOutcome::invalid},
                           {.id = id(3), .title = "Kim", .shelf = model::Shelf::read, .outcome = ImportOutcome::added}};
    rest();
    settings.press("Reading Profile"), rest();
  }
  // The page settles a second time because work done for the settings window can change the shared
  // models again.
  void rest() { settle(page), settle(settings), settle(page); }
  static Probe& front(Probe& window) { return window.hasSheet() ? window.sheet() : window; }
  // The model can't tell by itself which window a press came from, so the flag is set before the
  // press. Without it a sheet could open in the wrong window.
  void press(Probe& window, const std::string& name) {
    import.social.isInSettings = &window == &settings;
    front(window).press(name), rest();
  }
  static bool says(Probe& window, const std::string& text) { return front(window).text().contains(text); }
  void choose(const std::string& path) { computer.desktop.files = {path}, import.chooseFile(), rest(); }
  // Makes an import only when the service has none, so a test can put its own in first. The event
  // is given just the id, and the model has to ask the service for the new state. Nothing is
  // waited for here.
  void hear(ImportState state) {
    if (service.imports.empty()) service.imports = {{.id = id(50), .rows = 3, .published = 2}};
    service.imports[0].state = state;
    fakes.live.send(model::ImportUpdated{service.imports[0].id});
  }
  std::string toast() { return *library.toasts.current ? library.toasts.current->message : ""; }
};

TEST_F(History, TheFileIsJudgedBeforeItIsSentAndStaysWhenSendingFails) {
  press(settings, "Import from Goodreads or StoryGraph…");
  EXPECT_FALSE(page.hasSheet());
  choose("/b.csv");
  // A file whose columns are not understood is kept, but it can't be sent until its layout is
  // known.
  EXPECT_TRUE(says(settings, "Choose the layout."));
  EXPECT_FALSE(import.canUpload());
  choose("/a.csv");
  EXPECT_TRUE(says(settings, "1 row has no title and will be left out."));
  hear(ImportState::done), rest();  // another import does not take the file's place
  EXPECT_TRUE(says(settings, "a.csv"));

  // The first attempt fails and the chosen file has to survive it, since the second press of
  // Import sends it without choosing again.
  fakes.library.errors["startImport"] = outage;
  press(settings, "Import");
  EXPECT_TRUE(says(settings, "The service is away."));
  press(settings, "OK");
  fakes.library.errors.clear();
  // Holding the answer keeps the import running, so that closing the sheet in settings leaves a
  // bar in the library window to look at.
  fakes.library.hold("followImport");
  press(settings, "Import");
  press(settings, "Done");
  EXPECT_TRUE(says(page, "Starting your import…"));
  press(page, "Show Import");
  EXPECT_TRUE(says(page, "Landing now"));
}

// The wish to import has to outlive the profile form. Once the profile is saved the import starts
// without a second press of Import, and all of it stays in the settings window.
TEST_F(History, ItGoesOnWithTheProfileThatIsMadeForItInTheSameWindow) {
  fakes.social.me.reset();
  import.social.loadMe(), rest();
  fakes.library.hold("followImport");
  press(settings, "Import from Goodreads or StoryGraph…");
  choose("/a.csv");
  EXPECT_TRUE(says(settings, "so you make one first"));
  press(settings, "Import");
  EXPECT_FALSE(page.hasSheet());
  settings.sheet().type("Handle", "ada").type("Display name", "Ada");
  press(settings, "Save");
  EXPECT_TRUE(says(settings, "Landing now")) << settings.text();
}

TEST_F(History, AnImportOfWhichOnlyTheAnswerWasLostIsFollowed) {
  press(settings, "Import from Goodreads or StoryGraph…");
  choose("/a.csv");
  fakes.library.errors["startImport"] = outage;
  fakes.library.hold("followImport");
  // The service already has a running import while startImport reports an error, just as if the
  // request had arrived and its answer had not. The model has to find that import and follow it
  // instead of offering the file again.
  service.imports = {{.id = id(50), .state = ImportState::running}};
  press(settings, "Import");
  press(settings, "OK");
  EXPECT_TRUE(says(settings, "Landing now")) << settings.text();
}

TEST_F(History, AnAnswerThatLeavesOutWhoCanSeeItChangesNothing) {
  service.imports = {{.id = id(50), .audience = model::Audience::followers}};
  hear(ImportState::done), rest();
  // The audience is optional in an answer. One that lacks it must leave the known value, here
  // followers, and not fall back to a default.
  service.imports[0].audience.reset();
  hear(ImportState::done), rest();
  EXPECT_EQ(*import.audience, model::Audience::followers);
}

TEST_F(History, AFinishedImportIsCheckedMendedAndUndone) {
  hear(ImportState::done), rest();
  EXPECT_EQ(toast(), "");  // it had ended before it was shown
  press(page, "See What Was Imported");
  EXPECT_FALSE(says(page, "Line 3 has no title"));
  // The filter leaves Emma alone in the list, so Kim's absence shows that it works, and "Wrong
  // book?" can only mean Emma.
  page.sheet().menu("Show").press("Check these (1)"), rest();
  EXPECT_FALSE(says(page, "Kim"));
  press(page, "Wrong book?");
  // The search starts with the title without its bracketed series, followed by the author: "Emma
  // (Highbury, #1)" and "Jane Austen" give "Emma Jane Austen".
  EXPECT_EQ(*import.fixing.peek()->search.text, "Emma Jane Austen");
  press(page, "Leave This Book Out");
  EXPECT_TRUE(says(page, "Skipped") && says(page, "Kim"));
  // A book left out is marked as skipped and keeps its row, so there are still three.
  EXPECT_EQ(import.listing().rows.size(), 3u);

  fakes.library.errors["setImportAudience"] = outage;
  page.sheet().menu("Who can see these").press("Everyone"), rest();
  press(page, "OK");
  // The refused change is taken back, so the model again says what the service holds.
  EXPECT_EQ(*import.audience, model::Audience::private_);

  // Undoing removes books at the service, so the library has to sync once more. Only a count above
  // this one proves that it did.
  const int syncs = fakes.library.asked("sync");
  press(page, "Undo This Import…");
  press(page, "Undo Import");
  EXPECT_TRUE(says(page, "Import undone.") && !says(page, "Kim"));
  EXPECT_GT(fakes.library.asked("sync"), syncs);
  press(page, "Import Another File");
  EXPECT_TRUE(says(page, "Choose CSV File…"));
}

TEST_F(History, ABarThatWasDismissedStaysAwayAtTheNextStart) {
  hear(ImportState::done), rest();
  press(page, "Dismiss");
  // A second model on the same clients and surroundings plays the next start. It knows of the
  // dismissal only through what the first one left there.
  AppModel next{fakes.clients(), computer.surroundings()};
  computer.wait(1s);
  const ImportModel& shown = next.library.peek()->get<ImportModel>();
  EXPECT_TRUE(*shown.summary);
  EXPECT_FALSE(shown.showsBanner());
}

TEST_F(History, RatingsFromCalibreAreToldByItsBarAndCheckedHere) {
  CalibreImportModel& calibre = library.get<CalibreImportModel>();
  // The report names the import that carries the ratings. By this id the model knows that the
  // Calibre bar speaks for it and that it must show no bar or toast of its own.
  fakes.calibre.report.ratings_import_id = id(50);
  fakes.calibre.report.ratings_note = "1 rating needs a look.";
  // Held so that the news of the ratings import arrives while the Calibre import is still running,
  // before its report is known.
  fakes.library.hold("importCalibreLibrary");
  calibre.start("/books", {}, true);
  hear(ImportState::running), rest();
  fakes.library.release("importCalibreLibrary");
  loop.until([&] { return !calibre.isRunning(); });
  hear(ImportState::done), rest();
  EXPECT_FALSE(import.showsBanner());
  EXPECT_EQ(toast(), "");
  press(settings, "Import from Goodreads or StoryGraph…");
  EXPECT_TRUE(says(settings, "Kim"));
  press(settings, "Done");

  // Import 51 is given no creation time, so opening it from the library does not make it the one
  // that settings shows next: that is 50 again, with the ratings. Import 52 below is dated later
  // than them and stays.
  service.imports.insert(service.imports.begin(), {.id = id(51), .state = ImportState::done, .published = 900});
  import.open(id(51)), rest();  // a reading history
  press(page, "Done");
  EXPECT_EQ(import.summary->id, id(51));
  press(settings, "Import from Goodreads or StoryGraph…");
  EXPECT_EQ(import.summary->id, id(50));
  press(settings, "Done");

  service.imports.insert(service.imports.begin(), {.id = id(52), .created_at = "2030", .state = ImportState::done});
  import.open(id(52)), rest();  // a history that came after them, which the reader goes on correcting
  press(page, "Done");
  press(settings, "Import from Goodreads or StoryGraph…");
  EXPECT_EQ(import.summary->id, id(52));
}

TEST_F(History, HoweverTheEndIsLearnedItIsToldOnce) {
  for (unsigned round = 1; round <= 30; ++round) {
    SCOPED_TRACE("round " + std::to_string(round));
    // Each round has its own seed, so a failing round gives the same sequence again whatever came
    // before it.
    std::mt19937 random(support::seed() + round);
    service.imports = {{.id = id(100 + round), .rows = 3, .published = round}};
    fakes.library.hold("followImport");
    hear(ImportState::running), loop.run_steps();
    service.imports[0].state = ImportState::done;
    fakes.library.release("followImport");
    int told = 0;
    // Twelve steps at least, and more while the import still runs. Calls can fail only in steps 0
    // to 9, and step 11 announces the end in any case, so each round can come to a finish.
    for (int step = 0; step < 12 || import.isRunning(); ++step) {
      fakes.library.errors.clear();
      for (const char* method : {"followImport", "importStatus", "importRows"})
        if (step < 10 && random() % 2) fakes.library.errors[method] = outage;
      if (random() % 2) fakes.live.send(model::LiveReset{});
      if (random() % 2 || step == 11) hear(ImportState::done);
      if (random() % 4 == 0) import.reload();
      loop.run_steps();
      // The toast has to be taken away once counted, or the next step would count the same one
      // again. A second telling after that would make the count 2.
      if (!toast().starts_with("Imported")) continue;
      ++told;
      import.open();  // takes the toast away
      import.closeIn(ImportModel::Window::library);
    }
    EXPECT_EQ(told, 1);
    EXPECT_EQ(import.listing().rows.size(), 3u);
  }
}

TEST_F(History, OneThatRanWhileThisComputerWasOfflineIsToldWhenItIsBack) {
  service.imports = {{.id = id(50), .state = ImportState::done, .rows = 3, .published = 2}};
  // No ImportUpdated is sent for this import. The reset of the live connection alone has to make
  // the model ask what it missed.
  fakes.live.send(model::LiveReset{}), rest();
  EXPECT_TRUE(import.showsBanner());
}

TEST_F(History, ThatItCantBeFollowedIsSaidOnceThoughEachSyncTriesAgain) {
  for (const char* method : {"followImport", "importStatus"}) fakes.library.errors[method] = outage;
  service.imports = {{.id = id(50), .state = ImportState::running, .rows = 3}};
  import.start(), rest();
  press(page, "OK");
  // Each reload tries to follow the import again and fails again. The error was closed once with
  // OK and must not come back, while the import still counts as running.
  for (int sync = 0; sync < 3; ++sync) library.reload(), rest();
  EXPECT_TRUE(import.isRunning());
  EXPECT_FALSE(page.hasSheet());
  fakes.library.errors.clear();
  service.imports[0].state = ImportState::done;
  library.reload(), rest();
  EXPECT_FALSE(import.isRunning());
}

TEST_F(History, TheExportIsSavedAndADeletionWithdrawn) {
  computer.desktop.files = {"/export.json"};
  press(settings, "Export Social Data…");
  EXPECT_EQ(service.files["/export.json"], service.exported);
  press(settings, "Delete Reading Profile…");
  // The first press only opens the question. Nothing may reach the service before the second one.
  EXPECT_EQ(fakes.library.asked("setAccountDeletion"), 0);
  press(settings, "Delete After Grace Period");
  EXPECT_TRUE(says(settings, "January 2026. Until then you can change your mind."));
  press(settings, "Cancel Deletion");
  EXPECT_TRUE(settings.has("Delete Reading Profile…"));
}

TEST_F(History, WhoLeavesAtOnceWaitsUntilTheServiceHasHeardTheirWish) {
  hear(ImportState::done), rest();
  // Each wish is paired with the call that carries it, so that exactly this call can be held while
  // the reader tries to quit.
  const std::pair<const char*, Action> wishes[] = {
      {"setAccountDeletion", [&] { library.get<AccountDataModel>().setDeletion(true); }},
      {"setPersonalizedRecommendations", [&] { settings.press("recommendations-personalized"); }},
      {"setImportAudience", [&] { import.changeAudience(model::Audience::public_); }}};
  for (const auto& [call, wish] : wishes) {
    fakes.library.hold(call);
    wish();
    bool hasLeft = false;
    // The answer may come long after quit() has returned, so hasLeft must live until the loop
    // below has seen it turn true.
    root.quit([&](bool may) { hasLeft = may; });
    rest();
    EXPECT_FALSE(hasLeft) << call;
    fakes.library.release(call);
    loop.until([&] { return hasLeft; });
    rest();
  }
}

}  // namespace
}  // namespace app
