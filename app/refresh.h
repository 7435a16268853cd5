#pragma once
#include <functional>
#include <memory>
#include <utility>

#include "app/job.h"
#include "view/state.h"

namespace app {

// Keeps what a model shows up to date, with one request at a time. Like a Job, it is among the model's last members.
//   Refresh refresh_{[this] { return client_.club(id_); }, [this](core::Result<model::Club> club) { ... }};
class Refresh {
 public:
  // `ask` gives a Call. `take` gets its Result before the next is asked for, but never a cancelled or an outdated one.
  template <class Ask, class Take>
  Refresh(Ask ask, Take take)
      : ask_([this, ask, take] {
          job_.run(ask(), [this, take, number = number_](auto answer) {
            if (number != number_) return;
            const std::weak_ptr alive = self_;  // `take` may end the model
            if (!is_outdated_ && (answer || !answer.error().is_cancelled())) take(std::move(answer));
            if (alive.expired() || number != number_) return;
            is_asking_ = false;
            goOn();
          });
        }) {}

  view::Prop<bool> isLoading{false};  // an answer is still to come

  // However often it is called during a request, one more follows.
  void run() {
    is_wanted_ = true;
    goOn();
  }

  // The reader changes what this shows. No answer is used that was asked for before the returned function was called,
  // which asks anew. Call it once, however the change ends; it may outlive this.
  [[nodiscard]] std::function<void()> changing() {
    ++changes_;
    is_outdated_ = true;
    return [alive = std::weak_ptr(self_)] {
      Refresh* const self = alive.expired() ? nullptr : *alive.lock();
      if (!self) return;
      --self->changes_;
      self->run();
    };
  }

  // With `run` after it: the question is another one now.
  void cancel() {
    ++number_;
    job_.cancel();
    is_asking_ = is_wanted_ = false;
    isLoading = false;
  }

 private:
  void goOn() {
    const bool asks = is_wanted_ && !is_asking_ && changes_ == 0;
    if (asks) is_asking_ = true, is_wanted_ = is_outdated_ = false;
    isLoading = is_asking_ || is_wanted_;
    if (asks) ask_();
  }

  const std::function<void()> ask_;
  bool is_asking_ = false, is_wanted_ = false, is_outdated_ = false;
  int changes_ = 0;  // that have not ended
  int number_ = 0;   // answers with an earlier one were cancelled
  const std::shared_ptr<Refresh*> self_ = std::make_shared<Refresh*>(this);
  Job job_;
};

}  // namespace app
