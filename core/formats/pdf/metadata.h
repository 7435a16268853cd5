#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

#include "core/formats/bytes.h"
#include "core/formats/cover.h"
#include "core/model/library/book.h"

namespace formats::pdf {

struct Details {
  std::string version;
  std::optional<std::string> creator, producer, created, modified;
  std::optional<std::uint32_t> page_count;
  bool encrypted = false, has_xmp = false;
};

std::pair<model::BookMetadata, Details> read(ByteView file);

// The largest JPEG picture of the first page, unless it is a logo.
std::optional<CoverImage> extract_cover(ByteView file);

std::string decode_text(ByteView string);                      // a text as PDF encodes it
std::optional<std::string> parse_date(std::string_view date);  // "D:20230315093000+01'00'" in ISO 8601

}  // namespace formats::pdf
