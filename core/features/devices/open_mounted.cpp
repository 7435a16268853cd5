/*
 * Picks the driver for a reader that shows as a disk by the kind in its profile, and hands it the
 * opening and the stop as they came.
 */
#include "core/features/devices/open_mounted.h"

#include "core/devices/volume/generic.h"
#include "core/kindle/volume.h"
#include "core/kobo/device.h"

namespace features {

std::unique_ptr<devices::Device> open_mounted(const devices::VolumeOpening& opening, const core::Stop& stop) {
  switch (opening.profile.kind) {
    case model::DeviceKind::generic_msc: return devices::open_generic(opening, stop);
    case model::DeviceKind::kindle_msc: return kindle::open_volume(opening, stop);
    case model::DeviceKind::kobo: return kobo::open(opening, stop);
    case model::DeviceKind::kindle_mtp:
    case model::DeviceKind::android_mtp: break;  // open_mtp.h
  }
  // Both MTP kinds leave the switch and end here.
  throw devices::DeviceError(devices::DeviceError::Kind::unsupported);
}

}  // namespace features
