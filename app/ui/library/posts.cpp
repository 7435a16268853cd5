/*
 * Holds what has been sent in `forms_` until its answer comes, and makes those who leave wait for
 * it. `run` calls `hold` before the job starts and `drop` after its end; the drop that empties the
 * list calls the action that `send` put by. A change without a form is a null entry: it delays
 * that action, but LeaveQuestion isn't told of it.
 */
#include "app/ui/library/posts.h"

#include <algorithm>

#include "app/ui/library/leave_question.h"

namespace app {

Posts::Posts(LibraryModel& library) : patience_(library.surroundings.after) {
  library.get<LeaveQuestion>().addText([this]() -> std::optional<Unsaved> {
    if (!isWaiting()) return {};
    // The first question starts the clock, and later ones must not start it again.
    if (!is_late_ && !patience_.isRunning()) patience_.start(patience, [this] { is_late_ = true; });
    if (!is_late_) return Unsaved{};  // what is refused comes back in its form
    const LeaveWords words{"Still being sent", "Stay", "Leave Anyway"};
    return Unsaved{"The service hasn't answered yet. What you wrote may not arrive.", {}, words};
  });
}

bool Posts::isWaiting() const {
  return std::ranges::any_of(*forms_, [](const auto& form) { return bool(form); });
}

const void* Posts::hold(std::shared_ptr<void> form) {
  // Taken before the form is moved into the list.
  const void* const key = form.get();
  forms_.edit([&](auto& forms) { forms.push_back(std::move(form)); });
  return key;
}

void Posts::drop(const void* form) {
  std::shared_ptr<void> last;  // it may be the last owner, and its end may come back here
  forms_.edit([&](auto& forms) {
    // Removes one entry for each call. Null entries are all alike, so it doesn't matter which one
    // goes.
    const auto found = std::ranges::find(forms, form, [](const auto& one) { return one.get(); });
    if (found != forms.end()) last = std::move(*found), forms.erase(found);
  });
  // The next one to leave gets the full two seconds again.
  if (!isWaiting()) patience_.cancel(), is_late_ = false;
  // Emptied before the call, so that the action runs once and may lead to another `send`.
  if (forms_.peek().empty() && sent_) std::exchange(sent_, {})();
}

}  // namespace app
