/*
 * Gives the optional operations of a reader their default, which is to throw DeviceError of the
 * kind `unsupported`. A class for a certain reader overrides those it can do, and callers that ask
 * the capabilities first don't meet the error.
 */
#include "core/devices/device.h"

namespace devices {
namespace {

// Being `[[noreturn]]` lets the functions below that promise a result end without a return
// statement.
[[noreturn]] void unsupported() { throw DeviceError(DeviceError::Kind::unsupported); }

}  // namespace

using namespace model;

void Device::add_storage(StorageId, const usb::VolumeInfo&, const core::Stop&) { unsupported(); }
void Device::remove_storage(StorageId, const core::Stop&) { unsupported(); }
SentBook Device::replace_book(const DeviceBook&, SendRequest, const Report&, const core::Stop&) { unsupported(); }
std::vector<DeviceCollection> Device::collections(const core::Stop&) { unsupported(); }
void Device::apply_collection(const DeviceCollection&, const core::Stop&) { unsupported(); }
std::vector<DeviceReadingState> Device::reading_states(const core::Stop&) { unsupported(); }
void Device::set_reading_state(const DeviceBook&, const ReadingStateUpdate&, const core::Stop&) { unsupported(); }
std::optional<RawProgress> Device::reading_progress(const DeviceBook&, const core::Stop&) { unsupported(); }
std::vector<DeviceAnnotation> Device::annotations(const std::optional<DeviceBook>&, const core::Stop&) {
  unsupported();
}
std::vector<MaintenanceReport> Device::maintain(const Report&, const core::Stop&) { unsupported(); }

}  // namespace devices
