#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

namespace usb {

struct UsbInterfaceInfo {
  std::uint8_t number = 0, class_code = 0, subclass = 0, protocol = 0;
  std::optional<std::string> name;
  bool operator==(const UsbInterfaceInfo&) const = default;
};

// What a USB device says about itself.
struct UsbDeviceInfo {
  std::string key;  // stays while the device is plugged in, and is new at each plugging
  std::uint16_t vendor_id = 0, product_id = 0, release = 0;
  std::uint8_t class_code = 0;
  std::optional<std::string> manufacturer, product, serial;
  std::vector<UsbInterfaceInfo> interfaces;
  bool operator==(const UsbDeviceInfo&) const = default;
};

constexpr std::uint8_t still_image_class = 6, mass_storage_class = 8, hub_class = 9, vendor_class = 0xFF;

struct DeviceClassification {
  std::vector<std::uint8_t> candidates;       // numbers of the interfaces that may speak MTP without saying so
  std::optional<std::uint8_t> mtp_interface;  // the first that is named so
  bool has_mass_storage = false;
};
DeviceClassification classify_device(const UsbDeviceInfo& device);

std::string ids_text(const UsbDeviceInfo& device);  // "2237:4228"

}  // namespace usb
