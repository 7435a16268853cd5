/*
 * Keeps a pair of milliseconds and counter that tick and observe move forward, never back; tick
 * joins it with the replica id to a stamp.
 */
#include "core/sync/stamp.h"

#include <algorithm>
#include <utility>

#include "core/base/error.h"

namespace core::sync {

using model::Hlc;

StampClock::StampClock(std::string replica) : replica_(std::move(replica)) {
  if (!model::is_replica_id(replica_)) throw Failure(ErrorCategory::internal, std::string(Hlc::bad_replica));
}

bool StampClock::advance() {
  if (counter_ < last_counter) {
    ++counter_;
    return true;
  }
  if (ms_ == Hlc::max_ms) return false;
  // After counter 65535 the milliseconds run ahead of the wall clock.
  ++ms_, counter_ = 0;
  return true;
}

Hlc StampClock::tick(std::uint64_t now_ms) {
  now_ms = std::min(now_ms, Hlc::max_ms);
  if (now_ms > ms_)
    ms_ = now_ms, counter_ = 0;
  else if (!advance())
    throw Failure(ErrorCategory::internal, "HLC counter overflow");
  return {ms_, counter_, replica_};
}

bool StampClock::observe(const Hlc& seen, std::uint64_t now_ms) {
  now_ms = std::min(now_ms, Hlc::max_ms);
  if (now_ms > std::max(ms_, seen.ms)) {
    ms_ = now_ms, counter_ = 0;
    return true;
  }
  if (seen.ms > ms_)
    ms_ = seen.ms, counter_ = seen.counter;
  else if (seen.ms == ms_)
    counter_ = std::max(counter_, seen.counter);
  // Steps past the greater of both: own 100/3 and seen 100/7 give 100/8.
  return advance();
}

}  // namespace core::sync
