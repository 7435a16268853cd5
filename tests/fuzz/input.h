/*
 * Cuts the fuzzer's bytes into small choices from front to back, without copying them, so the data
 * must outlive the object.
 */
#pragma once
#include <cstddef>
#include <cstdint>
#include <string_view>

// The fuzzer's bytes as choices.
class Input {
 public:
  Input(const std::uint8_t* data, std::size_t size) : bytes_(reinterpret_cast<const char*>(data), size) {}

  bool has_more() const { return !bytes_.empty(); }
  // Gives 0 once the bytes have run out, so callers need not check first.
  std::uint8_t byte() { return take(1).empty() ? 0 : taken_[0]; }
  std::string_view text() {  // of the length that it says itself
    // Ten bits, so at most 1023, and take cuts that to what is left.
    const std::size_t size = byte() | (byte() & 3) << 8;
    return take(size);
  }
  std::string_view rest() { return take(bytes_.size()); }

 private:
  std::string_view take(std::size_t size) {
    taken_ = bytes_.substr(0, size);
    bytes_.remove_prefix(taken_.size());
    return taken_;
  }

  std::string_view bytes_, taken_;
};
