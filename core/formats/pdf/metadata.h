#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <utility>

#include "core/formats/bytes.h"
#include "core/formats/cover.h"
#include "core/model/book.h"

namespace formats::pdf {

struct Details {
  std::string version;
  std::optional<std::string> creator, producer, created, modified;
  std::optional<std::uint32_t> page_count;
  bool encrypted = false, has_xmp = false;
};

std::pair<model::BookMetadata, Details> read(ByteView file);
std::optional<CoverImage> extract_cover(ByteView file);

}  // namespace formats::pdf
