#include "app/ui/library/leave_question.h"

namespace app {

void LeaveQuestion::ask(std::string what, std::function<void(bool)> then, LeaveWords around) {
  answer(false);  // who asked before is not waited for any more
  words = around;
  then_ = std::move(then);
  message = std::move(what);
}

void LeaveQuestion::answer(bool discards) {
  message = std::nullopt;
  if (const auto then = std::exchange(then_, {})) then(discards);
}

void LeaveQuestion::leave(std::function<void(bool)> then) {
  if (!isLeaving()) left_.clear();
  askAgain(stays_, std::move(then));
}

void LeaveQuestion::askAgain(int stays, std::function<void(bool)> then) {
  if (stays != stays_) return then(false);
  leaving_.push_back(std::move(then));
  goOn();
}

void LeaveQuestion::stay() {
  ++stays_;
  answer(false);
  end(false);
}

void LeaveQuestion::goOn() {
  if (leaving_.empty()) return;
  const Look* from = nullptr;
  const auto unsaved = changes_.read([&] {
    std::optional<Unsaved> found;
    const auto seek = [&](const std::deque<Look>& looks) {
      for (std::size_t i = 0; !found && i < looks.size(); ++i)  // one may make a model that enters here, too
        if (!left_.contains(from = &looks[i])) found = looks[i]();
    };
    if (library_.account.isReady()) seek(texts_);
    seek(work_);
    return found;
  });
  const bool isStored = unsaved && unsaved->question.empty();  // which takes no question away
  if (unsaved && (from == asked_ || (asked_ && isStored))) return;
  if (std::exchange(asked_, nullptr)) then_ = {},
                                      message = std::nullopt;  // it has been stored or has ended meanwhile
  if (!unsaved) return end(true);
  if (isStored) return;  // `changes_` will tell
  ask(
      unsaved->question,
      [this, from, unsaved = *unsaved](bool discards) {
        asked_ = nullptr;
        if (!discards) return end(false), unsaved.stay ? unsaved.stay() : void();
        unsaved.discard ? unsaved.discard() : void(left_.insert(from));
        goOn();
      },
      unsaved->words);
  asked_ = from;
}

// In the next turn, when all that belongs to a change has been done.
void LeaveQuestion::soon() {
  job_.run(core::Call<void>(core::Result<void>()), [this](const core::Result<void>&) { goOn(); });
}

void LeaveQuestion::end(bool mayLeave) {
  for (const auto& then : std::exchange(leaving_, {})) then(mayLeave);
}

}  // namespace app
