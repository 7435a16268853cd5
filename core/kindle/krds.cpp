/*
 * Reads the tagged binary sidecars that a Kindle keeps for a book, and works out their names.
 * `Parser` goes through the bytes once and gathers the outermost objects by name. `parse_reader`
 * and `parse_metrics` then pick the few they need, with a place as a `Position` whose text is read
 * as an offset or a page only on request. The naming functions at the end stand apart from the
 * parsing.
 */
#include "core/kindle/krds.h"

#include <bit>
#include <cmath>
#include <map>
#include <ranges>

#include "core/base/ascii.h"
#include "core/base/digest.h"
#include "core/base/log.h"
#include "core/base/text.h"
#include "core/devices/volume/files.h"
#include "core/formats/text.h"
#include "core/kindle/model.h"

namespace kindle::krds {
namespace {

// These are the bytes in the file, counted up from 0: `utf` is 3, 8 is skipped, and `end` is 0xFF.
// A name put in between would shift those after it.
enum Tag : std::uint8_t { boolean, integer, whole, utf, real, small, single, byte, character = 9, begin = 0xFE, end };

// Of an object's own values, the first of each kind that could be of use.
struct Object {
  std::optional<std::string> text;
  std::optional<std::int64_t> whole;
  std::optional<double> real;

  std::optional<Position> position() const {
    // An empty optional compares as less than 0, so a missing number and one that isn't positive
    // both give none.
    return text ? std::optional(Position{*text, whole > 0 ? whole : std::nullopt}) : std::nullopt;
  }
};
using Objects = std::map<std::string, Object>;  // a later one replaces an earlier one of its name

// A type of its own, so that `parse` can forgive this error alone; a truncated file still fails.
struct UnknownTag : KrdsError {
  explicit UnknownTag(std::uint8_t tag) : KrdsError("unsupported value tag 0x" + core::hex({&tag, 1})) {}
};

class Parser {
 public:
  explicit Parser(std::string_view bytes) : bytes_(bytes) {}

  Objects parse() {
    constexpr std::string_view signature("\0\0\0\0\0\x1A\xB1\x26", 8);
    check_size(bytes_.size());
    if (!bytes_.starts_with(signature)) throw KrdsError("not a KRDS file");
    take(signature.size());
    header_number();
    // The number of outermost tokens that should follow. The one before it is read only to get
    // past it.
    const std::int64_t promised = header_number();

    Objects objects;
    std::int64_t tokens = 0;
    // Objects, loose values and a stray `end` each count as one token. More than promised are
    // accepted; fewer mean that the file was cut off between two tokens.
    for (; at_ < bytes_.size(); ++tokens) {
      const std::size_t start = at_;
      try {
        Object values;
        if (const std::uint8_t tag = number(1); tag == begin) {
          const std::string name = object(values, 1);
          // Stored only once its `end` was read, so an object broken by an unknown tag is not
          // among those kept.
          if (!name.empty()) objects[name] = std::move(values);
        } else if (tag != end) {
          value(tag, values);
        }
      } catch (const UnknownTag&) {
        // The length of an unknown value isn't known, so nothing after it can be found. What came
        // before is kept, without the count being checked; with nothing before it, the file fails.
        if (objects.empty()) throw;
        core::log(core::Level::debug, "qvl_kindle::krds", "krds: unknown tag; keeping earlier objects",
                  {{"at", start}});
        return objects;
      }
    }
    if (tokens < promised) throw KrdsError("truncated sidecar");
    return objects;
  }

 private:
  std::string_view take(std::size_t count) {
    // Every read goes through here. `at_` is never beyond the end, so the subtraction can't wrap,
    // while a sum of `at_` and `count` would need care.
    if (bytes_.size() - at_ < count) throw KrdsError("truncated sidecar");
    return bytes_.substr(std::exchange(at_, at_ + count), count);
  }

  std::uint64_t number(std::size_t width) {
    std::uint64_t bits = 0;
    // Big-endian: the bytes 01 02 give 258. Without the cast, a char above 0x7F could be negative
    // and set all the higher bits.
    for (const char c : take(width)) bits = bits << 8 | static_cast<std::uint8_t>(c);
    return bits;
  }

  std::int64_t header_number() {
    switch (number(1)) {
      // The cast to the signed type of the same width restores the sign: FF FF as a `small` is -1,
      // not 65535.
      case integer: return static_cast<std::int32_t>(number(4));
      case whole: return static_cast<std::int64_t>(number(8));
      case small: return static_cast<std::int16_t>(number(2));
      case byte: return static_cast<std::int8_t>(number(1));
      default: throw KrdsError("not a KRDS file");
    }
  }

  std::string text() { return number(1) != 0 ? "" : formats::decode_utf8(take(number(2))); }  // empty for null

  // Each case must consume the full width of its value, even one that isn't kept, or the next tag
  // would be read from the wrong place.
  void value(std::uint8_t tag, Object& to) {
    constexpr std::size_t longest_position = 4096;  // with the tags around it, which an old book's place describes
    switch (tag) {
      case utf:
        if (std::string read = text(); !to.text && !read.empty() && read.size() <= longest_position)
          to.text = std::move(read);
        break;
      // The argument of value_or is evaluated even when there is a number already, so the eight
      // bytes are always passed.
      case whole: to.whole = to.whole.value_or(static_cast<std::int64_t>(number(8))); break;
      case real:
        if (const auto read = std::bit_cast<double>(number(8)); !to.real && std::isfinite(read)) to.real = read;
        break;
      case boolean:
      case byte: take(1); break;
      case small:
      case character: take(2); break;
      case integer:
      case single: take(4); break;
      default: throw UnknownTag(tag);
    }
  }

  // Gives its name.
  std::string object(Object& values, int depth) {
    constexpr int deepest = 16;
    // The name may have its tag in front or begin at once with the null flag.
    if (at_ < bytes_.size() && bytes_[at_] == utf) ++at_;
    std::string name = text();
    if (depth > deepest) throw KrdsError("objects nested too deeply");
    // An inner object is read into `inner` and dropped, so its values don't mix with those of the
    // outer one. The outermost has depth 1, so 16 levels pass and a 17th fails. A missing `end`
    // runs into the end of the bytes and throws.
    for (std::uint8_t tag = 0; (tag = number(1)) != end;) {
      if (Object inner; tag == begin)
        object(inner, depth + 1);
      else
        value(tag, values);
    }
    return name;
  }

  // Only a view: the bytes must outlive the parser. The objects it returns own their strings.
  const std::string_view bytes_;
  std::size_t at_ = 0;
};

}  // namespace

void check_size(std::uint64_t size) {
  if (size > largest)
    throw KrdsError("sidecar is larger than " + std::to_string(largest) + " bytes (" + std::to_string(size) + ")");
}

// The first piece between colons that is a number: "AbCd:1234" gives 1234. None where no piece is
// one.
std::optional<std::uint64_t> Position::offset() const {
  for (const auto piece : std::views::split(std::string_view(text), ':'))
    if (const auto number = core::read_number<std::uint64_t>(core::trim({piece.begin(), piece.end()}))) return number;
  return {};
}

std::optional<std::uint32_t> Position::pdf_page() const {
  constexpr std::string_view blanks = " \t\n\f\r";
  // Leading blanks are skipped and the next blank ends the number, so " 12 0" gives 12. std::min
  // keeps substr from throwing on a text of blanks only.
  const std::string_view rest = std::string_view(text).substr(std::min(text.find_first_not_of(blanks), text.size()));
  return core::read_number<std::uint32_t>(core::without_plus(rest.substr(0, rest.find_first_of(blanks))));
}

ReaderData parse_reader(std::string_view bytes) {
  Objects objects = Parser(bytes).parse();
  // The number beside this place is dropped, so only its text is passed on. Here and below, []
  // makes an empty object for a name that the file lacks, which gives no position.
  objects["erl"].whole.reset();
  return {objects["lpr"].position(), objects["fpr"].position(), objects["updated_lpr"].position(),
          objects["sync_lpr"].position(), objects["erl"].position()};
}

MetricsData parse_metrics(std::string_view bytes) {
  Objects objects = Parser(bytes).parse();
  return {objects["timer.model"].real, objects["book.info.store"].real, objects["lpr"].position(),
          objects["fpr"].position()};
}

std::vector<SidecarNames> sidecar_names(std::string_view file_name) {
  using enum model::PositionUnit;
  const std::string stem(devices::stem_of(file_name)), extension = extension_of(file_name);
  const SidecarNames azw3{stem + ".azw3r", stem + ".azw3f", text_offset}, kfx{stem + ".yjr", stem + ".yjf", opaque},
      mobi{stem + ".mbp1", stem + ".mbs", location}, pdf{stem + ".pds", stem + ".pdt", page};
  if (extension == "azw3") return {azw3};
  if (extension == "kfx") return {kfx};
  // This extension alone doesn't tell which set of names is used, so all three are given, KFX
  // first.
  if (extension == "azw") return {kfx, azw3, mobi};
  if (extension == "mobi" || extension == "prc") return {mobi};
  if (extension == "pdf") return {pdf};
  return {};
}

// For "Emma.azw3r" it accepts "Emma", 32 hex digits and ".azw3r": of 42 characters the extension
// takes 6 and the digits 32, so they begin at 4. Case doesn't matter.
bool is_hashed_variant(std::string_view expected, std::string_view candidate) {
  constexpr std::size_t digits = 32;
  const std::size_t dot = expected.rfind('.');
  // The length test also keeps `hash` from wrapping below zero.
  if (dot == expected.npos || candidate.size() < digits + expected.size() - dot) return false;
  // Each piece is lowered by itself: a final sigma would be another letter before the digits.
  const std::size_t hash = candidate.size() - (expected.size() - dot) - digits;
  return core::lower(candidate.substr(0, hash)) == core::lower(expected.substr(0, dot)) &&
         core::is_same_ascii(candidate.substr(hash + digits), expected.substr(dot)) &&
         candidate.substr(hash, digits).find_first_not_of("0123456789abcdefABCDEF") == candidate.npos;
}

}  // namespace kindle::krds
