/*
 * Gives the calibre reader one exception type, made through four named functions since the
 * constructor is private. Callers catch it as core::Failure or tell the cases apart by `kind`,
 * which is const.
 */
#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "core/base/error.h"

namespace calibre {

class CalibreError : public core::Failure {
 public:
  enum class Kind { not_a_library, too_old, unreadable, copy_failed };

  static CalibreError not_a_library(std::string_view path);
  static CalibreError too_old(std::int64_t schema);
  static CalibreError unreadable(std::string_view why);
  static CalibreError copy_failed(std::string_view why, core::Cause cause = core::Cause::in_message);

  const Kind kind;

 private:
  CalibreError(Kind kind, core::ErrorCategory category, std::string text, core::Cause cause = core::Cause::in_message);
};

}  // namespace calibre
