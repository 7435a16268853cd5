/*
 * Plain value records for the plan before a send, the outcome for a book, and the reports on
 * pulled books and captured highlights. sendable() narrows a plan to the books that can go, and
 * the two summary() overloads turn reports into text. Equality compares the records field by
 * field.
 */
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/ids.h"
#include "core/model/devices/problem.h"

// What a job on an e-reader would do, and what it did.
namespace model {

inline constexpr std::string_view no_device_text = "Connect an e-reader with a USB cable to send books.";

struct DeviceSendPlanItem {
  core::Id book_id;
  std::optional<std::string> conversion, problem;  // never both
  bool operator==(const DeviceSendPlanItem&) const = default;
};
struct DeviceSendPlan {
  // While set, sendable() returns nothing, whatever the items say.
  std::optional<std::string> blocked;  // why nothing can be sent now
  std::vector<DeviceSendPlanItem> items;
  bool operator==(const DeviceSendPlan&) const = default;
};
std::vector<core::Id> sendable(const DeviceSendPlan& plan);

struct DeviceSendOutcome {
  core::Id book_id;
  std::optional<std::string> device_key;  // or a problem
  bool already_present = false;
  std::optional<DeviceProblem> problem;
  bool operator==(const DeviceSendOutcome&) const = default;
};

struct DeviceDeleteFailure {
  std::string device_key;
  DeviceProblem problem;
  bool operator==(const DeviceDeleteFailure&) const = default;
};

struct DeviceMarkReadOutcome {
  bool written_to_device = false;
  std::string message;
  bool operator==(const DeviceMarkReadOutcome&) const = default;
};

struct DevicePullFailure {
  std::string device_key, title, message;
  bool operator==(const DevicePullFailure&) const = default;
};
struct DevicePullReport {
  enum class End { complete, disconnected, stopped };
  std::vector<core::Id> added;
  // Of these four, summary() tells only not_in_library, and that just when it has nothing else to
  // say.
  std::uint32_t added_protected = 0, matched = 0, not_in_library = 0, auto_changes = 0;
  std::vector<DevicePullFailure> failed;
  // Starts as `complete` because that is the first enumerator; put another first and a new report
  // counts as interrupted.
  End end{};
  std::string stop_reason;  // of `stopped`

  bool is_interrupted() const { return end != End::complete; }
  bool operator==(const DevicePullReport&) const = default;
};
std::string summary(const DevicePullReport& report, std::string_view device_name);  // empty: nothing to tell

struct HighlightCaptureReport {
  // `skipped` doesn't appear in summary(); `unmatched` and `hidden` do only above 0.
  std::uint32_t added = 0, updated = 0, unchanged = 0, unmatched = 0, hidden = 0, skipped = 0;
  std::uint32_t unreadable = 0;  // when there was nothing that could be read
  bool operator==(const HighlightCaptureReport&) const = default;
};
std::string summary(const HighlightCaptureReport& report);

}  // namespace model
