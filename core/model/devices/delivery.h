#pragma once
#include <string_view>
#include <vector>

#include "core/model/devices/device.h"

namespace model {

// A way for books to reach a kind of e-reader from this computer.
struct DeliveryRoute {
  Transport transport{};
  std::string_view requirement;
  std::string_view milestone;  // that it waits for
  bool operator==(const DeliveryRoute&) const = default;
};
std::vector<DeliveryRoute> delivery_routes(DeviceKind kind);

}  // namespace model
