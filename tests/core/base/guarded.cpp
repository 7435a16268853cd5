/*
 * Checks the lock with a condition that Guarded offers, and the clocks that go with it. A change
 * made under a lock must wake the threads waiting for it, a stop request must end waits and
 * sleeps, and a time limit must be kept to the second. Waiting while another lock is held ends the
 * program.
 */
#include "core/base/guarded.h"

#include <gtest/gtest.h>

#include <string>
#include <thread>

#include "tests/support/clock.h"

namespace core {
namespace {

using namespace std::chrono_literals;

TEST(Guarded, EachChangeWakesThoseWhoWaitForIt) {
  // Two threads throw a ball to each other: one forgotten wake-up and this never ends.
  Guarded<int> ball;
  const auto play = [&](int side) {
    for (int i = 0; i < 2000; ++i) {
      auto lock = ball.lock();
      // Side 0 moves on even numbers and side 1 on odd ones, so each can go on only after the
      // other's change. 2000 turns each make 4000.
      lock.wait({}, [&] { return *lock % 2 == side; });
      ++*lock;
    }
  };
  std::jthread other(play, 1);
  play(0);
  other.join();
  EXPECT_EQ(*ball.lock(), 4000);
}

TEST(Guarded, AChangeMadeJustBeforeWaitingIsSeenByOthers) {
  Guarded<std::string> talk;
  std::jthread other([&] {
    auto lock = talk.lock();
    lock.wait({}, [&] { return *lock == "question"; });
    *lock = "answer";
  });
  auto lock = talk.lock();
  *lock = "question";
  // The change was made under this same lock, so the wait must announce it when it lets go.
  // Otherwise the other thread could sleep on, and both would wait forever.
  lock.wait({}, [&] { return *lock == "answer"; });
}

TEST(Guarded, AskedToStopEveryWaitThrowsAlsoWhenItsConditionHolds) {
  Guarded<bool> open(true);
  std::stop_source stop;
  stop.request_stop();
  // The stop wins over a condition that already holds, so a loop of waits that never have to block
  // can still be ended.
  EXPECT_THROW(open.lock().wait(stop.get_token(), [] { return true; }), Cancelled);
  const SystemClock clock;
  EXPECT_THROW(open.lock().wait_until(clock, clock.now() + 1h, stop.get_token(), [] { return true; }), Cancelled);
}

TEST(Guarded, AWaitForAChangeEndsAtItsTime) {
  support::ManualClock clock;
  Guarded<bool> never;
  std::jthread test([&] {
    // The time moves only once the other thread waits. After 59 seconds it must still be waiting,
    // now for the one second left.
    clock.await_waiter(60s);
    clock.advance(59s);
    clock.await_waiter(1s);
    clock.advance(1s);
  });
  // The condition never holds, so false tells that the time ran out.
  EXPECT_FALSE(never.lock().wait_until(clock, clock.now() + 60s, {}, [] { return false; }));
  EXPECT_EQ(clock.now(), 60s);
}

TEST(Clock, ASleepLastsItsTimeUnlessAskedToStop) {
  const SystemClock clock;
  const auto start = clock.now();
  clock.sleep(20ms, {});
  EXPECT_GE(clock.now() - start, 20ms);

  std::stop_source stop;
  std::jthread other([&] {
    clock.sleep(5ms, {});
    stop.request_stop();
  });
  // The hour is cut short by the other thread after some 5 ms.
  EXPECT_THROW(clock.sleep(1h, stop.get_token()), Cancelled);
}

TEST(GuardedDeathTest, WaitingWithAnotherLockHeldEndsTheProgram) {
  // This style starts the test program anew for the child instead of going on from a fork, which
  // suits a program that has threads.
  GTEST_FLAG_SET(death_test_style, "threadsafe");
  Guarded<int> one, two;
  const SystemClock clock;
  const auto expect_death = [&](auto wait) {
    EXPECT_DEATH(
        {
          const auto held = one.lock();
          wait();
        },
        "waits while it holds a lock");
  };
  // Also when there is nothing to wait for: the fault is found before it blocks anybody.
  expect_death([&] { two.lock().wait({}, [] { return true; }); });
  // Even a sleep of no length counts as waiting.
  expect_death([&] { clock.sleep(0ms, {}); });
}

}  // namespace
}  // namespace core
