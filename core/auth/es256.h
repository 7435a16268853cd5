#pragma once
#include <memory>
#include <optional>
#include <string>
#include <string_view>
#include <utility>

namespace auth {

// A private key that signs as web tokens name ES256: ECDSA on the curve P-256, over SHA-256. Numbers are texts of 32
// bytes, the highest first. Used from any thread.
class Es256Key {
 public:
  static std::optional<Es256Key> from_secret(std::string_view secret);  // nothing for a number that is no key
  std::string secret() const;

  struct Point {
    std::string x, y;
  };
  Point public_point() const;

  // Two numbers, always the same for a text: the signature's secret comes from key and text (RFC 6979), so no weak
  // source of random numbers can give the key away.
  std::string sign(std::string_view text) const;

 private:
  struct Key;
  explicit Es256Key(std::shared_ptr<const Key> key) : key_(std::move(key)) {}

  std::shared_ptr<const Key> key_;
};

}  // namespace auth
