#pragma once
#include <condition_variable>
#include <mutex>
#include <utility>

#include "core/base/clock.h"
#include "core/base/stop.h"

namespace core {

// The Guarded locks that this thread holds. Waiting with any but the awaited one held would block others for as long
// as the wait lasts, so it ends the program with a message: the first test that does it finds it.
class HeldLocks {
 public:
  HeldLocks() { ++count_; }
  ~HeldLocks() { --count_; }
  HeldLocks(const HeldLocks&) = delete;
  HeldLocks& operator=(const HeldLocks&) = delete;

  static void expect_at_most(int allowed);

 private:
  static inline thread_local int count_ = 0;
};

// State that several threads use. The value is reachable only through its lock:
//   auto lock = state_.lock();
//   lock->entries.clear();
// Hold a lock for a moment only, and never keep a reference into the value beyond it.
template <class T>
class Guarded {
 public:
  class Lock {
   public:
    // Letting go wakes everybody who waits for a change, so none can be forgotten. It does so with the mutex held:
    // whoever gets it next may destroy the whole Guarded.
    ~Lock() { guarded_.changed_.notify_all(); }
    Lock(const Lock&) = delete;
    Lock& operator=(const Lock&) = delete;

    T& operator*() const { return guarded_.value_; }
    T* operator->() const { return &guarded_.value_; }

    // Lets others in until `ready` holds. Throws Cancelled when asked to stop, also when `ready` holds then.
    template <class Ready>
    void wait(const Stop& stop, Ready ready) {
      HeldLocks::expect_at_most(1);
      guarded_.changed_.notify_all();
      guarded_.changed_.wait(lock_, stop, ready);
      check(stop);
    }

    // The same; false when the time came first.
    template <class Ready>
    bool wait_until(const Clock& clock, Clock::Time when, const Stop& stop, Ready ready) {
      HeldLocks::expect_at_most(1);
      guarded_.changed_.notify_all();
      clock.wait(lock_, guarded_.changed_, stop, when, ready);
      check(stop);
      return ready();
    }

   private:
    friend Guarded;
    explicit Lock(Guarded& guarded) : guarded_(guarded), lock_(guarded.mutex_) {}

    Guarded& guarded_;
    std::unique_lock<std::mutex> lock_;
    HeldLocks held_;
  };

  Guarded() = default;
  template <class First, class... More>
  explicit Guarded(First&& first, More&&... more) : value_(std::forward<First>(first), std::forward<More>(more)...) {}
  Guarded(const Guarded&) = delete;
  Guarded& operator=(const Guarded&) = delete;

  [[nodiscard]] Lock lock() { return Lock(*this); }

 private:
  std::mutex mutex_;
  std::condition_variable_any changed_;
  T value_{};
};

}  // namespace core
