#include "app/ui/library/sync.h"

#include <random>

#include "app/ui/library/enrichment.h"
#include "app/ui/reader/model.h"
#include "tests/app/ui/screen.h"
#include "tests/support/seed.h"

using namespace app;
using namespace std::chrono_literals;

namespace {

struct SyncTest : Screen {
  int syncs() const { return fakes.library.asked("sync"); }
};

TEST_F(SyncTest, SettlingGoesOnWhileABookIsPendingThoughItIsNotShown) {
  library.browse.query = "nothing like this";
  computer.wait(1s);
  fakes.library.books[0].status = "pending";
  library.sync.settle();
  computer.wait(0s);
  EXPECT_EQ(syncs(), 1);
  computer.wait(500ms);
  EXPECT_EQ(syncs(), 2);
  library.sync.settle();  // another import has ended
  computer.wait(3s);
  EXPECT_EQ(syncs(), 5) << "after 1 s, 0.5 s and 1 s";
  fakes.library.books[0].status = "ready";
  computer.wait(10s);
  const int last = syncs();
  computer.wait(200s);
  EXPECT_EQ(syncs(), last);
}

TEST_F(SyncTest, SettlingEndsAfterItsTimeAndAfterAFailure) {
  fakes.library.books[0].status = "pending";
  library.sync.settle();
  computer.wait(SyncRuns::settleTimeout);
  const int last = syncs();
  EXPECT_GT(last, 20);
  computer.wait(100s);
  EXPECT_EQ(syncs(), last);

  for (const char* method : {"sync", "backgroundSync"})
    fakes.library.errors[method] = {.category = core::ErrorCategory::unavailable, .message = "Offline."};
  library.sync.settle();
  computer.wait(100s);
  EXPECT_EQ(syncs(), last + 1);
  EXPECT_EQ(root.lastError->message, "Offline.");
  fakes.library.errors.clear();
  library.sync.settle();
  computer.wait(1s);
  EXPECT_EQ(syncs(), last + 3);
}

TEST_F(SyncTest, ThatTheServiceIsAwayIsSaidOnceUnlessTheReaderAsks) {
  const auto is_said = [this](void (SyncRuns::*run)(), bool is_away = true) {
    fakes.library.errors.clear();
    if (is_away) fakes.library.errors["sync"] = {.category = core::ErrorCategory::unavailable, .message = "Offline."};
    root.dismissError();
    (library.sync.*run)();
    computer.wait(10s);
    return root.lastError.peek().has_value();
  };
  EXPECT_FALSE(is_said(&SyncRuns::settle)) << "an alert at each start on a train";
  EXPECT_TRUE(is_said(&SyncRuns::syncNow));
  EXPECT_FALSE(is_said(&SyncRuns::settle));
  EXPECT_FALSE(is_said(&SyncRuns::settle, false));
  EXPECT_TRUE(is_said(&SyncRuns::settle)) << "another time";
  EXPECT_FALSE(is_said(&SyncRuns::settle)) << "an alert after each edit";
}

TEST_F(SyncTest, EditsGoOutByThemselvesAndFailInSilence) {
  const auto after = [&](auto time) {
    const int before = syncs();
    computer.wait(time);
    return syncs() - before;
  };
  after(10s);
  EXPECT_TRUE(library.sync.isAtRest());
  const int before = syncs();
  for (int i = 0; i < 30; ++i) {  // somebody is busy
    fakes.library.edited.send(model::Edited::library);
    computer.wait(100ms);
    EXPECT_EQ(library.sync.isAtRest(), i % 10 == 9) << i;
  }
  after(10s);
  EXPECT_EQ(syncs(), before + 3);

  for (const char* method : {"sync", "backgroundSync"})
    fakes.library.errors[method] = {.category = core::ErrorCategory::unavailable, .message = "Offline."};
  fakes.core.pending.queued = 1;
  fakes.library.edited.send(model::Edited::progress);
  EXPECT_EQ(after(SyncRuns::editPause), 1);
  EXPECT_TRUE(library.sync.hasFailed);
  EXPECT_FALSE(root.lastError) << "nobody has asked for it";
  library.sync.start();
  computer.wait(1s);
  EXPECT_TRUE(root.lastError);

  fakes.library.errors.clear();
  computer.wait(30s);
  EXPECT_FALSE(library.sync.hasFailed) << "the service is back";
  fakes.core.pending.queued = 0;
  computer.wait(1s);
  EXPECT_TRUE(library.sync.isAtRest());
}

TEST_F(SyncTest, TurningPagesReadsNoListAnew) {
  library.sync.start();
  computer.wait(10s);
  const auto lists = [this] { return fakes.library.asked("browse"); };
  const int before = lists(), synced = syncs();
  fakes.library.edited.send(model::Edited::progress);
  computer.wait(10s);
  EXPECT_EQ(syncs(), synced + 1);
  EXPECT_EQ(lists(), before);
  fakes.core.sync_report.pulled = 1;
  fakes.library.edited.send(model::Edited::progress);
  computer.wait(10s);
  EXPECT_EQ(lists(), before + 1);

  fakes.core.sync_report.pulled = 0;
  fakes.library.books[0].has_pending = true;  // its last page is on its way
  library.reload(LibraryModel::bookList);
  computer.wait(1s);
  fakes.library.books[0].has_pending = false;
  fakes.library.edited.send(model::Edited::progress);
  computer.wait(10s);
  EXPECT_FALSE(std::ranges::any_of(*library.browse.books, &model::BookSummary::has_pending))
      << "\"Not yet synced\" stays at each book that was read";
}

TEST_F(SyncTest, WhatTheServiceTellsOfABookIsReadAnewOnceItKnowsTheLastPlace) {
  library.sync.start();
  const auto reader = library.reader(fakes::id(1));
  reader->open();
  computer.wait(10s);
  fakes.library.hold("sync");
  reader->close();
  computer.wait(5s);
  const int before = *library.get<LibraryChanges>().count;
  fakes.library.release("sync");
  loop.until([&] { return *library.get<LibraryChanges>().count > before; });
}

TEST_F(SyncTest, SleepAndQuittingWaitForTheLastPlaceAndForAllEdits) {
  const auto isHeldAwake = [this] { return computer.desktop.awake.use_count() > 1; };
  const auto reader = library.reader(fakes::id(1));
  reader->open();
  computer.wait(10s);
  reader->next();
  reader->reported({.spine = 1, .progression = 0.5});
  fakes.core.pending.queued = 1;
  fakes.library.hold("backgroundSync");
  library.sync.appBackgrounded();
  EXPECT_EQ(fakes.reader.places[fakes::id(1)].spine, 1);
  computer.wait(1s);
  EXPECT_TRUE(isHeldAwake());
  computer.wait(LibraryModel::sendTime);
  EXPECT_FALSE(isHeldAwake()) << "the service does not answer";

  bool hasQuit = false;
  root.quit([&](bool mayQuit) { hasQuit = mayQuit; });
  computer.wait(1s);
  EXPECT_FALSE(hasQuit);
  fakes.library.release("backgroundSync");
  loop.until([&] { return hasQuit; });
}

// Whatever is started, cancelled and answered: at rest no flag stays set, and a new run works.
TEST_F(SyncTest, TheFlagsDescribeTheNewestRun) {
  std::mt19937 random(support::seed());
  fakes.core.progress = {{}, {}};
  for (int step = 0; step < 400; ++step) {
    switch (random() % 6) {
      case 0: library.sync.start(); break;
      case 1: library.sync.cancel(); break;
      case 2: library.sync.settle(); break;
      case 3: fakes.library.hold("sync"); break;
      case 4: fakes.library.release("sync"); break;
      default: computer.wait(std::chrono::milliseconds(random() % 2000));
    }
    ASSERT_TRUE(library.sync.isSyncing.peek() || !library.sync.progress.peek()) << step;
  }
  fakes.library.release("sync");
  loop.until([&] { return !library.sync.isSyncing.peek(); });
  computer.wait(10s);
  loop.until([&] { return !library.sync.isSyncing.peek(); });
  bool ended = false;
  library.sync.start([&] { ended = true; });
  loop.until([&] { return ended; });
  EXPECT_FALSE(library.sync.isSyncing);
}

TEST_F(SyncTest, WhatWasMissedIsFetchedWhenTheServiceIsBack) {
  using enum model::LiveState;
  const auto asked = [&] {
    computer.wait(1s);
    return fakes.library.asked("backgroundSync");
  };
  EXPECT_EQ(asked(), 0) << "live from the start";
  fakes.library.books[0].metadata.title = "The Salt Roads";
  for (const model::LiveState state : {offline, connecting, live, live}) fakes.live.set(state);
  EXPECT_EQ(asked(), 1);
  EXPECT_EQ(library.browse.find(fakes::id(1))->metadata.title, "The Salt Roads");
  fakes.live.send(model::NotificationUnread{3});
  EXPECT_EQ(asked(), 1);
  fakes.live.send(model::LiveReset());
  EXPECT_EQ(asked(), 2);

  for (const char* method : {"sync", "backgroundSync"})
    fakes.library.errors[method] = {.category = core::ErrorCategory::unavailable, .message = "Offline."};
  library.sync.start();
  EXPECT_EQ(asked(), 2);
  root.dismissError();
  fakes.live.set(live);
  EXPECT_EQ(asked(), 3);
  EXPECT_FALSE(root.lastError) << "nobody has asked for it";
  fakes.library.errors.clear();
  fakes.live.set(live);
  EXPECT_EQ(asked(), 4);

  fakes.library.errors["sync"] = {.category = core::ErrorCategory::unavailable, .message = "Offline."};
  for (const model::LiveState state : {offline, live}) fakes.live.set(state);
  EXPECT_EQ(asked(), 5);
  EXPECT_FALSE(root.lastError) << "it was back for a moment";
}

TEST_F(SyncTest, PagesAreToldOnceThatTheServiceIsBack) {
  using enum model::LiveState;
  const auto told = [&](const auto& happens) {
    const int before = library.sync.returns.peek();
    happens();
    computer.wait(1s);
    return library.sync.returns.peek() - before;
  };
  const auto syncs = [&] { library.sync.start(); };
  const auto breaks = [&] { fakes.live.set(offline); };
  const auto stands = [&] { fakes.live.set(live); };
  EXPECT_EQ(told(syncs), 0) << "it was never away";
  fakes.library.errors["sync"] = {.category = core::ErrorCategory::unavailable, .message = "Offline."};
  EXPECT_EQ(told(breaks) + told(syncs), 0);
  fakes.library.errors.clear();
  fakes.live.lifecycle.clear();
  EXPECT_EQ(told(syncs), 1);
  EXPECT_EQ(fakes.live.lifecycle, std::vector{fakes::LiveLifecycle::resume}) << "its next try may be a minute away";
  EXPECT_EQ(told(stands), 0);
  EXPECT_EQ(told(breaks), 0);
  EXPECT_EQ(told(stands), 1);
}

TEST_F(SyncTest, AFailedRunIsRepeatedWhenTheLiveLineNeverBroke) {
  const auto asked = [&] { return fakes.library.asked("backgroundSync"); };
  for (const char* method : {"sync", "backgroundSync"})
    fakes.library.errors[method] = {.category = core::ErrorCategory::unavailable, .message = "Offline."};
  library.sync.start();
  computer.wait(100s);
  EXPECT_EQ(asked(), 3);
  EXPECT_TRUE(library.sync.hasFailed);

  for (const char* method : {"sync", "backgroundSync"})
    fakes.library.errors[method] = {.category = core::ErrorCategory::rate_limited, .message = "Wait a minute."};
  computer.wait(60s);
  EXPECT_EQ(asked(), 5);

  fakes.library.errors.clear();
  fakes.library.hold("backgroundSync");
  bool has_ended = false;
  library.sync.background(3s, [&] { has_ended = true; });
  computer.wait(3s);
  fakes.library.release("backgroundSync");
  loop.until([&] { return has_ended; });
  EXPECT_TRUE(library.sync.hasFailed) << "its time ran out, so the service may have said nothing";
  EXPECT_EQ(library.sync.returns, 0);
  computer.wait(30s);
  EXPECT_FALSE(library.sync.hasFailed);
  EXPECT_EQ(library.sync.returns, 1);
  const int last = asked();
  computer.wait(100s);
  EXPECT_EQ(asked(), last);

  for (const char* method : {"sync", "backgroundSync"})
    fakes.library.errors[method] = {.category = core::ErrorCategory::invalid_input, .message = "Your clock is ahead."};
  library.sync.start();
  computer.wait(100s);
  EXPECT_EQ(asked(), last);
  fakes.library.errors.clear();  // it was set right
  computer.wait(30s);
  EXPECT_EQ(asked(), last + 1);
  EXPECT_FALSE(library.sync.hasFailed);
}

TEST_F(SyncTest, WhoComesBackFromAnotherComputerSeesItsChanges) {
  const auto after = [&](std::chrono::seconds away) {
    const int before = syncs();
    library.sync.appInactive();
    computer.wait(away);
    library.sync.appActive();
    computer.wait(10s);
    return syncs() - before;
  };
  EXPECT_EQ(after(59s), 0);
  EXPECT_EQ(after(61s), 1);
  EXPECT_EQ(after(SyncRuns::inactivePause + 1s), 0) << "the live line has rested, and its return brings them";
  library.sync.appActive();
  computer.wait(100s);
  EXPECT_EQ(after(0s), 0);
  const int before = syncs();
  library.sync.appActive();  // to a window that was in front all the while
  computer.wait(10s);
  EXPECT_EQ(syncs() - before, 1);
  fakes.library.errors["sync"] = {.category = core::ErrorCategory::unavailable, .message = "Offline."};
  EXPECT_EQ(after(61s), 1);
  EXPECT_FALSE(root.lastError) << "nobody has asked for it";
}

TEST_F(SyncTest, ALidThatClosesDuringARunHidesNothingThatCameMeanwhile) {
  using enum model::LiveState;
  fakes.library.hold("sync");
  library.sync.start();
  library.sync.appBackgrounded();
  fakes.live.set(offline);
  loop.run_steps();
  fakes.library.release("sync");
  loop.until([&] { return !library.sync.isSyncing; });
  const int before = fakes.library.asked("backgroundSync");
  library.sync.appActive();
  fakes.live.set(live);
  computer.wait(1s);
  EXPECT_EQ(fakes.library.asked("backgroundSync"), before + 1);
}

TEST_F(SyncTest, EventsRestWhileTheProgramDoes) {
  using enum fakes::LiveLifecycle;
  using Steps = std::vector<fakes::LiveLifecycle>;
  Steps& steps = fakes.live.lifecycle;
  steps.clear();
  library.sync.appInactive();
  computer.wait(SyncRuns::inactivePause - 1s);
  library.sync.appInactive();
  library.sync.appActive();
  computer.wait(SyncRuns::inactivePause);
  fakes.core.pending.queued = 1;
  library.sync.appInactive();
  computer.wait(2 * SyncRuns::inactivePause);
  EXPECT_EQ(steps, Steps{resume}) << "the line is to tell when this change can go out";
  fakes.core.pending.queued = 0;
  computer.wait(SyncRuns::inactivePause);
  EXPECT_EQ(steps, (Steps{resume, pause}));
}

}  // namespace
