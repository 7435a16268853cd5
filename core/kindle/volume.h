#pragma once
#include <memory>

#include "core/devices/volume/engine.h"

namespace kindle {

// A Kindle that mounts as a disk. Puts back the covers that it has dropped.
std::unique_ptr<devices::Device> open_volume(const devices::VolumeOpening& opening, const core::Stop& stop);

}  // namespace kindle
