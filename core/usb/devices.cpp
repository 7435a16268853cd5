/*
 * Sorts the interfaces of a device by their class codes and names into mass storage, the one named
 * as MTP and those that may speak it unnamed. It works only on what was already read, so nothing
 * is sent to the device.
 */
#include "core/usb/devices.h"

#include <algorithm>
#include <cstdio>
#include <tuple>

namespace usb {

DeviceClassification classify_device(const UsbDeviceInfo& device) {
  // Told by its interfaces, communications, still image, miscellaneous, the vendor's own.
  constexpr std::uint8_t open_classes[] = {0, 2, still_image_class, 0xEF, vendor_class};
  const bool may_speak_mtp = std::ranges::count(open_classes, device.class_code) > 0;

  DeviceClassification found;
  for (const UsbInterfaceInfo& face : device.interfaces) {
    const std::tuple codes{face.class_code, face.subclass, face.protocol};
    const bool is_android_debugging = codes == std::tuple(vendor_class, 0x42, 1);
    if (face.class_code == mass_storage_class) {
      found.has_mass_storage = true;
    } else if (!may_speak_mtp || is_android_debugging) {
      continue;
    } else if (face.name && face.name->contains("MTP")) {
      // The first named interface wins. A later one is dropped and does not become a candidate.
      if (!found.mtp_interface) found.mtp_interface = face.number;
    } else if (codes == std::tuple(still_image_class, 1, 1) || face.class_code == vendor_class) {
      found.candidates.push_back(face.number);
    }
  }
  return found;
}

std::string ids_text(const UsbDeviceInfo& device) {
  // Four hex digits, a colon, four more and the closing zero fill these 10 bytes exactly.
  char text[10];
  std::snprintf(text, sizeof text, "%04x:%04x", device.vendor_id, device.product_id);
  return text;
}

}  // namespace usb
