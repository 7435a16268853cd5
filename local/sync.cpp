// The requests about readers' sync logs. What the service itself has to say there goes through SyncLog::say.
#include <cstdlib>

#include "local/routes.h"
#include "local/sync_log.h"

namespace local {
namespace {

model::PushResult push(Request& request) {
  const auto ops = request.body<model::PushOps>();
  return SyncLog(*request.state.database.lock(), request.reader).push(ops, request.state.clock.unix_ms());
}

model::SyncPage pull(Request& request) {
  const int limit = std::atoi(request.query["limit"].c_str());
  return SyncLog(*request.state.database.lock(), request.reader).page(request.query["cursor"], limit > 0 ? limit : 100);
}

model::Snapshot snapshot(Request& request) {
  return SyncLog(*request.state.database.lock(), request.reader).snapshot();
}

}  // namespace

void add_sync(Routes& routes, State& state) {
  SyncLog::prepare(*state.database.lock());
  routes.add("POST /v1/sync/ops", push);
  routes.add("GET /v1/sync/ops", pull);
  routes.add("GET /v1/sync/snapshot", snapshot);
}

}  // namespace local
