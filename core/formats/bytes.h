#pragma once
#include <algorithm>
#include <cstddef>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace formats {

// Bytes of a book that somebody else holds. Every reader goes through it, so that no offset or length found in a file
// can lead outside: all arithmetic is in 64 bits, and what lies outside is absent.
class ByteView {
 public:
  constexpr ByteView() = default;
  constexpr ByteView(std::string_view bytes) : bytes_(bytes) {}
  ByteView(const std::string& bytes) : bytes_(bytes) {}
  constexpr ByteView(const char* text) : bytes_(text) {}

  constexpr std::uint64_t size() const { return bytes_.size(); }
  constexpr bool empty() const { return bytes_.empty(); }
  constexpr std::string_view text() const { return bytes_; }

  // For loops that look at every byte: 0 behind the end.
  constexpr std::uint8_t operator[](std::uint64_t at) const {
    return at < bytes_.size() ? static_cast<std::uint8_t>(bytes_[at]) : 0;
  }

  constexpr std::optional<std::uint8_t> u8(std::uint64_t at) const { return number<std::uint8_t, true>(at); }
  constexpr std::optional<std::uint16_t> u16be(std::uint64_t at) const { return number<std::uint16_t, true>(at); }
  constexpr std::optional<std::uint32_t> u32be(std::uint64_t at) const { return number<std::uint32_t, true>(at); }
  constexpr std::optional<std::uint16_t> u16le(std::uint64_t at) const { return number<std::uint16_t, false>(at); }
  constexpr std::optional<std::uint32_t> u32le(std::uint64_t at) const { return number<std::uint32_t, false>(at); }
  constexpr std::optional<std::uint64_t> u64le(std::uint64_t at) const { return number<std::uint64_t, false>(at); }

  // The bytes from begin up to end, when they are in order and all there.
  constexpr std::optional<ByteView> slice(std::uint64_t begin, std::uint64_t end) const {
    if (begin > end || end > bytes_.size()) return {};
    return bytes_.substr(begin, end - begin);
  }
  constexpr ByteView first(std::uint64_t count) const { return bytes_.substr(0, count); }
  constexpr ByteView from(std::uint64_t begin) const {
    return bytes_.substr(std::min<std::uint64_t>(begin, bytes_.size()));
  }

  constexpr bool starts_with(std::string_view mark) const { return bytes_.starts_with(mark); }
  constexpr bool has(std::uint64_t at, std::string_view mark) const { return from(at).starts_with(mark); }

 private:
  template <class T, bool big_endian>
  constexpr std::optional<T> number(std::uint64_t at) const {
    if (at > bytes_.size() || bytes_.size() - at < sizeof(T)) return {};
    T value = 0;
    for (std::size_t i = 0; i < sizeof(T); ++i) {
      const T byte = static_cast<std::uint8_t>(bytes_[at + i]);
      value |= static_cast<T>(byte << 8 * (big_endian ? sizeof(T) - 1 - i : i));
    }
    return value;
  }

  std::string_view bytes_;
};

inline void append_u16be(std::string& to, std::uint64_t value) {
  to += {static_cast<char>(value >> 8), static_cast<char>(value)};
}
inline void append_u32be(std::string& to, std::uint64_t value) {
  append_u16be(to, value >> 16);
  append_u16be(to, value);
}
inline void put_u32be(std::string& bytes, std::uint64_t at, std::uint64_t value) {  // over what stands there
  for (int i = 0; i < 4; ++i) bytes[at + i] = static_cast<char>(value >> 8 * (3 - i));
}

}  // namespace formats
