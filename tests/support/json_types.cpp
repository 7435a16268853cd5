/*
 * Makes random JSON to fit a type's description and checks that the type survives reading and
 * writing. random_value walks the json::Type recursively, with add_members gathering the keys of
 * records and tagged unions; round_trip_fault feeds the result through the reader, the writer and
 * json::Value and compares what comes out. The types to check come from a linker section in which
 * they are listed. All chance comes from the caller's generator, so the same generator state gives
 * the same text.
 */
#include "tests/support/json_types.h"

#include <algorithm>
#include <map>
#include <memory>
#include <stdexcept>
#include <vector>

#include "core/json/reader.h"
#include "core/json/value.h"
#include "core/json/writer.h"

extern "C" {
// The linker sets these marks around the section.
[[gnu::weak]] extern const json::Listed* const __start_json_types[];
// Weak, so that a program in which no type is listed still links: both marks are then null and
// listed_json_types gives an empty span.
[[gnu::weak]] extern const json::Listed* const __stop_json_types[];
}

namespace support {
namespace {

using Random = std::mt19937_64;

// Gives 0 up to limit - 1; a limit of 0 would divide by zero.
std::size_t below(std::size_t limit, Random& random) { return random() % limit; }

std::string hex_digits(std::size_t count, Random& random) {
  std::string text;
  while (text.size() < count) text += "0123456789abcdef"[below(16, random)];
  return text;
}

std::string random_text(Random& random) {
  // Chosen to need care in JSON: quotes, a backslash and control characters that must be escaped,
  // and characters of two to four bytes in UTF-8. Up to seven are strung together, or none.
  static const std::string pieces[] = {"a", "Ze", " ", "ß", "日", "😀", "\"", "\\", "\n", "\x01", "/", "0", "é"};
  std::string text;
  for (std::size_t i = below(8, random); i > 0; --i) text += pieces[below(std::size(pieces), random)];
  return text;
}

std::string in_json(std::string_view text) {
  json::Writer writer;
  writer.text(text);
  return writer.take();
}

std::string digits(std::size_t count, Random& random) {
  std::string text;
  while (text.size() < count) text += static_cast<char>('0' + below(10, random));
  return text;
}

// Types with a form of their own say only whether they take a text: the forms in use are tried until one reads.
std::string random_own(const json::Type& type, Random& random) {
  // Each attempt picks one of seven forms, so a type that takes just one of them is all but sure
  // to meet it within the thousand.
  for (int attempt = 0; attempt < 1000; ++attempt) {
    std::string text;
    switch (below(7, random)) {
      case 0:
        text = in_json(hex_digits(8, random) + "-" + hex_digits(4, random) + "-" + hex_digits(4, random) + "-" +
                       hex_digits(4, random) + "-" + hex_digits(12, random));
        break;
      case 1: text = in_json(hex_digits(64, random)); break;
      case 2: text = in_json(digits(13, random) + "-" + digits(6, random) + "-" + hex_digits(8, random)); break;
      case 3: text = in_json("w" + hex_digits(5, random)); break;
      case 4: text = std::to_string(below(1000, random)) + ".5"; break;
      case 5: text = "{\"other\":" + in_json("w" + hex_digits(5, random)) + "}"; break;
      case 6: text = in_json(random_text(random)); break;
    }
    json::Reader reader(text);
    // The reader must also be at its end, or a type that takes only the start of a text would
    // pass.
    if (type.access->takes(reader) && reader.end()) return text;
  }
  throw std::logic_error("no random text fits a type with a form of its own; add its form to random_own");
}

std::string random_integer(const json::Type& type, Random& random) {
  // A signed type of four bytes has 31 bits for the magnitude, and largest is 2147483647.
  const int bits = 8 * type.size - type.is_signed;
  const std::uint64_t largest = ~std::uint64_t{0} >> (64 - bits);
  const std::uint64_t magnitude =
      below(4, random) == 0 ? largest - below(2, random) : random() >> (64 - 1 - below(bits, random));
  // Zero gets no sign, so "-0" is not written for an integer.
  return (type.is_signed && magnitude > 0 && below(2, random) ? "-" : "") +
         std::to_string(std::min(magnitude, largest));
}

std::string random_real(Random& random) {
  static const std::string examples[] = {"0", "-0.0", "12", "12.0", "0.1", "1e16", "1.5e-7", "-3.25", "33.333333"};
  // to_string writes plain decimals with six places, so exponents and the negative zero have to
  // come from the examples.
  return below(2, random) ? examples[below(std::size(examples), random)]
                          : std::to_string(std::uniform_real_distribution<>(-1000, 1000)(random));
}

std::string joined(char open, const std::vector<std::string>& parts, char close) {
  std::string text(1, open);
  // A length above 1 means that something already follows the bracket, so the first part gets no
  // comma: "1" and "2" become "[1, 2]".
  for (const std::string& part : parts) text += (text.size() > 1 ? ", " : "") + part;
  return text + close;
}

// Declared ahead because add_members and random_value call each other.
std::string random_value(const json::Type& type, Random& random, int depth);

using Members = std::map<std::string_view, std::string>;

// The members of a record or union, with those of its flat members among them.
void add_members(Members& to, const json::Type& type, Random& random, int depth) {
  if (type.kind == json::Kind::tagged) {
    const std::size_t chosen = below(type.words.size(), random);
    // The tag lies beside the members of the chosen alternative. It goes in first, and emplace
    // keeps what is there, so a member of the same name cannot replace it.
    to.emplace(type.tag, in_json(type.words[chosen]));
    add_members(to, type.inner[chosen](), random, depth);
    return;
  }
  for (const json::Field& field : type.fields) {
    const json::Type& member = field.type();
    // These may be missing from the text, and are left out one time in three. The others must be
    // there for the record to be read.
    const bool may_be_absent =
        member.kind == json::Kind::optional || field.has(json::trait::dflt) || field.has(json::trait::omit);
    if (field.has(json::trait::flat)) {
      add_members(to, member, random, depth);
    } else if (!may_be_absent || below(3, random) > 0) {
      // Where a field has a second key, either one is used, but not both at once.
      const bool is_renamed = !field.other_key.empty() && below(2, random);
      to.emplace(is_renamed ? field.other_key : field.key, random_value(member, random, depth));
    }
  }
}

std::string random_value(const json::Type& type, Random& random, int depth) {
  constexpr int deepest = 6;  // for records that contain themselves
  std::vector<std::string> parts;
  // Beyond the deepest level the count is 0, which makes lists and maps empty and optionals null.
  // A record that contains itself through one of these therefore comes to an end.
  const std::size_t count = depth > deepest ? 0 : below(4, random);
  switch (type.kind) {
    case json::Kind::boolean: return below(2, random) ? "true" : "false";
    case json::Kind::integer: return random_integer(type, random);
    case json::Kind::real: return random_real(random);
    case json::Kind::text: return in_json(random_text(random));
    case json::Kind::any:
      // Cases 4 and 5 nest further values, so they drop out beyond the deepest level.
      switch (below(depth > deepest ? 4 : 6, random)) {
        case 0: return "null";
        case 1: return random_integer(json::TypeOf<std::int64_t>::get(), random);
        case 2: return random_real(random);
        case 3: return in_json(random_text(random));
        case 4: return random_value(json::TypeOf<std::vector<json::Value>>::get(), random, depth + 1);
        default: return random_value(json::TypeOf<std::map<std::string, json::Value>>::get(), random, depth + 1);
      }
    case json::Kind::own: return random_own(type, random);
    case json::Kind::choice: return in_json(type.words[below(type.words.size(), random)]);
    case json::Kind::optional:
      if (count == 0) return "null";
      // An optional without an inner type has a form of its own, which must be found by trying.
      return type.inner.empty() ? random_own(type, random) : random_value(type.inner[0](), random, depth);
    case json::Kind::list:
      for (std::size_t i = 0; i < count; ++i) parts.push_back(random_value(type.inner[0](), random, depth + 1));
      return joined('[', parts, ']');
    case json::Kind::map:
      for (std::size_t i = 0; i < count; ++i) {
        parts.push_back(random_value(type.inner[0](), random, depth) + ":" +
                        random_value(type.inner[1](), random, depth + 1));
      }
      return joined('{', parts, '}');
    case json::Kind::record:
      // A tuple is written by position, so every field is there, even one that could be absent
      // from an object.
      if (type.form == json::Form::tuple) {
        for (const json::Field& field : type.fields) parts.push_back(random_value(field.type(), random, depth + 1));
        return joined('[', parts, ']');
      }
      break;
    case json::Kind::tagged:
      // Without a tag key the chosen word itself is the only key, as in {"word": value}. With one,
      // the union is built below like a record.
      if (type.tag.empty()) {
        const std::size_t chosen = below(type.words.size(), random);
        return "{" + in_json(type.words[chosen]) + ":" + random_value(type.inner[chosen](), random, depth + 1) + "}";
      }
      break;
  }
  Members members;
  add_members(members, type, random, depth + 1);
  for (const auto& [key, value] : members) parts.push_back(in_json(key) + ": " + value);
  // The order of keys must not matter to the reader; a union's tag may well come after the members
  // whose type it decides.
  std::ranges::shuffle(parts, random);
  return joined('{', parts, '}');
}

}  // namespace

std::span<const json::Listed* const> listed_json_types() { return {__start_json_types, __stop_json_types}; }

std::string random_json(const json::Type& type, std::mt19937_64& random) { return random_value(type, random, 0); }

// Returns an empty string if all is well, otherwise a message that continues a sentence about the
// type.
std::string round_trip_fault(const json::Listed& listed, std::mt19937_64& random) {
  const json::Type& type = *listed.type;
  // The type is known only at run time, so objects are made and dropped through the functions
  // listed with it.
  const auto fresh = [&] { return std::unique_ptr<void, void (*)(void*)>(listed.make(), listed.drop); };
  const auto first = fresh(), again = fresh(), from_value = fresh();
  json::Error error;

  const std::string text = random_json(type, random);
  if (!json::read_whole(text, type, first.get(), error)) return "does not read " + text + ": " + error.message;
  // The random text itself is no measure for the output, as its key order, spacing and number
  // forms may differ. What was written from the first value is compared with what is written after
  // reading that back.
  const std::string written = json::write_whole(type, first.get(), false);
  if (!json::read_whole(written, type, again.get(), error))
    return "does not read back " + written + ": " + error.message;
  if (!json::equal(type, first.get(), again.get())) return "reads back another value from " + written;
  if (json::write_whole(type, again.get(), false) != written) return "is written in two ways: " + written;
  // The same value also has to survive the way through json::Value, without any text between.
  if (!json::from_value(json::to_value(type, first.get()), type, from_value.get(), error)) {
    return "does not read from the value of " + written + ": " + error.message;
  }
  if (!json::equal(type, first.get(), from_value.get())) return "reads another value from the value of " + written;
  return {};
}

}  // namespace support
