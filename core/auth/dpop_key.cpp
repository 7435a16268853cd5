/*
 * Holds a P-256 key and writes DPoP proofs with it: web tokens of header, claims and signature,
 * each in base64url and joined by dots. The header carries the public key and is built once, with
 * the object; proof adds the claims and signs. export_secret and from_secret carry the key through
 * storage.
 */
#include "core/auth/dpop_key.h"

#include "core/auth/tokens.h"
#include "core/base/base64.h"
#include "core/base/digest.h"
#include "core/json/value.h"

namespace auth {
namespace {

constexpr std::size_t secret_size = 32, least_secret_size = 24;  // an old writer left out leading zeros

std::string segment(json::Value::Object members) {
  return core::to_base64url(json::encode(json::Value(std::move(members))));
}

}  // namespace

DpopKey::DpopKey(Es256Key key) : key_(std::move(key)) {
  const auto [x, y] = key_.public_point();
  const json::Value::Object point{
      {"kty", "EC"}, {"crv", "P-256"}, {"x", core::to_base64url(x)}, {"y", core::to_base64url(y)}};
  header_ = segment({{"typ", "dpop+jwt"}, {"alg", "ES256"}, {"jwk", point}});
}

DpopKey DpopKey::generate() {
  // Not every 32 bytes make a key: 0 and numbers from the curve's order upwards are refused, and
  // then it draws again.
  for (;;)
    if (auto key = Es256Key::from_secret(core::random_bytes(secret_size))) return DpopKey(*key);
}

DpopKey DpopKey::from_secret(std::string_view secret) {
  const auto refusal = [](const std::string& why) {
    return AuthError(AuthError::Kind::bad_configuration, "DPoP key: " + why);
  };
  if (secret.contains('=')) throw refusal("padding is not allowed");
  auto bytes = core::from_base64url(secret);
  if (!bytes) throw refusal("not in base64url");
  // A secret of 31 bytes gets one zero byte in front, which leaves its number the same. One below
  // 24 bytes stays short, and Es256Key refuses it.
  if (bytes->size() >= least_secret_size && bytes->size() < secret_size)
    bytes->insert(0, secret_size - bytes->size(), '\0');
  auto key = Es256Key::from_secret(*bytes);
  if (!key) throw refusal("invalid P-256 scalar");
  return DpopKey(*std::move(key));
}

std::string DpopKey::export_secret() const { return core::to_base64url(key_.secret()); }

std::string DpopKey::proof(std::string_view method, const net::Url& url, std::optional<std::string_view> access_token,
                           const std::optional<std::string>& nonce, std::uint64_t issued_at,
                           std::string_view id) const {
  net::Url target = url;
  // DPoP's htu claim names the target without query and fragment.
  target.query.reset();
  target.fragment.reset();
  json::Value::Object claims{{"jti", id}, {"htm", method}, {"htu", target.text()}, {"iat", issued_at}};
  // Ties the proof to this one token without revealing it.
  if (access_token) claims["ath"] = core::to_base64url(core::sha256(*access_token));
  if (nonce) claims["nonce"] = *nonce;
  const std::string text = header_ + "." + segment(std::move(claims));
  return text + "." + core::to_base64url(key_.sign(text));
}

}  // namespace auth
