#pragma once
#include <cstdint>
#include <string>

#include "core/model/sync/stamp.h"

namespace core::sync {

// Gives the stamps of one library's edits. Each is greater than all that it gave or saw before, wherever the wall clock
// jumps to. The library keeps it under the lock of the connection that writes.
class StampClock {
 public:
  explicit StampClock(std::string replica);  // throws Failure when it is no replica id

  model::Hlc tick(std::uint64_t now_ms);                       // throws Failure once no greater stamp is left
  bool observe(const model::Hlc& seen, std::uint64_t now_ms);  // false: no greater stamp is left
  std::uint64_t ms() const { return ms_; }                     // the greatest given or seen
  const std::string& replica() const { return replica_; }

 private:
  static constexpr std::uint32_t last_counter = 65'535;
  bool advance();

  std::string replica_;
  std::uint64_t ms_ = 0;
  std::uint32_t counter_ = 0;
};

}  // namespace core::sync
