#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/highlights/place.h"
#include "core/model/refs.h"

namespace model {

struct Highlight {
  Id id;
  std::optional<Id> book_id;
  std::string source, source_key;
  std::optional<std::string> source_title;
  std::vector<std::string> source_authors;
  std::string kind, text;
  std::optional<std::string> note;
  std::optional<Location> location;
  std::optional<std::string> colour, highlighted_at;
  bool favourite = false;
  std::vector<std::string> tags;
  std::optional<ReviewState> review;
  bool hidden_at_source = false, deleted = false;
};
JSON_DECLARE(Highlight);

std::string_view source_label(std::string_view source);  // "Kobo", "Added by you"
// A Kindle writes what its own clock shows, and no zone. That day stays, wherever it is read.
bool keeps_its_day(const Highlight&);

inline constexpr std::string_view highlight_colours[] = {"yellow", "green", "blue", "pink", "orange"};

}  // namespace model
