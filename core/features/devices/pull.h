#pragma once
#include <cstdint>
#include <string>

#include "core/features/devices/listing.h"
#include "core/model/devices/reports.h"

// Books of a reader's last listing come into the library. The reader is held only while a file is read.
namespace features {

std::uint32_t not_in_library(DeviceService& service, const std::string& id, const core::Stop& stop);

core::Id import_from_device(DeviceService& service, const std::string& id, const std::string& key,
                            const DeviceReport& report, const core::Stop& stop);

// Both count a book as 1000 in their reports, and take in how far each was read. The first adds books only while that
// is switched on, and none that the user has deleted from the library.
model::DevicePullReport sync_with_library(DeviceService& service, const std::string& id, const DeviceReport& report,
                                          const core::Stop& stop);
model::DevicePullReport add_all_to_library(DeviceService& service, const std::string& id, const DeviceReport& report,
                                           const core::Stop& stop);

}  // namespace features
