#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "core/base/error.h"
#include "core/model/devices/device.h"

namespace model {

// Why something could not be done with an e-reader, or with the library's side of it.
struct DeviceProblem {
  DeviceProblemKind kind = DeviceProblemKind::device_io;
  std::string message;  // what the headline does not say; may be empty
  bool retryable = false;
  std::optional<core::ErrorCategory> library_category;  // of `book_unavailable`
  core::Cause cause = core::Cause::in_message;
  bool operator==(const DeviceProblem&) const = default;
};
// Of a devices::DeviceError.
DeviceProblem device_problem(DeviceProblemKind kind, std::string message, core::Cause cause = core::Cause::in_message);
DeviceProblem library_problem(const core::CoreError& error);

std::string_view headline(DeviceProblemKind kind);       // "The device is full."
std::string problem_text(const DeviceProblem& problem);  // headline and message, or the cause's words
core::CoreError to_error(const DeviceProblem& problem);  // as a failed call of the client tells it

// Messages for an MTP reader that cannot be claimed. The system does not say which program holds it.
std::string held_advice(std::string_view device_name);
inline constexpr std::string_view denied_advice =
    "Install Quarrendel's udev rule (see its README), then plug the reader in again.";

}  // namespace model
