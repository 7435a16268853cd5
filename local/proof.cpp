/*
 * Checks a DPoP proof, a JWT signed with ES256, and hands out its claims. read_proof splits the
 * text, decodes header and payload, and has is_signed verify the signature with the key that the
 * header itself brings. Success therefore shows only that the sender holds that key. Whether
 * method, URL, time, id, nonce and token hash fit the request is for the caller to compare. What
 * is malformed or does not hold is thrown as BadProof.
 */
#include "local/proof.h"

#include <openssl/ecdsa.h>
#include <openssl/evp.h>
#include <openssl/x509.h>

#include <memory>

#include "core/base/base64.h"
#include "core/base/digest.h"
#include "core/json/value.h"

namespace local {
namespace {

constexpr std::size_t coordinate = 32;  // bytes of a number of P-256

// The DER form of a public key up to its point.
constexpr unsigned char key_start[] = {0x30, 0x59, 0x30, 0x13, 0x06, 0x07, 0x2a, 0x86, 0x48,
                                       0xce, 0x3d, 0x02, 0x01, 0x06, 0x08, 0x2a, 0x86, 0x48,
                                       0xce, 0x3d, 0x03, 0x01, 0x07, 0x03, 0x42, 0x00, 0x04};

template <auto free>
struct Free {
  void operator()(auto* object) const { free(object); }
};

std::string bytes_of(std::string_view text, const char* what) {
  const auto bytes = core::from_base64url(text);
  if (!bytes) throw BadProof{std::string(what) + " is not base64url"};
  return *bytes;
}

json::Value object_of(std::string_view text, const char* what) {
  json::Value value;
  json::Error error;
  // An array or a number is valid JSON too, hence the second test.
  if (!json::decode(bytes_of(text, what), value, error) || !value.object())
    throw BadProof{std::string(what) + " is no JSON object"};
  return value;
}

std::string text_of(const json::Value& value, const char* name) {
  const std::string* text = value[name].text();
  if (!text) throw BadProof{std::string("`") + name + "` is missing"};
  return *text;
}

// The signature is two bare numbers of 32 bytes, one after the other, but OpenSSL verifies the DER
// form, so it is rebuilt here. The sizes are tested first, since the fixed key_start and the reads
// below rely on them.
bool is_signed(std::string_view message, const std::string& signature, const std::string& x, const std::string& y) {
  if (signature.size() != 2 * coordinate || x.size() != coordinate || y.size() != coordinate) return false;
  const std::string key_text = std::string(std::begin(key_start), std::end(key_start)) + x + y;
  const auto* key_bytes = reinterpret_cast<const unsigned char*>(key_text.data());
  const std::unique_ptr<EVP_PKEY, Free<EVP_PKEY_free>> key(
      d2i_PUBKEY(nullptr, &key_bytes, static_cast<long>(key_text.size())));
  if (!key) return false;

  const auto* numbers = reinterpret_cast<const unsigned char*>(signature.data());
  const std::unique_ptr<ECDSA_SIG, Free<ECDSA_SIG_free>> pair(ECDSA_SIG_new());
  // The pair takes over both numbers and frees them with itself.
  ECDSA_SIG_set0(pair.get(), BN_bin2bn(numbers, coordinate, nullptr),
                 BN_bin2bn(numbers + coordinate, coordinate, nullptr));
  // Enough: a number takes at most 33 bytes and 2 of header, so two make 70, and the sequence
  // around them adds 2. i2d_ECDSA_SIG moves `end` past what it wrote.
  unsigned char der[80];
  unsigned char* end = der;
  i2d_ECDSA_SIG(pair.get(), &end);

  const std::unique_ptr<EVP_MD_CTX, Free<EVP_MD_CTX_free>> context(EVP_MD_CTX_new());
  // Compared with 1, because OpenSSL reports some errors as negative numbers, which would count as
  // true.
  return EVP_DigestVerifyInit(context.get(), nullptr, EVP_sha256(), nullptr, key.get()) == 1 &&
         EVP_DigestVerify(context.get(), der, static_cast<std::size_t>(end - der),
                          reinterpret_cast<const unsigned char*>(message.data()), message.size()) == 1;
}

}  // namespace

std::string digest_text(std::string_view text) { return core::to_base64url(core::sha256(text)); }

Proof read_proof(std::string_view text) {
  const std::size_t first = text.find('.'), last = text.rfind('.');
  // Exactly two dots: none or one makes first equal last, and with three the next dot after the
  // first is not the last.
  if (first == last || text.find('.', first + 1) != last) throw BadProof{"a proof has three parts"};
  const json::Value header = object_of(text.substr(0, first), "the header");
  const json::Value claims = object_of(text.substr(first + 1, last - first - 1), "the payload");

  if (text_of(header, "typ") != "dpop+jwt") throw BadProof{"the type is not dpop+jwt"};
  if (text_of(header, "alg") != "ES256") throw BadProof{"the algorithm is not ES256"};
  const json::Value& key = header["jwk"];
  if (text_of(key, "kty") != "EC" || text_of(key, "crv") != "P-256") throw BadProof{"the key is not of P-256"};
  if (!key["d"].is_null()) throw BadProof{"the private key was sent"};
  const std::string x = text_of(key, "x"), y = text_of(key, "y");
  // Signed is the encoded text up to the last dot, just as it was sent, not the decoded JSON.
  if (!is_signed(text.substr(0, last), bytes_of(text.substr(last + 1), "the signature"), bytes_of(x, "x"),
                 bytes_of(y, "y"))) {
    throw BadProof{"the signature does not hold"};
  }

  // The thumbprint of RFC 7638: these members only, in alphabetical order and without spaces. Any
  // change to this text would give each key another name.
  Proof proof{.key = digest_text(R"({"crv":"P-256","kty":"EC","x":")" + x + R"(","y":")" + y + "\"}"),
              .id = text_of(claims, "jti"),
              .method = text_of(claims, "htm"),
              .url = text_of(claims, "htu")};
  const auto issued_at = claims["iat"].integer();
  if (!issued_at) throw BadProof{"`iat` is missing"};
  proof.issued_at = *issued_at;
  // Both claims are optional; one that is missing or no text leaves its field as it was.
  if (const std::string* nonce = claims["nonce"].text()) proof.nonce = *nonce;
  if (const std::string* hash = claims["ath"].text()) proof.token_hash = *hash;
  return proof;
}

}  // namespace local
