#pragma once
#include <functional>
#include <string>

#include "core/devices/volume/files.h"
#include "core/usb/backend.h"

namespace features {

// Where e-readers are plugged in.
struct DeviceBackend {
  usb::Backend* usb = nullptr;  // outlives the features; without one they know no e-readers
  // For simulated disks, by their USB key: folders do not vanish when they are unplugged.
  std::function<devices::StepHook(const std::string&)> step_hook = {};
};

}  // namespace features
