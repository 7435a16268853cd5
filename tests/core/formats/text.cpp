/*
 * Checks the cleaning, splitting and decoding of text from book files, and the single form that
 * parse_identifier gives to the many spellings of an identifier. Each case pairs raw input with
 * its exact result.
 */
#include "core/formats/text.h"

#include <gtest/gtest.h>

#include "core/formats/identifier.h"

namespace formats {
namespace {

TEST(FormatText, CleansAndSplitsNames) {
  // Control characters vanish, except for the tab inside the text, and Unicode spaces are trimmed
  // at both ends.
  EXPECT_EQ(clean_text("\u00A0 A\r\tB\x01\u0085\n\u2003"), "A\tB");
  // If nothing is left, the result is no value instead of an empty string.
  EXPECT_EQ(clean_text(" \x7F "), std::nullopt);
  EXPECT_EQ(split_names("A & B;;,C "), (std::vector<std::string>{"A", "B", "C"}));
}

TEST(FormatText, ReplacesWhatCannotBeDecoded) {
  // A sequence cut short gives one replacement character, while below each impossible byte gives
  // its own.
  EXPECT_EQ(decode_utf8("a\xE2\x80"), "a\uFFFD");
  EXPECT_EQ(decode_utf8("\xFF\xFEé"), "\uFFFD\uFFFDé");
  // Byte 81 has no character in this code page.
  EXPECT_EQ(decode_cp1252("\x96\x81\xE9"), "–\uFFFDé");
}

TEST(Identifier, HasOneFormWhateverTheBookWrites) {
  using Kind = model::IdentifierScheme;
  struct Case {
    std::optional<std::string_view> scheme;
    std::string_view value;
    Kind expected_scheme;
    std::string_view expected;
  };
  const std::string long_word(33, 'a');
  // A prefix in the value can overrule the given scheme, as with ASIN and urn:isbn. A prefix that
  // starts with a digit, has nothing after it or belongs to a web address is not split off.
  const Case cases[] = {
      {{}, "urn:isbn:978-0-306-40615-7", {Kind::isbn}, "9780306406157"},
      {{}, " ISBN: 0-306-40615-x ", {Kind::isbn}, "030640615X"},
      {{}, "urn:uuid:0A1B2C3D-0000-4000-8000-00000000000F", {Kind::uuid}, "0a1b2c3d-0000-4000-8000-00000000000f"},
      {"ASIN", "urn:isbn:9780306406157", {Kind::isbn}, "9780306406157"},
      {"AMAZON", "B00TEST123", {Kind::asin}, "B00TEST123"},
      {"Catalog", "12345", {Kind::other, "catalog"}, "12345"},
      {"", "a:b", {Kind::other, ""}, "a:b"},
      {{}, "catalog:1234", {Kind::other, "catalog"}, "1234"},
      {{}, "amazon:B00TEST123", {Kind::asin}, "B00TEST123"},
      {{}, "http://a.example/b", {Kind::other, "unknown"}, "http://a.example/b"},
      {{}, "catalog:", {Kind::other, "unknown"}, "catalog:"},
      {{}, "1a:b", {Kind::other, "unknown"}, "1a:b"},
      {{}, long_word, {Kind::other, "unknown"}, long_word}};
  for (const auto& [scheme, value, expected_scheme, expected] : cases)
    EXPECT_EQ(parse_identifier(scheme, value), (model::Identifier{expected_scheme, std::string(expected)})) << value;
}

}  // namespace
}  // namespace formats
