#pragma once
#include <string>
#include <vector>

#include "core/features/devices/listing.h"
#include "core/model/devices/reports.h"

// Changing which books a reader holds. However one of these ends, the listing says what is there afterwards.
namespace features {

// A book that fails is an outcome. Only a reader that leaves or takes no books, and cancelling, end the whole.
std::vector<model::DeviceSendOutcome> send_books(DeviceService& service, const std::string& id,
                                                 const std::vector<core::Id>& books, model::StorageId storage,
                                                 const DeviceReport& report, const core::Stop& stop);

// Writes the library's book over the reader's file.
model::DeviceSendOutcome update_on_device(DeviceService& service, const std::string& id, const std::string& key,
                                          const core::Id& book, const DeviceReport& report, const core::Stop& stop);

std::vector<model::DeviceDeleteFailure> delete_books(DeviceService& service, const std::string& id,
                                                     const std::vector<std::string>& keys, const core::Stop& stop);

}  // namespace features
