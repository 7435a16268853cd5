#pragma once
#include <memory>

#include "core/devices/mtp_reader.h"
#include "core/usb/backend.h"

namespace features {

// Claims a reader that speaks MTP, and opens it with the driver that fits. Throws DeviceError.
std::unique_ptr<devices::Device> open_mtp(usb::Backend& backend, const devices::MtpOpening& opening,
                                          const core::Stop& stop);

}  // namespace features
