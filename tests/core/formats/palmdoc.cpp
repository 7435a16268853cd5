/*
 * Checks PalmDOC compression in both directions. decompress gets the packed bytes and the largest
 * size allowed for the result, and names the damage when a token runs out, points before the start
 * or exceeds that size. compress is compared with exact bytes for single tokens, and with
 * decompress on random texts.
 */
#include "core/formats/palmdoc.h"

#include <gtest/gtest.h>

#include <random>

#include "tests/core/formats/error_of.h"
#include "tests/support/seed.h"

using namespace formats;
using namespace std::literals;

TEST(PalmDoc, DecompressesEachKindOfToken) {
  struct Case {
    std::string packed, text;
  };
  // A byte from 1 to 8 announces that many literal bytes. \x80\x08 is a pair: 0x8008 has distance
  // 1 in its upper 11 bits and length 0 + 3 in the lowest 3, so it repeats the `a` it has just
  // written. \xC1 is a space and 0xC1 ^ 0x80 = `A`.
  for (const auto& [packed, text] : {
           Case{"", ""},
           Case{"\0\x09z"s, "\0\x09z"s},
           Case{"\x03\x81\x82\x01", "\x81\x82\x01"},
           Case{"a\x80\x08", "aaaa"},
           Case{"\xC1", " A"},
       })
    EXPECT_EQ(palmdoc::decompress(packed, text.size()), text);
}

TEST(PalmDoc, NamesWhatIsDamaged) {
  const auto error = [](std::string_view packed) { return error_of([&] { palmdoc::decompress(packed, 4); }); };
  // The literal is split because \x05abc would be read as one long hex escape.
  EXPECT_EQ(error("\x05"
                  "abc"),
            "truncated input: PalmDOC literal run");
  EXPECT_EQ(error("\x85"), "truncated input: PalmDOC back-reference");
  EXPECT_EQ(error("ab\x80\x18"), "malformed PalmDOC record: back-reference distance 3 at output 2");
  EXPECT_EQ(error("ab\x80\x00"s), "malformed PalmDOC record: back-reference distance 0 at output 2");
  // Each of these would give five bytes where four are allowed, once for every kind of token.
  for (const std::string_view tokens : {"aaaaa", "a\x80\x09", "aaa\xC1",
                                        "aa\x03"
                                        "abc"})
    EXPECT_EQ(error(tokens), "input exceeds safety limit: PalmDOC record size") << tokens;
}

TEST(PalmDoc, CompressesAsReadersExpect) {
  struct Case {
    std::string text, packed;
  };
  // A space joins only a byte from 0x40 to 0x7F: `0` would become 0xB0, which begins a
  // back-reference. High bytes need runs of at most 8. Twenty times `a` is one literal and matches
  // of 10 and 9, since 10 is the longest a pair can say.
  for (const auto& [text, packed] : {
           Case{" A", "\xC1"},
           Case{" 0 ", " 0 "},
           Case{std::string(9, '\x81'), "\x08"s + std::string(8, '\x81') + "\x01\x81"},
           Case{std::string(20, 'a'), "a\x80\x0F\x80\x0E"},
       })
    EXPECT_EQ(palmdoc::compress(text), packed) << text;
}

TEST(PalmDoc, GivesBackWhatWasCompressed) {
  std::mt19937 random(support::seed());
  for (int round = 0; round < 2000; ++round) {
    // Few different bytes make many matches; all kinds of byte appear.
    const std::string_view alphabet = "ab  eA\0\1\x08\x09\x80\xBF\xC0\xFF"sv;
    // Takes only the first letters of the alphabet, down to `a` alone. Texts of up to 4999 bytes
    // also reach beyond 2047, the largest distance that 11 bits can hold.
    const std::size_t letters = 1 + random() % alphabet.size();
    std::string text(random() % 5000, '\0');
    for (char& c : text) c = alphabet[random() % letters];
    ASSERT_EQ(palmdoc::decompress(palmdoc::compress(text), text.size()), text) << "round " << round;
  }
}
