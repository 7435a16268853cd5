/*
 * Builds DeviceProblem values from device failures and library errors, and turns them into text or
 * a CoreError. The message should hold just what the headline leaves out, so device_problem()
 * strips known repetitions first and problem_text() can then put headline and message side by
 * side. to_error() goes through problem_text() for all kinds but a cancellation.
 */
#include "core/model/devices/problem.h"

#include <algorithm>
#include <utility>

namespace model {

using core::ErrorCategory;

DeviceProblem device_problem(DeviceProblemKind kind, std::string message, core::Cause cause) {
  constexpr std::string_view repetitions[] = {
      "device disconnected",
      "not enough free space",
      "access to the device was denied",
      "unlock your device and tap Allow",
      "access to the device folder needs your permission",
      "the device database changed while we were working; close other apps and retry"};
  // Only a message that equals a phrase in full is dropped; one that adds detail to it stays
  // whole.
  if (std::ranges::count(repetitions, message)) message.clear();
  constexpr std::string_view busy = "device busy: ";  // the headline says so; what follows may be advice
  // From "device busy: close the other app" just "close the other app" is kept.
  if (message.starts_with(busy)) message.erase(0, busy.size());
  return {.kind = kind, .message = std::move(message), .retryable = is_retryable(kind), .cause = cause};
}

DeviceProblem library_problem(const core::CoreError& error) {
  // A cancelled call counts as unavailable and so may be retried. A required profile counts as a
  // conflict, which isn't retryable.
  const ErrorCategory category = error.is_cancelled()          ? ErrorCategory::unavailable
                                 : error.is_profile_required() ? ErrorCategory::conflict
                                                               : error.category;
  return {.kind = DeviceProblemKind::book_unavailable,
          .message = error.message,
          .retryable = category == ErrorCategory::rate_limited || category == ErrorCategory::unavailable,
          .library_category = category,
          .cause = error.cause};
}

std::string_view headline(DeviceProblemKind kind) {
  switch (kind) {
    using enum DeviceProblemKind;
    case disconnected: return "The device was disconnected.";
    case busy: return "Another app is using the device.";
    case no_space: return "The device is full.";
    case format_rejected: return "The device can't read this format.";
    case device_io: return "The device didn't respond.";
    case cancelled: return "Cancelled.";
    case file_too_large: return "The file is too large for this device.";
    case unsupported: return "This device isn't supported yet.";
    case storage_missing: return "That storage isn't available.";
    case needs_unlock: return "Unlock the device and allow file access.";
    case needs_user_grant: return "Quarrendel needs permission to use this volume.";
    case access_denied: return "Access to the device was denied.";
    case device_db_changed: return "The device changed its library meanwhile. Try again.";
    case device_db_corrupt: return "The device's library database is damaged.";
    case read_only_mode: return "This device is read-only for now.";
    case book_unavailable: return "The book's file isn't available.";
  }
  // The switch has a case for each kind. A new kind needs one too, since reaching this point is
  // undefined behaviour.
  std::unreachable();
}

std::string problem_text(const DeviceProblem& problem) {
  // The space comes only with a message, so `no_space` alone ends at "The device is full."
  const std::string text = std::string(headline(problem.kind)) + (problem.message.empty() ? "" : " ") + problem.message;
  return readable(core::CoreError{.message = text, .cause = problem.cause});
}

core::CoreError to_error(const DeviceProblem& problem) {
  // Returned before any text is built, so a cancellation goes out as core's own cancelled error,
  // without a headline.
  if (problem.kind == DeviceProblemKind::cancelled) return core::CoreError::cancelled();
  return {.category = ErrorCategory::unavailable, .message = problem_text(problem)};
}

std::string held_advice(std::string_view device_name) {
  return "Another app is using the " + std::string(device_name) +
         ". Quit other file-transfer apps, then try again. If your file manager shows it, unmount it there.";
}

}  // namespace model
