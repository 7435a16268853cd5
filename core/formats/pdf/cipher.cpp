/*
 * Finds the file key of a PDF that opens with the empty password, and decrypts strings and streams
 * with keys made from it. Encryption::key() derives the key and tests it against the user entry,
 * giving nothing when the test fails. Encryption::cipher() turns that key into the one for a
 * single object, and Cipher::decrypt() applies it by RC4 or by AES.
 */
#include "core/formats/pdf/cipher.h"

#include <openssl/evp.h>

#include <algorithm>
#include <memory>
#include <numeric>

namespace formats::pdf {
namespace {

// What stands for the password where there is none.
constexpr std::string_view padding(
    "\x28\xBF\x4E\x5E\x4E\x75\x8A\x41\x64\x00\x4E\x56\xFF\xFA\x01\x08"
    "\x2E\x2E\x00\xB6\xD0\x68\x3E\x80\x2F\x0C\xA9\xFE\x64\x53\x69\x7A",
    32);

const std::uint8_t* bytes_of(std::string_view text) { return reinterpret_cast<const std::uint8_t*>(text.data()); }

std::string hash(const EVP_MD* kind, std::string_view bytes) {
  std::string digest(std::size_t(EVP_MD_get_size(kind)), '\0');
  EVP_Digest(bytes.data(), bytes.size(), reinterpret_cast<std::uint8_t*>(digest.data()), nullptr, kind, nullptr);
  return digest;
}

// OpenSSL has it only in a module that may not be installed.
std::string rc4(std::string_view key, std::string bytes) {
  // The indices are single bytes so that they wrap from 255 to 0, as RC4 needs. The key must not
  // be empty, since its size is a divisor below.
  std::uint8_t state[256], i = 0, j = 0;
  std::iota(std::begin(state), std::end(state), 0);
  for (int at = 0; at < 256; ++at) {
    j += state[at] + std::uint8_t(key[std::size_t(at) % key.size()]);
    std::swap(state[at], state[j]);
  }
  j = 0;
  for (char& c : bytes) {
    j += state[++i];
    std::swap(state[i], state[j]);
    c ^= char(state[std::uint8_t(state[i] + state[j])]);
  }
  return bytes;
}

// In blocks that are chained. Nothing is padded.
std::string aes(bool encrypts, std::string_view key, std::string_view start, std::string_view bytes) {
  const std::unique_ptr<EVP_CIPHER_CTX, decltype(&EVP_CIPHER_CTX_free)> context(EVP_CIPHER_CTX_new(),
                                                                                EVP_CIPHER_CTX_free);
  const EVP_CIPHER* const kind = key.size() == 32 ? EVP_aes_256_cbc() : EVP_aes_128_cbc();
  std::string result(bytes.size(), '\0');
  int size = 0;
  EVP_CipherInit_ex2(context.get(), kind, bytes_of(key), bytes_of(start), encrypts, nullptr);
  // Without padding OpenSSL handles whole blocks only, so callers pass multiples of 16 bytes;
  // decrypt() takes the padding off itself.
  EVP_CIPHER_CTX_set_padding(context.get(), 0);
  EVP_CipherUpdate(context.get(), reinterpret_cast<std::uint8_t*>(result.data()), &size, bytes_of(bytes),
                   int(bytes.size()));
  result.resize(std::size_t(size));
  return result;
}

// Of the empty password, as PDF 2.0 has it; the revision before stopped after the first step.
std::string salted_hash(std::int64_t revision, std::string_view salt) {
  std::string key = hash(EVP_sha256(), salt);
  // From revision 6 on there are at least 64 rounds, and more while the last byte is large: after
  // 64 rounds a byte of 40 goes on (40 > 32), and after 65 a byte of 33 stops.
  for (int round = 0, last = 0; revision >= 6 && (round < 64 || last > round - 32); ++round) {
    std::string repeated;
    for (int i = 0; i < 64; ++i) repeated += key;
    const std::string mixed = aes(true, key.substr(0, 16), key.substr(16, 16), repeated);
    // 256 leaves 1 when divided by 3, so the sum of the 16 bytes has the same remainder as the big
    // number they form.
    const int sum = std::accumulate(bytes_of(mixed), bytes_of(mixed) + 16, 0);
    key = hash(sum % 3 == 0 ? EVP_sha256() : sum % 3 == 1 ? EVP_sha384() : EVP_sha512(), mixed);
    last = std::uint8_t(mixed.back());
  }
  return key.substr(0, 32);
}

}  // namespace

std::string Cipher::decrypt(std::string_view bytes) const {
  constexpr std::size_t block = 16;
  if (method == none) return std::string(bytes);
  if (method == rc4) return pdf::rc4(key, std::string(bytes));
  if (bytes.size() < 2 * block) return {};
  const std::string_view start = bytes.substr(0, block);
  // The first block is the start of the chain, and a partial block at the end is dropped: of 50
  // bytes, 32 are decrypted.
  bytes = bytes.substr(block, (bytes.size() - block) / block * block);
  std::string plain = pdf::aes(false, key, start, bytes);
  // The last byte tells how many bytes of padding to cut. A value above 16 can't be padding, and
  // the text then stays whole.
  const std::size_t padded = std::uint8_t(plain.back());
  if (padded <= block) plain.resize(plain.size() - padded);
  return plain;
}

std::optional<std::string> Encryption::key() const {
  if (version == 5) {
    constexpr std::size_t digest = 32, salt = 8;
    // The user entry holds a hash of 32 bytes, then two salts of 8: the first tests the password,
    // the second leads to the key that opens `user_key`.
    if (user.size() < digest + 2 * salt || user_key.size() < digest) return {};
    if (salted_hash(revision, std::string_view(user).substr(digest, salt)) != user.substr(0, digest)) return {};
    const std::string found = salted_hash(revision, std::string_view(user).substr(digest + salt, salt));
    return pdf::aes(false, found, std::string(16, '\0'), std::string_view(user_key).substr(0, digest));
  }
  if (version < 1 || version > 4 || revision < 2 || revision > 4 || owner.size() < 32 || user.size() < 16) return {};
  // Only the versions between say how long it is.
  const auto size = std::size_t(version == 1 ? 5 : version == 4 ? 16 : std::clamp<std::int64_t>(bits / 8, 5, 16));
  std::string known = std::string(padding) + owner.substr(0, 32);
  // Lowest byte first: permissions of -44 add D4 FF FF FF.
  for (int shift = 0; shift < 32; shift += 8) known += char(permissions >> shift);
  known += id;
  if (revision >= 4 && !encrypts_metadata) known += "\xFF\xFF\xFF\xFF";
  std::string key = hash(EVP_md5(), known).substr(0, size);
  for (int i = 0; revision >= 3 && i < 50; ++i) key = hash(EVP_md5(), key).substr(0, size);

  if (revision == 2)
    return pdf::rc4(key, std::string(padding)) == user.substr(0, 32) ? std::optional(key) : std::nullopt;
  // Later revisions encrypt this hash twenty times, with the round's number mixed into the key.
  // Only its 16 bytes are compared, not the rest of the user entry.
  std::string proof = hash(EVP_md5(), std::string(padding) + id);
  for (char round = 0; round < 20; ++round) {
    std::string other = key;
    for (char& c : other) c ^= round;
    proof = pdf::rc4(other, std::move(proof));
  }
  return user.starts_with(proof) ? std::optional(key) : std::nullopt;
}

Cipher Encryption::cipher(Cipher::Method method, const std::string& file_key, std::uint32_t number,
                          std::uint16_t generation) const {
  if (version == 5) return {method, file_key};
  std::string own = file_key;
  // Also lowest byte first: object 258 of generation 0 adds 02 01 00 00 00. A file key of 5 bytes
  // so gives an object key of 10, and one of 16 stays at 16.
  for (int shift = 0; shift < 24; shift += 8) own += char(number >> shift);
  for (int shift = 0; shift < 16; shift += 8) own += char(generation >> shift);
  if (method == Cipher::aes) own += "sAlT";
  return {method, hash(EVP_md5(), own).substr(0, std::min<std::size_t>(file_key.size() + 5, 16))};
}

}  // namespace formats::pdf
