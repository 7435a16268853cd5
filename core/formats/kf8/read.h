#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <vector>

#include "core/base/stop.h"
#include "core/formats/bytes.h"
#include "core/formats/kf8/links.h"
#include "core/formats/palm_db.h"

namespace formats::kf8 {

struct Part {  // one file of the book
  std::string text;
  std::vector<std::uint64_t> fragments;  // numbers of those that went into it
  std::uint64_t start = 0;               // bytes of all files before it
};

struct FragmentSpan {
  std::uint64_t position = 0;  // in flow 0
  std::uint64_t file = 0;      // index in `parts`
  std::uint64_t length = 0;
};

struct TocItem {
  std::string title;
  std::uint32_t depth = 0;
  std::optional<std::uint64_t> offset, parent;
  std::optional<Position> position;
};

struct Content {
  std::vector<Part> parts;
  std::vector<std::string> flows;  // 0 is the main text, then style sheets and the like
  std::vector<TocItem> toc;
  std::vector<std::string> resources;
  std::vector<FragmentSpan> fragments;
};

// The table of contents at a record. MOBI 7 books have the same.
std::vector<TocItem> read_toc(const mobi::PalmDb& database, std::uint64_t record, bool utf8);

Content read_content(ByteView file, std::uint64_t most_files, const core::Stop& stop);

}  // namespace formats::kf8
