#pragma once
#include <span>

#include "core/base/stop.h"
#include "core/usb/volumes.h"

// UDisks2, the service that mounts and ejects for the user of a desktop. As Backend's functions of these names.
namespace usb::udisks {

void mount(const VolumeInfo& volume, const core::Stop& stop);
void eject(std::span<const VolumeInfo> volumes, const core::Stop& stop);

}  // namespace usb::udisks
