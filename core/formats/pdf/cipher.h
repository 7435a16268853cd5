#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

namespace formats::pdf {

// Decrypts the strings and streams of one object.
struct Cipher {
  enum Method { none, rc4, aes } method = none;
  std::string key;

  std::string decrypt(std::string_view bytes) const;  // empty when it can't be
};

// What a file says of its encryption, in the words of its dictionary.
struct Encryption {
  std::int64_t version = 0, revision = 0, bits = 40, permissions = 0;
  std::string owner, user, user_key;  // O, U and UE
  std::string id;                     // the first one of the file
  bool encrypts_metadata = true;
  Cipher::Method strings = Cipher::rc4, streams = Cipher::rc4;

  // Of a file that opens without a password, though it may forbid to copy or print. Nothing: it needs one.
  std::optional<std::string> key() const;
  // `file_key` is that from above.
  Cipher cipher(Cipher::Method, const std::string& file_key, std::uint32_t number, std::uint16_t generation) const;
};

}  // namespace formats::pdf
