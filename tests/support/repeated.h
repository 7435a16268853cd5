/*
 * Joins copies of a text; zero or fewer times give an empty string.
 */
#pragma once
#include <string>
#include <string_view>

namespace support {

inline std::string repeated(int times, std::string_view text) {
  std::string all;
  while (times-- > 0) all += text;
  return all;
}

}  // namespace support
