#include "core/base/call.h"

namespace core {

namespace {

struct Pending {
  std::shared_ptr<Caller> caller;
  std::function<void(std::optional<CoreError>)> answer;  // empty once it was given; the loop's thread only
  std::optional<CoreError> error;
  std::optional<std::stop_callback<std::function<void()>>> on_cancel;
};

void answer_later(std::shared_ptr<Pending> pending) {
  Loop& loop = pending->caller->loop;
  loop.post([pending = std::move(pending)] {
    // The body's end and a cancel may both have come here: the first step answers.
    const auto answer = std::exchange(pending->answer, nullptr);
    if (!answer || pending->caller->gone) return;
    answer(pending->caller->stop.stop_requested() ? CoreError::cancelled() : std::move(pending->error));
  });
}

}  // namespace

void start_call(Workers* workers, std::shared_ptr<Caller> caller, std::function<void(Stop)> work,
                std::function<void(std::optional<CoreError>)> answer) {
  const auto pending = std::make_shared<Pending>(std::move(caller), std::move(answer));
  // Weakly, or a call that has ended would live as long as its caller.
  pending->on_cancel.emplace(pending->caller->stop.get_token(), [weak = std::weak_ptr(pending)] {
    if (auto here = weak.lock()) answer_later(std::move(here));
  });
  if (!workers) return answer_later(pending);
  try {
    // What is done in order is done in any case.
    const bool ends_with_caller = workers->order == Workers::Order::any;
    workers->run(ends_with_caller ? pending->caller->stop : std::stop_source(),
                 [pending, work = std::move(work)](const Stop& stop) {
                   if (!stop.stop_requested()) work(stop);
                   answer_later(pending);  // also after a cancel, whose own callback may come too late to find the call
                 });
  } catch (...) {
    pending->error = to_error(std::current_exception());
    answer_later(pending);
  }
}

}  // namespace core
