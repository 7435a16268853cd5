#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "core/base/attempt.h"
#include "core/mtp/codes.h"

namespace mtp {

// What went wrong between us and a device whose link works. Failures of the link pass through as usb::UsbError.
class MtpError : public core::Failure {
 public:
  enum class Kind { response, protocol, cancelled, busy, incomplete, encode, no_storage, no_space, other };

  static MtpError response(Operation operation, ResponseCode code);
  static MtpError protocol(std::string_view text);
  static MtpError cancelled();  // by the device
  static MtpError busy();
  static MtpError incomplete(std::uint64_t expected, std::uint64_t received);
  static MtpError encode(std::string_view text);
  static MtpError no_storage();
  static MtpError no_space();
  static MtpError other(std::string_view text);

  Kind kind;
  ResponseCode code{};  // of a response
  std::string detail;   // the text, without the words that tell its kind

 private:
  MtpError(Kind kind, std::string_view detail, std::string_view prefix = {});
};

std::string hex(std::uint16_t code);  // "0x201A"

bool is_disconnected(const std::exception& error);

}  // namespace mtp
