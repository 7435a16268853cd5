#pragma once
#include <chrono>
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
  static constexpr std::chrono::seconds settleTimeout{120}, longestPause{5}, inactivePause{600}, awayPause{60},
      editPause{1};

  Prop<bool> isSyncing{false};
  Prop<bool> hasFailed{false};  // the last run that came to an end
  Prop<std::optional<model::Progress>> progress{};
  Prop<model::PendingSummary> pending{};  // read by LibraryModel::reload
  // Rises when the service is there again after it was out of reach, or live events were missed. What has no "Try
  // Again" of its own is read anew then: view.onChange(library.sync.returns.get(), [&] { model.load(); })
  Prop<int> returns{0};

  // Before it has ended, an empty library may only be new on this computer.
  bool isFirst() const { return isSyncing && !has_run_; }
  // Since this reader came. Before it, what is new here may be in the library elsewhere.
  bool hasSucceeded() const { return has_succeeded_; }

  // Edits go out by themselves, soon after they were made: nobody who changes something needs to start a run.
  void follow();  // the library that is open now; at each sign-in
  void edited(model::Edited);

  // After one that runs now comes another, since it may have passed what this is about. `ended` is not told of a run
  // that is cancelled.
  void start(Action ended = {});
  void syncNow();  // because the reader asks: also tells once more that the service is out of reach
  void cancel();   // and settling
  void retryParked();
  void settle();  // syncs until no book is pending, or for `settleTimeout`; asked again, it starts the time anew
  void settleInBackground();  // reloads at once, and settles
  void background(std::chrono::milliseconds budget, Action ended);
  void catchUp();                // live events were missed
  void sendEdits(Action ended);  // at once, and in silence: the reader leaves
  // Nothing runs or is about to, and the service has all changes. Not while it is out of reach.
  bool isAtRest() const;

  void appActive();
  void appInactive();
  void appBackgrounded();  // the machine is about to sleep

 private:
  void run();
  void settleOnce();
  void reached(bool wasBehind);
  void finish(bool hasNews = true);
  void heard(model::LiveState);
  void retryLater(std::chrono::seconds pause);
  void rest();

  LibraryModel& library_;
  std::vector<Action> waiting_;  // for the end of the run
  Prop<bool> has_run_{false};    // since this reader came
  bool has_succeeded_ = false;
  bool is_behind_ = false;  // the last run has failed, or the service was out of reach since
  bool is_away_ = true;     // the service, and the next runs fail in silence: the reader was told, or just comes
  bool was_live_ = false;
  bool is_resting_ = false;  // the live line, while the program is not used
  bool is_wanted_ = false;   // another run
  bool is_asked_ = false;    // not only for edits: a failure is told
  bool is_seen_ = false;     // what goes out is more than the pages that somebody turns
  int in_background_ = 0;    // runs
  int settlings_ = 0;        // the newest counts
  core::Clock::Time settle_end_{};
  std::optional<core::Clock::Time> left_;
  std::chrono::milliseconds settle_pause_{};
  Timer settling_, inactive_, sending_;
  core::Feed<model::Edited>::Listening edits_;
  core::Feed<model::LiveState>::Listening states_;
  Job run_, settle_, other_;
};

}  // namespace app
