#pragma once
#include <atomic>

#include "tests/support/clock.h"

namespace support {

// A computer whose time of day is set anew now and then.
struct SetClock final : core::Clock {
  explicit SetClock(ManualClock& clock) : clock(clock) {}
  Time now() const override { return clock.now(); }
  std::uint64_t unix_ms() const override { return clock.unix_ms() + ahead; }
  void wait(std::unique_lock<std::mutex>& lock, std::condition_variable_any& changed, const core::Stop& stop, Time when,
            const std::function<bool()>& ready) const override {
    clock.wait(lock, changed, stop, when, ready);
  }

  ManualClock& clock;
  std::atomic<std::int64_t> ahead = 0;  // milliseconds
};

}  // namespace support
