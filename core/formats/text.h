#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <unordered_set>
#include <vector>

#include "core/formats/bytes.h"

// What the metadata readers of all formats share. Texts are UTF-8.
namespace formats {

// Without control characters but tab and line feed, trimmed; absent when nothing is left.
std::optional<std::string> clean_text(std::string_view text);

// The cleaned, non-empty pieces between any of the separators.
std::vector<std::string> split_clean(std::string_view text, std::string_view separators);
inline std::vector<std::string> split_names(std::string_view text) { return split_clean(text, "&,;"); }

// A number that is the whole text but for white space around it, perhaps with a "+"; never infinite.
std::optional<double> parse_number(std::string_view text);
std::optional<std::uint64_t> parse_count(std::string_view text);

// A list in which each text keeps its first place.
class UniqueStrings {
 public:
  void push(std::string text) {
    if (seen_.insert(text).second) texts_.push_back(std::move(text));
  }
  std::vector<std::string> take() { return std::move(texts_); }

 private:
  std::vector<std::string> texts_;
  std::unordered_set<std::string> seen_;
};

// Decoders that never fail: what cannot be read becomes U+FFFD, one for each damaged sequence.
std::string decode_utf8(ByteView bytes);
std::string decode_cp1252(ByteView bytes);
std::string decode_cp437(ByteView bytes);
// An odd last byte is ignored. `damaged` tells whether there was an unpaired surrogate.
std::string decode_utf16(ByteView bytes, bool big_endian, bool* damaged = nullptr);
std::u16string encode_utf16(std::string_view text);

std::optional<std::uint64_t> first_utf8_fault(ByteView bytes);  // where the first damaged sequence starts

}  // namespace formats
