/*
 * Checks base64url both ways, with fixed pairs for each length of the last group and with random
 * bytes.
 */
#include "core/base/base64.h"

#include <gtest/gtest.h>

#include "core/base/digest.h"

TEST(Base64Url, IsWrittenWithoutPaddingAndReadBack) {
  const std::pair<std::string, const char*> cases[] = {{"", ""},        {"f", "Zg"},        {"fo", "Zm8"},
                                                       {"foo", "Zm9v"}, {"foob", "Zm9vYg"}, {"\xFB\xFF\xFE", "-__-"}};
  for (const auto& [bytes, text] : cases) {
    EXPECT_EQ(core::to_base64url(bytes), text);
    EXPECT_EQ(core::from_base64url(text), bytes);
  }
  const std::string bytes = core::random_bytes(1000);
  EXPECT_EQ(core::from_base64url(core::to_base64url(bytes)), bytes);
  // Refused are padding, bits left over that aren't zero ("Zh" instead of "Zg"), a lone character,
  // the other alphabet's "+" and a space.
  for (const char* wrong : {"Zg==", "Zh", "Z", "Zm9+", "Zm 9v"}) EXPECT_FALSE(core::from_base64url(wrong)) << wrong;
}
