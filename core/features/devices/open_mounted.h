#pragma once
#include <memory>

#include "core/devices/volume/engine.h"

namespace features {

// Opens a reader that shows as a disk, with the driver for its profile's kind. Throws DeviceError.
std::unique_ptr<devices::Device> open_mounted(const devices::VolumeOpening& opening, const core::Stop& stop);

}  // namespace features
