/*
 * Checks when a token counts as expired and which token types mean that it's bound to a key; the
 * type's case is ignored, a trailing space isn't.
 */
#include "core/auth/tokens.h"

#include <gtest/gtest.h>

#include "tests/support/clock.h"

namespace {

using namespace std::chrono_literals;

TEST(Tokens, ExpireByTheClock) {
  // This is 1000.999 seconds: with the 30 seconds' margin, 1030 has expired and 1031 hasn't.
  const support::ManualClock clock(1'000'999);
  const auto expires = [&](std::uint64_t at) { return auth::expires_within({.expires_at = at}, 30s, clock); };
  EXPECT_TRUE(expires(0));
  EXPECT_TRUE(expires(1030));
  EXPECT_FALSE(expires(1031));
}

TEST(Tokens, AreBoundToAKeyWhenTheirTypeSaysSo) {
  for (const char* type : {"DPoP", "dpop", "DPOP"}) EXPECT_TRUE(auth::is_dpop({.token_type = type})) << type;
  for (const char* type : {"Bearer", "", "DPoP "}) EXPECT_FALSE(auth::is_dpop({.token_type = type})) << type;
}

}  // namespace
