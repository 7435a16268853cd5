#pragma once
#include <cstdint>
#include <optional>
#include <string>

// What an opened EPUB holds. Every href is a path inside the book.
namespace model {

struct SpineEntry {  // a page, in reading order
  std::string href, media_type;
  std::uint64_t weight = 0;  // its size without compression; 0 when its file is missing
  bool is_fixed = false;     // the book has laid it out itself, as one page

  bool operator==(const SpineEntry&) const = default;
};

struct TocEntry {
  std::string label, href;
  std::optional<std::string> fragment;
  std::optional<std::uint32_t> spine;  // the first page with this href
  std::uint32_t depth = 0;

  bool operator==(const TocEntry&) const = default;
};

struct ResourceEntry {
  std::string href, media_type;

  bool operator==(const ResourceEntry&) const = default;
};

}  // namespace model
