#pragma once
#include <chrono>
#include <cstdint>
#include <functional>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/error.h"

namespace usb {

using Timeout = std::chrono::milliseconds;

enum class EndpointKind { bulk_in, bulk_out, interrupt };

// Why an interface could not be claimed, or a transfer failed.
class UsbError : public core::Failure {
 public:
  enum class Kind { access_denied, in_use, disconnected, timeout, stall, io };

  static UsbError access_denied();
  static UsbError in_use();
  static UsbError disconnected();
  static UsbError timeout(Timeout limit);
  static UsbError stall(EndpointKind endpoint);
  static UsbError io(std::string_view text);

  Kind kind;
  EndpointKind endpoint{};  // of a stall
  std::string detail;       // the text, without "io: "

 private:
  UsbError(Kind kind, std::string detail);
};

struct ControlRequest {
  std::uint8_t type = 0, request = 0;  // with bit 7 of `type`, data comes from the device
  std::uint16_t value = 0, index = 0;
};

// The claimed MTP interface of a device; the claim ends with it. Single transfers that block, for one thread at a time.
// All throw UsbError. A stall stays until it is cleared.
class Link {
 public:
  virtual ~Link() = default;

  // To bulk-out, with no zero-length packet added: that is a write of nothing.
  virtual void write(std::string_view bytes, Timeout) = 0;
  // From bulk-in or the interrupt endpoint, until `buffer`, a whole number of packets, is full or a packet is short.
  // Gives the count of bytes. When nothing comes, also no event, that is a timeout.
  virtual std::size_t read(EndpointKind, std::span<char> buffer, Timeout) = 0;
  // Sends or fills `data`, and gives the count. A refusal is a stall of the bulk endpoint of the same direction.
  virtual std::size_t control(const ControlRequest&, std::span<char> data, Timeout) = 0;
  virtual void clear_halt(EndpointKind) = 0;

  virtual std::size_t packet_size(EndpointKind) const = 0;  // 0 for an interrupt endpoint that is not there
  virtual std::uint8_t interface_number() const = 0;
};

// Requests of the still image class, from which MTP stems.
struct DeviceStatus {
  std::uint16_t code = 0;               // a response code
  std::vector<std::uint8_t> endpoints;  // addresses of those that have stalled
};
void cancel(Link& link, std::uint32_t transaction, Timeout timeout);
DeviceStatus device_status(Link& link, Timeout timeout);
void device_reset(Link& link, Timeout timeout);

// What Microsoft's OS descriptors say. Some devices tell only there that they speak MTP.
struct MsOsCompat {
  std::string compatible_id;  // "MTP"
  std::uint8_t vendor_code = 0;
  bool operator==(const MsOsCompat&) const = default;
};
// For back ends: asks an opened device. Nothing when `control` throws UsbError, or the answers are something else.
std::optional<MsOsCompat> read_ms_os_descriptor(
    const std::function<std::size_t(const ControlRequest&, std::span<char> answer)>& control);

}  // namespace usb
