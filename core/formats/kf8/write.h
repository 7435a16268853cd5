#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/base/stop.h"

namespace formats::kf8 {

struct NewMetadata {
  std::string title;
  std::vector<std::string> authors, isbns, subjects;
  std::optional<std::string> publisher, description, published, rights, language, asin, contributor;
  std::optional<std::string> cde_type;  // "EBOK" when absent
  bool right_to_left = false;           // the pages run that way
  bool has_vertical_lines = false;      // from right to left
};

struct NewPart {
  std::string skeleton, fragment;
  std::uint64_t insert_offset = 0;  // where in the skeleton the fragment belongs
};

struct NewTocEntry {
  std::string label;
  std::uint64_t part = 0, offset = 0;  // in the part's fragment
  std::uint32_t level = 0;
};

struct NewBook {
  NewMetadata metadata;
  std::vector<NewPart> parts;
  std::vector<std::string> flows;                 // style sheets and drawings
  std::vector<std::string> resources;             // images
  std::optional<std::uint64_t> cover, thumbnail;  // indices in `resources`
  std::vector<NewTocEntry> toc;
  std::uint32_t unique_id = 0;
};

std::string write(const NewBook& book, const core::Stop& stop);

}  // namespace formats::kf8
