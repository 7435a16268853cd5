/*
 * Builds the errors of this namespace. A named factory picks the kind, puts a fixed phrase before
 * its arguments and hands the result to the one private constructor, which passes the text on to
 * the base class as invalid input.
 */
#include "core/formats/error.h"

namespace formats {
namespace {

std::string join(std::initializer_list<std::string_view> parts) {
  std::string text;
  for (const auto part : parts) text += part;
  return text;
}

}  // namespace

// The label is copied into a string of its own, so the error does not depend on how long the
// caller's view lives.
FormatError::FormatError(Kind kind, std::string_view label, std::string text)
    : Failure(core::ErrorCategory::invalid_input, std::move(text)), kind(kind), label(label) {}

FormatError FormatError::not_container(std::string_view description) {
  return {Kind::not_container, {}, join({"not a valid container: ", description})};
}
FormatError FormatError::missing_entry(std::string_view label) {
  return {Kind::missing_entry, label, join({"required entry missing: ", label})};
}
// The label stays empty, for the document's name and the message may stem from the input. They go
// into the text alone.
FormatError FormatError::xml(std::string_view document, std::string_view message) {
  return {Kind::xml, {}, join({"malformed XML in ", document, ": ", message})};
}
FormatError FormatError::truncated(std::string_view label) {
  return {Kind::truncated, label, join({"truncated input: ", label})};
}
FormatError FormatError::malformed(std::string_view label, std::string_view detail) {
  return {Kind::malformed, label, join({"malformed ", label, ": ", detail})};
}
// For example, the label "zip entry count" gives "input exceeds safety limit: zip entry count".
FormatError FormatError::limit_exceeded(std::string_view label) {
  return {Kind::limit_exceeded, label, join({"input exceeds safety limit: ", label})};
}
FormatError FormatError::drm(std::string_view label) {
  return {Kind::drm, label, join({"content is DRM-protected: ", label})};
}
FormatError FormatError::image(std::string_view description) {
  return {Kind::image, {}, join({"image error: ", description})};
}
FormatError FormatError::unsupported() { return {Kind::unsupported, {}, "unsupported format"}; }

}  // namespace formats
