#pragma once
#include "core/devices/volume/engine.h"

namespace devices {

// A reader that keeps its books as plain files, and knows nothing else.
std::unique_ptr<Device> open_generic(const VolumeOpening& opening, const core::Stop& stop);

}  // namespace devices
