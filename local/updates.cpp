// The feed that announces the newest version: always this one.
#include "core/base/version.h"
#include "local/routes.h"

namespace local {

void add_updates(Routes& routes, State&) {
  routes.add_for_anybody("GET /updates.json", [](Request&) -> json::Value {
    return json::Value::Object{{"version", core::program_version}, {"page", "https://example.org/quarrendel"}};
  });
}

}  // namespace local
