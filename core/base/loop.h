#pragma once
#include <functional>

namespace core {

// The event loop of a thread.
class Loop {
 public:
  virtual ~Loop() = default;
  virtual void post(std::function<void()> step) = 0;  // from any thread; steps run one by one, in order

  // The loop of the calling thread; null on threads without one.
  static Loop*& current() {
    thread_local Loop* loop = nullptr;
    return loop;
  }
};

}  // namespace core
