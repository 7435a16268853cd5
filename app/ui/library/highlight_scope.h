#pragma once
#include <cstdint>
#include <optional>
#include <string>

#include "core/base/ids.h"

namespace app {

// Which highlights are listed.
struct HighlightScope {
  enum Kind : std::uint8_t { all, favourites, unmatched, book, tag } kind = all;
  std::string name{};  // the book's id, or the tag
  bool operator==(const HighlightScope&) const = default;

  std::optional<core::Id> bookId() const { return kind == book ? std::optional(core::Id::parse(name)) : std::nullopt; }
};

}  // namespace app
