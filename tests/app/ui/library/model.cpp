/*
 * Checks how the program ends while a removal can still be undone, and how a book that is already
 * open behaves when its first loading failed or a sync brings another place to read on from.
 */
#include "app/ui/program/app_model.h"

#include "app/ui/reader/model.h"
#include "tests/app/ui/screen.h"

namespace app {

using namespace std::chrono_literals;
using Quitting = Screen;

TEST_F(Quitting, MakesRemovalsFinalAndWaitsForThemOnlySoLong) {
  int ended = 0;
  const auto quit = [&] {
    library.edits.requestDelete({library.browse.books->front().id});
    loop.run_steps();
    ASSERT_TRUE(fakes.undo.currentUndo());
    // Adds one for each permission to quit, so a second answer to the same quit would show in the
    // number.
    root.quit([&](bool may_quit) { ended += may_quit; });
    loop.run_steps();
  };
  quit();
  EXPECT_EQ(ended, 1);
  EXPECT_FALSE(fakes.undo.currentUndo());

  // The held commit costs the quit its patience, at most five seconds here. When it finishes late,
  // it must not answer again.
  fakes.library.hold("commitAllUndo");
  quit();
  EXPECT_EQ(ended, 1);
  computer.wait(5s);
  EXPECT_EQ(ended, 2);
  fakes.library.release("commitAllUndo");
  computer.wait(5s);
  EXPECT_EQ(ended, 2);
}

TEST_F(Screen, ABookThatCouldNotBeOpenedIsTriedAgainWhenItIsAskedFor) {
  fakes.library.errors["openReader"] = {.message = "The service can't be reached."};
  const auto reader = library.reader(fakes::id(1));
  reader->open();
  loop.run_steps();
  EXPECT_EQ(reader->phase, ReaderModel::Phase::failed);
  fakes.library.errors.clear();
  // Asking for the book returns the same model and starts the new try by itself; open isn't called
  // again.
  EXPECT_EQ(library.reader(fakes::id(1)), reader);
  loop.run_steps();
  EXPECT_EQ(reader->phase, ReaderModel::Phase::ready);
}

TEST_F(Screen, AnOpenBookOffersThePlaceThatASyncHasBrought) {
  const auto reader = library.reader(fakes::id(1));
  reader->open();
  loop.run_steps();
  reader->next();
  reader->reported({.spine = 0, .progression = 0.5});
  fakes.reader.resume_plan = model::ResumeOffer{{}, {{.spine = 2}, 90, "Chapter 3"}, "Phone", "Continue from Phone"};
  library.sync.syncNow();
  loop.run_steps();
  ASSERT_TRUE(*reader->notice);
  EXPECT_EQ(reader->notice->message(), "Continue from Phone");
}

}  // namespace app
