#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <variant>

#include "core/json/record.h"

namespace json {
class Reader;
class Writer;
}  // namespace json

namespace model {

// A number or a text, as its source counts places. A text of digits stays a text.
struct Position : std::variant<double, std::string> {
  using variant::variant;
};
bool json_read(json::Reader&, Position&);
void json_write(json::Writer&, const Position&);

struct Location {
  std::string scheme;
  Position start;
  std::optional<Position> end, page;
  std::optional<std::string> chapter;
};
JSON_DECLARE(Location);
std::string place_label(const Location& location);  // "Page 12–15", "42%"; empty when it says nothing

struct ReviewState {
  std::string due;
  double interval_days = 0, ease = 0;
  std::uint32_t reps = 0;
  bool retired = false;
};
JSON_DECLARE(ReviewState);

struct TextQuote {
  std::string before, highlight, after;
};
JSON_DECLARE(TextQuote);

struct Locator {
  std::optional<std::string> href;
  std::optional<std::uint32_t> spine;
  double prog = 0, total = 0;
  std::optional<std::uint32_t> page, pages;
  std::optional<TextQuote> text;
  bool at_end = false;
  std::optional<std::string> device;
};
JSON_DECLARE(Locator);

}  // namespace model
