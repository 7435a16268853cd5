/*
 * Tests how chosen files become books and what the reader is told of it. Most tests run over a
 * fake library whose calls can be held or made to fail: importFiles queues the files, the loop or
 * a wait on the fake clock moves them on, and the outcome is read from importing, failed and the
 * toasts. Errors, holds and counts of calls stay in the fakes until changed, so the order of steps
 * in a test matters. The last two tests put the same models over a real core and a local service.
 */
#include "app/ui/library/imports.h"

#include <random>

#include "core/base/files.h"
#include "core/features/features.h"
#include "local/service.h"
#include "tests/app/ui/screen.h"
#include "tests/support/folder.h"
#include "tests/support/seed.h"
#include "tests/support/token_store.h"

namespace app {
namespace {

using namespace std::chrono_literals;

const core::CoreError away{.category = core::ErrorCategory::unavailable, .message = "network: no route"};

struct ImportsTest : Screen {
  // The number goes on from call to call, so no path comes twice within a test. The paths are only
  // names; nothing is written to disk.
  std::vector<std::string> files(int count) {
    std::vector<std::string> paths;
    for (int i = 0; i < count; ++i) paths.push_back("/books/file " + std::to_string(++last_) + ".epub");
    return paths;
  }
  bool isInLibrary(const std::string& path) const {
    return std::ranges::any_of(fakes.library.books, [&](const model::BookSummary& book) {
      return book.metadata.title == std::filesystem::path(path).stem();
    });
  }
  // Failures are listed with the ending, books without it: “/books/file 3.epub” is looked for as
  // “file 3.epub” here and as “file 3” in isInLibrary.
  bool isNamed(const std::string& path) const {
    return std::ranges::count(library.imports.failed.peek(), std::filesystem::path(path).filename().string(),
                              &Imports::Failed::file) > 0;
  }

 private:
  int last_ = 0;
};

TEST_F(ImportsTest, TellHowMuchOfALargeFileIsSent) {
  // Hashing is complete at 60 of 60 and yet must not show as 100 percent. Only the upload moves
  // the number, and 15 of 60 makes 25.
  fakes.core.progress = {{model::Progress::Phase::hashing, 60, 60}, {model::Progress::Phase::uploading, 15, 60}};
  std::set<int> percent;
  library.imports.importing.react([&] {
    if (const auto& now = library.imports.importing.peek()) percent.insert(now->percent);
  });
  library.imports.importFiles(files(2));
  loop.run_steps();
  EXPECT_EQ(percent, (std::set{0, 25}));
}

// In the desktop's dialog any path can be typed.
TEST_F(ImportsTest, TakeBooksOnly) {
  computer.desktop.files = {"/books/Emma.EPUB", "/books/notes.txt"};
  library.imports.choose();
  loop.run_steps();
  EXPECT_EQ(fakes.library.asked("importFile"), 1);
  // Nothing is left to import now. The fake counts calls over the whole test, so the total stays
  // at 1, and the toast has to tell the reader why.
  computer.desktop.files = {"/books/notes.txt", "/books"};
  library.imports.choose();
  loop.run_steps();
  EXPECT_EQ(fakes.library.asked("importFile"), 1);
  EXPECT_EQ(library.toasts.current.peek()->message,
            "Only EPUB, PDF, MOBI and AZW3 files can be added, and no folders.");
}

TEST_F(ImportsTest, SayWhichBooksWereHereBefore) {
  const auto given = files(2);
  const auto told = [&](const std::vector<std::string>& paths) {
    library.imports.importFiles(paths);
    loop.run_steps();
    const auto toast = library.toasts.current.peek();
    return toast ? toast->message : "";
  };
  EXPECT_EQ(told(given), "");
  EXPECT_EQ(told(given), "Already in your library: 2 of 2 files.");
  // Each call of files gives a new path, here file 3 and file 4. Together with the known file 1
  // that makes three files, two of them new.
  EXPECT_EQ(told({given[0], files(1)[0], files(1)[0]}), "Added 2 books. Already in your library: 1 of 3 files.");
  EXPECT_EQ(told({given[0]}), "“file 1” is in your library already.");
  library.toasts.performAction();
  EXPECT_EQ(opened, std::vector{fakes.library.books[3].id});
}

TEST_F(ImportsTest, SayWhatWasAddedOutOfSightAndLeadThere) {
  // Three places where the new books can't be seen: another page, a tag that they don't bear, and
  // a search that no “file 1” matches.
  const std::vector<std::pair<SidebarItem, std::string>> places{
      {{"timeline"}, ""}, {{SidebarItem::tag, "sea"}, ""}, {{}, "road"}};
  for (const auto& [place, query] : places) {
    library.navigation.selection = place;
    library.browse.query = query;
    library.imports.importFiles(files(2));
    loop.run_steps();
    ASSERT_TRUE(library.toasts.current.peek()) << place.kind;
    EXPECT_EQ(library.toasts.current.peek()->message, "Added 2 books to your library.");
    library.toasts.performAction();
    EXPECT_EQ(*library.navigation.selection, SidebarItem{});
    EXPECT_EQ(*library.browse.query, "");
  }
}

TEST_F(ImportsTest, WhatComesIntoSightIsSaidToWhoHearsTheWindow) {
  library.imports.importFiles(files(2));
  loop.run_steps();
  EXPECT_FALSE(library.toasts.current.peek());
  EXPECT_EQ(computer.desktop.asked, std::vector<std::string>{"announce Added 2 books to your library."});
}

// In a long list nothing changed where the reader looked.
TEST_F(ImportsTest, ASingleBookIsToldInTheLibraryTooAndShown) {
  library.navigation.selection = SidebarItem{};
  library.imports.importFiles(files(1));
  loop.run_steps();
  ASSERT_TRUE(library.toasts.current.peek());
  EXPECT_EQ(library.toasts.current.peek()->message, "Added 1 book to your library.");
  library.toasts.performAction();
  ASSERT_TRUE(library.navigation.top());
  EXPECT_TRUE(library.navigation.top()->isOf(fakes.library.books.back().id));
}

// Whatever happens in between, a file must end up in the library, among the failures or among
// those that the reader stopped. The steps mix new files, errors, held calls, cancelling, outages
// and the passing of time.
TEST_F(ImportsTest, EachFileIsInTheLibraryOrNamed) {
  std::mt19937 random(support::seed());
  const core::CoreError damaged{.category = core::ErrorCategory::internal, .message = "It is damaged."};
  // “me” fails along with importFile, as it would if the whole service were out of reach. Where a
  // later test lets importFile alone fail, the files are named in the end.
  const auto goAway = [&](const core::CoreError& why) {
    for (const char* method : {"importFile", "me"}) fakes.library.errors[method] = why;
  };
  fakes.library.errors["importFile"] = damaged;
  // These five fail before the random steps begin and stay named, so total() goes on counting from
  // them.
  std::vector<std::string> given = files(5);
  library.imports.importFiles(given);
  loop.run_steps();
  std::set<std::string> stopped;  // by the reader, before they were reached
  for (int step = 0; step < 300; ++step) {
    switch (random() % 10) {
      case 0:
      case 1: {
        const auto more = files(int(random() % 4));
        library.imports.importFiles(more);
        given.insert(given.end(), more.begin(), more.end());
        break;
      }
      case 2: fakes.library.errors["importFile"] = damaged; break;
      case 3: fakes.library.errors.clear(); break;
      case 4: fakes.library.hold("importFile"); break;
      case 5: fakes.library.release("importFile"); break;
      case 6:
        if (random() % 8) break;
        // This has to be noted before the cancel, while it still shows which files were
        // unfinished. A file from an earlier cancel is met again here, which the set absorbs.
        for (const std::string& file : given)
          if (!isInLibrary(file) && !isNamed(file)) stopped.insert(file);
        library.imports.cancel();
        EXPECT_FALSE(library.imports.importing);
        break;
      case 7: goAway(away); break;
      // An outage in its other form: only the cause tells it, since the category is the same as
      // that of a damaged file.
      case 8: goAway({.category = core::ErrorCategory::internal, .cause = core::Cause::service_away}); break;
      default: computer.wait(std::chrono::milliseconds(random() % 20'000));
    }
  }
  fakes.library.errors.clear();
  fakes.library.release("importFile");
  // Each look is preceded by a second on the fake clock, so that pauses between tries come to an
  // end.
  loop.until([&] { return computer.wait(1s), !library.imports.importing.peek(); });
  for (const Imports::Failed& file : library.imports.failed.peek()) EXPECT_EQ(file.message, damaged.message);
  EXPECT_EQ(library.imports.total(), given.size()) << "nobody has read the message about the first five yet";
  for (const std::string& file : given)
    EXPECT_TRUE(isInLibrary(file) || isNamed(file) || stopped.contains(file)) << file;
  EXPECT_LT(stopped.size(), given.size());
}

TEST_F(ImportsTest, WhatWasAddedAppearsWhileTheRestIsOnItsWayAndAfterCancelling) {
  library.imports.importFiles(files(1));
  loop.run_steps();
  // The import above may have synced already, so only the difference is compared later.
  const int syncs = fakes.library.asked("sync");
  fakes.library.hold("importFile");
  library.imports.importFiles(files(3));
  library.imports.importFiles(files(1));
  // The second call joins the files of the first, 3 and 1 making 4, and the count is right before
  // the loop has run.
  EXPECT_EQ(library.imports.importing, (Imports::Count{0, 4}));
  library.imports.cancel();
  loop.run_steps();
  EXPECT_EQ(fakes.library.asked("sync"), syncs + 1);
}

TEST_F(ImportsTest, AFileThatNeverGetsThroughIsNamedAndHoldsUpNoOther) {
  fakes.library.errors["importFile"] = away;
  const auto given = files(2);
  library.imports.importFiles(given);
  computer.wait(1min);
  EXPECT_EQ(library.imports.importing, (Imports::Count{0, 2, true}));
  computer.wait(3min);
  EXPECT_TRUE(isNamed(given[0]) && isNamed(given[1]));
}

TEST_F(ImportsTest, LeavingAsksWhileFilesAreOnTheirWay) {
  Probe window(LibraryWindow{root}, {1300, 900});
  fakes.library.hold("importFile");
  library.imports.importFiles(files(2));
  // Staying comes first, because the files must still be on their way for the second question. The
  // first pair is spelled out so that the type of the list can be deduced.
  for (const auto& [answer, may] : {std::pair("Keep Importing", false), {"Leave Anyway", true}}) {
    std::optional<bool> left;
    root.quit([&](bool mayLeave) { left = mayLeave; });
    settle(window);
    EXPECT_FALSE(left);
    EXPECT_TRUE(window.sheet().text().contains("2 files would have to be added again")) << window.sheet().text();
    window.sheet().press(answer);
    computer.wait(LibraryModel::sendTime);
    // An optional without a value equals neither true nor false, so this also fails if no answer
    // has come.
    EXPECT_EQ(left, may);
  }
}

TEST_F(ImportsTest, WhoWantsToLeaveLeavesWhenTheLastFileIsThere) {
  fakes.library.hold("importFile");
  library.imports.importFiles(files(1));
  std::optional<bool> left;
  root.quit([&](bool mayLeave) { left = mayLeave; });
  loop.run_steps();
  EXPECT_FALSE(left);
  fakes.library.release("importFile");
  loop.until([&] { return !library.imports.importing.peek(); });
  computer.wait(LibraryModel::sendTime);
  EXPECT_EQ(left, true);
}

TEST_F(ImportsTest, FilesWaitUntilSomebodyIsSignedIn) {
  library.account.signOut();
  loop.until([&] { return root.phase.peek() == AppModel::Phase::signedOut; });
  const auto given = files(2);
  root.open(given, {});
  loop.run_steps();
  EXPECT_EQ(fakes.library.asked("importFile"), 0);
  root.signedIn();
  loop.until([&] { return !root.library->imports.importing.peek(); });
  for (const std::string& file : given) EXPECT_TRUE(isInLibrary(file)) << file;
  // A second import of the same files would show in the count at once, so the loop needn't run
  // before the check.
  root.signedIn();
  EXPECT_FALSE(root.library->imports.importing) << "once";
}

TEST(ImportsOverTheRealCore, BooksComeIntoTheLibraryWhileALargeFileFillsASlowLine) {
  support::TestLoop loop;
  support::ManualClock clock;
  support::Folder folder;
  local::LocalService service(folder / "service", clock);
  service.accept_token("token");
  support::MemoryStore store;
  service::Core core({service.url(), service.issuer(), folder / "data", false}, clock, store);
  core.session.adopt({"token", {}, {}, 2'000'000'000, "Bearer"}, {}, service::SignIn::anybody, {});
  features::Features features(core);
  {
    fakes::FakeSurroundings computer{loop};
    AppModel root(features.clients(), computer.surroundings());
    const LibraryModel& library = *root.library.peek();
    // This sync must be over before the answers below are prepared, or it would use up the one
    // that is meant for the refresh.
    ASSERT_TRUE(loop.result(features.clients().core->sync([](const model::Progress&) {})));
    service.answer_next("GET", "/v1/sync/ops", [&](local::Visit& visit) {
      clock.advance(10s);
      core::SystemClock().sleep(200ms, {});  // who has no patience for that is gone by now
      // The page is empty but says that more follows, so the sync has to ask again before it can
      // find the book.
      visit.answer(200, R"({"ops":[],"next_cursor":"00","has_more":true})");
    });
    // The large file hangs in its upload while the connection lasts. That keeps importing filled,
    // which the loop below relies on when it reads done.
    service.answer_next("POST", "/v1/uploads/multipart", [](local::Visit& visit) { visit.wait_until_closed(); });
    core::write_file(folder / "small.pdf", "%PDF-1.4\n");
    core::write_file(folder / "large.pdf", "%PDF-1.4\n" + std::string(16 << 20, ' '));
    root.library.peek()->imports.importFiles({folder / "small.pdf", folder / "large.pdf"});
    loop.until([&] { return library.imports.importing.peek()->done == 1; });
    computer.wait(Imports::refreshPause);
    const auto is_here = [&] { return core.accounts.current()->cache->count_books() == 1; };
    loop.until([&] { return is_here() || library.sync.hasFailed.peek(); });
    if (!is_here()) computer.wait(30s);  // a request of a busy machine may lose its patience; then comes another run
    loop.until(is_here);
  }
  core.finish();
}

TEST(ImportsOverTheRealCore, FiveHundredFilesSurviveTenLossesOfTheNetworkAndARestartOfTheService) {
  constexpr std::size_t count = 500;
  std::mt19937 random(support::seed());
  support::TestLoop loop;
  support::ManualClock clock;
  support::Folder folder;
  std::optional<local::LocalService> service(std::in_place, folder / "service", clock);
  service->accept_token("token");
  support::MemoryStore store;
  service::Core core({service->url(), service->issuer(), folder / "data", false}, clock, store);
  core.session.adopt({"token", {}, {}, 2'000'000'000, "Bearer"}, {}, service::SignIn::anybody, {});
  features::Features features(core);
  {
    fakes::FakeSurroundings computer{loop};
    AppModel root(features.clients(), computer.surroundings());
    Imports& imports = root.library.peek()->imports;
    std::vector<std::string> files;
    for (std::size_t i = 0; i < count; ++i) {
      files.push_back(folder / (std::to_string(i) + ".pdf"));
      core::write_file(files.back(), "%PDF-1.4\n% " + std::to_string(i));
    }
    imports.importFiles(files);
    const auto hasAdded = [&](std::size_t added) {
      // The number is copied because the predicate outlives the call that made it; the models are
      // only referred to.
      return [&, added] {
        if (const auto& count = imports.importing.peek(); count && count->waits) computer.wait(1s);
        return !imports.importing.peek() || imports.importing.peek()->done >= added;
      };
    };
    for (int loss = 0; loss <= 10; ++loss) {
      // Round 3, for example, waits for 120 to 159 files. The last round asks for 439 of the 500
      // at most, which leaves files on their way for the loss to hit.
      loop.until(hasAdded(loss * 40 + random() % 40));
      core::SystemClock().sleep(std::chrono::milliseconds(random() % 5), {});  // somewhere in an upload
      if (loss == 5) {
        // The core keeps the address that it was given at the start, so the new service has to
        // take over the port as well as the folder.
        const int port = service->port();
        service.reset();
        service.emplace(folder / "service", clock, port);
        continue;
      }
      service->go_away();
      // The loss must be noticed before time moves on. Two pauses then pass with the service still
      // away, so that a new try can fail too.
      loop.until([&] { return imports.importing.peek()->waits; });
      computer.wait(2 * Imports::retryPause);
      service->come_back();
    }
    // 501 can't be reached, so this waits for the end of the import.
    loop.until(hasAdded(count + 1));
    EXPECT_EQ(imports.failed.peek(), std::vector<Imports::Failed>());
    ASSERT_TRUE(loop.result(features.clients().core->sync([](const model::Progress&) {})));
    std::set<std::string> titles;
    const auto books = loop.result(features.clients().core->listBooks({})).value();
    for (const model::BookSummary& book : books) titles.insert(book.metadata.title);
    // Fewer than 500 books would mean that files were lost, and fewer titles than books that one
    // came in twice.
    EXPECT_EQ(std::pair(books.size(), titles.size()), std::pair(count, count));
  }
  core.finish();
}

}  // namespace
}  // namespace app
