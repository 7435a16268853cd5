#pragma once
#include "core/base/workers.h"
#include "local/live.h"

namespace local::social {

// Reading histories from other services, worked off in small steps on the service's clock.
class Imports {
 public:
  static constexpr std::chrono::milliseconds step_time{500};

  Imports(Routes& routes, State& state, Live& live);

 private:
  void work_off(const core::Id& reader, const core::Id& import);

  State& state_;
  Live& live_;
  core::Workers workers_;  // goes first: its jobs use the others
};

}  // namespace local::social
