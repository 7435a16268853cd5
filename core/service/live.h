#pragma once
#include <cstdint>
#include <functional>
#include <optional>
#include <string>
#include <variant>
#include <vector>

#include "core/base/stop.h"
#include "core/model/live_event.h"

namespace service {

class Core;

// Up to where the service's events have been heard.
struct LivePlace {
  std::uint64_t generation = 0;  // of the account whose events they were
  std::optional<std::string> last_event_id;
};

struct LiveNews {
  std::vector<model::LiveEvent> events;
  LivePlace place;  // behind them
};
using LiveReport = std::variant<model::LiveState, LiveNews>;

// Hears what comes behind `place`, and connects again whenever the line breaks or cannot be had. Ends by `stop` only,
// with Cancelled.
[[noreturn]] void hear_live_events(Core& core, LivePlace place, const std::function<void(LiveReport)>& tell,
                                   const core::Stop& stop);

}  // namespace service
