/*
 * Takes time from two system clocks: the steady one for waits, which must not jump, and the wall
 * clock for Unix time.
 */
#include "core/base/clock.h"

#include <algorithm>

#include "core/base/guarded.h"

namespace core {

void Clock::sleep(Time time, const Stop& stop) const {
  // Local to this call and with a condition that never holds, so only the deadline or a stop ends
  // the wait.
  Guarded<bool> nothing;
  nothing.lock().wait_until(*this, now() + time, stop, [] { return false; });
}

Clock::Time SystemClock::now() const {
  return std::chrono::floor<Time>(std::chrono::steady_clock::now().time_since_epoch());
}

std::uint64_t SystemClock::unix_ms() const {
  const auto time = std::chrono::floor<Time>(std::chrono::system_clock::now().time_since_epoch());
  return std::max<std::int64_t>(time.count(), 0);
}

void SystemClock::wait(std::unique_lock<std::mutex>& lock, std::condition_variable_any& changed, const Stop& stop,
                       Time when, const std::function<bool()>& ready) const {
  // `when` counts from the steady clock's epoch, just as now() does.
  changed.wait_until(lock, stop, std::chrono::time_point<std::chrono::steady_clock, Time>(when), ready);
}

}  // namespace core
