/*
 * Builds the errors of the core and turns them into text. Exceptions end in `to_error`, which
 * reduces whatever was thrown to a CoreError with a category and a cause. `readable` then prefers
 * the fixed sentence for that cause and falls back to the error's own message, so a new cause
 * needs either a sentence in `words` or a message fit for readers.
 */
#include "core/base/error.h"

#include <cerrno>
#include <system_error>

#include "core/base/system_text.h"

namespace core {

static const char* words(Cause cause) {
  switch (cause) {
    using enum Cause;
    // These two have no fixed sentence: the null pointer below sends `readable` to the message.
    case in_message:
    case cancelled: break;
    case profile_required: return "Create your reader profile first.";
    case unreachable: return "Can't reach Quarrendel. Check your connection and try again.";
    case unreadable_answer:
      return "The answer of Quarrendel's service can't be read. Check your connection, or look for an update.";
    case too_many_requests: return "Too many requests at once. Try again in a moment.";
    case service_away:
    case service_fault: return "Quarrendel's service has a problem. Try again in a few minutes.";
    case not_accepted: return "Quarrendel's service didn't accept this. Try again, or look for an update.";
    case wrong_clock:
      return "This computer's clock is wrong, so Quarrendel can't connect. Set the right time, then try again.";
    case disk_full: return "This computer's disk is full. Make some room on it and try again.";
    case conversion_failed: return "Couldn't convert the book for the reader. Its file may be damaged.";
    case not_on_reader: return "It isn't on the reader any more.";
  }
  return nullptr;
}

std::string readable(const CoreError& error) {
  if (const char* const told = words(error.cause)) return told;
  std::string text = error.message;
  // "Book refused: " becomes "Book refused."
  if (text.ends_with(": ")) text.replace(text.size() - 2, 2, ".");  // the service has sent no details
  return text;
}

// A full disk and a used-up quota count as the same cause.
Cause cause_of(int code) { return code == ENOSPC || code == EDQUOT ? Cause::disk_full : Cause::in_message; }

CoreError CoreError::cancelled() { return {ErrorCategory::internal, "Cancelled", {}, Cause::cancelled}; }

CoreError CoreError::profile_required() {
  return {ErrorCategory::conflict, words(Cause::profile_required), {}, Cause::profile_required};
}

CoreError CoreError::invalid(std::vector<FieldIssue> issues) {
  CoreError error{ErrorCategory::invalid_input, {}, std::move(issues)};
  // Goes over the error's own list, since the parameter has been moved from. Two issues give
  // "title: too long; year: missing".
  for (const FieldIssue& issue : error.issues) {
    if (&issue != &error.issues.front()) error.message += "; ";
    error.message += issue.field + ": " + issue.message;
  }
  return error;
}

Failure::Failure(CoreError error, std::string text) : error_(std::move(error)), text_(std::move(text)) {
  // Text given by the caller wins. Otherwise the issues' messages are joined by blanks, and
  // without issues the error's message serves.
  if (!text_.empty()) return;
  // The log and sentences that quote it have no use for the names of fields.
  for (const FieldIssue& issue : error_.issues) (text_ += text_.empty() ? "" : " ") += issue.message;
  if (text_.empty()) text_ = error_.message;
}

CoreError to_error(std::exception_ptr thrown) noexcept {
  try {
    // Rethrowing is how the type is found. The handlers are tried in order, so the derived types
    // must stay before std::exception, or they would lose their cause and category.
    std::rethrow_exception(thrown);
  } catch (const Cancelled&) { return CoreError::cancelled(); } catch (const Failure& failure) {
    return failure.error();
  } catch (const std::system_error& other) {
    const int code = other.code().value();
    std::string text = other.what();
    const std::string translated = other.code().message();
    // Swaps just the part of what() that the library took from the error code, and keeps the
    // context around it. If that part isn't found, the text stays as it is.
    if (const std::size_t at = text.find(translated); at != text.npos)
      text.replace(at, translated.size(), system_text(code));
    return {ErrorCategory::internal, std::move(text), {}, cause_of(code)};
  } catch (const std::exception& other) { return {ErrorCategory::internal, other.what()}; } catch (...) {
    return {ErrorCategory::internal, "unknown error"};
  }
}

}  // namespace core
