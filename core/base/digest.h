#pragma once
#include <blake3.h>

#include <array>
#include <cstdint>
#include <span>
#include <string>
#include <string_view>

namespace core {

using Digest = std::array<std::uint8_t, 32>;

Digest sha256(std::string_view bytes);
Digest blake3(std::string_view bytes);

// BLAKE3 of what comes in pieces. Pieces of 64 KiB and more are fastest.
class Blake3 {
 public:
  Blake3();
  static Blake3 keyed(const Digest& key);
  static Blake3 derive_key(std::string_view context);

  Blake3& add(std::string_view bytes);
  Digest digest() const;  // of all that was added so far

 private:
  blake3_hasher hasher_;
};

std::string random_bytes(std::size_t count);  // fit for keys and tokens
std::string hex(std::span<const std::uint8_t> bytes);

}  // namespace core
