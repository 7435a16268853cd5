/*
 * Hashes bytes into 32-byte BLAKE3 digests, and makes random bytes and hex text. A Blake3 gets its
 * mode when it is made, plain, keyed or for key derivation, then takes input through add() and
 * yields the result from digest().
 */
#include "core/base/digest.h"

#include <cstdlib>

namespace core {

Digest blake3(std::string_view bytes) { return Blake3().add(bytes).digest(); }

Blake3::Blake3() { blake3_hasher_init(&hasher_); }

Blake3 Blake3::keyed(const Digest& key) {
  Blake3 made;
  blake3_hasher_init_keyed(&made.hasher_, key.data());
  return made;
}

Blake3 Blake3::derive_key(std::string_view context) {
  Blake3 made;
  blake3_hasher_init_derive_key_raw(&made.hasher_, context.data(), context.size());
  return made;
}

Blake3& Blake3::add(std::string_view bytes) {
  blake3_hasher_update(&hasher_, bytes.data(), bytes.size());
  return *this;
}

Digest Blake3::digest() const {
  Digest digest;
  // Finalizing leaves the hasher unchanged, so more can be added and a later digest covers it all.
  blake3_hasher_finalize(&hasher_, digest.data(), digest.size());
  return digest;
}

std::string random_bytes(std::size_t count) {
  std::string bytes(count, '\0');
  ::arc4random_buf(bytes.data(), count);
  return bytes;
}

std::string hex(std::span<const std::uint8_t> bytes) {
  std::string text;
  text.reserve(bytes.size() * 2);
  for (const std::uint8_t byte : bytes) {
    // The high half comes first: 0x3f gives "3f".
    text += "0123456789abcdef"[byte >> 4];
    text += "0123456789abcdef"[byte & 15];
  }
  return text;
}

}  // namespace core
