#include "app/ui/library/imports.h"

#include <random>

#include "tests/app/ui/screen.h"
#include "tests/support/seed.h"

namespace app {
namespace {

using namespace std::chrono_literals;

struct ImportsTest : Screen {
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
  bool isNamed(const std::string& path) const {
    return std::ranges::count(library.imports.failed.peek(), std::filesystem::path(path).filename().string(),
                              &Imports::Failed::file) > 0;
  }

 private:
  int last_ = 0;
};

TEST_F(ImportsTest, EachFileIsInTheLibraryOrNamed) {
  std::mt19937 random(support::seed());
  const core::CoreError damaged{.category = core::ErrorCategory::internal, .message = "It is damaged."};
  fakes.library.errors["importFile"] = damaged;
  std::vector<std::string> given = files(5);
  library.imports.importFiles(given);
  loop.run_steps();
  std::set<std::string> stopped;  // by the reader, before they were reached
  for (int step = 0; step < 300; ++step) {
    switch (random() % 8) {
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
        for (const std::string& file : given)
          if (!isInLibrary(file) && !isNamed(file)) stopped.insert(file);
        library.imports.cancel();
        EXPECT_FALSE(library.imports.importing);
        break;
      default: computer.wait(std::chrono::milliseconds(random() % 5000));
    }
  }
  fakes.library.release("importFile");
  loop.until([&] { return !library.imports.importing.peek(); });
  EXPECT_EQ(library.imports.total(), given.size()) << "nobody has read the message about the first five yet";
  for (const std::string& file : given)
    EXPECT_TRUE(isInLibrary(file) || isNamed(file) || stopped.contains(file)) << file;
  EXPECT_LT(stopped.size(), given.size());
}

TEST_F(ImportsTest, WhatWasAddedAppearsWhileTheRestIsOnItsWayAndAfterCancelling) {
  library.imports.importFiles(files(1));
  loop.run_steps();
  const int syncs = fakes.library.asked("sync");
  fakes.library.hold("importFile");
  library.imports.importFiles(files(3));
  library.imports.importFiles(files(1));
  EXPECT_EQ(library.imports.importing, (Imports::Count{0, 4}));
  library.imports.cancel();
  loop.run_steps();
  EXPECT_EQ(fakes.library.asked("sync"), syncs + 1);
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
  root.signedIn();
  EXPECT_FALSE(root.library->imports.importing) << "once";
}

}  // namespace
}  // namespace app
