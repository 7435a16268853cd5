/*
 * Checks how metadata is collected from KFX containers that kfx_maker.h puts together. The reader
 * searches the values of the entities for pairs of a name and a text, wherever they are nested,
 * and damaged or protected entities do not stop it. A container that is protected as a whole, or
 * whose own header is damaged, gives an error.
 */
#include "core/formats/kfx.h"

#include <gtest/gtest.h>

#include "tests/core/formats/error_of.h"
#include "tests/core/formats/kfx_maker.h"

using namespace formats;
using namespace std::string_literals;

namespace {

// The literal is in two pieces because D is a hex digit and would otherwise be read as part of the
// escape \xEA.
constexpr std::string_view drm =
    "\xEA"
    "DRMION\xEE";

std::string kfx_error(ByteView file) {
  return error_of([&] { kfx::read(file); });
}

}  // namespace

TEST(Kfx, FindsFactsInEveryPlace) {
  const std::string file = kfx_file({
      fact("title", "Sea"),
      "\xB0" + fact("title", "second"),
      list(fact("author", "Ann") + structure({fact("Bo", "author"), "\x11"})),  // also inside others, and turned round
      fact("author", "Ann") + fact("author", " Cy ") + fact("Author", "Di"),
      fact("publisher", "title"),                            // the first of two names is one
      structure({text("language"), text("en"), text("x")}),  // no pair
      structure({text("description"), "\x71\4"}),            // a symbol says nothing
      fact("issue_date", "2019-03-07"),
      fact("asset_id", "B00TEST123"),
      fact("content_id", "c\xFF"),
      fact("cde_content_type", "EBOK") + "\xF0",  // damaged: the whole entity is left out
      std::string(drm) + "secret",
  });
  const auto [book, details] = kfx::read(file);
  EXPECT_EQ(book.title, "Sea");
  // "Ann" occurs twice but counts once, and " Cy " is trimmed. Names are compared with their case,
  // so "Author" adds nobody.
  ASSERT_EQ(book.authors.size(), 3);
  EXPECT_EQ(book.authors[1].name, "Bo");
  EXPECT_EQ(book.authors[2].name, "Cy");
  EXPECT_EQ(book.publisher, "title");
  EXPECT_FALSE(book.language || book.description);
  EXPECT_EQ(book.published, "2019-03-07");
  EXPECT_EQ(book.identifiers.at(0), (model::Identifier{{model::IdentifierScheme::asin, {}}, "B00TEST123"}));
  EXPECT_EQ(details.content_id, "c\uFFFD");
  EXPECT_FALSE(details.cde_content_type);
  EXPECT_TRUE(details.drm_entities);
  // The count covers the damaged and the protected entity too.
  EXPECT_EQ(details.entity_count, 12);
  EXPECT_EQ(details.version, 2);
  EXPECT_FALSE(kfx::extract_cover(file));
}

TEST(Kfx, TakesOnlyARealNumberAsAsin) {
  const auto asin = [](const std::string& facts) { return kfx::read(kfx_file({facts})).second.asin; };
  // An "ASIN" fact wins over "asset_id" and is taken as it is. Even a blank one keeps the asset_id
  // from being used. An asset_id must look like an ASIN, and the first one decides.
  EXPECT_EQ(asin(fact("asset_id", "B00TEST123") + fact("ASIN", "X")), "X");
  EXPECT_FALSE(asin(fact("asset_id", "B00TEST123") + fact("ASIN", "  ")));
  EXPECT_FALSE(asin(fact("asset_id", "b00test123")));
  EXPECT_FALSE(asin(fact("asset_id", "short") + fact("asset_id", "B00TEST123")));
}

TEST(Kfx, NamesWhatIsDamagedOrProtected) {
  // This makes 19 bytes: 6 + 1 + 3 + 9. A header length of 17 is therefore below the 18 bytes a
  // header needs, 19 just fits, and 20 reaches past the end.
  const auto with_header = [](char size) { return "CONT\2\0"s + size + "\0\0\0 8 bytes "s; };
  EXPECT_EQ(kfx_error(std::string(drm) + "..."), "content is DRM-protected: KFX DRMION container");
  EXPECT_EQ(error_of([] { kfx::extract_cover(drm); }), "content is DRM-protected: KFX DRMION container");
  EXPECT_EQ(kfx_error("CON"), "not a valid container: missing KFX CONT signature");
  EXPECT_EQ(kfx_error("CONT\2\0\x12\0\0"s), "truncated input: KFX container header");
  EXPECT_EQ(kfx_error(with_header(17)), "malformed KFX container header: header length 17");
  EXPECT_EQ(kfx_error(with_header(20)), "malformed KFX container header: header length 20");
  EXPECT_EQ(kfx_error(with_header(19)), "no error");

  // Entities whose headers lead outside are passed over.
  EXPECT_EQ(kfx_error(with_header(18) + "ENTY\0\0\xFF\xFF\xFF\xFF" + "ENTY\0\0"s), "no error");
  // Bare marks are enough to be counted, and the first stands one byte behind the header's end, so
  // entities are found by searching.
  std::string many = with_header(18);
  for (int i = 0; i < 100'000; ++i) many += "ENTY";
  EXPECT_EQ(kfx::read(many).second.entity_count, 100'000);
  EXPECT_EQ(kfx_error(many + "ENTY"), "input exceeds safety limit: KFX entity count");
}
