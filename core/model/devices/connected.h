#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/model/devices/device.h"
#include "core/model/devices/problem.h"

namespace model {

enum class DeviceState { detecting, needs_choice, opening, ready, ejecting, ejected, failed };

struct DeviceProfileChoice {
  std::string id, name;
  bool operator==(const DeviceProfileChoice&) const = default;
};

// An e-reader that is plugged in.
struct ConnectedDevice {
  std::string id;                        // of this connection
  std::optional<std::string> stable_id;  // of the reader, once it is open
  std::string name;
  std::optional<DeviceKind> kind;
  std::optional<Transport> transport;
  DeviceState state{};
  std::vector<DeviceProfileChoice> choices;  // of `needs_choice`
  std::optional<DeviceProblem> problem;      // of `failed`
  std::optional<Capabilities> capabilities;  // of `ready`
  std::vector<StorageInfo> storages;
  bool is_listed = false;  // its books have been listed since it was opened
  bool busy = false;
  std::uint32_t queued = 0;  // jobs that wait for the one that runs
  std::optional<std::string> notice;

  bool can(bool Capabilities::* what) const {
    return state == DeviceState::ready && capabilities && (*capabilities).*what;
  }
  bool operator==(const ConnectedDevice&) const = default;
};

// Why it takes no books, whatever jobs run on it.
std::optional<std::string> why_not_sending(const ConnectedDevice& device);

// "Kindle", "Kobo", or the name of any other reader.
std::string family(std::optional<DeviceKind> kind, std::string_view name);

}  // namespace model
