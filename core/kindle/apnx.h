#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/error.h"
#include "core/formats/bytes.h"

// Page files, from which a Kindle shows page numbers: the offsets into a book's text at which its pages begin.
namespace kindle::apnx {

class ApnxError : public core::Failure {
 public:
  explicit ApnxError(std::string text) : Failure(core::ErrorCategory::invalid_input, std::move(text)) {}
};

// All fall back on `fast`, which makes a page of every 2,300 bytes.
struct PageMethod {
  enum Kind { fast, count, lines, pagebreak };
  Kind kind = fast;
  std::uint32_t pages = 0;  // of `count`
};

// Read more leniently than formats::mobi::read does, and from record 0 alone, as a Kindle does.
struct MobiFacts {
  std::string acr;  // the database's name
  std::optional<std::string> asin, cde_type;
  std::uint32_t text_length = 0;
  bool kf8 = false, utf8 = false;
};
std::optional<MobiFacts> mobi_facts(formats::ByteView book);  // its head is enough

bool applies_to(std::string_view file_name);
std::vector<std::uint32_t> offsets_for(formats::ByteView book, PageMethod method);  // throws ApnxError, as the next
std::string for_book(formats::ByteView book, PageMethod method = {});

}  // namespace kindle::apnx
