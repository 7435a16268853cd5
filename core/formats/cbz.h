/*
 * Declares what a comic yields beyond the common metadata, and the two entry points that read it.
 */
#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <utility>
#include <vector>

#include "core/formats/bytes.h"
#include "core/formats/cover.h"
#include "core/model/library/book.h"

namespace formats::cbz {

struct Contributor {
  std::string role, name;
};

struct Details {
  std::vector<Contributor> contributors;  // all but writers
  std::optional<std::string> cover_page, volume, manga, age_rating, web;
  std::uint32_t page_count = 0;
  // True when the archive has a ComicInfo.xml, even one that could not be read to its end.
  bool has_comic_info = false;
};

std::pair<model::BookMetadata, Details> read(ByteView file);
std::optional<CoverImage> extract_cover(ByteView file);

}  // namespace formats::cbz
