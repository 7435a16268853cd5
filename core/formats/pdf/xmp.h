#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/book.h"

namespace formats::pdf {

struct XmpSummary {
  std::optional<std::string> title, description, keywords, creator_tool, producer, language, publisher, date;
  std::vector<std::string> creators, subjects;
  std::vector<model::Identifier> identifiers;
};

XmpSummary read_xmp(std::string_view packet);

}  // namespace formats::pdf
