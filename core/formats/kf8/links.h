#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// The "kindle:" links inside KF8 markup and their numbers in base 32.
namespace formats::kf8 {

std::string base32(std::uint64_t value, std::size_t width);  // `width` is the least number of digits
std::optional<std::uint64_t> parse_base32(std::string_view text);

struct Position {
  std::uint64_t fragment = 0, offset = 0;

  bool operator==(const Position&) const = default;
};
std::string pos_fid_uri(Position position);
std::optional<Position> parse_pos_fid(std::string_view uri);

// The indices count from 0; the links count from 1.
std::string flow_uri(std::uint64_t index, std::string_view media_type);
std::string embed_uri(std::uint64_t index, std::string_view media_type);

std::string body_aid(std::uint64_t number);

}  // namespace formats::kf8
