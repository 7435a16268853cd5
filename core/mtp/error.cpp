/*
 * Builds the errors of the MTP layer through factories that fix the kind and the wording of each.
 * is_disconnected looks for the link's own error type instead.
 */
#include "core/mtp/error.h"

#include <cstdio>

#include "core/usb/link.h"

namespace mtp {

// The base gets the full message, while `detail` leaves out the prefix. All kinds share one
// category, so callers tell them apart by `kind`.
MtpError::MtpError(Kind kind, std::string_view detail, std::string_view prefix)
    : core::Failure(core::ErrorCategory::unavailable, std::string(prefix).append(detail)), kind(kind), detail(detail) {}

MtpError MtpError::response(Operation operation, ResponseCode code) {
  MtpError error(Kind::response, "MTP response " + hex(std::to_underlying(code)) + " to operation " + hex(operation));
  // Set here alone; errors of other kinds keep a code of 0.
  error.code = code;
  return error;
}

MtpError MtpError::incomplete(std::uint64_t expected, std::uint64_t received) {
  return {Kind::incomplete,
          "incomplete transfer: " + std::to_string(received) + " of " + std::to_string(expected) + " bytes"};
}

MtpError MtpError::protocol(std::string_view text) { return {Kind::protocol, text, "MTP protocol error: "}; }
MtpError MtpError::cancelled() { return {Kind::cancelled, "cancelled"}; }
MtpError MtpError::busy() { return {Kind::busy, "device busy"}; }
MtpError MtpError::encode(std::string_view text) { return {Kind::encode, text, "cannot encode: "}; }
MtpError MtpError::no_storage() { return {Kind::no_storage, "device exposes no usable storage (locked?)"}; }
MtpError MtpError::no_space() { return {Kind::no_space, "not enough free space"}; }
MtpError MtpError::other(std::string_view text) { return {Kind::other, text}; }

std::string hex(std::uint16_t code) {
  // Two characters, four digits and the closing zero; 16 bits never need more.
  char text[7];
  std::snprintf(text, sizeof text, "0x%04X", code);
  return text;
}

bool is_disconnected(const std::exception& error) {
  // The pointer form gives null for other types, where a cast to a reference would throw.
  const auto* of_link = dynamic_cast<const usb::UsbError*>(&error);
  return of_link && of_link->kind == usb::UsbError::Kind::disconnected;
}

}  // namespace mtp
