#include "app/ui/library/sync.h"

#include <algorithm>
#include <ranges>

#include "app/ui/library/model.h"

namespace app {

using namespace std::chrono_literals;
using core::Clock;

static constexpr std::chrono::seconds retryPause{30}, longestRetry{120}, quietPause{600};

SyncRuns::SyncRuns(LibraryModel& library)
    : library_(library),
      next_(library.surroundings.after),
      listing_(library.surroundings.after),
      inactive_(library.surroundings.after) {
  if (library.clients.live) states_ = library.clients.live->onState([this](model::LiveState now) { heard(now); });
}

void SyncRuns::follow() {
  edits_ = library_.clients.core->onEdit([this](model::Edited what) { edited(what); });
}

// --- Reasons

void SyncRuns::edited(model::Edited what) {
  want(what == model::Edited::progress ? Reason::turned : Reason::edited, editPause);
}

void SyncRuns::syncNow(Action ended) {
  if (ended) waiting_.push_back(std::move(ended));
  want(Reason::asked);
}

void SyncRuns::retryParked() {
  other_.run(library_.clients.core->retryParked(), [this](const core::Result<std::uint32_t>& retried) {
    if (!retried) return library_.account.presentError(retried.error());
    syncNow();
  });
}

void SyncRuns::settle() {
  settling_since_ = library_.surroundings.clock.now();
  want(Reason::newBook);
}

void SyncRuns::settleInBackground() {
  library_.reload();
  settle();
}

void SyncRuns::catchUp() { want(Reason::missed); }

void SyncRuns::heard(model::LiveState now) {
  const bool isLive = now == model::LiveState::live;
  const bool hasBroken = std::exchange(was_live_, isLive) && !isLive;
  if (isLive) reached();
  if (hasBroken && !is_resting_) want(Reason::missed, retryPause);
}

// What was missed while the service was away need not wait any longer.
void SyncRuns::reached() {
  if (reasons_.contains(Reason::missed)) want(Reason::missed);
}

void SyncRuns::want(Reason why, std::chrono::milliseconds pause) {
  const Clock::Time due = library_.surroundings.clock.now() + pause;
  Clock::Time& known = reasons_.try_emplace(why, due).first->second;
  known = std::min(known, due);
  next();
}

// --- Runs

void SyncRuns::next() {
  if (reasons_.empty() || isSyncing.peek() || !library_.account.isReady()) return;
  const Clock::Time pause = std::ranges::min(reasons_ | std::views::values) - library_.surroundings.clock.now();
  if (pause > 0ms) return next_.start(pause, [this] { next(); });
  next_.cancel();
  isSyncing = true;
  const auto report = run_.report<model::Progress>([this](model::Progress now) {
    progress = now;
    // A large library takes minutes to come. Its first books are listed at once.
    if (!isFirst() || now.phase != model::Progress::Phase::pulling || !now.done || listing_.isRunning()) return;
    listing_.start(library_.browse.books.peek().empty() ? 0ms : listPause, [this] {
      if (isFirst()) library_.reload(LibraryModel::bookList);
    });
  });
  run_.run(library_.clients.core->sync(report), [this, why = std::exchange(reasons_, {})](const auto& done) {
    if (done || !done.error().is_cancelled()) take(why, done);  // else `cancel` has set everything back
  });
}

void SyncRuns::take(const Reasons& reasons, const core::Result<interface::SyncReport>& done) {
  using enum Reason;
  const auto isFor = [&](auto... any) { return (reasons.contains(any) || ...); };
  bool isNews = isFor(edited, newBook, asked);
  if (!done) {
    // Who has added books is told what the service refuses, but not that it is away: that stands in the window.
    const core::CoreError& why = done.error();
    const bool isAway = why.category == core::ErrorCategory::unavailable || why.cause == core::Cause::service_away;
    failed(why, isFor(asked) || (isFor(newBook) && !isAway));
  } else {
    hasFailed = false;
    isNews |= isFor(missed) || isFirst() || done->pulled || done->repointed;
    if (isFirst()) library_.browse.isLoading = true;  // until what has come is listed
    has_succeeded_ = true;
    if (!library_.account.user.peek()) library_.account.refreshUser();  // the program has started without the service
    if (isFor(missed)) {
      returns = returns.peek() + 1;
      if (library_.clients.live && !was_live_ && !is_resting_) library_.clients.live->resume();
      settling_since_ = library_.surroundings.clock.now();
    }
    if (isFor(missed, newBook)) lookForPending();
  }
  isSyncing = false;
  progress = std::nullopt;
  if (const auto now = library_.clients.core->pendingSummary()) pending = *now;
  if (isNews) {
    library_.reload();
  } else if (done) {
    // The list was read while the last page of a book was on its way, and says that the book isn't synced. It may come
    // a moment after this.
    library_.surroundings.after(1s, [this, alive = library_.weak_from_this()] {
      if (alive.expired()) return;
      if (std::ranges::any_of(library_.browse.books.peek(), &model::BookSummary::has_pending))
        library_.reload(LibraryModel::bookList);
    });
  }
  if (!reasons_.contains(asked))
    for (const Action& step : std::exchange(waiting_, {})) step();
  next();
}

// It goes out again by itself, after pauses that double.
void SyncRuns::failed(const core::CoreError& error, bool isTold) {
  const Clock::Time now = library_.surroundings.clock.now();
  if (!hasFailed.peek()) failing_since_ = now;
  hasFailed = true;
  library_.account.presentError(error, !isTold);
  want(Reason::missed, std::min<Clock::Time>(retryPause + now - failing_since_, longestRetry));
}

void SyncRuns::lookForPending() {
  run_.run(library_.clients.core->queryBooks("status=pending", {}),
           [this](const core::Result<std::vector<model::BookSummary>>& books) {
             const Clock::Time age = library_.surroundings.clock.now() - settling_since_;
             const Clock::Time pause = std::min<Clock::Time>(500ms + age, 5s);  // it doubles
             if (books && !books->empty() && age + pause < settleTimeout) want(Reason::newBook, pause);
           });
}

// What was cancelled goes out later: the reader wants quiet now.
void SyncRuns::cancel() {
  if (!isSyncing.peek()) return;
  run_.cancel();
  waiting_.clear();
  reasons_.clear();
  isSyncing = false;
  progress = std::nullopt;
  library_.reload();  // a part of the changes may have come
  want(Reason::missed, quietPause);
}

void SyncRuns::background(std::chrono::milliseconds budget, Action ended) {
  if (!library_.account.isReady()) return ended();
  ++in_background_;
  other_.run(library_.clients.core->backgroundSync(budget),
             [this, ended = std::move(ended)](const core::Result<interface::SyncReport>& done) {
               --in_background_;
               done ? reached() : failed(done.error(), false);
               library_.reload();
               if (library_.hooks.writeWidgets) library_.hooks.writeWidgets(true);
               ended();
             });
}

void SyncRuns::sendEdits(Action ended) {
  const auto waiting = library_.clients.core->pendingSummary();
  waiting && waiting->queued ? background(LibraryModel::sendTime, std::move(ended)) : ended();
}

bool SyncRuns::isAtRest() const {
  const auto waiting = library_.clients.core->pendingSummary();
  return !isSyncing.peek() && !in_background_ && reasons_.empty() && waiting && !waiting->queued;
}

// --- The program comes to the front and goes

void SyncRuns::appActive() {
  inactive_.cancel();
  const bool hasRested = std::exchange(is_resting_, false);
  const auto left = std::exchange(left_, std::nullopt);
  if (library_.account.isReady() && library_.clients.live) library_.clients.live->resume();
  if (hasRested) return want(Reason::missed, retryPause);  // or once the line stands, as there may be no network yet
  // The reader may come from another computer, whose changes the live line doesn't tell, also to a window that was in
  // front all the while.
  const bool wasAway = !left || library_.surroundings.clock.now() - *left > awayPause;
  if (wasAway && !isSyncing.peek()) want(Reason::woken);
}

void SyncRuns::appInactive() {
  if (!left_) left_ = library_.surroundings.clock.now();
  if (library_.hooks.writeWidgets) library_.hooks.writeWidgets(true);
  if (!library_.account.isReady() || !library_.clients.live || inactive_.isRunning()) return;
  inactive_.start(inactivePause, [this] {
    is_resting_ = true;
    if (library_.account.isReady()) library_.clients.live->pause();
  });
}

void SyncRuns::appBackgrounded() {
  inactive_.cancel();
  is_resting_ = true;
  library_.send([awake = library_.surroundings.desktop.stayAwake()] {});
  if (library_.hooks.writeWidgets) library_.hooks.writeWidgets(true);
  if (library_.account.isReady() && library_.clients.live) library_.clients.live->pause();
}

}  // namespace app
