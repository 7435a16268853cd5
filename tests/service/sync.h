#pragma once
#include "core/base/ids.h"
#include "tests/service/state.h"
#include "tests/support/scripted_server.h"

namespace local {

// The requests about readers' sync logs. What the service itself has to say there goes through SyncLog::add.
class Sync {
 public:
  explicit Sync(State& state);
  bool answer(support::Visit& visit, const core::Id& reader);  // false: not about this

 private:
  State& state_;
};

}  // namespace local
