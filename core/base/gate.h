#pragma once
#include <deque>

#include "core/base/guarded.h"

namespace core {

// The right to do something alone for a whole operation with its waits: a sync pass, a device job. First come, first
// served. Enter it before anything else, and once.
class Gate {
 public:
  // Gives the right back when it goes.
  class Pass {
   public:
    ~Pass();
    Pass(const Pass&) = delete;
    Pass& operator=(const Pass&) = delete;

   private:
    friend Gate;
    Pass(Gate&, const Stop&);

    Gate& gate_;
  };

  [[nodiscard]] Pass enter(const Stop& stop) { return Pass(*this, stop); }

 private:
  Guarded<std::deque<const Pass*>> queue_;  // the one in front has the right
};

}  // namespace core
