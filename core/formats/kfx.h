#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <utility>

#include "core/formats/bytes.h"
#include "core/formats/cover.h"
#include "core/model/library/book.h"

namespace formats::kfx {

struct Details {
  std::optional<std::string> cde_content_type, asin, content_id;
  std::uint64_t entity_count = 0;
  std::uint16_t version = 0;
  bool drm_entities = false;
};

std::pair<model::BookMetadata, Details> read(ByteView file);
std::optional<CoverImage> extract_cover(ByteView file);  // checks the file; covers are not found in this format

}  // namespace formats::kfx
