/*
 * Checks the tolerant reading of the book list that calibre leaves on a device. Good fields are
 * kept beside bad ones, but a text that is damaged as a whole gives no entries and no store id.
 */
#include "core/devices/volume/calibre.h"

#include <gtest/gtest.h>

namespace devices {
namespace {

TEST(CalibreFiles, AFieldOfTheWrongTypeCostsOnlyItself) {
  // The entries without a usable lpath are skipped, and the later "a" replaces the earlier. Dates
  // are cut to the day. "None" means no date, yet it is kept as a publisher's name. In "b" the
  // size is no whole number, the series index has no series to belong to, and the identifiers come
  // from the "classifiers" key.
  const auto entries = parse_calibre_cache(R"([7, {"lpath": ""}, {"lpath": "a", "title": "Earlier"},
    {"lpath": "a", "size": 12, "title": "Sea", "authors": ["A", 7, ""], "publisher": "None", "languages": ["fra", "eng"],
     "pubdate": {"__class__": "datetime.datetime", "__value__": "2001-02-03T04:05:06+00:00"}, "series": "S",
     "series_index": 3, "identifiers": {"isbn": "1", "amazon": "2", "goodreads": "3", "x": 5}},
    {"lpath": "b", "size": 12.5, "title": "", "pubdate": "None", "series_index": 2, "identifiers": 7,
     "classifiers": {"ISBN": "1"}}])");
  using Scheme = model::IdentifierScheme;
  ASSERT_EQ(entries.size(), 2u);
  EXPECT_EQ(entries.at("a").size, 12u);
  EXPECT_EQ(entries.at("a").metadata,
            (model::BookMetadata{
                .title = "Sea",
                .authors = {{"A"}, {""}},
                .language = "fra",
                .publisher = "None",
                .published = "2001-02-03",
                .identifiers = {{{Scheme::asin}, "2"}, {{Scheme::other, "goodreads"}, "3"}, {{Scheme::isbn}, "1"}},
                .series = {{"S", 3.0}}}));
  EXPECT_FALSE(entries.at("b").size);
  EXPECT_EQ(entries.at("b").metadata,
            (model::BookMetadata{.title = "Unknown", .identifiers = {{{Scheme::other, "ISBN"}, "1"}}}));

  // Text after the end, an object in place of the list, and nesting deep enough to exhaust the
  // stack of a careless recursive parser.
  for (const std::string& damaged :
       {std::string(R"([{"lpath": "a"}] x)"), {R"({"lpath": "a"})"}, std::string(99'999, '[')}) {
    EXPECT_TRUE(parse_calibre_cache(damaged).empty());
    EXPECT_FALSE(calibre_store_uuid(damaged));
  }
}

}  // namespace
}  // namespace devices
