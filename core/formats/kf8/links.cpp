/*
 * Writes and parses the "kindle:" links of KF8 and the base 32 numbers in them. The URI builders
 * all write their numbers with base32(), and parse_pos_fid() undoes pos_fid_uri().
 */
#include "core/formats/kf8/links.h"

#include <algorithm>

#include "core/base/ascii.h"

namespace formats::kf8 {
namespace {

constexpr std::string_view digits = "0123456789ABCDEFGHIJKLMNOPQRSTUV";
constexpr std::string_view position_link = "kindle:pos:fid:", offset_mark = ":off:";

}  // namespace

std::string base32(std::uint64_t value, std::size_t width) {
  std::string text;
  // Digits come out lowest first and are turned round at the end: 33 with width 4 goes from "11"
  // to "1100" to "0011".
  for (; value != 0; value >>= 5) text += digits[value & 31];
  if (text.size() < width) text.append(width - text.size(), '0');
  std::ranges::reverse(text);
  return text;
}

std::optional<std::uint64_t> parse_base32(std::string_view text) {
  // Twelve digits of 5 bits are 60 bits, so the value cannot overflow.
  if (text.empty() || text.size() > 12) return {};
  std::uint64_t value = 0;
  for (const char c : text) {
    const std::size_t digit = digits.find(core::upper_letter(c));
    if (digit == digits.npos) return {};
    value = value << 5 | digit;
  }
  return value;
}

std::string pos_fid_uri(Position position) {
  // Fragment 1 at offset 32 gives "kindle:pos:fid:0001:off:0000000010".
  return std::string(position_link) + base32(position.fragment, 4) + std::string(offset_mark) +
         base32(position.offset, 10);
}

std::optional<Position> parse_pos_fid(std::string_view uri) {
  if (!uri.starts_with(position_link)) return {};
  uri.remove_prefix(position_link.size());
  const std::size_t mark = uri.find(offset_mark);
  if (mark == uri.npos) return {};
  // The offset reaches to the end of the link, so anything behind its digits makes the whole link
  // invalid.
  const auto fragment = parse_base32(uri.substr(0, mark)), offset = parse_base32(uri.substr(mark + offset_mark.size()));
  if (!fragment || !offset) return {};
  return Position{*fragment, *offset};
}

std::string flow_uri(std::uint64_t index, std::string_view media_type) {
  return "kindle:flow:" + base32(index + 1, 4) + "?mime=" + std::string(media_type);
}

std::string embed_uri(std::uint64_t index, std::string_view media_type) {
  return "kindle:embed:" + base32(index + 1, 4) + "?mime=" + std::string(media_type);
}

// Written as it is, without the 1 that the links add to an index.
std::string body_aid(std::uint64_t number) { return base32(number, 4); }

}  // namespace formats::kf8
