/*
 * Decides which toast is on screen and for how long, and settles the removals that can be undone.
 * Toasts of every kind enter through present, which shows, swaps or queues them; appear and take
 * change shown_, current and the running time together, and follow brings up the next in the
 * queue. For a toast made by show, the button calls undo and the closing step calls commit. Both
 * go through ended_, so that each token is settled once, while undoable_ keeps the handlers until
 * the client has answered.
 */
#include "app/ui/design/toasts.h"

#include <algorithm>

#include "app/ui/design/texts.h"

namespace app {

using namespace std::chrono_literals;

const Environment<ToastCenter*> qvlToasts{nullptr};

std::string ToastCenter::Toast::symbol() const {
  switch (style) {
    case Style::undo: return "arrow.uturn.backward.circle.fill";
    case Style::failure: return "exclamationmark.triangle.fill";
    case Style::info: return "arrow.right.circle.fill";
  }
  return {};
}

void ToastTime::start(std::chrono::milliseconds time, Action end) {
  time_ = time;
  end_ = std::move(end);
  run();
}

void ToastTime::cancel() {
  // holders_ keeps its count, because the false that belongs to an open hold is still to come.
  end_ = {};
  run();
}

void ToastTime::hold(bool on) {
  holders_ += on ? 1 : -1;
  run();
}

void ToastTime::run() {
  // After the last holder leaves, the full time starts again, not what was left of it: a toast of
  // 6 s that is held after 5 s gets another 6 s.
  if (!end_ || holders_) return timer_.cancel();
  // end_ is emptied before the step runs, since the step may bring up the next toast, whose new
  // end_ must not be wiped afterwards.
  timer_.start(time_, [this] { std::exchange(end_, {})(); });
}

// --- What is on screen. An undo toast comes at once, since its time runs; a failure that it covers comes back. Nothing
// else cuts an undo toast or a failure short.

void ToastCenter::present(Entry entry) {
  const auto same = [&](const Entry& other) { return other.toast.id == entry.toast.id; };
  // A waiting toast with the same id is replaced where it stands, so it keeps its turn. The old
  // entry's closing does not run.
  if (const auto found = std::ranges::find_if(waiting_, same); found != waiting_.end()) {
    *found = std::move(entry);
    return;
  }
  // With the same id on screen the new entry takes over directly, again without closing the old
  // one, and its time starts afresh.
  if (!current.peek() || same(shown_)) return appear(std::move(entry));
  const bool undoes = entry.toast.style == Style::undo, failed = shown_.toast.style == Style::failure;
  // Whatever is not an undo toast queues up behind an undo toast or a failure. Only an info toast
  // gives way to all kinds.
  if (!undoes && shown_.toast.style != Style::info) return waiting_.push_back(std::move(entry));
  Entry before = take();
  appear(std::move(entry));
  // A covered failure goes to the front of the queue, to return next. A covered info or undo toast
  // is closed instead, which makes a removal final. That happens after the new toast has appeared,
  // so anything that closing presents is weighed against the new one.
  if (failed)
    waiting_.push_front(std::move(before));
  else if (before.closing)
    before.closing();
}

void ToastCenter::appear(Entry entry) {
  shown_ = std::move(entry);
  time_.start(shown_.toast.duration, [this] { dismiss(); });
  current = shown_.toast;
}

ToastCenter::Entry ToastCenter::take() {
  time_.cancel();
  current = std::nullopt;
  return std::exchange(shown_, {});
}

void ToastCenter::follow() {
  // Because it does nothing while a toast is up, it can be called after any step that may have
  // presented one itself.
  if (current.peek() || waiting_.empty()) return;
  Entry next = std::move(waiting_.front());
  waiting_.pop_front();
  appear(std::move(next));
}

void ToastCenter::performAction() {
  // The toast is taken down before its action runs, so the action can present another without
  // meeting the old one.
  const Entry gone = take();
  if (gone.action) gone.action();
  follow();
}

void ToastCenter::dismiss() {
  const Entry gone = take();
  if (gone.closing) gone.closing();
  follow();
}

// --- The three kinds

void ToastCenter::info(std::string message, std::string id, std::string actionTitle, Action action, Action closing) {
  present({{.id = std::move(id),
            .message = std::move(message),
            .style = Style::info,
            .actionTitle = std::move(actionTitle),
            .duration = isAssistive() ? 15s : 10s},
           std::move(action),
           std::move(closing)});
}

void ToastCenter::failure(const model::OptimisticFailure& failure, Action retry) {
  std::string id = "failure-" + failure.message;
  if (!failure.retryable) retry = {};
  // Equal failures are told once, and one "Retry" is for all of them.
  const auto join = [&](const Entry& told) {
    if (told.toast.id != id || !told.action) return;
    // Chains the steps, oldest first: after three equal failures one "Retry" runs all three. An
    // earlier step survives even if the new failure has none. present then replaces the earlier
    // toast, as the id is the same.
    retry = [first = told.action, then = std::move(retry)] {
      first();
      if (then) then();
    };
  };
  join(shown_);
  std::ranges::for_each(waiting_, join);
  present({{.id = std::move(id),
            .message = failure.message,
            .style = Style::failure,
            .actionTitle = retry ? "Retry" : "",
            .duration = isAssistive() ? 12s : 6s},
           std::move(retry),
           {}});
}

static std::string idOf(std::uint64_t token) { return "undo-" + std::to_string(token); }

void ToastCenter::show(const model::UndoToast& toast, UndoHandlers handlers) {
  // Superseded removals are made final first. If one of them is on screen, commit takes its toast
  // down, and the new toast finds the place free.
  for (const std::uint64_t earlier : toast.superseded) commit(earlier);
  undoable_[toast.id] = {toast.action, std::move(handlers)};
  present({{.id = idOf(toast.id),
            .message = toast.message,
            .style = Style::undo,
            .actionTitle = "Undo",
            .duration = toast.window},
           [this, id = toast.id] { undo(id); },
           [this, id = toast.id] { commit(id); }});
}

// Uses neither undoable_ nor the client, so it also works without one; the two steps given are all
// that happens.
void ToastCenter::offerUndo(std::string message, std::string id, Action undo, Action closing) {
  present({{.id = std::move(id),
            .message = std::move(message),
            .style = Style::undo,
            .actionTitle = "Undo",
            .duration = model::undo_window(isAssistive())},
           std::move(undo),
           std::move(closing)});
}

void ToastCenter::withdraw(const std::string& id) {
  if (!current.peek() || shown_.toast.id != id) return;
  take();
  follow();
}

// --- How a removal ends

void ToastCenter::commit(std::uint64_t token, Action then) {
  // A token that is already ended stops here, and `then` is not called. commitAll therefore looks
  // into ended_ before it relies on `then`.
  if (!client_ || !ended_.insert(token).second) return;
  // Goes at once, not when the client answers, so that "Undo" cannot be pressed while the removal
  // is being made final. The place stays empty: the caller has to present or follow.
  if (current.peek() && shown_.toast.id == idOf(token)) take();
  job_.run(client_->commitUndo(token), [this, token, then = std::move(then)](core::Result<model::UndoCommit> result) {
    // The handlers are moved out and the entry is erased before any of them runs, so they may
    // change undoable_ themselves.
    const auto [action, handlers] = std::exchange(undoable_[token], {});
    undoable_.erase(token);
    // A call that failed and a refusal within a good answer are treated alike: the item is
    // restored and the failure told.
    const auto problem = result ? result->failure : model::OptimisticFailure{readable(result.error())};
    if (problem) {
      if (handlers.restore) handlers.restore(action);
      if (handlers.failed) handlers.failed(*problem);
      failure(*problem);
    } else if (handlers.committed) {
      handlers.committed();
    }
    if (then) then();
  });
}

void ToastCenter::undo(std::uint64_t token) {
  if (!client_ || !ended_.insert(token).second) return;
  job_.run(client_->undo(token), [this, token](core::Result<std::optional<model::UndoAction>> undone) {
    const auto [action, handlers] = std::exchange(undoable_[token], {});
    undoable_.erase(token);
    // There are three ends: an action restores the item; an empty answer means the change was
    // final, so `committed` runs and the reader is told; an error is only told, with neither
    // handler called.
    if (undone && *undone) {
      if (handlers.restore) handlers.restore(**undone);
      return;
    }
    if (undone && handlers.committed) handlers.committed();
    failure({"Couldn't undo. " + (undone ? "That change is already final." : readable(undone.error()))});
  });
}

void ToastCenter::commitAll(Action then) {
  if (!then) then = [] {};
  if (!client_) return then();
  // One after the other, with those that are removed meanwhile.
  for (const auto& [token, undoable] : undoable_)
    if (!ended_.contains(token)) {
      // Each answer starts commitAll again, and the loop is left at once because undoable_ changes
      // meanwhile. With two open removals there are two such rounds, and the third goes on to the
      // client's own call below.
      commit(token, [this, then] { commitAll(then); });
      return follow();
    }
  job_.run(client_->commitAllUndo(), [this, then](core::Result<std::vector<model::UndoFailure>> failures) {
    if (!failures)
      failure({readable(failures.error())});
    else
      for (const model::UndoFailure& one : *failures) failure({one.message});
    // Runs whether or not there were failures, so sleep or quitting is not held up by one.
    then();
  });
}

}  // namespace app
