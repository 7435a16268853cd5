/*
 * Builds the errors that end the reading of a calibre library, each pairing a kind that code can
 * test with a text for the user. The first three kinds count as invalid input; a failed copy
 * counts as internal and can carry a cause.
 */
#include "core/calibre/error.h"

namespace calibre {

using core::ErrorCategory;

CalibreError::CalibreError(Kind kind, ErrorCategory category, std::string text, core::Cause cause)
    : Failure({category, std::move(text), {}, cause}), kind(kind) {}

CalibreError CalibreError::not_a_library(std::string_view path) {
  return {Kind::not_a_library, ErrorCategory::invalid_input,
          std::string(path) + " is not a calibre library (it has no metadata.db)"};
}

CalibreError CalibreError::too_old(std::int64_t schema) {
  return {Kind::too_old, ErrorCategory::invalid_input,
          "this calibre library is too old to read (schema " + std::to_string(schema) +
              "); open it once in a current calibre, then try again"};
}

CalibreError CalibreError::unreadable(std::string_view why) {
  return {Kind::unreadable, ErrorCategory::invalid_input,
          "calibre's database can't be read right now (" + std::string(why) +
              "); open the library in calibre once, then try again"};
}

// The cause goes along beside the text, so that callers need not search the words for it.
CalibreError CalibreError::copy_failed(std::string_view why, core::Cause cause) {
  return {Kind::copy_failed, ErrorCategory::internal, "couldn't copy calibre's database: " + std::string(why), cause};
}

}  // namespace calibre
