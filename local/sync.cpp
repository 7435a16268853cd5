#include "local/sync.h"

#include <cstdlib>

#include "local/answers.h"
#include "local/sync_log.h"

namespace local {

Sync::Sync(State& state) : state_(state) { SyncLog::prepare(*state.database.lock()); }

bool Sync::answer(Visit& visit, const core::Id& reader) {
  const std::string request = visit.method + " " + visit.path;
  if (request == "POST /v1/sync/ops") {
    const auto push = body_of<model::PushOps>(visit);
    const model::PushResult result = SyncLog(*state_.database.lock(), reader).push(push, state_.clock.unix_ms());
    local::answer(visit, result);
  } else if (request == "GET /v1/sync/ops") {
    const Form query(visit.query);
    const int limit = std::atoi(query["limit"].c_str());
    const model::SyncPage page =
        SyncLog(*state_.database.lock(), reader).page(query["cursor"], limit > 0 ? limit : 100);
    local::answer(visit, page);
  } else if (request == "GET /v1/sync/snapshot") {
    const model::Snapshot snapshot = SyncLog(*state_.database.lock(), reader).snapshot();
    local::answer(visit, snapshot);
  } else {
    return false;
  }
  return true;
}

}  // namespace local
