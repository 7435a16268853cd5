#pragma once
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/digest.h"
#include "core/devices/profiles.h"

// Which reader this is, and which of its volumes is which storage.
namespace devices {

struct OrderedStorage {
  model::StorageId id{};
  usb::VolumeInfo volume;
};

// The mounted ones of `volumes`, at most three, the main storage first. Their `writable` is what a trial has shown.
// `has_marker` is asked, for a profile with a main marker, whether a volume holds it.
std::vector<OrderedStorage> order_storages(std::span<const usb::VolumeInfo> volumes, const DeviceProfile& profile,
                                           const std::function<bool(const usb::VolumeInfo&)>& has_marker);

// 32 hexadecimal digits, from which nobody without the installation's key can tell a serial number.
std::string stable_id(const core::Digest& id_key, std::string_view family, std::string_view reader);

// What tells a reader from the others of its family at every plugging: its serial number, else the id in the state
// file of its main storage, else that volume's UUID. Only a reader without any of them is a new one each time.
std::string lasting_name(const usb::UsbDeviceInfo& device, const std::optional<std::string>& storage_id,
                         const usb::VolumeInfo& main);

}  // namespace devices
