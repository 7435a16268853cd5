/*
 * Keeps a time that moves only through advance. A wait enters itself in waiters_ with a stop
 * source and sleeps on the caller's condition variable; advance requests a stop for each entry
 * that is due, and await_waiter lets a test block until a fitting entry is there. mutex_ guards
 * now_ and the list, apart from the lock the caller brings.
 */
#include "tests/support/clock.h"

#include <algorithm>
#include <stdexcept>
#include <string>
#include <vector>

namespace support {

void ManualClock::advance(Time time) {
  std::vector<std::stop_source> due;
  {
    const std::lock_guard lock(mutex_);
    now_ += time;
    for (const Waiter& waiter : waiters_)
      if (waiter.when <= now_) due.push_back(waiter.wake);
  }
  // Done without mutex_, which a woken wait needs to remove its entry. The copies share their stop
  // state with the entries, so they work even after an entry is gone.
  for (std::stop_source& wake : due) wake.request_stop();
}

void ManualClock::await_waiter(Time shortest, Time longest) {
  std::unique_lock lock(mutex_);
  const auto waits = [&] {
    return std::any_of(waiters_.begin(), waiters_.end(), [&](const Waiter& waiter) {
      // A wait already told to stop may still be in the list, and must not pass for a new one. At
      // time 5000, await_waiter(1000) looks for an entry with when at exactly 6000.
      return waiter.when >= now_ + shortest && waiter.when <= now_ + longest && !waiter.wake.stop_requested();
    });
  };
  if (waiter_came_.wait_for(lock, std::chrono::seconds(60), waits)) return;
  std::string message = "nobody waits for " + std::to_string(longest.count()) + " ms, only for:";
  for (const Waiter& waiter : waiters_) message += " " + std::to_string((waiter.when - now_).count());
  throw std::runtime_error(message);
}

core::Clock::Time ManualClock::now() const {
  const std::lock_guard lock(mutex_);
  return now_;
}

std::uint64_t ManualClock::unix_ms() const { return unix_start_ + now().count(); }

void ManualClock::wait(std::unique_lock<std::mutex>& lock, std::condition_variable_any& changed, const core::Stop& stop,
                       Time when, const std::function<bool()>& ready) const {
  // A stop of its own stands for both reasons to end. Unlike a plain notify, it cannot come just before the wait begins
  // and be missed.
  std::stop_source wake;
  std::stop_callback pass_on(stop, [&] { wake.request_stop(); });
  std::list<Waiter>::iterator self;
  {
    const std::lock_guard own(mutex_);
    // A moment that has already come needs no entry, since no later advance would have to wake it.
    if (when <= now_) return;
    self = waiters_.insert(waiters_.end(), {when, wake});
  }
  waiter_came_.notify_all();
  changed.wait(lock, wake.get_token(), ready);
  const std::lock_guard own(mutex_);
  waiters_.erase(self);
}

}  // namespace support
