/*
 * Checks how ids and blob hashes are read, written and made. Ids are accepted in several spellings
 * but written in one, and those made from a time, a digest or chance carry the version and variant
 * digits of a UUID. Blob hashes have a single spelling.
 */
#include "core/base/ids.h"

#include <gtest/gtest.h>

#include <set>

using namespace core;

namespace {
constexpr auto canonical = "0190a1b2-c3d4-7e5f-8a9b-0c1d2e3f4a5b";
}

TEST(Ids, AreReadFromAllFourForms) {
  for (const char* text : {canonical, "0190A1B2-C3D4-7E5F-8A9B-0C1D2E3F4A5B", "0190a1b2c3d47e5f8a9b0c1d2e3f4a5b",
                           "{0190a1b2-c3d4-7e5f-8a9b-0c1d2e3f4a5b}", "urn:uuid:0190a1b2-c3d4-7e5f-8a9b-0c1d2e3f4a5b"}) {
    EXPECT_EQ(Id::parse(text).text(), canonical) << text;
  }
  // Refused in turn: nothing at all, a digit too few, a letter beyond f, a hyphen out of place, an
  // unclosed brace, a blank at the end, and a slash for a hyphen.
  for (const char* text : {"", "0190a1b2-c3d4-7e5f-8a9b-0c1d2e3f4a5", "0190a1b2-c3d4-7e5f-8a9b-0c1d2e3f4a5g",
                           "0190a1b2c-3d4-7e5f-8a9b-0c1d2e3f4a5b", "{0190a1b2-c3d4-7e5f-8a9b-0c1d2e3f4a5b",
                           "0190a1b2-c3d4-7e5f-8a9b-0c1d2e3f4a5b ", "0190a1b2-c3d4-7e5f-8a9b/0c1d2e3f4a5b"}) {
    EXPECT_FALSE(Id::parse(text)) << text;
  }
}

TEST(Ids, OfLinksHaveHyphens) {
  // Capitals are accepted here too; only the hyphens are required and the braces refused.
  EXPECT_EQ(Id::parse_hyphenated("0190A1B2-C3D4-7E5F-8A9B-0C1D2E3F4A5B").text(), canonical);
  EXPECT_FALSE(Id::parse_hyphenated("0190a1b2c3d47e5f8a9b0c1d2e3f4a5b"));
  EXPECT_FALSE(Id::parse_hyphenated("{0190a1b2-c3d4-7e5f-8a9b-0c1d2e3f4a5b}"));
}

TEST(Ids, HaveOneCanonicalForm) {
  EXPECT_TRUE(Id::is_canonical("00000000-0000-0000-0000-000000000000"));
  EXPECT_TRUE(Id::is_canonical(canonical));
  EXPECT_FALSE(Id::is_canonical("0190A1B2-c3d4-7e5f-8a9b-0c1d2e3f4a5b"));
  EXPECT_FALSE(Id::is_canonical("0190a1b2c3d47e5f8a9b0c1d2e3f4a5b"));
  EXPECT_FALSE(Id::is_canonical(""));
}

TEST(Ids, AreMadeNew) {
  // The milliseconds fill the first 12 digits, and the version 7 follows them.
  EXPECT_EQ(Id::at(0x0190a1b2c3d4).text().substr(0, 15), "0190a1b2-c3d4-7");
  // One millisecond decides the order, whatever the digits after the time are.
  EXPECT_LT(Id::at(1'700'000'000'000), Id::at(1'700'000'000'001));
  // The first 16 bytes of the digest, with the version set to 8: a1a6 becomes 81a6. The variant
  // needs no change, as a040 already begins with one of 8, 9, a and b.
  EXPECT_EQ(Id::from_digest(blake3("")).text(), "af1349b9-f5f9-81a6-a040-4dea36dcc949");
  std::set<Id> made;
  for (int i = 0; i < 1000; ++i) {
    const Id id = Id::random();
    made.insert(id);
    EXPECT_EQ(Id::parse(id.text()), id);
    // Position 14 holds the version and position 19 the variant, hyphens counted.
    EXPECT_EQ(id.text()[14], '4');
    EXPECT_NE(std::string_view("89ab").find(id.text()[19]), std::string_view::npos);
  }
  EXPECT_EQ(made.size(), 1000u);
}

TEST(BlobHashes, AreLowerCaseDigestsOnly) {
  const std::string text = hex(blake3("a book"));
  EXPECT_EQ(BlobHash::parse(text).text(), text);
  EXPECT_EQ(BlobHash(blake3("a book")), BlobHash::parse(text));
  // With two more bytes this has the right length of 64. So "aA", "g0", " a" and the two bytes of
  // "é" fail by their characters, the first three by their length.
  const std::string rest(62, 'a');
  for (const std::string& bad :
       {std::string(), rest + "a", rest + "aaa", rest + "aA", rest + "g0", rest + " a", rest + "é"}) {
    EXPECT_FALSE(BlobHash::parse(bad)) << bad;
  }
}
