/*
 * Checks when the widget snapshot is written, using a client that counts writes and a clock that
 * tests move by hand. Changes are gathered until two quiet seconds have passed, with a limit so
 * that constant changes can't hold a write back for good. Flushing, hiding the books and ending
 * the program don't wait for that pause. The privacy choice takes another path: it is stored
 * through the client first, and a write follows when that has succeeded.
 */
#include "app/shell/widget_refresher.h"

#include <gtest/gtest.h>

#include <atomic>

#include "tests/fakes/cover_client.h"
#include "tests/fakes/surroundings.h"
#include "view/probe.h"

namespace shell {
namespace {

using namespace std::chrono_literals;
using model::LockScreenPrivacy;

struct Widgets final : interface::WidgetSnapshotClient {
  core::Call<bool> writeWidgetSnapshot(std::filesystem::path, bool is_shown) override {
    shown = is_shown;
    if (workers) {  // which are slow to let go of a call that they have answered
      // The pointer is null, but its deleter still runs when the last copy goes. The copy inside
      // the task therefore delays the task's destruction by 100 ms, after the write has been
      // counted.
      const std::shared_ptr<void> slow(nullptr, [](void*) { core::SystemClock().sleep(100ms, {}); });
      return {*workers, [this, slow](core::Stop) { return ++writes > 0; }};
    }
    ++writes;
    return core::Result<bool>(true);
  }
  LockScreenPrivacy widgetLockScreenPrivacy() override { return stored; }
  core::Call<void> setWidgetLockScreenPrivacy(LockScreenPrivacy) override { return answer; }
  // Atomic because a worker thread may count while the test reads.
  std::atomic<int> writes = 0;
  bool shown = false;                // by the last one
  core::Workers* workers = nullptr;  // without them a write is done at once
  LockScreenPrivacy stored{};
  core::Result<void> answer;
};

TEST(WidgetRefresher, WritesAfterAPauseAndAlsoWhileSomethingAlwaysChanges) {
  support::TestLoop loop;
  fakes::FakeSurroundings computer{loop};
  Widgets client;
  WidgetRefresher widgets(client, "/tmp", computer.surroundings());
  // Five changes one second apart keep restarting the pause, so after five seconds nothing is
  // written. One more second makes two quiet ones.
  for (int i = 0; i < 5; ++i) {
    widgets.set_needs_write();
    computer.wait(1s);
  }
  EXPECT_EQ(client.writes, 0);
  computer.wait(1s);
  EXPECT_EQ(client.writes, 1);

  // There are never two quiet seconds here, so the single write that comes is due to the limit on
  // waiting.
  for (int i = 0; i < 31; ++i) {
    widgets.set_needs_write();
    computer.wait(1s);
  }
  EXPECT_EQ(client.writes, 2);
  // The flush covers the change that is still pending: the two make one write together, and the
  // next minute brings no other.
  widgets.flush();
  computer.wait(60s);
  EXPECT_EQ(client.writes, 3);
}

TEST(WidgetRefresher, WritesWhenACoverComesLate) {
  support::TestLoop loop;
  fakes::FakeSurroundings computer{loop};
  fakes::FakeLibrary library;
  fakes::FakeCoverClient covers(library);
  Widgets client;
  WidgetRefresher widgets(client, "/tmp", computer.surroundings());
  widgets.follow(covers);
  const core::Id book = core::Id::random();
  // The cover is only at the service at first, so fetching it is what makes the snapshot out of
  // date. The usual two seconds apply to it too.
  covers.at_service[{book, interface::CoverSize::thumbnail}] = "emma.jpg";
  ASSERT_TRUE(loop.result(covers.fetchCover(book, interface::CoverSize::thumbnail)));
  loop.run_steps();
  computer.wait(2s);
  EXPECT_EQ(client.writes, 1);
}

TEST(WidgetRefresher, TheLastWriteIsDoneBeforeTheProgramEnds) {
  support::TestLoop loop;
  fakes::FakeSurroundings computer{loop};
  Widgets client;
  core::Workers workers;
  client.workers = &workers;
  WidgetRefresher widgets(client, "/tmp", computer.surroundings());
  widgets.set_needs_write();
  // Must return only after the write has been made. The loop isn't run before the count is read,
  // and finishing the workers would cancel a write that was still waiting.
  widgets.write_last();
  EXPECT_EQ(client.writes, 1);
  workers.finish();  // cancels that call
}

// Also when the service has refused a sign-in that the core still keeps.
TEST(WidgetRefresher, TakesTheBooksAwayAtOnceWhenNobodyIsToSeeThem) {
  support::TestLoop loop;
  fakes::FakeSurroundings computer{loop};
  Widgets client;
  WidgetRefresher widgets(client, "/tmp", computer.surroundings());
  widgets.flush();
  EXPECT_TRUE(client.shown);
  widgets.show(false);
  EXPECT_FALSE(client.shown);
  // The last write has to keep the books hidden and not fall back to showing them.
  widgets.write_last();
  EXPECT_FALSE(client.shown);
}

TEST(WidgetRefresher, ShowsThePrivacyOfWhoeverIsSignedIn) {
  support::TestLoop loop;
  fakes::FakeSurroundings computer{loop};
  Widgets client;
  client.stored = LockScreenPrivacy::hide_all;
  WidgetRefresher widgets(client, "/tmp", computer.surroundings());
  // Changed after the refresher was made, so a value read once at the start would be out of date.
  // Asking for a write reads it again at once, with no time passing.
  client.stored = LockScreenPrivacy::hide_highlights;
  widgets.set_needs_write();  // as after each sign-in
  EXPECT_EQ(*widgets.privacy, LockScreenPrivacy::hide_highlights);
}

TEST(WidgetRefresher, APrivacyThatIsNotStoredIsNotShown) {
  support::TestLoop loop;
  fakes::FakeSurroundings computer{loop};
  Widgets client;
  WidgetRefresher widgets(client, "/tmp", computer.surroundings());
  view::Probe page(WidgetSettings{widgets});
  const auto choose = [&] {
    page.menu("Widgets When Locked").press("Hide Everything");
    // Longer than the two-second pause, so a write that the choice asked for is done by now and
    // counted below.
    computer.wait(5s);
    page.settle();
    return page.find("Widgets When Locked").value;
  };
  client.answer = std::unexpected(core::CoreError{});
  EXPECT_EQ(choose(), "Show Everything");
  client.answer = {};
  EXPECT_EQ(choose(), "Hide Everything");
  EXPECT_EQ(choose(), "Hide Everything");
  // The refused choice and the repeated one write nothing, which leaves the one that was stored
  // and new.
  EXPECT_EQ(client.writes, 1);
}

}  // namespace
}  // namespace shell
