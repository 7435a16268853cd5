#include "app/ui/library/sync.h"

#include <algorithm>

#include "app/ui/library/model.h"

namespace app {

static constexpr std::chrono::seconds retryPause{30}, refusedPause{120}, listPause{1};

static bool isAway(const core::Result<interface::SyncReport>& done) {
  return !done && done.error().category == core::ErrorCategory::unavailable;
}

// A refusal takes longer to pass: until a clock that is ahead is set right, or there is room again.
static std::chrono::seconds pauseAfter(const core::CoreError& error) {
  using enum core::ErrorCategory;
  return error.category == unavailable || error.category == rate_limited ? retryPause : refusedPause;
}

SyncRuns::SyncRuns(LibraryModel& library)
    : library_(library),
      settling_(library.surroundings.after),
      inactive_(library.surroundings.after),
      sending_(library.surroundings.after) {
  if (library.clients.live) states_ = library.clients.live->onState([this](model::LiveState now) { heard(now); });
}

void SyncRuns::follow() {
  edits_ = library_.clients.core->onEdit([this](model::Edited what) { edited(what); });
}

void SyncRuns::edited(model::Edited what) {
  is_seen_ |= what != model::Edited::progress;
  if (!sending_.isRunning()) sending_.start(editPause, [this] { run(); });
}

void SyncRuns::start(Action ended) {
  if (!library_.account.isReady()) return;
  if (ended) waiting_.push_back(std::move(ended));
  is_asked_ = true;
  run();
}

void SyncRuns::run() {
  if (!library_.account.isReady()) return;
  if (isSyncing.peek()) return void(is_wanted_ = true);
  isSyncing = true;
  const bool isSeen = std::exchange(is_seen_, false) || is_asked_ || !has_run_;
  const auto report = run_.report<model::Progress>([this](model::Progress now) { progress = now; });
  run_.run(library_.clients.core->sync(report), [this, isSeen](const core::Result<interface::SyncReport>& done) {
    if (!done && done.error().is_cancelled) return;  // `cancel` has set everything back
    hasFailed = !done;
    const bool wasBehind = std::exchange(is_behind_, !done);
    if (done) {
      reached(wasBehind);
    } else {
      const bool away = isAway(done);
      library_.account.presentError(done.error(), !is_asked_ || (std::exchange(is_away_, away) && away));
      retryLater(pauseAfter(done.error()));
    }
    finish(isSeen || wasBehind || !done || done->pulled || done->repointed);
    if (std::exchange(is_wanted_, false) && done) return run();
    is_asked_ = false;
    for (const Action& step : std::exchange(waiting_, {})) step();
  });
}

void SyncRuns::syncNow() {
  is_away_ = false;
  start();
}

void SyncRuns::reached(bool wasBehind) {
  is_away_ = false;
  has_succeeded_ = true;
  if (wasBehind) {
    returns = returns.peek() + 1;
    if (library_.clients.live && !is_resting_) library_.clients.live->resume();
  }
  if (!library_.account.user.peek()) library_.account.refreshUser();  // the program has started without the service
}

void SyncRuns::finish(bool hasNews) {
  if (isFirst()) library_.browse.isLoading = true;  // until what has come is listed
  has_run_ = true;
  isSyncing = false;
  progress = std::nullopt;
  if (hasNews) return library_.reload();
  if (const auto now = library_.clients.core->pendingSummary()) pending = *now;
  // The list was read while the last page of a book was on its way, and says that the book isn't synced. It may come
  // a moment after this.
  library_.surroundings.after(listPause, [this, alive = library_.weak_from_this()] {
    if (alive.expired()) return;
    if (std::ranges::any_of(library_.browse.books.peek(), &model::BookSummary::has_pending))
      library_.reload(LibraryModel::bookList);
  });
}

void SyncRuns::cancel() {
  settling_.cancel();
  settle_.cancel();
  run_.cancel();
  is_wanted_ = is_asked_ = false;
  waiting_.clear();
  finish();  // a part of the changes may have come
}

void SyncRuns::retryParked() {
  other_.run(library_.clients.core->retryParked(), [this](const core::Result<std::uint32_t>& retried) {
    if (!retried) return library_.account.presentError(retried.error());
    syncNow();
  });
}

void SyncRuns::settle() {
  if (!library_.account.isReady()) return;
  settle_end_ = library_.surroundings.clock.now() + settleTimeout;
  settle_pause_ = std::chrono::milliseconds(500);
  settling_.cancel();
  settle_.cancel();
  settleOnce();
}

void SyncRuns::settleInBackground() {
  library_.reload();
  settle();
}

void SyncRuns::settleOnce() {
  start([this, number = ++settlings_] {
    if (is_behind_ || number != settlings_) return;  // a failure is said once; the next sync goes on
    settle_.run(library_.clients.core->queryBooks("status=pending", {}),
                [this](const core::Result<std::vector<model::BookSummary>>& pending) {
                  const auto next = library_.surroundings.clock.now() + settle_pause_;
                  if (!pending || pending->empty() || next >= settle_end_) return;
                  settling_.start(settle_pause_, [this] { settleOnce(); });
                  settle_pause_ = std::min<std::chrono::milliseconds>(settle_pause_ * 2, longestPause);
                });
  });
}

void SyncRuns::background(std::chrono::milliseconds budget, Action ended) {
  if (!library_.account.isReady()) return ended();
  const auto end = library_.surroundings.clock.now() + budget;
  ++in_background_;
  other_.run(library_.clients.core->backgroundSync(budget),
             [this, end, ended = std::move(ended)](const core::Result<interface::SyncReport>& done) {
               --in_background_;
               // Out of time is no failure, but the service may not have said a word: all stays as it was.
               const bool isCut = done && library_.surroundings.clock.now() >= end;
               const bool wasBehind = is_behind_;
               if (!isCut && (done || !done.error().is_cancelled)) hasFailed = is_behind_ = !done;
               if (!done)
                 library_.account.presentError(done.error(), true);
               else if (!isCut)
                 reached(wasBehind);
               if (!done && !done.error().is_cancelled) retryLater(pauseAfter(done.error()));
               library_.reload();
               if (library_.hooks.writeWidgets) library_.hooks.writeWidgets(true);
               ended();
             });
}

void SyncRuns::sendEdits(Action ended) {
  const auto waiting = library_.clients.core->pendingSummary();
  waiting && waiting->queued ? background(LibraryModel::sendTime, std::move(ended)) : ended();
}

void SyncRuns::heard(model::LiveState now) {
  const bool isLive = now == model::LiveState::live;
  if (std::exchange(was_live_, isLive) && !isLive) is_behind_ = true;
  if (isLive && std::exchange(is_behind_, false)) catchUp();
}

// The live line tells when the service is back, unless it stood all the while.
void SyncRuns::retryLater(std::chrono::seconds pause) {
  if (settling_.isRunning()) return;
  settling_.start(pause, [this] {
    if (was_live_) heard(model::LiveState::live);
  });
}

// Nobody asked for it, so nobody is told when it fails. Much may have been missed, so it has time.
void SyncRuns::catchUp() {
  if (isSyncing.peek()) return void(is_wanted_ = is_behind_ = true);  // it may have passed what was missed
  background(std::chrono::minutes(10), [this] {
    if (is_behind_) return;
    returns = returns.peek() + 1;
    is_away_ = true;  // the line may break again at once
    settle();
  });
}

bool SyncRuns::isAtRest() const {
  const auto waiting = library_.clients.core->pendingSummary();
  return !isSyncing.peek() && !in_background_ && !sending_.isRunning() && !settling_.isRunning() && waiting &&
         !waiting->queued;
}

void SyncRuns::appActive() {
  inactive_.cancel();
  const bool wasResting = std::exchange(is_resting_, false);
  const auto left = std::exchange(left_, std::nullopt);
  if (!library_.account.isReady()) return;
  if (wasResting && library_.clients.live) is_behind_ = true;  // also where a run has ended since, as with a closed lid
  if (library_.clients.live) library_.clients.live->resume();
  // The reader may come from another computer, whose changes the live line doesn't tell, also to a window that was in
  // front all the while. When the line has rested, its return starts a sync.
  const bool wasAway = !left || library_.surroundings.clock.now() - *left > awayPause;
  if (wasAway && !(wasResting && library_.clients.live) && !isSyncing.peek()) run();
}

void SyncRuns::appInactive() {
  if (!left_) left_ = library_.surroundings.clock.now();
  if (library_.hooks.writeWidgets) library_.hooks.writeWidgets(true);
  if (!library_.account.isReady() || !library_.clients.live || inactive_.isRunning()) return;
  inactive_.start(inactivePause, [this] { rest(); });
}

// Not before all changes have gone out: the line tells when the service is back for them, though nobody is here then.
void SyncRuns::rest() {
  const auto waiting = library_.clients.core->pendingSummary();
  if (waiting && waiting->queued) return inactive_.start(inactivePause, [this] { rest(); });
  is_resting_ = true;
  if (library_.account.isReady()) library_.clients.live->pause();
}

void SyncRuns::appBackgrounded() {
  inactive_.cancel();
  is_resting_ = true;
  library_.send([awake = library_.surroundings.desktop.stayAwake()] {});
  if (library_.hooks.writeWidgets) library_.hooks.writeWidgets(true);
  if (library_.account.isReady() && library_.clients.live) library_.clients.live->pause();
}

}  // namespace app
