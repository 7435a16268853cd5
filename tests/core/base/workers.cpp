/*
 * Runs jobs on a Workers object and checks what their callers see. start returns a Work handle on
 * which several callers can wait for one result or one failure, while run takes a stop source and
 * gives back nothing the tests use. finish asks waiting jobs to stop and returns when they have
 * ended, so the tests read plain variables that jobs wrote only after a wait or a finish.
 */
#include "core/base/workers.h"

#include <gtest/gtest.h>

#include <algorithm>
#include <cstdlib>
#include <iostream>
#include <string>

#include "core/base/log.h"

namespace core {
namespace {

using namespace std::chrono_literals;

TEST(Workers, AJobMayWaitForAnotherHoweverManyDo) {
  Workers workers;
  // Each level blocks in wait until the level below has returned, so 100 jobs depend on one
  // another. A pool of fixed size whose blocked jobs kept their threads would hang here.
  std::function<int(int, const Stop&)> depth = [&](int left, const Stop& stop) {
    if (left == 0) return 0;
    return 1 + workers.start([&, left](const Stop& inner) { return depth(left - 1, inner); }).wait(stop);
  };
  EXPECT_EQ(depth(100, {}), 100);
}

TEST(Workers, WorkEndsWithoutItsCallerAndTellsAllWhoWait) {
  Workers workers;
  Guarded<bool> may_end(false);
  int runs = 0;
  const auto refresh = workers.start([&](const Stop& stop) {
    auto lock = may_end.lock();
    lock.wait(stop, [&] { return *lock; });
    ++runs;
    return std::string("token");
  });
  std::stop_source first_caller;
  std::vector<Work<std::string>> callers;
  for (int i = 0; i < 8; ++i) callers.push_back(workers.start([=](const Stop& stop) { return refresh.wait(stop); }));
  // This caller waits with a stop of its own. Requesting it ends this one wait with Cancelled,
  // while refresh runs on for the eight others; may_end is set only after that has been checked.
  workers.run(first_caller, [=](const Stop& stop) { EXPECT_THROW(refresh.wait(stop), Cancelled); });
  first_caller.request_stop();
  EXPECT_TRUE(refresh.running());

  *may_end.lock() = true;
  for (const auto& caller : callers) EXPECT_EQ(caller.wait({}), "token");
  EXPECT_FALSE(refresh.running());
  EXPECT_EQ(runs, 1);
}

TEST(Workers, InOrderEachJobRunsAfterThoseAskedBeforeAndToItsEnd) {
  std::vector<int> ran;  // without a lock: only one job runs at a time
  Workers workers(Workers::Order::as_asked);
  for (int i = 0; i < 200; ++i) workers.run({}, [&ran, i](const Stop&) { ran.push_back(i); });
  // Jobs still queued are run and not dropped, so the size must be 200 and not just the order
  // right.
  workers.finish();
  ASSERT_EQ(ran.size(), 200);
  EXPECT_TRUE(std::ranges::is_sorted(ran));
}

TEST(Workers, FailedWorkFailsForAllWhoWait) {
  Workers workers;
  const auto refused = workers.start([](const Stop&) -> int { throw Failure(ErrorCategory::forbidden, "refused"); });
  std::vector<Work<int>> callers;
  for (int i = 0; i < 8; ++i) callers.push_back(workers.start([=](const Stop& stop) { return refused.wait(stop); }));
  // The failure passes through two waits: out of refused into the caller's job, and out of that
  // job to here.
  for (const auto& caller : callers) {
    try {
      caller.wait({});
      ADD_FAILURE() << "a failure was lost";
    } catch (const Failure& failure) { EXPECT_EQ(failure.error().category, ErrorCategory::forbidden); }
  }
}

TEST(Workers, FinishEndsAllThatWaitAndLetsGoOfWhatTheyHold) {
  Workers workers;
  const SystemClock clock;
  Guarded<int> waiting;
  const auto held = std::make_shared<int>();
  for (int i = 0; i < 200; ++i) {
    // Each job owns a copy of held, 200 in all. The count is back at 1 only if finish has also
    // destroyed the jobs, not just ended their sleep of an hour.
    workers.run({}, [&, held](const Stop& stop) {
      ++*waiting.lock();
      clock.sleep(1h, stop);
    });
  }
  {
    auto lock = waiting.lock();
    lock.wait({}, [&] { return *lock == 200; });
  }
  workers.finish();
  EXPECT_EQ(held.use_count(), 1);
}

TEST(Workers, AfterFinishAJobRunsWithItsStopRequested) {
  Workers workers;
  workers.finish();
  bool was_stopped = false;
  workers.run({}, [&](const Stop& stop) { was_stopped = stop.stop_requested(); });
  // Waits for the late job, so that was_stopped is written before it is read.
  workers.finish();
  EXPECT_TRUE(was_stopped);
}

TEST(WorkersDeathTest, OnlyAFailureThatNobodyWasToldIsLogged) {
  // The threadsafe style runs the test body in a fresh process, where the log and its threads
  // start from nothing.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  const auto run = [] {
    char folder[] = "/tmp/qvl-workers-XXXXXX";
    start_log({mkdtemp(folder)}, [](Level level, std::string_view target, std::string_view text) {
      if (level == Level::error) std::cerr << '[' << target << ' ' << text << ']';
    });
    {
      Workers workers;
      workers.run({}, [](const Stop&) { throw std::runtime_error("disk full"); });
      workers.finish();
      workers.run({}, [](const Stop& stop) { check(stop); });
      const auto told = workers.start([](const Stop&) { throw std::runtime_error("told"); });
      EXPECT_THROW(told.wait({}), std::runtime_error);
      // The handle is dropped unread, so nobody learns of this failure. The block ends the workers
      // before the folder of the log is removed.
      workers.start([](const Stop&) { throw std::runtime_error("undo lost"); });
    }
    std::filesystem::remove_all(folder);
    std::_Exit(0);
  };
  // The anchors allow exactly two errors: the job that was stopped and the failure that told.wait
  // threw must not appear.
  EXPECT_EXIT(run(), testing::ExitedWithCode(0), "^\\[qvl_core::workers .*disk full.*\\]\\[.*undo lost[^]]*\\]$");
}

}  // namespace
}  // namespace core
