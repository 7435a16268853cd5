#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "core/base/error.h"

namespace formats {

// Why a book file could not be read or written. `label` is a fixed text that names the structure or the limit and never
// holds anything of the input.
class FormatError : public core::Failure {
 public:
  enum class Kind { not_container, missing_entry, xml, truncated, malformed, limit_exceeded, drm, image, unsupported };

  static FormatError not_container(std::string_view description);
  static FormatError missing_entry(std::string_view label);
  static FormatError xml(std::string_view document, std::string_view message);
  static FormatError truncated(std::string_view label);
  static FormatError malformed(std::string_view label, std::string_view detail);
  static FormatError limit_exceeded(std::string_view label);
  static FormatError drm(std::string_view label);
  static FormatError image(std::string_view description);
  static FormatError unsupported();

  const Kind kind;
  const std::string label;

 private:
  FormatError(Kind kind, std::string_view label, std::string text);
};

// What a file may cost, with the name that the error gives it. Write it beside its reader:
//   constexpr Limit zip_entries{"zip entry count", 50'000};
//   zip_entries.check(count);
struct Limit {
  std::string_view label;
  std::uint64_t most;  // still allowed

  void check(std::uint64_t value) const {
    if (value > most) throw FormatError::limit_exceeded(label);
  }
};

constexpr Limit input_file{"input file size", 2'147'483'648};

}  // namespace formats
