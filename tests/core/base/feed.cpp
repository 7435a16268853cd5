/*
 * Checks how a Feed hands events to its listeners: send() only queues them, and the listeners hear
 * them when the loop runs. Their order has to survive a loop run from within a listener, and
 * listeners may leave while other threads send.
 */
#include "core/base/feed.h"

#include <gtest/gtest.h>

#include <numeric>

#include "core/base/workers.h"
#include "tests/support/loop.h"

namespace core {
namespace {

TEST(Feed, AListenerThatFallsBehindKeepsTheNewestEvents) {
  support::TestLoop loop;
  Feed<int> feed(3);
  std::vector<int> heard;
  auto listening = feed.listen([&](int event) { heard.push_back(event); });
  for (int i = 1; i <= 5; ++i) feed.send(i);
  EXPECT_TRUE(heard.empty());
  loop.run_steps();
  feed.send(6);
  loop.run_steps();
  // The feed keeps three events, so 1 and 2 gave way to 3, 4 and 5 before the loop ran. By the
  // time 6 was sent there was room again.
  EXPECT_EQ(heard, (std::vector{3, 4, 5, 6}));
}

TEST(Feed, EventsStayInOrderThoughAListenerRunsTheLoopItself) {
  support::TestLoop loop;
  Feed<int> feed;
  std::vector<int> heard;
  auto listening = feed.listen([&](int event) {
    heard.push_back(event);
    // Events 2 and 3 still wait when 4 is sent, so 4 must come after them although the loop runs
    // inside the listener.
    if (event == 1) feed.send(4), loop.run_steps();  // as a dialog does
  });
  for (int i = 1; i <= 3; ++i) feed.send(i);
  loop.run_steps();
  EXPECT_EQ(heard, (std::vector{1, 2, 3, 4}));
}

TEST(Feed, AListenerMayGoInItsEventWhileOthersSend) {
  support::TestLoop loop;
  Feed<int> feed(100'000);
  std::vector<int> heard;
  int heard_by_first = 0;
  // Held by a pointer so that the listener can end its own listening in the midst of its call.
  // Events sent later must not reach it.
  auto first = std::make_unique<Feed<int>::Listening>();
  *first = feed.listen([&](int) {
    ++heard_by_first;
    first.reset();
  });
  auto second = feed.listen([&](int event) { heard.push_back(event); });
  Workers workers;
  for (int i = 0; i < 4; ++i)
    workers.run({}, [&](const Stop&) {
      for (int event = 0; event < 1000; ++event) feed.send(event);
    });
  loop.until([&] { return heard.size() == 4000; });
  EXPECT_EQ(heard_by_first, 1);
  // Each of the four threads sends 0 to 999, in sum 499,500. The limit of 100,000 is far above the
  // 4000 events, so none is dropped.
  EXPECT_EQ(std::accumulate(heard.begin(), heard.end(), 0), 4 * 999 * 500);
}

}  // namespace
}  // namespace core
