#pragma once
#include <condition_variable>
#include <list>
#include <mutex>
#include <stop_token>

#include "core/base/clock.h"

namespace support {

// Stands until a test advances it.
class ManualClock final : public core::Clock {
 public:
  explicit ManualClock(std::uint64_t unix_ms = 1'700'000'000'000) : unix_start_(unix_ms) {}

  // Ends every wait that was for this long or less.
  void advance(Time);
  // Returns once somebody waits whom advance(time) would just wake. An advance before that is what makes tests flaky.
  void await_waiter(Time time) { await_waiter(time, time); }
  void await_waiter(Time shortest, Time longest);  // for waits that are partly left to chance

  Time now() const override;
  std::uint64_t unix_ms() const override;
  void wait(std::unique_lock<std::mutex>&, std::condition_variable_any& changed, const core::Stop&, Time when,
            const std::function<bool()>& ready) const override;

 private:
  struct Waiter {
    Time when;
    std::stop_source wake;
  };

  const std::uint64_t unix_start_;
  mutable std::mutex mutex_;
  mutable std::condition_variable waiter_came_;
  Time now_{0};
  mutable std::list<Waiter> waiters_;
};

}  // namespace support
