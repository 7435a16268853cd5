#include "app/ui/library/app_model.h"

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
    root.quit([&](bool may_quit) { ended += may_quit; });
    loop.run_steps();
  };
  quit();
  EXPECT_EQ(ended, 1);
  EXPECT_FALSE(fakes.undo.currentUndo());

  fakes.library.hold("commitAllUndo");
  quit();
  EXPECT_EQ(ended, 1);
  computer.wait(5s);
  EXPECT_EQ(ended, 2);
  fakes.library.release("commitAllUndo");
  computer.wait(5s);
  EXPECT_EQ(ended, 2);
}

}  // namespace app
