/*
 * Gives each device problem a kind, a text for the user and a cause. The factories put details
 * such as a size limit into the text and end in the private constructor, where core_error derives
 * the category from the kind. from_io sends errno values through the same factories and kinds, so
 * a failed system call looks like any other device problem.
 */
#include "core/devices/error.h"

#include <cerrno>
#include <limits>
#include <system_error>

#include "core/base/ascii.h"
#include "core/json/value.h"

namespace devices {
namespace {

using Kind = DeviceError::Kind;

const char* plain_text(Kind kind) {
  switch (kind) {
    case Kind::disconnected: return "device disconnected";
    case Kind::no_space: return "not enough free space";
    case Kind::unsupported: return "operation not supported by this device";
    case Kind::cancelled: return "cancelled";
    case Kind::needs_unlock: return "unlock your device and tap Allow";
    case Kind::device_db_changed:
      return "the device database changed while we were working; close other apps and retry";
    case Kind::device_db_corrupt: return "the device database failed its integrity check";
    case Kind::needs_user_grant: return "access to the device folder needs your permission";
    case Kind::access_denied: return "access to the device was denied";
    // Apart from book_unavailable, these kinds have factories that write a fuller text; built from
    // the kind alone, they get the general one below. As there is no default case, compilers can
    // warn when a new kind is not listed.
    case Kind::busy:
    case Kind::format_rejected:
    case Kind::device_io:
    case Kind::file_too_large:
    case Kind::storage_missing:
    case Kind::read_only_mode:
    case Kind::book_unavailable: break;
  }
  return "device failed";
}

// The category depends on the kind alone. A cancelled error gets the cancelled cause whatever
// cause was passed in.
core::CoreError core_error(Kind kind, std::string text, core::Cause cause) {
  return {.category = is_retryable(kind) ? core::ErrorCategory::unavailable : core::ErrorCategory::invalid_input,
          .message = std::move(text),
          .cause = kind == Kind::cancelled ? core::Cause::cancelled : cause};
}

// JSON encoding escapes quotes and line breaks within the text, so it stays clear where the quoted
// part ends.
std::string in_quotes(const std::string& text) { return json::encode(json::Value(text)); }

}  // namespace

DeviceError::DeviceError(Kind kind, std::string text, core::Cause cause)
    : core::Failure(core_error(kind, std::move(text), cause)), kind(kind) {}
DeviceError::DeviceError(Kind kind) : DeviceError(kind, plain_text(kind)) {}

DeviceError DeviceError::busy(std::string_view text) { return {Kind::busy, "device busy: " + std::string(text)}; }
DeviceError DeviceError::io(std::string_view text, core::Cause cause) {
  return {Kind::device_io, "io: " + std::string(text), cause};
}

DeviceError DeviceError::format_rejected(const model::BookFormat& format) {
  std::string name(format.word());
  // A word such as epub is shown as Epub. A format of kind other keeps its word unchanged and in
  // quotes, as in Other("xyz").
  if (format.kind == model::BookFormat::other)
    name = "Other(" + in_quotes(name) + ")";
  else
    name[0] = core::upper_letter(name[0]);
  return {Kind::format_rejected, "format " + name + " not accepted by this device"};
}

DeviceError DeviceError::file_too_large(std::uint64_t limit) {
  return {Kind::file_too_large,
          "file too large for this device's file system (limit " + std::to_string(limit) + " bytes)"};
}

DeviceError DeviceError::no_such_storage(model::StorageId id) {
  return {Kind::storage_missing, "no such storage: " + std::string(storage_name(id))};
}

DeviceError DeviceError::not_allowed(const model::DeviceMode& mode) {
  // mode.kind serves as the index, so these names must stand in the order of its enumerators.
  const std::string names[] = {"Full", "Degraded { reason: " + in_quotes(mode.reason) + " }", "FilesOnly", "ReadOnly"};
  return {Kind::read_only_mode, "not allowed in mode " + names[mode.kind]};
}

DeviceError DeviceError::not_allowed(std::string_view why) { return {Kind::read_only_mode, std::string(why)}; }

DeviceError DeviceError::from_io(int code, std::optional<std::uint64_t> max_file_size) {
  switch (code) {
    case EACCES:
    case EPERM: return DeviceError(Kind::access_denied);
    case ECONNABORTED:
    case ENOTCONN:
    case EPIPE:
    case ENXIO:
    case ENODEV: return DeviceError(Kind::disconnected);
    case ETIMEDOUT: return io("timeout");
    case ENOSPC:
    case EDQUOT: return DeviceError(Kind::no_space);
    case EROFS:  // the system lets nobody write to a disk once it has found errors on it
      return not_allowed("Its disk takes no changes any more. Eject it and plug it in again.");
    // When the file system's limit is not known, the text names the largest 64-bit number.
    case EFBIG: return file_too_large(max_file_size.value_or(std::numeric_limits<std::uint64_t>::max()));
    // The number is kept beside the system's wording, which differs between platforms: for EIO on
    // Linux the text ends in "(os error 5)".
    default: return io(std::generic_category().message(code) + " (os error " + std::to_string(code) + ")");
  }
}

}  // namespace devices
