/*
 * Holds the parts of USB handling that need no system library: the error texts, the class requests
 * to an MTP interface, and the reading of Microsoft's descriptors. Transfers go through the Link
 * or the function that the caller passes in. Numbers in answers have their low byte first and are
 * read by number_at, which checks no bounds, so its callers test the size before.
 */
#include "core/usb/link.h"

#include <algorithm>

#include "core/base/text.h"

namespace usb {
namespace {

using namespace std::string_view_literals;

constexpr std::uint8_t to_interface = 0x21, from_interface = 0xA1;

// Goes from the highest byte down, so that the bytes 34 12 give 0x1234.
std::uint32_t number_at(std::string_view bytes, std::size_t at, std::size_t width) {
  std::uint32_t number = 0;
  while (width-- > 0) number = number << 8 | static_cast<std::uint8_t>(bytes[at + width]);
  return number;
}

std::string duration_text(Timeout time) {
  if (time < std::chrono::seconds(1)) return std::to_string(time.count()) + "ms";
  // Adding 1000 keeps the leading zeros: 1050 ms gives "1050", then ".050", then ".05", so
  // "1.05s". For 2000 ms nothing but the point and zeros is found, npos + 1 is 0, and the whole
  // fraction goes: "2s".
  std::string fraction = "." + std::to_string(1000 + time.count() % 1000).substr(1);
  fraction.erase(fraction.find_last_not_of(".0") + 1);
  return std::to_string(time.count() / 1000) + fraction + "s";
}

std::optional<std::uint8_t> parse_ms_os_string(std::string_view bytes) {
  // The length byte is skipped. The signature fills bytes 1 to 15, and the vendor code follows it
  // at 16.
  if (bytes.size() < 18 || !bytes.substr(1).starts_with("\3M\0S\0F\0T\0001\0000\0000\0"sv)) return {};
  return bytes[16];
}

std::optional<MsOsCompat> parse_ext_compat_id(std::uint8_t vendor_code, std::string_view bytes) {
  constexpr std::size_t header = 16, section = 24;
  if (bytes.size() < header + section || number_at(bytes, 6, 2) != 4 || bytes.size() < number_at(bytes, 0, 4))
    return {};
  // The count that the device states is held to the sections that arrived: 255 bytes have room for
  // (255 - 16) / 24 = 9.
  const std::size_t count = std::min<std::size_t>(number_at(bytes, 8, 1), (bytes.size() - header) / section);
  for (std::size_t i = 0; i < count; ++i) {
    const std::string_view id = bytes.substr(header + i * section + 2, 8);
    MsOsCompat found{.vendor_code = vendor_code};
    for (const unsigned char latin1 : id.substr(0, id.find('\0'))) core::append(found.compatible_id, latin1);
    // A section with an empty ID is passed over, and the next one is tried.
    if (!found.compatible_id.empty()) return found;
  }
  return {};
}

}  // namespace

// The base is built first and copies `detail`; only then may the member take it by move.
UsbError::UsbError(Kind kind, std::string detail)
    : core::Failure(core::ErrorCategory::unavailable, kind == Kind::io ? "io: " + detail : detail),
      kind(kind),
      detail(std::move(detail)) {}

UsbError UsbError::access_denied() { return {Kind::access_denied, "access to the device was denied"}; }
UsbError UsbError::in_use() { return {Kind::in_use, "device is in use by another process"}; }
UsbError UsbError::disconnected() { return {Kind::disconnected, "device disconnected"}; }
UsbError UsbError::timeout(Timeout limit) { return {Kind::timeout, "timed out after " + duration_text(limit)}; }
UsbError UsbError::io(std::string_view text) { return {Kind::io, std::string(text)}; }

UsbError UsbError::stall(EndpointKind endpoint) {
  // In the order of EndpointKind, whose value is the index.
  constexpr const char* names[] = {"BulkIn", "BulkOut", "Interrupt"};
  UsbError error(Kind::stall, std::string("stall on ") + names[static_cast<int>(endpoint)]);
  error.endpoint = endpoint;
  return error;
}

void cancel(Link& link, std::uint32_t transaction, Timeout timeout) {
  char data[6] = {0x01, 0x40};
  // The low byte goes first: transaction 0x12 is sent as 01 40 12 00 00 00.
  for (int i = 0; i < 4; ++i) data[2 + i] = static_cast<char>(transaction >> 8 * i);
  link.control({to_interface, 0x64, 0, link.interface_number()}, data, timeout);
}

DeviceStatus device_status(Link& link, Timeout timeout) {
  char buffer[64];
  std::string_view answer(buffer, link.control({from_interface, 0x67, 0, link.interface_number()}, buffer, timeout));
  if (answer.size() < 4) throw UsbError::io("short device status");
  DeviceStatus status{.code = static_cast<std::uint16_t>(number_at(answer, 2, 2))};
  // The answer states its own length, and bytes beyond it are ignored. With 12, the loop finds two
  // endpoints, at 4 and 8.
  answer = answer.substr(0, number_at(answer, 0, 2));
  for (std::size_t at = 4; at + 4 <= answer.size(); at += 4) status.endpoints.push_back(answer[at]);
  return status;
}

void device_reset(Link& link, Timeout timeout) {
  link.control({to_interface, 0x66, 0, link.interface_number()}, {}, timeout);
}

std::optional<MsOsCompat> read_ms_os_descriptor(
    const std::function<std::size_t(const ControlRequest&, std::span<char>)>& control) {
  char buffer[255];
  try {
    // The code from this answer is the request of the next one. It is copied out, so the buffer
    // can be used again.
    const auto vendor_code = parse_ms_os_string({buffer, control({0x80, 6, 0x03EE, 0}, buffer)});
    if (!vendor_code) return {};
    return parse_ext_compat_id(*vendor_code, {buffer, control({0xC0, *vendor_code, 0, 4}, buffer)});
  } catch (const UsbError&) { return {}; }
}

}  // namespace usb
