#pragma once
#include <memory>
#include <optional>

#include "core/usb/link.h"

// The only files that know libusb. Both functions throw UsbError.
namespace usb {

// What a library in C gave, and the function that takes it back.
template <auto release>
struct Release {
  void operator()(auto* held) const { release(held); }
};
template <class T, auto release>
using Owned = std::unique_ptr<T, Release<release>>;

struct BusAddress {
  std::uint8_t bus = 0, device = 0;
};

std::unique_ptr<Link> linux_link(BusAddress address, std::uint8_t interface);  // a kernel driver gives way meanwhile
std::optional<MsOsCompat> linux_ms_os_descriptor(BusAddress address, Timeout timeout);

}  // namespace usb
