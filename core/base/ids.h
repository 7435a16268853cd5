#pragma once
#include <cstdint>
#include <functional>
#include <string>
#include <string_view>

#include "core/base/digest.h"

namespace core {

// A UUID as its canonical text (36 characters, lower case, hyphens), or nothing.
class Id {
 public:
  Id() = default;
  static Id parse(std::string_view text);             // hyphens, 32 digits, braces or "urn:uuid:", in either case
  static Id parse_hyphenated(std::string_view text);  // what links may hold: hyphens only, in either case
  static bool is_canonical(std::string_view text);

  static Id random();                           // version 4
  static Id at(std::uint64_t unix_ms);          // version 7: ids of later times sort behind
  static Id from_digest(const Digest& digest);  // version 8, of the first 16 bytes

  explicit operator bool() const { return !text_.empty(); }
  const std::string& text() const { return text_; }
  auto operator<=>(const Id&) const = default;

 private:
  explicit Id(std::string text) : text_(std::move(text)) {}
  static Id of_version(const std::uint8_t* bytes, int version);
  std::string text_;
};

// The BLAKE3 digest that names a stored file, as 64 lower-case hexadecimal digits, or nothing.
class BlobHash {
 public:
  static constexpr std::string_view invalid = "invalid BLAKE3 hash: expected 64 lower-case hex characters";

  BlobHash() = default;
  explicit BlobHash(const Digest& digest) : text_(hex(digest)) {}
  static BlobHash parse(std::string_view text);  // no other case, no blanks

  explicit operator bool() const { return !text_.empty(); }
  const std::string& text() const { return text_; }
  auto operator<=>(const BlobHash&) const = default;

 private:
  std::string text_;
};

}  // namespace core

template <>
struct std::hash<core::Id> {
  std::size_t operator()(const core::Id& id) const { return std::hash<std::string>()(id.text()); }
};
template <>
struct std::hash<core::BlobHash> {
  std::size_t operator()(const core::BlobHash& hash) const { return std::hash<std::string>()(hash.text()); }
};
