/*
 * Builds the errors of a conversion: each factory pairs a kind with a fixed opening and adds the
 * caller's detail, all through one private constructor that files them as invalid input.
 */
#include "core/convert/error.h"

namespace convert {

ConvertError::ConvertError(Kind kind, std::string_view front, std::string_view detail)
    : Failure(core::ErrorCategory::invalid_input, std::string(front).append(detail)), kind(kind) {}

ConvertError ConvertError::unsupported(const model::BookFormat& from, const model::BookFormat& to) {
  return {Kind::unsupported, "conversion ",
          std::string(from.word()).append(" → ").append(to.word()).append(" is not supported")};
}
ConvertError ConvertError::malformed(std::string_view detail) {
  return {Kind::malformed, "input is malformed: ", detail};
}
ConvertError ConvertError::is_protected(std::string_view reason) {
  return {Kind::is_protected, "input is DRM-protected: ", reason};
}
ConvertError ConvertError::limit(std::string_view what) { return {Kind::limit, "input exceeds safety limit: ", what}; }
ConvertError ConvertError::unsupported_content(std::string_view detail) {
  return {Kind::unsupported_content, "unsupported content: ", detail};
}

// Limit and DRM errors pass on only their label, since limit() and is_protected() add an opening
// of their own. Other kinds count as malformed, with the full message.
ConvertError ConvertError::from(const formats::FormatError& error) {
  using Format = formats::FormatError::Kind;
  if (error.kind == Format::limit_exceeded) return limit(error.label);
  if (error.kind == Format::drm) return is_protected(error.label);
  return malformed(error.what());
}

}  // namespace convert
