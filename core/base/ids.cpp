/*
 * Parses and makes the identifiers of the core. Each accepted spelling of an Id is reduced to the
 * hyphenated one, lowered and checked, so equal ids have equal text. New ids take 16 bytes, from
 * chance, time or a digest, and get their version stamped in by `of_version`.
 */
#include "core/base/ids.h"

#include <algorithm>
#include <array>

#include "core/base/ascii.h"

namespace core {
namespace {

constexpr std::size_t length = 36;
bool is_hyphen_place(std::size_t at) { return at == 8 || at == 13 || at == 18 || at == 23; }

bool is_lower_hex(char c) { return (c >= '0' && c <= '9') || (c >= 'a' && c <= 'f'); }

std::string with_hyphens(std::string_view digits) {
  std::string text(digits);
  // The places are those of the finished text, so they must be filled from left to right.
  for (const std::size_t at : {8, 13, 18, 23}) text.insert(at, 1, '-');
  return text;
}

}  // namespace

bool Id::is_canonical(std::string_view text) {
  if (text.size() != length) return false;
  for (std::size_t at = 0; at < length; ++at) {
    // Checks the form alone; version and variant may be anything.
    if (is_hyphen_place(at) ? text[at] != '-' : !is_lower_hex(text[at])) return false;
  }
  return true;
}

Id Id::parse_hyphenated(std::string_view text) {
  if (text.size() != length) return {};
  std::string lower = lower_ascii(text);
  return is_canonical(lower) ? Id(std::move(lower)) : Id();
}

Id Id::parse(std::string_view text) {
  if (text.starts_with("urn:uuid:")) return parse_hyphenated(text.substr(9));
  if (text.size() == length + 2 && text.front() == '{' && text.back() == '}')
    return parse_hyphenated(text.substr(1, length));
  return text.size() == 32 ? parse_hyphenated(with_hyphens(text)) : parse_hyphenated(text);
}

Id Id::of_version(const std::uint8_t* bytes, int version) {
  std::array<std::uint8_t, 16> id;
  std::copy_n(bytes, id.size(), id.begin());
  // The upper half of byte 6 is the version: for 7, 0x3C becomes 0x7C. The two top bits of byte 8
  // are the variant, so 0xFF becomes 0xBF.
  id[6] = static_cast<std::uint8_t>(version << 4 | (id[6] & 0x0F));
  id[8] = static_cast<std::uint8_t>(0x80 | (id[8] & 0x3F));
  return Id(with_hyphens(hex(id)));
}

Id Id::random() { return of_version(reinterpret_cast<const std::uint8_t*>(random_bytes(16).data()), 4); }

Id Id::at(std::uint64_t unix_ms) {
  std::string bytes = random_bytes(16);
  // Writes the low 48 bits of the time with the highest byte first, which makes text order follow
  // time. 258 ms puts 2 in byte 5, 1 in byte 4 and 0 before them.
  for (int at = 5; at >= 0; --at, unix_ms >>= 8)
    bytes[static_cast<std::size_t>(at)] = static_cast<char>(unix_ms & 0xFF);
  return of_version(reinterpret_cast<const std::uint8_t*>(bytes.data()), 7);
}

Id Id::from_digest(const Digest& digest) { return of_version(digest.data(), 8); }

BlobHash BlobHash::parse(std::string_view text) {
  BlobHash hash;
  if (text.size() == 64 && std::ranges::all_of(text, is_lower_hex)) hash.text_ = text;
  return hash;
}

}  // namespace core
