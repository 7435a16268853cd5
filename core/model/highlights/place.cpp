/*
 * Reads and writes the place of a highlight as JSON and turns it into a label such as "Page
 * 12–15". A Position holds a number or a text, and place_label() picks the wording by scheme. For
 * a place in the reader the start is itself JSON, which is decoded as a Locator.
 */
#include "core/model/highlights/place.h"

#include <algorithm>

#include "core/base/words.h"
#include "core/json/codec.h"
#include "core/json/reader.h"
#include "core/json/writer.h"

namespace model {

bool json_read(json::Reader& reader, Position& to) {
  // The type of the next value picks the alternative, so "12" in quotes stays text and 12 becomes
  // a double; other types end in the failure below.
  switch (reader.next()) {
    case json::Reader::Next::number: {
      json::Number number;
      if (!reader.number(number, "a number")) return false;
      to.emplace<double>(number.real);
      return true;
    }
    case json::Reader::Next::text: {
      std::string_view text;
      if (!reader.text(text)) return false;
      to.emplace<std::string>(text);
      return true;
    }
    case json::Reader::Next::null:
    case json::Reader::Next::boolean:
    case json::Reader::Next::list:
    case json::Reader::Next::object:
    case json::Reader::Next::nothing: break;
  }
  return reader.fail("data did not match any variant of untagged enum Position");
}

void json_write(json::Writer& writer, const Position& from) {
  if (const auto* number = std::get_if<double>(&from)) return writer.real(*number);
  writer.text(std::get<std::string>(from));
}

JSON_RECORD(Location, F(scheme), F(start), F(end), F(page), F(chapter))
namespace {

std::string text_of(const Position& position) {
  const auto* number = std::get_if<double>(&position);
  return number ? core::number_text(*number) : std::get<std::string>(position);
}

std::string range(const Location& location) {
  // An end equal to the start is left out: 7 to 7 reads "7".
  const bool has_end = location.end && !(*location.end == location.start);
  std::string text = text_of(location.start) + (has_end ? "-" + text_of(*location.end) : "");
  // Hyphens within text positions change too. The dash put in has no '-' byte, so searching on
  // from the same spot can't find it again.
  for (std::size_t at = 0; (at = text.find('-', at)) != text.npos;) text.replace(at, 1, "–");
  return text;
}

// Of a place in the reader, which is a locator as JSON.
std::string locator_label(const Position& start) {
  const auto* text = std::get_if<std::string>(&start);
  Locator locator;
  json::Error error;
  // A number, or text that doesn't decode, gives an empty label.
  if (!text || !json::decode(*text, locator, error)) return {};
  // The page counts from 0 here, so 0 reads "Page 1". It wins over the percentage.
  if (locator.page) return "Page " + std::to_string(std::uint64_t(*locator.page) + 1);
  // Kept within 0 and 1, with NaN and negatives as 0. The fraction is cut below, so 0.426 gives
  // "42%".
  const double total = locator.total > 0 ? std::min(locator.total, 1.0) : 0;
  return std::to_string(static_cast<int>(total * 100)) + "%";
}

}  // namespace

std::string place_label(const Location& location) {
  const std::string& scheme = location.scheme;
  if (scheme == "kvz_locator") return locator_label(location.start);
  if (scheme == "page") return "Page " + range(location);
  if (scheme == "percent") return range(location) + "%";
  if (scheme == "kindle_location") return "Location " + range(location);
  // For any other scheme a known page wins over the bare range.
  return location.page ? "Page " + text_of(*location.page) : range(location);
}

JSON_RECORD(ReviewState, F(due), F(interval_days), F(ease), F(reps), F(retired, omit))
JSON_RECORD(TextQuote, F(before, omit), F(highlight, omit), F(after, omit))
JSON_RECORD(Locator, F(href), F(spine), F(prog, dflt), F(total, dflt), F(page), F(pages), F(text), F(at_end, omit),
            F(device))

}  // namespace model
