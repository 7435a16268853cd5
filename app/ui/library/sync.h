#pragma once
#include <chrono>
#include <functional>
#include <optional>

#include "app/job.h"
#include "app/ui/design/surroundings.h"
#include "core/interface/library.h"

namespace app {

class LibraryModel;

// Sync runs, and what happens when the program goes to the background. Only while somebody is signed in.
class SyncRuns {
 public:
  explicit SyncRuns(LibraryModel&);
  static constexpr std::chrono::seconds settleTimeout{120}, longestPause{5}, inactivePause{600};

  Prop<bool> isSyncing{false};
  Prop<std::optional<model::Progress>> progress{};
  Prop<model::PendingSummary> pending{};  // read by Browse::reload

  void start(Action ended = {});  // or joins the one that runs
  void cancel();                  // and settling
  void retryParked();
  void settle();  // syncs until no book is pending, or for `settleTimeout`; asked again, it starts the time anew
  void background(std::chrono::milliseconds budget, Action ended);

  void appActive();
  void appInactive();
  void appBackgrounded();  // the machine is about to sleep
  void clear();            // when the account goes

 private:
  void settleOnce();

  LibraryModel& library_;
  std::vector<Action> waiting_;  // for the end of the run
  bool has_failed_ = false;      // the last run
  bool is_settling_ = false;
  core::Clock::Time settle_end_{};
  std::chrono::milliseconds settle_pause_{};
  Timer settling_, inactive_;
  Job run_, settle_, other_;
};

}  // namespace app
