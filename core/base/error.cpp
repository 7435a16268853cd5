#include "core/base/error.h"

namespace core {

CoreError CoreError::cancelled() { return {ErrorCategory::internal, "Cancelled", {}, true, false}; }

CoreError CoreError::profile_required() {
  return {ErrorCategory::conflict, "Create your reader profile first.", {}, false, true};
}

CoreError CoreError::invalid(std::vector<FieldIssue> issues) {
  CoreError error{ErrorCategory::invalid_input, {}, std::move(issues)};
  for (const FieldIssue& issue : error.issues) {
    if (&issue != &error.issues.front()) error.message += "; ";
    error.message += issue.field + ": " + issue.message;
  }
  return error;
}

Failure::Failure(CoreError error, std::string text) : error_(std::move(error)), text_(std::move(text)) {
  if (!text_.empty()) return;
  // The log and sentences that quote it have no use for the names of fields.
  for (const FieldIssue& issue : error_.issues) (text_ += text_.empty() ? "" : " ") += issue.message;
  if (text_.empty()) text_ = error_.message;
}

CoreError to_error(std::exception_ptr thrown) noexcept {
  try {
    std::rethrow_exception(thrown);
  } catch (const Cancelled&) { return CoreError::cancelled(); } catch (const Failure& failure) {
    return failure.error();
  } catch (const std::exception& other) { return {ErrorCategory::internal, other.what()}; } catch (...) {
    return {ErrorCategory::internal, "unknown error"};
  }
}

}  // namespace core
