#include "app/ui/library/posts.h"

#include <algorithm>

#include "app/ui/library/leave_question.h"

namespace app {

bool Posts::isWaiting() const {
  return std::ranges::any_of(forms_, [](const auto& form) { return bool(form); });
}

void Posts::drop(const void* form) {
  const auto found = std::ranges::find(forms_, form, [](const auto& one) { return one.get(); });
  if (found == forms_.end()) return;
  const std::shared_ptr<void> last = std::move(*found);  // it may be the last owner, and its end may come back here
  forms_.erase(found);
  if (leaving_ && !isWaiting()) is_asked_ ? library_.get<LeaveQuestion>().answer(true) : settled(true);
  if (forms_.empty() && sent_) std::exchange(sent_, {})();
}

void Posts::settle(std::function<void(bool)> then) {
  if (!isWaiting()) return then(true);
  if (leaving_) settled(false);
  leaving_ = std::move(then);
  patience_.start(patience, [this] {
    is_asked_ = true;
    library_.get<LeaveQuestion>().ask("The service hasn't answered yet. What you wrote may not arrive.",
                                      [this](bool leaves) { settled(leaves); },
                                      {"Still being sent", "Stay", "Leave Anyway"});
  });
}

void Posts::settled(bool mayLeave) {
  is_asked_ = false;
  patience_.cancel();
  if (const auto then = std::exchange(leaving_, {})) then(mayLeave);
}

}  // namespace app
