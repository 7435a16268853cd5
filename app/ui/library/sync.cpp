#include "app/ui/library/sync.h"

#include "app/ui/library/model.h"

namespace app {

SyncRuns::SyncRuns(LibraryModel& library)
    : library_(library), settling_(library.surroundings.after), inactive_(library.surroundings.after) {}

void SyncRuns::start(Action ended) {
  if (library_.account.phase.peek() != Account::Phase::ready) return;
  if (ended) waiting_.push_back(std::move(ended));
  if (isSyncing.peek()) return;
  isSyncing = true;
  const auto report = run_.report<model::Progress>([this](model::Progress now) { progress = now; });
  run_.run(library_.clients.core->sync(report), [this](const core::Result<interface::SyncReport>& done) {
    if (!done && done.error().is_cancelled) return;  // `cancel` has set everything back
    isSyncing = false;
    progress = std::nullopt;
    has_failed_ = !done;
    if (!done) library_.account.presentError(done.error());
    library_.browse.reload();
    for (const Action& step : std::exchange(waiting_, {})) step();
  });
}

void SyncRuns::cancel() {
  settling_.cancel();
  settle_.cancel();
  is_settling_ = false;
  run_.cancel();
  waiting_.clear();
  isSyncing = false;
  progress = std::nullopt;
  library_.browse.reload();  // a part of the changes may have come
}

void SyncRuns::retryParked() {
  other_.run(library_.clients.core->retryParked(), [this](const core::Result<std::uint32_t>& retried) {
    if (!retried) return library_.account.presentError(retried.error());
    start();
  });
}

void SyncRuns::settle() {
  if (library_.account.phase.peek() != Account::Phase::ready) return;
  settle_end_ = library_.surroundings.clock.now() + settleTimeout;
  settle_pause_ = std::chrono::milliseconds(500);
  if (!std::exchange(is_settling_, true)) settleOnce();
}

void SyncRuns::settleOnce() {
  is_settling_ = library_.account.phase.peek() == Account::Phase::ready;
  if (!is_settling_) return;
  start([this] {
    if (has_failed_) return void(is_settling_ = false);  // said once; the next sync goes on
    settle_.run(library_.clients.core->queryBooks("status=pending", {}),
                [this](const core::Result<std::vector<model::BookSummary>>& pending) {
                  if (!pending && pending.error().is_cancelled) return;  // `cancel` has set everything back
                  const auto next = library_.surroundings.clock.now() + settle_pause_;
                  is_settling_ = pending && !pending->empty() && next < settle_end_;
                  if (!is_settling_) return;
                  settling_.start(settle_pause_, [this] { settleOnce(); });
                  settle_pause_ = std::min<std::chrono::milliseconds>(settle_pause_ * 2, longestPause);
                });
  });
}

void SyncRuns::background(std::chrono::milliseconds budget, Action ended) {
  if (library_.account.phase.peek() != Account::Phase::ready) return ended();
  other_.run(library_.clients.core->backgroundSync(budget),
             [this, ended = std::move(ended)](const core::Result<interface::SyncReport>& done) {
               if (!done) library_.account.presentError(done.error(), true);
               library_.browse.reload();
               if (library_.hooks.writeWidgets) library_.hooks.writeWidgets(true);
               ended();
             });
}

void SyncRuns::appActive() {
  inactive_.cancel();
  if (library_.account.phase.peek() == Account::Phase::ready && library_.clients.live) library_.clients.live->resume();
}

void SyncRuns::appInactive() {
  if (library_.hooks.writeWidgets) library_.hooks.writeWidgets(true);
  if (library_.account.phase.peek() != Account::Phase::ready || !library_.clients.live || inactive_.isRunning()) return;
  inactive_.start(inactivePause, [this] {
    if (library_.account.phase.peek() == Account::Phase::ready) library_.clients.live->pause();
  });
}

void SyncRuns::appBackgrounded() {
  inactive_.cancel();
  library_.toasts.commitAll();
  if (library_.hooks.writeWidgets) library_.hooks.writeWidgets(true);
  if (library_.account.phase.peek() == Account::Phase::ready && library_.clients.live) library_.clients.live->pause();
}

void SyncRuns::clear() {
  cancel();
  inactive_.cancel();
  other_.cancel();
  pending = model::PendingSummary();
}

}  // namespace app
