/*
 * Runs steps in whichever thread calls until or run_steps, in the order they were posted. post may
 * be called from other threads: the mutex guards the queue, and the condition variable wakes an
 * until that found it empty.
 */
#include "tests/support/loop.h"

#include <chrono>
#include <stdexcept>

namespace support {

TestLoop::TestLoop() { current() = this; }
TestLoop::~TestLoop() { current() = nullptr; }

void TestLoop::post(std::function<void()> step) {
  const std::lock_guard lock(mutex_);
  steps_.push_back(std::move(step));
  posted_.notify_one();
}

bool TestLoop::run_step() {
  std::function<void()> step;
  {
    const std::lock_guard lock(mutex_);
    if (steps_.empty()) return false;
    step = std::move(steps_.front());
    steps_.pop_front();
  }
  // Outside the lock: a step may post another one, and post takes the same mutex.
  step();
  return true;
}

void TestLoop::run_steps() {
  while (run_step()) {}
}

void TestLoop::until(const std::function<bool()>& condition) {
  const auto end = std::chrono::steady_clock::now() + std::chrono::minutes(1);
  // Asked again before each step, so steps that still wait once it holds are left for a later
  // call.
  while (!condition()) {
    if (run_step()) continue;
    if (std::chrono::steady_clock::now() > end) throw std::runtime_error("what the loop waits for did not come");
    // Not for long: the condition may look at what another thread does without posting a step.
    std::unique_lock lock(mutex_);
    posted_.wait_for(lock, std::chrono::milliseconds(5), [&] { return !steps_.empty(); });
  }
}

}  // namespace support
