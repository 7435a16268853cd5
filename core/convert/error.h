#pragma once
#include <string>
#include <string_view>

#include "core/base/error.h"
#include "core/formats/error.h"
#include "core/model/library/format.h"

namespace convert {

// Why a book was not converted or opened. People see one message a kind, so choose it with care.
class ConvertError : public core::Failure {
 public:
  enum class Kind { unsupported, malformed, is_protected, limit, unsupported_content };

  static ConvertError unsupported(const model::BookFormat& from, const model::BookFormat& to);
  static ConvertError malformed(std::string_view detail);
  static ConvertError is_protected(std::string_view reason);
  static ConvertError limit(std::string_view what);
  static ConvertError unsupported_content(std::string_view detail);
  static ConvertError from(const formats::FormatError& error);

  const Kind kind;

 private:
  ConvertError(Kind kind, std::string_view front, std::string_view detail);
};

}  // namespace convert
