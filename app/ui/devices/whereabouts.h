#pragma once
#include <list>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <vector>

#include "app/job.h"
#include "core/interface/devices.h"
#include "view/state.h"

namespace app {

// On which readers the library's books are, and what sending them would do. Views read it while they are drawn: only
// what they read is asked for, once for a change, and until the answer comes they get the one before.
class Whereabouts {
 public:
  explicit Whereabouts(interface::DeviceClient& client) : client_(client) {}

  const std::vector<model::BookDevicePresence>& presence(const core::Id& book);
  const model::DeviceSendPlan* plan(const std::vector<core::Id>& books, const std::string& device);  // null: not yet
  void changed();  // the readers or the library

 private:
  struct Presence {
    std::vector<model::BookDevicePresence> copies;
    int asked = -1;  // at which version
  };
  struct Plan {
    std::vector<core::Id> books;
    std::string device;
    std::optional<model::DeviceSendPlan> answer{};
    int asked = -1;
    Job job{};
  };
  void askPresence();
  void answered() { answers_ = answers_.peek() + 1; }

  interface::DeviceClient& client_;
  view::Prop<int> version_{0}, answers_{0};
  std::map<core::Id, Presence> presence_;
  std::set<core::Id> wanted_;
  bool is_asking_ = false;
  std::list<Plan> plans_;  // the newest first
  Job job_;
};

}  // namespace app
