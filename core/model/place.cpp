/*
 * Reads and writes the JSON of places in a book. Most of it is lists of fields; Position is done
 * by hand because it may be a number or a text.
 */
#include "core/model/place.h"

#include "core/json/codec.h"
#include "core/json/reader.h"
#include "core/json/writer.h"

namespace model {

bool json_read(json::Reader& reader, Position& to) {
  switch (reader.next()) {
    case json::Reader::Next::number: {
      json::Number number;
      if (!reader.number(number, "a number")) return false;
      // Reached only after a successful read, so a failure leaves the old value. Whole numbers
      // become doubles too: 12 is kept as 12.0.
      to.emplace<double>(number.real);
      return true;
    }
    case json::Reader::Next::text: {
      std::string_view text;
      if (!reader.text(text)) return false;
      to.emplace<std::string>(text);
      return true;
    }
    default: return reader.fail("data did not match any variant of untagged enum Position");
  }
}

void json_write(json::Writer& writer, const Position& from) {
  // The alternative held decides the JSON type, so a text "12" stays a text on its way back.
  if (const auto* number = std::get_if<double>(&from)) return writer.real(*number);
  writer.text(std::get<std::string>(from));
}

JSON_RECORD(Location, F(scheme), F(start), F(end), F(page), F(chapter))
JSON_RECORD(ReviewState, F(due), F(interval_days), F(ease), F(reps), F(retired, omit))
JSON_RECORD(TextQuote, F(before, omit), F(highlight, omit), F(after, omit))
JSON_RECORD(Locator, F(href), F(spine), F(prog, dflt), F(total, dflt), F(page), F(pages), F(text), F(at_end, omit),
            F(device))

}  // namespace model
