/*
 * Checks both directions of the "kindle:" links in KF8 text: numbers are written in base 32, and
 * read back with no value for a damaged link.
 */
#include "core/formats/kf8/links.h"

#include <gtest/gtest.h>

using namespace formats::kf8;

TEST(Kf8Links, AreWrittenAsReadersKnowThem) {
  EXPECT_EQ(base32(0, 4), "0000");
  EXPECT_EQ(base32(31, 4), "000V");
  // The width is a minimum: 32^4 needs a fifth digit.
  EXPECT_EQ(base32(1 << 20, 4), "10000");
  EXPECT_EQ(pos_fid_uri({33, 5}), "kindle:pos:fid:0011:off:0000000005");
  // Flow and embed links count from 1, so index 0 becomes 0001 and 31 becomes 32, written 0010.
  EXPECT_EQ(flow_uri(0, "text/css"), "kindle:flow:0001?mime=text/css");
  EXPECT_EQ(embed_uri(31, "image/png"), "kindle:embed:0010?mime=image/png");
}

TEST(Kf8Links, AreReadWhenTheyAreSound) {
  EXPECT_EQ(parse_base32("00v"), 31u);
  EXPECT_EQ(parse_base32("VVVVVVVVVVVV"), (1ull << 60) - 1);
  // Twelve digits fill 60 bits; thirteen are refused even when they are all zero.
  for (const auto* text : {"", "W", "0000000000000", "-1"}) EXPECT_FALSE(parse_base32(text)) << text;

  EXPECT_EQ(parse_pos_fid("kindle:pos:fid:000a:off:000000000b"), (Position{10, 11}));
  for (const auto* text : {"kindle:pos:fid::off:0001", "kindle:pos:fid:0001", "kindle:pos:fid:0001:off:",
                           "kindle:pos:fid:0000000000001:off:0", "KINDLE:pos:fid:0001:off:0"})
    EXPECT_FALSE(parse_pos_fid(text)) << text;
}
