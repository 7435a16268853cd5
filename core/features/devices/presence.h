#pragma once
#include <string>
#include <vector>

#include "core/features/devices/devices.h"
#include "core/model/devices/reports.h"

// Where books of the library are, and what sending them would do. No reader is asked.
namespace features {

// For each ready reader, each of the books.
std::vector<model::BookDevicePresence> presence(DeviceService& service, const std::vector<core::Id>& books,
                                                const core::Stop& stop);

model::DeviceSendPlan send_plan(DeviceService& service, const std::string& id, const std::vector<core::Id>& books,
                                const core::Stop& stop);

}  // namespace features
