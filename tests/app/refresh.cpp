/*
 * Checks how Refresh orders its questions against changes that the reader makes meanwhile.
 * Versions are plain numbers, so an answer older than a change shows as a smaller one. The
 * fixture's loop holds answers back, which lets changes begin and end between a question and its
 * answer.
 */
#include "app/refresh.h"

#include "tests/app/late.h"

namespace app {

using RefreshTest = Late;

TEST_F(RefreshTest, NoAnswerUndoesAChangeAndAtRestTheNewestIsShown) {
  for (int round = 0; round < 200 && !HasFailure(); ++round) {
    int truth = 0, shown = 0, own = 0;  // versions; `own` is that of the reader's last change
    bool may_fail = true;
    std::vector<std::function<void()>> changes;
    Refresh refresh(
        [&] {
          EXPECT_TRUE(running.empty()) << "two at a time";
          // The version is read when the question is put. A change that ends before the answer
          // arrives makes that answer too old to be taken.
          return request(may_fail, [&] { return truth; });
        },
        [&](core::Result<int> answer) {
          EXPECT_TRUE(changes.empty());
          if (!answer) return;
          EXPECT_GE(*answer, own);
          shown = *answer;
        });
    const auto endChange = [&] {
      own = ++truth;
      const auto ended = changes.back();
      changes.pop_back();
      ended();
    };
    for (int step = 0; step < 30; ++step) {
      switch (below(6)) {
        case 0: ++truth, refresh.run(); break;
        case 1: changes.push_back(refresh.changing()); break;
        case 2:
        case 3:
          if (!changes.empty()) endChange();
          break;
        default: answerOne();
      }
    }
    may_fail = false;
    // One last version with no refusals ahead. Whatever the steps left behind, this one must be
    // shown in the end.
    ++truth, refresh.run();
    while (!changes.empty()) endChange();
    EXPECT_TRUE(refresh.isLoading);
    answerAll();
    EXPECT_EQ(shown, truth);
    EXPECT_FALSE(refresh.isLoading);
  }
}

TEST_F(RefreshTest, ItMayBeCancelledAndMayEndInItsOwnAnswer) {
  int question = 1;
  std::vector<int> taken;
  std::unique_ptr<Refresh> refresh;
  // The reset destroys the Refresh while it is still handing over its answer. Its second run()
  // must then bring nothing more, and the cancelled 1 must not come at all.
  refresh = std::make_unique<Refresh>([&] { return core::Call<int>(question); },
                                      [&](core::Result<int> answer) { taken.push_back(*answer), refresh.reset(); });
  refresh->run();
  question = 2;
  refresh->cancel();
  refresh->run();
  refresh->run();
  answerAll();
  EXPECT_EQ(taken, std::vector{2});
}

}  // namespace app
