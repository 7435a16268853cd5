#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/attempt.h"
#include "core/base/log.h"
#include "core/model/devices/device.h"

namespace devices {

using core::attempt;

// Why something could not be done with an e-reader. What is asked to stop throws Cancelled, as everywhere.
class DeviceError : public core::Failure {
 public:
  using Kind = model::DeviceProblemKind;

  explicit DeviceError(Kind kind);  // those that carry nothing: DeviceError(DeviceError::Kind::no_space)
  static DeviceError busy(std::string_view text);
  static DeviceError io(std::string_view text, core::Cause cause = core::Cause::in_message);
  static DeviceError format_rejected(const model::BookFormat& format);
  static DeviceError file_too_large(std::uint64_t limit);
  static DeviceError no_such_storage(model::StorageId id);
  static DeviceError not_allowed(const model::DeviceMode& mode);
  static DeviceError not_allowed(std::string_view why);
  // `code` is an errno, `max_file_size` that of the file system.
  static DeviceError from_io(int code, std::optional<std::uint64_t> max_file_size = {});

  bool operator==(const DeviceError& other) const { return kind == other.kind && error() == other.error(); }

  Kind kind;

 private:
  DeviceError(Kind kind, std::string text, core::Cause cause = core::Cause::in_message);
};

// For what follows once a book is placed or removed: nothing may report that as failed.
template <class Step>
void only_log(std::string_view target, std::string_view warning, const Step& step) {
  try {
    step();
  } catch (const core::Failure& failure) { core::log(core::Level::warn, target, warning, {{"error", failure}}); }
}

}  // namespace devices
