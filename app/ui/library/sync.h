#pragma once
#include <chrono>
#include <map>
#include <optional>

#include "app/job.h"
#include "app/ui/design/surroundings.h"
#include "core/interface/library.h"
#include "core/interface/live.h"

namespace app {

class LibraryModel;

// Sync runs, and what happens when the program goes to the background. Only while somebody is signed in.
class SyncRuns {
 public:
  explicit SyncRuns(LibraryModel&);
  static constexpr std::chrono::seconds settleTimeout{120}, inactivePause{600}, awayPause{60}, editPause{1},
      listPause{3};

  Prop<bool> isSyncing{false};
  Prop<bool> hasFailed{false};  // the last run that came to an end
  Prop<std::optional<model::Progress>> progress{};
  Prop<model::PendingSummary> pending{};  // read by LibraryModel::reload
  // Rises when the service is there again after it was out of reach, or live events were missed. What has no "Try
  // Again" of its own is read anew then: view.onChange(library.sync.returns.get(), [&] { model.load(); })
  Prop<int> returns{0};

  // Since this reader came. Before it, what is new here may be in the library elsewhere, and an empty one only be new
  // on this computer.
  bool hasSucceeded() const { return has_succeeded_; }
  bool isFirst() const { return isSyncing && !has_succeeded_; }

  // Edits go out by themselves, soon after they were made: nobody who changes something needs to start a run.
  void follow();  // the library that is open now; at each sign-in
  void edited(model::Edited);

  void syncNow(Action ended = {});  // because the reader asks, who is told when it fails
  void cancel();                    // also what else was due; `ended` is not told
  void retryParked();
  void settle();  // syncs until no book is pending, or for `settleTimeout`; asked again, it starts the time anew
  void settleInBackground();  // reloads at once, and settles
  void catchUp();             // live events were missed

  // Beside all that, in silence, and no longer than this.
  void background(std::chrono::milliseconds budget, Action ended);
  void sendEdits(Action ended);  // the reader leaves
  // Nothing runs or is about to, and the service has all changes. Not while it is out of reach.
  bool isAtRest() const;

  void appActive();
  void appInactive();
  void appBackgrounded();  // the machine is about to sleep

 private:
  // Why there is to be a run. What it tells, and what is read anew after it, follow from its reasons.
  enum class Reason { turned, woken, edited, missed, newBook, asked };
  using Reasons = std::map<Reason, core::Clock::Time>;  // each is due then, and the next run takes all

  void want(Reason, std::chrono::milliseconds pause = {});
  void next();
  void take(const Reasons&, const core::Result<interface::SyncReport>&);
  void failed(const core::CoreError&, bool isTold);
  void reached();
  void lookForPending();
  void heard(model::LiveState);

  LibraryModel& library_;
  Reasons reasons_;
  std::vector<Action> waiting_;  // for the end of the run that was asked for
  Prop<bool> has_succeeded_{false};
  bool was_live_ = false;
  bool is_resting_ = false;  // the live line, while the program is not used
  int in_background_ = 0;    // runs
  core::Clock::Time settling_since_{}, failing_since_{};
  std::optional<core::Clock::Time> left_;
  Timer next_, listing_, inactive_;
  core::Feed<model::Edited>::Listening edits_;
  core::Feed<model::LiveState>::Listening states_;
  Job run_, other_;
};

}  // namespace app
