#include "core/auth/dpop.h"

#include <gtest/gtest.h>

#include "core/auth/tokens.h"
#include "core/base/base64.h"
#include "core/base/digest.h"
#include "core/json/value.h"
#include "tests/support/clock.h"

namespace {

using auth::Dpop;
using auth::DpopKey;
using net::Url;
using namespace std::string_literals;

struct Parts {
  std::string header, claims, signed_text, signature;
};

Parts parts(const std::string& proof) {
  const auto first = proof.find('.'), second = proof.rfind('.');
  return {core::from_base64url(proof.substr(0, first)).value(),
          core::from_base64url(proof.substr(first + 1, second - first - 1)).value(), proof.substr(0, second),
          core::from_base64url(proof.substr(second + 1)).value()};
}

json::Value claims(const auth::Proof& proof) {
  json::Value read;
  json::Error error;
  EXPECT_TRUE(json::decode(parts(proof.text).claims, read, error)) << error.message;
  return read;
}

TEST(DpopKey, ProvesOneRequest) {
  const DpopKey key = DpopKey::generate();
  const Url url = *Url::parse("HTTPS://API.example.org:443/v1/me?fields=all#top");
  const std::string proof = key.proof("POST", url, "token", "n-1", 1'700'000'000, "id-1");

  const auto [header, claims, signed_text, signature] = parts(proof);
  const auto same = auth::Es256Key::from_secret(core::from_base64url(key.export_secret()).value()).value();
  const auto [x, y] = same.public_point();
  EXPECT_EQ(header, R"({"alg":"ES256","jwk":{"crv":"P-256","kty":"EC","x":")" + core::to_base64url(x) + R"(","y":")" +
                        core::to_base64url(y) + R"("},"typ":"dpop+jwt"})");
  EXPECT_EQ(claims, R"({"ath":"PEaenWxYddN6Q_NT1PiOYfz4EsZu7jRXRlpAsNpBU-A","htm":"POST",)"
                    R"("htu":"https://api.example.org/v1/me","iat":1700000000,"jti":"id-1","nonce":"n-1"})");
  EXPECT_EQ(signature, same.sign(signed_text));

  EXPECT_EQ(parts(key.proof("GET", url, {}, {}, 0, "id-2")).claims,
            R"({"htm":"GET","htu":"https://api.example.org/v1/me","iat":0,"jti":"id-2"})");
}

TEST(DpopKey, OutlivesTheProgramInItsSecret) {
  const Url url = *Url::parse("https://example.org/");
  const auto proof = [&](const DpopKey& key) { return key.proof("GET", url, {}, "", 1, "id"); };
  const DpopKey key = DpopKey::generate();
  EXPECT_EQ(proof(DpopKey::from_secret(key.export_secret())), proof(key));
  EXPECT_NE(proof(DpopKey::generate()), proof(key));

  const std::string order =
      "\xFF\xFF\xFF\xFF\x00\x00\x00\x00\xFF\xFF\xFF\xFF\xFF\xFF\xFF\xFF"
      "\xBC\xE6\xFA\xAD\xA7\x17\x9E\x84\xF3\xB9\xCA\xC2\xFC\x63\x25\x51"s;
  std::string last = order;
  --last.back();
  const struct {
    std::string secret, result;
  } cases[] = {
      {core::to_base64url(last), core::to_base64url(last)},
      {core::to_base64url(std::string(24, '\1')), core::to_base64url(std::string(8, '\0') + std::string(24, '\1'))},
      {core::to_base64url(std::string(23, '\1')), "bad configuration: DPoP key: invalid P-256 scalar"},
      {core::to_base64url(std::string(33, '\1')), "bad configuration: DPoP key: invalid P-256 scalar"},
      {core::to_base64url(std::string(32, '\0')), "bad configuration: DPoP key: invalid P-256 scalar"},
      {core::to_base64url(order), "bad configuration: DPoP key: invalid P-256 scalar"},
      {"", "bad configuration: DPoP key: invalid P-256 scalar"},
      {key.export_secret() + "=", "bad configuration: DPoP key: padding is not allowed"},
      {"no key", "bad configuration: DPoP key: not in base64url"},
  };
  for (const auto& [secret, result] : cases) {
    std::string got;
    try {
      got = DpopKey::from_secret(secret).export_secret();
    } catch (const auth::AuthError& error) { got = error.what(); }
    EXPECT_EQ(got, result) << secret;
  }
}

TEST(Dpop, TellsEachServerTheNonceThatItGaveLast) {
  support::ManualClock clock;
  Dpop signer(DpopKey::generate(), clock);
  const Url here = *Url::parse("https://example.org:443/a?b"), same = *Url::parse("https://example.org/c"),
            other = *Url::parse("https://example.org:8443/a");

  const auth::Proof first = signer.proof("GET", here);
  EXPECT_FALSE(first.nonce);
  EXPECT_FALSE(claims(first).object()->contains("nonce"));
  EXPECT_FALSE(claims(first).object()->contains("ath"));
  EXPECT_EQ(claims(first)["iat"], json::Value(1'700'000'000));
  EXPECT_EQ(claims(first)["jti"].text()->size(), 22u);
  EXPECT_NE(claims(signer.proof("GET", here))["jti"], claims(first)["jti"]);

  const std::pair<net::Headers, const char*> answers[] = {
      {{{"dpop-nonce", "n-1"}, {"DPoP-Nonce", "n-2"}}, "n-1"},
      {{}, "n-1"},
      {{{"DPoP-Nonce", "n\x7F"}}, "n-1"},
      {{{"DPoP-Nonce", "n-3"}}, "n-3"},
      {{{"DPoP-Nonce", ""}}, ""},
  };
  for (const auto& [headers, nonce] : answers) {
    signer.remember(here, headers);
    const auth::Proof proof = signer.proof("GET", same, "token");
    EXPECT_EQ(proof.nonce, nonce);
    EXPECT_EQ(claims(proof)["nonce"], json::Value(nonce));
  }
  EXPECT_FALSE(signer.proof("GET", other).nonce);
}

}  // namespace
