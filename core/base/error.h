#pragma once
#include <exception>
#include <expected>
#include <string>
#include <vector>

namespace core {

// The order is shared with the service's answers.
enum class ErrorCategory {
  unauthenticated,
  forbidden,
  not_found,
  invalid_input,
  conflict,
  rate_limited,
  quota_exceeded,
  internal,
  unavailable
};

// Why something failed, for what readers are told in words of its own (`readable`) or the program goes on by.
enum class Cause {
  in_message,  // which is for readers, too
  cancelled,
  profile_required,
  unreachable,
  unreadable_answer,
  too_many_requests,
  service_away,  // a gateway answers in its place
  service_fault,
  not_accepted,  // by the service, which gives no reason
  wrong_clock,
  disk_full,
  conversion_failed,
  not_on_reader
};

struct FieldIssue {
  std::string field, message;
  bool operator==(const FieldIssue&) const = default;
};

// The only error that a model or a view ever sees.
struct CoreError {
  ErrorCategory category = ErrorCategory::internal;
  std::string message;  // for the log; readers get `readable`
  std::vector<FieldIssue> issues;
  Cause cause = Cause::in_message;

  bool is_cancelled() const { return cause == Cause::cancelled; }
  bool is_profile_required() const { return cause == Cause::profile_required; }
  bool is_refusal() const { return category == ErrorCategory::forbidden || category == ErrorCategory::not_found; }
  bool operator==(const CoreError&) const = default;

  static CoreError cancelled();
  static CoreError profile_required();
  static CoreError invalid(std::vector<FieldIssue> issues);
};

std::string readable(const CoreError&);  // what readers are told, also within a sentence that goes on with it
Cause cause_of(int code);                // of an errno

template <class T>
using Result = std::expected<T, CoreError>;

// What components of the core throw. Each derives its own type, and fixes category, message and cause where it is made.
class Failure : public std::exception {
 public:
  // `text` is what the log shows; without one, the message.
  explicit Failure(CoreError error, std::string text = {});
  Failure(ErrorCategory category, std::string message) : Failure(CoreError{category, std::move(message)}) {}

  const CoreError& error() const { return error_; }
  const char* what() const noexcept override { return text_.c_str(); }

 private:
  CoreError error_;
  std::string text_;
};

// An operation was asked to stop. Never swallowed on its way to the caller.
struct Cancelled : std::exception {
  const char* what() const noexcept override { return "cancelled"; }
};

CoreError to_error(std::exception_ptr) noexcept;

}  // namespace core
