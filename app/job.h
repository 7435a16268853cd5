#pragma once
#include <functional>
#include <memory>
#include <utility>
#include <vector>

#include "core/base/call.h"

namespace app {

// The calls of one model, and its last member: when the model goes, no answer and no progress arrives any more.
// Functions for answers and reports capture values and `this`, never the last owner of an object of the main thread:
// a worker may destroy them.
class Job {
 public:
  Job() = default;
  ~Job() {
    for (const auto& earlier : cancelled_)
      if (auto caller = earlier.lock()) caller->gone = true;
    caller_->gone = true;
    caller_->stop.request_stop();
  }
  Job(const Job&) = delete;
  Job& operator=(const Job&) = delete;

  // `end` takes the call's Result, in a later step, once. It may destroy the model.
  template <class T, class F>
  void run(core::Call<T> call, F end) {
    std::move(call).start(caller_, std::move(end));
  }

  // Makes a progress callback for a call that is run next. `f` gets each value on this thread, in order and before the
  // call's end.
  template <class A, class F>
  std::function<void(A)> report(F f) {
    return [caller = caller_, f = std::move(f)](A value) {
      caller->loop.post([caller, f, value = std::move(value)] {
        if (!caller->gone && !caller->stop.stop_requested()) f(value);
      });
    };
  }

  // What runs now is answered "cancelled"; what is run from now on is new.
  void cancel() {
    std::erase_if(cancelled_, [](const auto& earlier) { return earlier.expired(); });
    cancelled_.push_back(caller_);
    std::exchange(caller_, new_caller())->stop.request_stop();
  }

 private:
  static std::shared_ptr<core::Caller> new_caller() { return std::make_shared<core::Caller>(*core::Loop::current()); }

  std::shared_ptr<core::Caller> caller_ = new_caller();
  std::vector<std::weak_ptr<core::Caller>> cancelled_;  // some of their answers may still be on the way
};

}  // namespace app
