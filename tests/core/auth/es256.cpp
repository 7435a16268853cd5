/*
 * Checks signing against fixed answers: a key made from a known 32-byte secret must give the
 * expected public point and, for two messages, exactly the expected signatures. Comparing whole
 * signatures works because RFC 6979 derives the per-signature number from key and message; a
 * random one would change the bytes on each run.
 */
#include "core/auth/es256.h"

#include <gtest/gtest.h>

#include "core/base/digest.h"

namespace {

std::string hex(std::string_view bytes) {
  return core::hex({reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()});
}

TEST(Es256, MeetsThePublishedVectors) {  // RFC 6979, A.2.5
  const auto key = auth::Es256Key::from_secret(
      "\xC9\xAF\xA9\xD8\x45\xBA\x75\x16\x6B\x5C\x21\x57\x67\xB1\xD6\x93"
      "\x4E\x50\xC3\xDB\x36\xE8\x9B\x12\x7B\x8A\x62\x2B\x12\x0F\x67\x21");
  ASSERT_TRUE(key);
  EXPECT_EQ(hex(key->public_point().x), "60fed4ba255a9d31c961eb74c6356d68c049b8923b61fa6ce669622e60f29fb6");
  EXPECT_EQ(hex(key->public_point().y), "7903fe1008b8bc99a41ae9e95628bc64f2f1b20c2d7e9f5177a3c294d4462299");
  // 128 hex digits are 64 bytes: r, then s, 32 bytes each, without a DER wrapping.
  EXPECT_EQ(hex(key->sign("sample")),
            "efd48b2aacb6a8fd1140dd9cd45e81d69d2c877b56aaf991c34d0ea84eaf3716"
            "f7cb1c942d657c41d436c7a1b6e29f65f3e900dbb9aff4064dc4ab2f843acda8");
  EXPECT_EQ(hex(key->sign("test")),
            "f1abb023518351cd71d881567b1ea663ed3efcf6c5132b354f28d3b0b7d38367"
            "019f4113742a2b14bd25926b49c649155f267e60d3814b4c0cc84250e46f0083");
}

}  // namespace
