/*
 * Checks which one message the status bar shows for the state of imports, syncing and pending
 * changes. The first test writes these states straight into the model. The others make the fake
 * service fail, or set its count of pending changes, and let the model find out by a sync or an
 * edit. The order is always to run the loop, draw the bar and then read it, which says() does in
 * one go.
 */
#include "tests/app/ui/screen.h"

using namespace app;

namespace {

struct StatusBar : Screen {
  Probe bar{SyncStatusBar{library}};
  bool says(const char* text) { return loop.run_steps(), bar.settle(), bar.has(text); }
};

TEST_F(StatusBar, TellsTheMostUrgentState) {
  using Phase = model::Progress::Phase;
  struct Case {
    std::optional<Imports::Count> importing;
    bool syncs;
    std::optional<model::Progress> progress;
    model::PendingSummary pending;
    std::string text;
  };
  // Changes that could not be synced win over a running sync, and an import wins over a sync and
  // over queued changes. A progress with a total of 0 is told without numbers, but an import of 0
  // is still told.
  const Case cases[] = {
      {{}, false, {}, {}, "Up to date"},
      {{}, false, {}, {.queued = 1}, "1 change to sync"},
      {{}, false, {}, {.queued = 2}, "2 changes to sync"},
      {{}, true, {}, {.queued = 2}, "Syncing…"},
      {{}, true, model::Progress{Phase::pushing, 2, 5}, {}, "Sending changes 2/5"},
      {{}, true, model::Progress{Phase::pulling, 2, 0}, {}, "Fetching changes"},
      {Imports::Count{0, 0}, true, {}, {}, "Importing 0 of 0"},
      {Imports::Count{1, 3}, false, {}, {.queued = 2}, "Importing 1 of 3"},
      {Imports::Count{1, 3, true}, false, {}, {}, "Importing 1 of 3 · waiting for the service"},
      {{}, false, {}, {.parked = 1}, "1 change couldn't be synced"},
      {{}, true, {}, {.parked = 2}, "2 changes couldn't be synced"},
  };
  for (const Case& now : cases) {
    library.imports.importing = now.importing;
    library.sync.isSyncing = now.syncs;
    library.sync.progress = now.progress;
    library.sync.pending = now.pending;
    bar.settle();
    EXPECT_TRUE(bar.text().contains(now.text)) << now.text << " is not in\n" << bar.text();
    // The other way round matters too: "Up to date" must not stand beside any other message.
    EXPECT_EQ(bar.text().contains("Up to date"), now.text == "Up to date");
  }
}

TEST_F(StatusBar, SaysThatItCouldNotSyncUntilItCould) {
  SyncRuns& sync = library.sync;
  for (const char* method : {"sync", "backgroundSync"})
    fakes.library.errors[method] = {.category = core::ErrorCategory::unavailable, .message = "Offline."};
  sync.syncNow();
  EXPECT_TRUE(says("Couldn't sync")) << bar.dump();
  EXPECT_FALSE(says("Up to date"));
  sync.syncNow();
  // Cancelled right after its start, this run neither failed nor succeeded, so the earlier failure
  // must still be told.
  sync.cancel();
  EXPECT_TRUE(says("Couldn't sync")) << "a cancelled run proves nothing";
  // Only "sync" works again. "backgroundSync" goes on failing, which the last step needs.
  fakes.library.errors.erase("sync");
  sync.syncNow();
  EXPECT_TRUE(says("Up to date"));
  fakes.core.pending.queued = 2;
  sync.background(std::chrono::seconds(1), [] {});
  EXPECT_TRUE(says("Couldn't sync 2 changes")) << bar.dump();
}

TEST_F(StatusBar, CountsATagAndAHiddenGenreAmongTheChanges) {
  ASSERT_TRUE(says("Up to date"));
  // The fake does not count by itself. The number is set first, and the edit has to make the bar
  // ask for it.
  fakes.core.pending.queued = 1;
  library.edits.addTag("north", fakes::id(2));
  EXPECT_TRUE(says("1 change to sync")) << bar.dump();
  fakes.core.pending.queued = 2;
  library.edits.setGenreHidden("Essays", true, fakes::id(2));
  EXPECT_TRUE(says("2 changes to sync")) << bar.dump();
}

TEST_F(StatusBar, WhatTheServiceRefusedGoesOutAgain) {
  fakes.core.pending = {.parked = 2, .last_error = "The title is too long."};
  library.sync.syncNow();
  ASSERT_TRUE(says("2 changes couldn't be synced"));
  // The reason is not in the bar's text. It appears as a tooltip once the pointer has rested
  // there.
  bar.hover("2 changes couldn't be synced").wait(std::chrono::seconds(2));
  EXPECT_EQ(bar.tooltip(), "The title is too long.");
  bar.act("2 changes couldn't be synced", "Try Again");
  loop.run_steps();
  bar.settle();
  EXPECT_EQ(fakes.core.pending.parked, 0u);
  EXPECT_FALSE(bar.has("2 changes couldn't be synced"));
}

}  // namespace
