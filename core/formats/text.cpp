/*
 * Converts book text between encodings, and cleans, splits and parses it. The functions share no
 * state. The decoders put U+FFFD in place of what they cannot map instead of failing; a caller
 * that must know of bad UTF-8 asks `first_utf8_fault`, and `decode_utf16` reports damage through a
 * pointer that may be null.
 */
#include "core/formats/text.h"

#include <unicode/utf16.h>
#include <unicode/utf8.h>

#include <cmath>

#include "core/base/ascii.h"
#include "core/base/text.h"

namespace formats {
namespace {

// Indexed by the byte less 0x80, so 0x93 finds U+201C. Bytes without a character hold U+FFFD.
constexpr char16_t cp1252[] = {  // 0x80 to 0x9F
    0x20AC, 0xFFFD, 0x201A, 0x0192, 0x201E, 0x2026, 0x2020, 0x2021, 0x02C6, 0x2030, 0x0160,
    0x2039, 0x0152, 0xFFFD, 0x017D, 0xFFFD, 0xFFFD, 0x2018, 0x2019, 0x201C, 0x201D, 0x2022,
    0x2013, 0x2014, 0x02DC, 0x2122, 0x0161, 0x203A, 0x0153, 0xFFFD, 0x017E, 0x0178};

constexpr std::u16string_view cp437 =  // 0x80 to 0xFF
    u"ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜ¢£¥₧ƒáíóúñÑªº¿⌐¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀"
    u"αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00A0";
// `decode_cp437` looks up every byte from 0x80 without a bounds check, so the table must have all
// 128 entries.
static_assert(cp437.size() == 128);

// Carriage returns go too, so a CR LF pair becomes a single newline.
bool is_removed(char32_t c) { return (c < 0x20 && c != '\t' && c != '\n') || (c >= 0x7F && c <= 0x9F); }

}  // namespace

std::optional<std::string> clean_text(std::string_view text) {
  std::string kept;
  kept.reserve(text.size());
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t start = at;
    // `next_character` has moved `at` past the character, so the original bytes between are copied
    // without encoding them again.
    if (!is_removed(core::next_character(text, at))) kept += text.substr(start, at - start);
  }
  const std::string_view trimmed = core::trim(kept);
  if (trimmed.empty()) return {};
  return std::string(trimmed);
}

std::vector<std::string> split_clean(std::string_view text, std::string_view separators) {
  std::vector<std::string> pieces;
  // Runs once more when `begin` equals the size, for the piece after a last separator. Empty
  // pieces are dropped: "a;;b" split at ";" gives "a" and "b".
  for (std::size_t begin = 0; begin <= text.size();) {
    const std::size_t end = std::min(text.find_first_of(separators, begin), text.size());
    if (auto piece = clean_text(text.substr(begin, end - begin))) pieces.push_back(std::move(*piece));
    begin = end + 1;
  }
  return pieces;
}

std::optional<double> parse_number(std::string_view text) {
  const auto number = core::read_number<double>(core::without_plus(core::trim(text)));
  // Infinity and NaN can be read as a double but are no usable number here.
  return number && std::isfinite(*number) ? number : std::nullopt;
}
std::optional<std::uint64_t> parse_count(std::string_view text) {
  return core::read_number<std::uint64_t>(core::without_plus(core::trim(text)));
}

std::string decode_utf8(ByteView bytes) {
  const std::string_view text = bytes.text();
  std::string decoded;
  decoded.reserve(text.size());
  std::size_t sound = 0;  // where the stretch that is copied as it is begins
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t start = at;
    UChar32 c;
    U8_NEXT(text.data(), at, text.size(), c);
    // ICU gives a negative value for an ill-formed sequence and moves past it. Sound characters
    // are only skipped here and copied later as one stretch: for "ab", 0xFF, "cd" that is "ab",
    // the replacement, then "cd".
    if (c >= 0) continue;
    decoded += text.substr(sound, start - sound);
    decoded += "\uFFFD";
    sound = at;
  }
  return decoded += text.substr(sound);
}

std::string decode_cp1252(ByteView bytes) {
  std::string decoded;
  decoded.reserve(bytes.size());
  // From 0xA0 up, and below 0x80, the byte is already the code point.
  for (const unsigned char c : bytes.text()) core::append(decoded, c >= 0x80 && c < 0xA0 ? cp1252[c - 0x80] : c);
  return decoded;
}

std::string decode_cp437(ByteView bytes) {
  std::string decoded;
  for (const unsigned char c : bytes.text()) core::append(decoded, c < 0x80 ? c : cp437[c - 0x80]);
  return decoded;
}

std::string decode_utf16(ByteView bytes, bool big_endian, bool* damaged) {
  std::string decoded;
  decoded.reserve(bytes.size() / 2);
  const auto unit = [&](std::uint64_t at) { return big_endian ? bytes.u16be(at) : bytes.u16le(at); };
  bool fault = false;
  // Ends when no full unit is left, so a single odd byte at the end is not decoded.
  for (std::uint64_t at = 0; const auto first = unit(at); at += 2) {
    char32_t c = *first;
    if (U16_IS_SURROGATE(c)) {
      const auto second = unit(at + 2);
      if (U16_IS_SURROGATE_LEAD(c) && second && U16_IS_TRAIL(*second)) {
        c = U16_GET_SUPPLEMENTARY(c, *second);
        at += 2;
      } else {
        // Only the lone surrogate is replaced. `at` does not skip the unit after it, which is
        // decoded in its own right.
        c = 0xFFFD;
        fault = true;
      }
    }
    core::append(decoded, c);
  }
  if (damaged) *damaged = fault;
  return decoded;
}

std::u16string encode_utf16(std::string_view text) {
  std::u16string units;
  for (std::size_t at = 0; at < text.size();) {
    const char32_t c = core::next_character(text, at);
    // Characters beyond U+FFFF take two units, lead first: U+1F600 becomes D83D DE00.
    if (!U_IS_BMP(c)) units += U16_LEAD(c);
    units += U_IS_BMP(c) ? static_cast<char16_t>(c) : U16_TRAIL(c);
  }
  return units;
}

std::optional<std::uint64_t> first_utf8_fault(ByteView bytes) {
  const std::string_view text = bytes.text();
  for (std::size_t at = 0; at < text.size();) {
    const std::size_t start = at;
    UChar32 c;
    U8_NEXT(text.data(), at, text.size(), c);
    if (c < 0) return start;
  }
  return {};
}

}  // namespace formats
