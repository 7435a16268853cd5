#pragma once
#include "core/base/ids.h"
#include "local/http_server.h"
#include "local/state.h"

namespace local {

// The requests about readers' sync logs. What the service itself has to say there goes through SyncLog::add.
class Sync {
 public:
  explicit Sync(State& state);
  bool answer(Visit& visit, const core::Id& reader);  // false: not about this

 private:
  State& state_;
};

}  // namespace local
