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

struct FieldIssue {
  std::string field, message;
  bool operator==(const FieldIssue&) const = default;
};

// The only error that a model or a view ever sees.
struct CoreError {
  ErrorCategory category = ErrorCategory::internal;
  std::string message;
  std::vector<FieldIssue> issues;
  bool is_cancelled = false, is_profile_required = false;

  bool is_refusal() const { return category == ErrorCategory::forbidden || category == ErrorCategory::not_found; }
  bool operator==(const CoreError&) const = default;

  static CoreError cancelled();
  static CoreError profile_required();
  static CoreError invalid(std::vector<FieldIssue> issues);
};

template <class T>
using Result = std::expected<T, CoreError>;

// What components of the core throw. Each derives its own type and fixes category and message where it is made.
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
