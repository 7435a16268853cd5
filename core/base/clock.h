#pragma once
#include <chrono>
#include <condition_variable>
#include <cstdint>
#include <functional>
#include <mutex>

#include "core/base/stop.h"

namespace core {

// Time, and all waiting for it. Tests drive a clock of their own by hand.
class Clock {
 public:
  using Time = std::chrono::milliseconds;

  virtual ~Clock() = default;
  virtual Time now() const = 0;               // monotonic
  virtual std::uint64_t unix_ms() const = 0;  // wall clock; 0 before 1970
  void sleep(Time, const Stop&) const;        // throws Cancelled

  // For Guarded only: returns when `ready` holds, at `when`, or when asked to stop.
  virtual void wait(std::unique_lock<std::mutex>&, std::condition_variable_any& changed, const Stop&, Time when,
                    const std::function<bool()>& ready) const = 0;
};

class SystemClock final : public Clock {
 public:
  Time now() const override;
  std::uint64_t unix_ms() const override;
  void wait(std::unique_lock<std::mutex>&, std::condition_variable_any& changed, const Stop&, Time when,
            const std::function<bool()>& ready) const override;
};

}  // namespace core
