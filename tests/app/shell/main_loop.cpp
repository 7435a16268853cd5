/*
 * Checks that steps posted to MainLoop from a second thread run in the order of posting, even
 * while one of them runs an event loop of its own.
 */
#include "app/shell/main_loop.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QEventLoop>
#include <thread>
#include <vector>

namespace shell {
namespace {

TEST(MainLoop, StepsFromAllThreadsRunInOrderAlsoWhileOneHasALoopOfItsOwn) {
  int count = 0;
  QCoreApplication application(count, nullptr);
  MainLoop loop;
  ASSERT_EQ(core::Loop::current(), &loop);

  std::vector<int> steps;
  std::jthread other([&] {
    for (int i = 0; i < 1000; ++i) {
      loop.post([&, i] {
        steps.push_back(i);
        if (i == 0) {
          QEventLoop dialog;
          // Posted from within step 0, this must be run by the nested loop, or dialog.exec() would
          // not return.
          loop.post([&] { dialog.quit(); });
          dialog.exec();
        }
        if (i == 999) QCoreApplication::quit();
      });
    }
  });
  QCoreApplication::exec();
  ASSERT_EQ(steps.size(), 1000u);
  EXPECT_TRUE(std::ranges::is_sorted(steps));
}

}  // namespace
}  // namespace shell
