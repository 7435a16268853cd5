#pragma once
#include <chrono>
#include <deque>
#include <functional>
#include <map>
#include <memory>
#include <set>

#include "app/job.h"
#include "app/ui/design/surroundings.h"
#include "core/interface/undo.h"

namespace app {

// How long a toast stays. It waits for whoever has the mouse or the keys on it, to read it or to reach its button.
class ToastTime {
 public:
  explicit ToastTime(After after) : timer_(std::move(after)) {}
  void start(std::chrono::milliseconds time, Action end);
  void cancel();
  void hold(bool on);  // each true is followed by a false

 private:
  void run();
  Timer timer_;
  std::chrono::milliseconds time_{};
  Action end_;  // empty when nothing runs
  int holders_ = 0;
};

// Short messages, one at a time, and the time in which a removal can be taken back. One for all windows of an account;
// ToastHost draws it.
class ToastCenter {
 public:
  enum class Style : std::uint8_t { undo, failure, info };
  struct Toast {
    std::string id;
    std::string message;
    Style style{};
    std::string actionTitle{};  // empty: no button
    std::chrono::milliseconds duration{};
    bool operator==(const Toast&) const = default;
    std::string symbol() const;
  };
  struct UndoHandlers {
    std::function<void(const model::UndoAction&)> restore{};  // it was undone, or could not be made final
    std::function<void(const model::OptimisticFailure&)> failed{};
    Action committed{};
  };

  // `assistive`: a screen reader is active, so toasts stay longer. Without a client nothing can be undone.
  ToastCenter(interface::UndoClient* client, After after, std::function<bool()> assistive)
      : client_(client), time_(std::move(after)), assistive_(std::move(assistive)) {}

  Prop<std::optional<Toast>> current{};

  bool isAssistive() const { return assistive_(); }  // for the calls that make something undoable

  // `closing` runs when it goes without its action. One with the id of another takes its place, without that.
  void info(std::string message, std::string id, std::string actionTitle = {}, Action action = {}, Action closing = {});
  // What the caller has just removed. It is undone or made final, once.
  void show(const model::UndoToast&, UndoHandlers);
  // A removal that the caller holds back itself, and carries out in `closing`.
  void offerUndo(std::string message, std::string id, Action undo, Action closing);
  void withdraw(const std::string& id);  // that offer, without its closing
  void failure(const model::OptimisticFailure&, Action retry = {});

  void performAction();
  void dismiss();
  void hold(bool on) { time_.hold(on); }
  void commitAll(Action then = {});  // makes every removal final: before sleep, sign-out and quit

 private:
  struct Entry {
    Toast toast;
    Action action, closing;
  };
  struct Undoable {
    model::UndoAction action;
    UndoHandlers handlers;
  };
  void present(Entry);
  void appear(Entry);
  Entry take();  // without its closing
  void follow();
  void commit(std::uint64_t token, Action then = {});
  void undo(std::uint64_t token);

  interface::UndoClient* client_;
  ToastTime time_;  // of the current one
  std::function<bool()> assistive_;
  Entry shown_;                // is `current`
  std::deque<Entry> waiting_;  // for their turn
  std::map<std::uint64_t, Undoable> undoable_;
  std::set<std::uint64_t> ended_;  // undone or made final, or about to be
  Job job_;
};

extern const Environment<ToastCenter*> qvlToasts;

}  // namespace app
