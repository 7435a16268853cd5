/*
 * Checks when the library asks the service to sync, when it stays quiet and which failures the
 * reader is told of. Runs are counted by the fake service's calls of "sync". A test makes the fake
 * refuse or hold its answers, sets something off, such as an edit, a request or a change of the
 * live line, lets time pass and compares the counts. A held call keeps its run open until the
 * release, so that other things can happen meanwhile. Pauses run on from one wait to the next, so
 * the length and order of the waits matter.
 */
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
  // Both methods have to fail, or a background run would succeed where a plain one is refused. The
  // errors stay until a test clears them.
  void refuse(core::ErrorCategory why = core::ErrorCategory::unavailable) {
    for (const char* method : {"sync", "backgroundSync"})
      fakes.library.errors[method] = {.category = why, .message = "Not now."};
  }
};

TEST_F(SyncTest, SettlingGoesOnWhileABookIsPendingThoughItIsNotShown) {
  library.browse.query = "nothing like this";
  computer.wait(1s);
  // The search matches nothing, so the pending book has to be found without the help of the shown
  // list.
  fakes.library.books[0].status = "pending";
  library.sync.settle();
  computer.wait(0s);
  EXPECT_EQ(syncs(), 1);
  computer.wait(500ms);
  EXPECT_EQ(syncs(), 2);
  // Runs came at 0 s and 0.5 s, and the next pause is 1 s. This call starts no run at once: the
  // pause under way goes on, and the row of pauses begins anew behind it. Counted from here the
  // runs come at 1, 1.5 and 2.5 s, which makes 2 + 3 = 5.
  library.sync.settle();  // another import has ended
  computer.wait(3s);
  EXPECT_EQ(syncs(), 5) << "after 1 s, 0.5 s and 1 s";
  fakes.library.books[0].status = "ready";
  computer.wait(10s);
  const int last = syncs();
  computer.wait(200s);
  EXPECT_EQ(syncs(), last);
}

TEST_F(SyncTest, SettlingEndsAfterItsTimeAndWaitsForTheService) {
  fakes.library.books[0].status = "pending";
  library.sync.settle();
  computer.wait(SyncRuns::settleTimeout);
  const int last = syncs();
  EXPECT_GT(last, 20);
  computer.wait(100s);
  EXPECT_EQ(syncs(), last);

  refuse();
  // While the service refuses, settling makes one try in 20 s instead of a whole row. It is not
  // given up, though: with the errors gone the runs come close together again.
  library.sync.settle();
  computer.wait(20s);
  EXPECT_EQ(syncs(), last + 1);
  fakes.library.errors.clear();
  computer.wait(20s);
  EXPECT_GT(syncs(), last + 4);
}

TEST_F(SyncTest, TheFirstBooksAreListedWhileTheRestIsOnItsWay) {
  const auto books = std::exchange(fakes.library.books, {});
  library.reload();
  computer.wait(1s);
  ASSERT_TRUE(library.browse.books->empty());
  // The list has been read as empty and is not told of these books. It has to find them because of
  // the progress that the run reports, while the answer itself is still held.
  fakes.library.books = books;
  fakes.core.progress = {{model::Progress::Phase::pulling, 500, {}}};
  fakes.library.hold("sync");
  library.sync.syncNow();
  computer.wait(1s);
  EXPECT_TRUE(library.sync.isFirst());
  EXPECT_EQ(library.browse.books->size(), 3u);
  fakes.library.release("sync");
  loop.until([&] { return library.sync.hasSucceeded(); });
}

TEST_F(SyncTest, OnlyWhoAsksIsToldThatTheServiceIsAway) {
  using enum core::ErrorCategory;
  const Action asks = [&] { library.sync.syncNow(); }, imports = [&] { library.sync.settle(); },
               edits = [&] { fakes.library.edited.send(model::Edited::library); };
  // Who asks is told that the service is away, who imports is told of a full quota, and a failed
  // edit is told in neither case. The request stands there twice because an error that was told
  // and dismissed must be told again the next time.
  const struct {
    core::ErrorCategory why;
    Action begin;
    bool isTold;
    const char* otherwise;
  } cases[] = {
      {unavailable, imports, false, "an alert at each start on a train"},
      {unavailable, asks, true, "nothing happens"},
      {unavailable, asks, true, "nothing happens any more"},
      {unavailable, edits, false, "an alert after each edit"},
      {quota_exceeded, imports, true, "nobody learns why no book comes"},
      {quota_exceeded, edits, false, "an alert after each edit"},
  };
  for (const auto& now : cases) {
    refuse(now.why);
    root.dismissError();
    now.begin();
    computer.wait(10s);
    EXPECT_EQ(root.lastError.peek().has_value(), now.isTold) << now.otherwise;
  }
  root.dismissError();
  fakes.library.errors["sync"] = {.cause = core::Cause::service_away};
  library.sync.settle();
  computer.wait(10s);
  EXPECT_FALSE(root.lastError) << "a gateway answers while the service starts anew";
}

// A run may have passed what comes while it goes.
TEST_F(SyncTest, WhatComesDuringARunGetsAnother) {
  using enum model::LiveState;
  int ended = 0;
  const std::pair<const char*, Action> comes[] = {
      {"asked", [&] { library.sync.syncNow(); }},
      {"to be told", [&] { library.sync.syncNow([&] { ++ended; }); }},
      {"an edit", [&] { fakes.library.edited.send(model::Edited::library); }},
      {"a page", [&] { fakes.library.edited.send(model::Edited::progress); }},
      {"a new book", [&] { library.sync.settle(); }},
      {"missed events", [&] { fakes.live.send(model::LiveReset()); }},
      {"a line that broke", [&] { fakes.live.set(offline), fakes.live.set(live); }},
  };
  // Lets whatever the start has set off come to its end, so that it is not counted below.
  computer.wait(10s);
  for (const auto& [what, happens] : comes) {
    SCOPED_TRACE(what);
    fakes.library.hold("sync");
    library.sync.syncNow();
    loop.run_steps();
    // Counted once the first run has asked, so that run is included. Nothing may be added while
    // its answer is held, and exactly one run after the release.
    const int before = syncs();
    happens();
    computer.wait(5s);
    EXPECT_EQ(syncs(), before);
    EXPECT_EQ(ended, 0);
    fakes.library.release("sync");
    loop.until([&] { return !library.sync.isSyncing; });
    computer.wait(5s);
    EXPECT_EQ(syncs(), before + 1);
    EXPECT_TRUE(library.sync.isAtRest());
    // This compares pointers, which works because `what` is the very pointer in the array. One
    // call is expected for the second entry and none for the others, and the exchange sets the
    // count back for the next round.
    EXPECT_EQ(std::exchange(ended, 0), what == comes[1].first);
  }

  fakes.library.hold("sync");
  library.sync.syncNow([&] { ++ended; });
  // A cancelled run does not call back, but what it should have sent is not forgotten: nothing
  // happens in the first 300 s, and one run comes in the 300 s after them.
  library.sync.cancel();
  fakes.library.release("sync");
  const int before = syncs();
  computer.wait(300s);
  EXPECT_EQ(syncs(), before);
  computer.wait(300s);
  EXPECT_EQ(syncs(), before + 1) << "what was written stays here until the next edit";
  EXPECT_EQ(ended, 0);
}

TEST_F(SyncTest, WhoAsksDuringAnEditsRunIsToldThatItFailed) {
  computer.wait(10s);
  refuse();
  fakes.library.hold("sync");
  fakes.library.edited.send(model::Edited::library);
  computer.wait(5s);
  // The run under way belongs to the edit and would fail in silence. A request that joins it must
  // not be lost in that silence.
  library.sync.syncNow();
  fakes.library.release("sync");
  loop.until([&] { return root.lastError.peek().has_value(); });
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
  // The pause counts from the first edit of a group, and later edits do not put it off. After the
  // tenth wait, at i = 9, 1 s has passed and the run is over, so 30 edits in 3 s make 3 runs. If
  // each edit began the pause anew, there would be one run at the end.
  for (int i = 0; i < 30; ++i) {  // somebody is busy
    fakes.library.edited.send(model::Edited::library);
    computer.wait(100ms);
    EXPECT_EQ(library.sync.isAtRest(), i % 10 == 9) << i;
  }
  after(10s);
  EXPECT_EQ(syncs(), before + 3);

  refuse();
  fakes.core.pending.queued = 1;
  fakes.library.edited.send(model::Edited::progress);
  EXPECT_EQ(after(SyncRuns::editPause), 1);
  EXPECT_TRUE(library.sync.hasFailed);
  EXPECT_FALSE(root.lastError) << "nobody has asked for it";
  library.sync.syncNow();
  computer.wait(1s);
  EXPECT_TRUE(root.lastError);

  fakes.library.errors.clear();
  computer.wait(60s);
  EXPECT_FALSE(library.sync.hasFailed) << "the service is back";
  fakes.core.pending.queued = 0;
  computer.wait(1s);
  EXPECT_TRUE(library.sync.isAtRest());
}

TEST_F(SyncTest, TurningPagesReadsNoListAnew) {
  library.sync.syncNow();
  computer.wait(10s);
  const auto lists = [this] { return fakes.library.asked("browse"); };
  const int before = lists(), synced = syncs();
  fakes.library.edited.send(model::Edited::progress);
  computer.wait(10s);
  EXPECT_EQ(syncs(), synced + 1);
  EXPECT_EQ(lists(), before);
  // A run that pulled something is a reason to read the list again. The run before pulled nothing
  // and left the count as it was.
  fakes.core.sync_report.pulled = 1;
  fakes.library.edited.send(model::Edited::progress);
  computer.wait(10s);
  EXPECT_EQ(lists(), before + 1);

  fakes.core.sync_report.pulled = 0;
  // The second reason is a listed book that is marked as pending: this run pulls nothing either,
  // yet the mark has to go.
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
  library.sync.syncNow();
  const auto reader = library.reader(fakes::id(1));
  reader->open();
  computer.wait(10s);
  fakes.library.hold("sync");
  reader->close();
  computer.wait(5s);
  // Taken while the run is still held, so a change announced at the closing is already in it. Only
  // one that comes after the release ends the loop below.
  const int before = *library.get<LibraryChanges>().count;
  fakes.library.release("sync");
  loop.until([&] { return *library.get<LibraryChanges>().count > before; });
}

TEST_F(SyncTest, SleepAndQuittingWaitForTheLastPlaceAndForAllEdits) {
  // The fake desktop keeps one reference itself, so a second one means that somebody holds the
  // computer awake.
  const auto isHeldAwake = [this] { return computer.desktop.awake.use_count() > 1; };
  const auto reader = library.reader(fakes::id(1));
  reader->open();
  computer.wait(10s);
  reader->next();
  reader->reported({.spine = 1, .progression = 0.5});
  fakes.core.pending.queued = 1;
  fakes.library.hold("backgroundSync");
  library.sync.appBackgrounded();
  // No time has passed since the call, so the place must have been stored before anything was
  // sent.
  EXPECT_EQ(fakes.reader.places[fakes::id(1)].spine, 1);
  computer.wait(1s);
  EXPECT_TRUE(isHeldAwake());
  // The call is still held, so it is the time limit that lets the computer sleep.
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
  // Gives the runs some progress to report, which a cancelled run could leave behind.
  fakes.core.progress = {{}, {}};
  for (int step = 0; step < 400; ++step) {
    switch (random() % 6) {
      case 0: library.sync.syncNow(); break;
      case 1: library.sync.cancel(); break;
      case 2: library.sync.settle(); break;
      case 3: fakes.library.hold("sync"); break;
      case 4: fakes.library.release("sync"); break;
      default: computer.wait(std::chrono::milliseconds(random() % 2000));
    }
    // Progress without a run would be a leftover. A run without progress is allowed, as it may not
    // have reported yet.
    ASSERT_TRUE(library.sync.isSyncing.peek() || !library.sync.progress.peek()) << step;
  }
  // The steps may end with the call held or with a pause still running. So the call is released,
  // the 10 s let a late run begin, and the loop waits for rest on both sides of them.
  fakes.library.release("sync");
  loop.until([&] { return !library.sync.isSyncing.peek(); });
  computer.wait(10s);
  loop.until([&] { return !library.sync.isSyncing.peek(); });
  bool ended = false;
  library.sync.syncNow([&] { ended = true; });
  loop.until([&] { return ended; });
  EXPECT_FALSE(library.sync.isSyncing);
}

TEST_F(SyncTest, WhatWasMissedIsFetchedWhenTheServiceIsBack) {
  using enum model::LiveState;
  const auto asked = [&] {
    computer.wait(1s);
    return syncs();
  };
  EXPECT_EQ(asked(), 0) << "live from the start";
  fakes.library.books[0].metadata.title = "The Salt Roads";
  // Live comes twice in this row, yet one run is enough.
  for (const model::LiveState state : {offline, connecting, live, live}) fakes.live.set(state);
  EXPECT_EQ(asked(), 1);
  EXPECT_EQ(library.browse.find(fakes::id(1))->metadata.title, "The Salt Roads");
  fakes.live.send(model::NotificationUnread{3});
  EXPECT_EQ(asked(), 1);
  fakes.live.send(model::LiveReset());
  EXPECT_EQ(asked(), 2);

  refuse();
  library.sync.syncNow();
  EXPECT_EQ(asked(), 3);
  root.dismissError();
  // The line was live already, so this is no change of state. After a failed run it is still a
  // reason to try again, and a quiet one.
  fakes.live.set(live);
  EXPECT_EQ(asked(), 4);
  EXPECT_FALSE(root.lastError) << "nobody has asked for it";
  fakes.library.errors.clear();
  fakes.live.set(live);
  EXPECT_EQ(asked(), 5);

  refuse();
  for (const model::LiveState state : {offline, live}) fakes.live.set(state);
  EXPECT_EQ(asked(), 6);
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
  // Inside this test `syncs` starts a run and hides the method of that name, which counts them.
  const auto syncs = [&] { library.sync.syncNow(); };
  const auto breaks = [&] { fakes.live.set(offline); };
  const auto stands = [&] { fakes.live.set(live); };
  EXPECT_EQ(told(syncs), 0) << "it was never away";
  fakes.library.errors["sync"] = {.category = core::ErrorCategory::unavailable, .message = "Offline."};
  EXPECT_EQ(told(breaks) + told(syncs), 0);
  fakes.library.errors.clear();
  fakes.live.lifecycle.clear();
  // The first run that succeeds after a failure counts as the return, although the line is still
  // broken. When the line stands again, that is the same return and adds nothing. Its next break
  // and return count anew.
  EXPECT_EQ(told(syncs), 1);
  EXPECT_EQ(fakes.live.lifecycle, std::vector{fakes::LiveLifecycle::resume}) << "its next try may be a minute away";
  EXPECT_EQ(told(stands), 0);
  EXPECT_EQ(told(breaks), 0);
  EXPECT_EQ(told(stands), 1);
}

TEST_F(SyncTest, AFailedRunIsRepeatedAfterPausesThatDouble) {
  const auto during = [&](std::chrono::seconds time) {
    const int before = syncs();
    computer.wait(time);
    return syncs() - before;
  };
  refuse();
  library.sync.syncNow();
  // The pauses are 30 s, 60 s and then 120 s, where the doubling ends: 600 / 120 = 5 runs.
  EXPECT_EQ(during(29s), 0);
  EXPECT_EQ(during(1s), 1);
  EXPECT_EQ(during(59s), 0);
  EXPECT_EQ(during(1s), 1);
  EXPECT_EQ(during(600s), 5) << "after 2 minutes each";

  // Now the background run meets no error while the plain one is still refused. Its end is no
  // proof that the service is back, so the failure stays and no return is counted.
  fakes.library.errors.erase("backgroundSync");
  library.sync.background(3s, [] {});
  EXPECT_EQ(during(1s), 1);
  EXPECT_TRUE(library.sync.hasFailed) << "that one's time ran out, so the service may have said nothing";
  EXPECT_EQ(library.sync.returns, 0);
  fakes.library.errors.clear();
  library.sync.background(3s, [] {});
  // One run in ten minutes also shows that the repeating has stopped, as pauses of 120 s would
  // have brought five.
  EXPECT_EQ(during(600s), 1);
  EXPECT_FALSE(library.sync.hasFailed);
  EXPECT_EQ(library.sync.returns, 1);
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
  // The limit lies between 59 s and 61 s: who was away for less sets off no run.
  EXPECT_EQ(after(59s), 0);
  EXPECT_EQ(after(61s), 1);
  EXPECT_EQ(after(SyncRuns::inactivePause + 1s), 0) << "the live line has rested, and its return brings them";
  const int rested = syncs();
  // After so long a rest the run is left to the line, which does not return in this test. It is
  // missing in the first 10 s and has to come by itself in the next 20 s.
  computer.wait(20s);
  EXPECT_EQ(syncs() - rested, 1) << "where no line can stand";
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
  library.sync.syncNow();
  // The program goes to the background and the line breaks while the run is open, so its success
  // says nothing of what came later. Both returns below ask for a run, and together they get one.
  library.sync.appBackgrounded();
  fakes.live.set(offline);
  loop.run_steps();
  fakes.library.release("sync");
  loop.until([&] { return !library.sync.isSyncing; });
  const int before = syncs();
  library.sync.appActive();
  fakes.live.set(live);
  computer.wait(1s);
  EXPECT_EQ(syncs(), before + 1);
}

TEST_F(SyncTest, AnEditGoesOutOnceItCanThoughNobodyIsThereAndNoLineStands) {
  // The round with a user comes first because appInactive in the other one is not taken back.
  for (const bool isUsed : {true, false}) {
    fakes.live.set(model::LiveState::offline);
    refuse(core::ErrorCategory::internal);
    fakes.library.edited.send(model::Edited::library);
    if (!isUsed) library.sync.appInactive();
    // Long enough for the line to be put to rest in the round without a user. The 150 s below
    // outlast the longest pause between two tries, 120 s.
    computer.wait(2 * SyncRuns::inactivePause);
    EXPECT_TRUE(library.sync.hasFailed);
    fakes.library.errors.clear();
    fakes.live.lifecycle.clear();
    computer.wait(150s);
    EXPECT_FALSE(library.sync.hasFailed);
    // The bool counts as 1 or 0: the line is resumed once for a user and not at all when nobody is
    // there.
    EXPECT_EQ(fakes.live.lifecycle.size(), isUsed) << "the line goes on resting";
  }
}

TEST_F(SyncTest, EventsRestWhileTheProgramDoes) {
  using enum fakes::LiveLifecycle;
  using Steps = std::vector<fakes::LiveLifecycle>;
  Steps& steps = fakes.live.lifecycle;
  steps.clear();
  library.sync.appInactive();
  computer.wait(SyncRuns::inactivePause - 1s);
  // One second is left of the pause, and the return must call it off, or a `pause` would be
  // recorded during the next wait. The one expected comes from the last appInactive, which is left
  // alone for its full time.
  library.sync.appInactive();
  library.sync.appActive();
  computer.wait(SyncRuns::inactivePause);
  library.sync.appInactive();
  computer.wait(SyncRuns::inactivePause);
  EXPECT_EQ(steps, (Steps{resume, pause}));
}

}  // namespace
