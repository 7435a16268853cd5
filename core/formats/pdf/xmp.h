#pragma once
#include <optional>
#include <string>
#include <vector>

#include "core/formats/bytes.h"
#include "core/model/library/book.h"

namespace formats::pdf {

struct XmpSummary {
  std::optional<std::string> title, description, keywords, creator_tool, producer, language, publisher, date;
  std::vector<std::string> creators, subjects;
  std::vector<model::Identifier> identifiers;
};

// What an XMP packet says about its book. Throws FormatError when it is no sound XML.
XmpSummary read_xmp(ByteView packet);

}  // namespace formats::pdf
