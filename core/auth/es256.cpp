/*
 * Signs with ECDSA on P-256 through OpenSSL. from_secret checks the private number and derives the
 * public point from it. sign hashes the text, has signature_secret work out the number k, and
 * hands OpenSSL the inverse of k and the value r, so that it draws no random number of its own.
 * OpenSSL's objects sit in owning pointers, and needed turns a failed call into an exception. The
 * macro has to stand before the OpenSSL headers to take effect.
 */
#define OPENSSL_SUPPRESS_DEPRECATED  // only the older functions sign with a secret of the caller's
#include "core/auth/es256.h"

#include <openssl/bn.h>
#include <openssl/ec.h>
#include <openssl/ecdsa.h>
#include <openssl/hmac.h>
#include <openssl/obj_mac.h>

#include <new>

#include "core/base/digest.h"

namespace auth {
namespace {

constexpr int size = 32;  // bytes of a number

template <auto release>
struct Release {
  void operator()(auto* held) const { release(held); }
};
using Number = std::unique_ptr<BIGNUM, Release<BN_clear_free>>;
using Scratch = std::unique_ptr<BN_CTX, Release<BN_CTX_free>>;
using Signature = std::unique_ptr<ECDSA_SIG, Release<ECDSA_SIG_free>>;
using CurvePoint = std::unique_ptr<EC_POINT, Release<EC_POINT_free>>;

// With sound arguments these functions fail for want of memory only.
template <class T>
T needed(T result) {
  // Serves pointers and OpenSSL's integer results alike: null or 0 throws.
  if (!result) throw std::bad_alloc();
  return result;
}

const std::uint8_t* data(std::string_view bytes) { return reinterpret_cast<const std::uint8_t*>(bytes.data()); }

// An empty text gives 0, which callers use to get a fresh number that a result is written into.
Number number(std::string_view bytes) {
  Number read(needed(BN_secure_new()));
  needed(BN_bin2bn(data(bytes), static_cast<int>(bytes.size()), read.get()));
  BN_set_flags(read.get(), BN_FLG_CONSTTIME);  // calculated with in a time that tells nothing about it
  return read;
}

std::string bytes(const BIGNUM* number) {
  // Filled up with zeros in front: the number 1 becomes 31 zero bytes and a 1.
  std::string written(size, '\0');
  BN_bn2binpad(number, reinterpret_cast<std::uint8_t*>(written.data()), size);
  return written;
}

std::string hmac(std::string_view key, std::string_view text) {
  std::string code(size, '\0');
  needed(HMAC(EVP_sha256(), key.data(), size, data(text), text.size(), reinterpret_cast<std::uint8_t*>(code.data()),
              nullptr));
  return code;
}

// RFC 6979, section 3.2, with its names.
Number signature_secret(const BIGNUM* x, std::string_view h1, const BIGNUM* q) {
  const Number z = number(h1);
  // One subtraction is enough: z is below 2^256 and q above 2^255, so z - q is below q.
  if (BN_cmp(z.get(), q) >= 0) BN_sub(z.get(), z.get(), q);
  const std::string seed = bytes(x) + bytes(z.get());

  std::string V(size, '\1'), K(size, '\0');
  for (const char round : {'\0', '\1'}) {
    K = hmac(K, V + round + seed);
    V = hmac(K, V);
  }
  for (;;) {
    V = hmac(K, V);
    Number k = number(V);
    // A candidate of 0 or from q upwards is thrown away, not reduced, because reducing would make
    // small values likelier. K and V then move on for another try, on P-256 about once in 2^32.
    if (!BN_is_zero(k.get()) && BN_cmp(k.get(), q) < 0) return k;
    K = hmac(K, V + '\0');
    V = hmac(K, V);
  }
}

}  // namespace

struct Es256Key::Key {
  // Has to come first: curve and order point into it, and members are initialised in the order of
  // their declaration.
  std::unique_ptr<EC_KEY, Release<EC_KEY_free>> pair{needed(EC_KEY_new_by_curve_name(NID_X9_62_prime256v1))};
  const EC_GROUP* curve = EC_KEY_get0_group(pair.get());
  const BIGNUM* order = EC_GROUP_get0_order(curve);

  CurvePoint multiplied(const BIGNUM* factor) const {
    CurvePoint point(needed(EC_POINT_new(curve)));
    needed(EC_POINT_mul(curve, point.get(), factor, nullptr, nullptr, nullptr));
    return point;
  }
};

std::optional<Es256Key> Es256Key::from_secret(std::string_view secret) {
  if (secret.size() != size) return {};
  const auto key = std::make_shared<Key>();
  const Number scalar = number(secret);
  if (BN_is_zero(scalar.get()) || BN_cmp(scalar.get(), key->order) >= 0) return {};
  needed(EC_KEY_set_private_key(key->pair.get(), scalar.get()));
  // OpenSSL doesn't derive the public half when the private one is set.
  needed(EC_KEY_set_public_key(key->pair.get(), key->multiplied(scalar.get()).get()));
  return Es256Key(key);
}

std::string Es256Key::secret() const { return bytes(EC_KEY_get0_private_key(key_->pair.get())); }

Es256Key::Point Es256Key::public_point() const {
  const Number x = number(""), y = number("");
  needed(EC_POINT_get_affine_coordinates(key_->curve, EC_KEY_get0_public_key(key_->pair.get()), x.get(), y.get(),
                                         nullptr));
  return {bytes(x.get()), bytes(y.get())};
}

std::string Es256Key::sign(std::string_view text) const {
  const core::Digest digest = core::sha256(text);
  const Number k = signature_secret(EC_KEY_get0_private_key(key_->pair.get()),
                                    {reinterpret_cast<const char*>(digest.data()), digest.size()}, key_->order);
  const Scratch scratch(needed(BN_CTX_new()));
  const Number inverse(needed(BN_mod_inverse(nullptr, k.get(), key_->order, scratch.get())));
  const Number r = number("");
  needed(EC_POINT_get_affine_coordinates(key_->curve, key_->multiplied(k.get()).get(), r.get(), nullptr, nullptr));
  // The coordinate can be slightly above the order, since the prime of the curve's field is
  // larger.
  needed(BN_nnmod(r.get(), r.get(), key_->order, scratch.get()));

  const Signature signature(needed(ECDSA_do_sign_ex(digest.data(), size, inverse.get(), r.get(), key_->pair.get())));
  // r and s take 32 bytes each, 64 together, as web tokens expect them instead of in DER.
  return bytes(ECDSA_SIG_get0_r(signature.get())) + bytes(ECDSA_SIG_get0_s(signature.get()));
}

}  // namespace auth
