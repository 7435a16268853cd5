/*
 * Checks UTF-8 by passing plain ASCII eight bytes at a time and other sequences by their first
 * byte, and gives the offset at which the first bad or cut-off sequence begins.
 */
#include "core/json/utf8.h"

#include <cstdint>
#include <cstring>

namespace json {

std::size_t valid_utf8(std::string_view text) {
  const char* at = text.data();
  const char* end = at + text.size();
  while (at < end) {
    // Copied with memcpy, as the text may begin at any address. The mask has the top bit of each
    // byte, so a zero result means eight ASCII bytes.
    std::uint64_t eight;
    while (end - at >= 8 && (std::memcpy(&eight, at, 8), (eight & 0x8080808080808080) == 0)) at += 8;
    if (at == end) break;
    const auto first = static_cast<unsigned char>(*at);
    if (first < 0x80) {
      ++at;
      continue;
    }
    // 0xC0 and 0xC1 could only begin overlong forms, so sequences of two start at 0xC2.
    const int length = first >= 0xC2 && first < 0xE0   ? 2
                       : (first & 0xF0) == 0xE0        ? 3
                       : first >= 0xF0 && first < 0xF5 ? 4
                                                       : 0;
    if (length == 0 || end - at < length) return at - text.data();
    for (int i = 1; i < length; ++i) {
      if ((static_cast<unsigned char>(at[i]) & 0xC0) != 0x80) return at - text.data();
    }
    // Overlong forms, surrogates, and what lies beyond the last code point.
    const auto second = static_cast<unsigned char>(at[1]);
    if ((first == 0xE0 && second < 0xA0) || (first == 0xED && second >= 0xA0) || (first == 0xF0 && second < 0x90) ||
        (first == 0xF4 && second >= 0x90)) {
      return at - text.data();
    }
    at += length;
  }
  return text.size();
}

}  // namespace json
