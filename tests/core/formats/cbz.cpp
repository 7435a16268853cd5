/*
 * Builds small comic archives in memory and checks what cbz::read and cbz::extract_cover make of
 * them. The tests that vary the book information go through one builder, which puts image entries
 * and an XML entry into a zip. A page's bytes contain its own name, so a returned cover tells
 * which page it was. The cases cover page order, metadata, fallbacks for a missing title, choice
 * of the cover, and limits.
 */
#include "core/formats/cbz.h"

#include <gtest/gtest.h>

#include "tests/core/formats/error_of.h"
#include "tests/core/formats/zip_maker.h"

using namespace formats;

namespace {

// The XML entry is named in unusual case and comes last, so the tests built on this also need a
// lookup that ignores case and position.
std::string comic(std::string_view info, const std::vector<std::string>& pages = {"1.jpg"}) {
  std::vector<CraftedEntry> entries;
  for (const auto& page : pages) entries.push_back({page, "\xFF\xD8\xFF" + page});
  entries.push_back({"comicinfo.XML", "<ComicInfo>" + std::string(info) + "</ComicInfo>", 8});
  return crafted_zip(entries);
}

// The bar after every name, the last one too, makes an extra or empty name visible in the
// comparison.
std::string names(const auto& all) {
  std::string text;
  for (const auto& it : all) text += it.name + "|";
  return text;
}

}  // namespace

TEST(Cbz, OrdersPagesAsReadersExpect) {
  const std::vector<std::string> ordered = {"001.png",      "1.png",      "2/p.jpg",      "ch2/p1.jpg",
                                            "ch10/p1.AVIF", "img01.jpg",  "img1.jxl",     "Page1.PNG",
                                            "page9.jpeg",   "page10.jpg", "page10a.webp", "pagé.bmp"};
  // None of these may add a page: a folder, other file types, hidden files and macOS leftovers.
  // The second "1.png" repeats a name from the ordered list, and the expected count still has it
  // once.
  std::vector<std::string> pages = {"scans/",          "notes.txt",       ".x.jpg", "a/._p1.jpg",
                                    "__MACOSX/p1.jpg", "a/ComicInfo.xml", "1.png"};
  // The pages go in backwards, so keeping the archive's order would fail.
  pages.insert(pages.begin(), ordered.rbegin(), ordered.rend());
  for (std::size_t i = 0; i < ordered.size(); ++i) {
    // Naming page i as the cover reads the sorted list one position at a time. Image counts from
    // 0, so 0 must give "001.png". FrontCover is found among several types in one attribute.
    const std::string front = "<Pages><Page Image='" + std::to_string(i) + "' Type='Story FrontCover'/></Pages>";
    const auto details = cbz::read(comic(front, pages)).second;
    EXPECT_EQ(details.cover_page, ordered[i]);
    EXPECT_EQ(details.page_count, ordered.size());
  }
}

TEST(Cbz, ReadsWhatIsSaidOfTheBook) {
  const auto [book, details] = cbz::read(comic(R"(
      <Title> Sea &amp; <b>Sky</b> </Title><title>second</title><Series>Starfall</Series><Number>12.5</Number>
      <Writer>Ann Lee &amp; Bo Chen</Writer><Inker>C</Inker><Penciller>A, B</Penciller>
      <Genre>Action; Adventure</Genre><Tags>Adventure, action</Tags><x:LanguageISO>en</x:LanguageISO>
      <Publisher/><Summary><![CDATA[<One>]]></Summary><Year>2019</Year><Month>3</Month><Day>7</Day>
      <GTIN>978-0-306-40615-7</GTIN><Manga>Yes</Manga>)"));
  // The first title wins, its inner tags are dropped and the outer spaces trimmed.
  EXPECT_EQ(book.title, "Sea & Sky");
  EXPECT_EQ(book.series->name, "Starfall");
  EXPECT_EQ(book.series->index, 12.5);
  EXPECT_EQ(names(book.authors), "Ann Lee|Bo Chen|");
  // The inker stands first in the XML but comes out last, so contributors are not in document
  // order.
  EXPECT_EQ(names(details.contributors), "A|B|C|");
  EXPECT_EQ(details.contributors[2].role, "Inker");
  // Genre and Tags are merged. The second "Adventure" is dropped, while "action" stays beside
  // "Action" because case counts.
  EXPECT_EQ(book.subjects, (std::vector<std::string>{"Action", "Adventure", "action"}));
  EXPECT_EQ(book.language, "en");
  EXPECT_FALSE(book.publisher);
  EXPECT_EQ(book.description, "<One>");
  EXPECT_EQ(book.published, "2019-03-07");
  EXPECT_EQ(book.identifiers.at(0), (model::Identifier{{model::IdentifierScheme::isbn, {}}, "9780306406157"}));
  EXPECT_EQ(details.manga, "Yes");
  EXPECT_TRUE(details.has_comic_info);
}

TEST(Cbz, FindsATitleAndADate) {
  struct Case {
    std::string_view info, page, title;
    std::optional<std::string> published;
  };
  // Without a title, the series and number serve, then the innermost folder of the page, as "b"
  // for "a/b/c.png". A day without a month is left out of the date, and a year of 19 gives no
  // date. The last case shows that a title survives broken XML after it.
  for (const auto& [info, page, title, published] : {
           Case{"<Series>Starfall</Series><Number>twelve</Number><Year>2019</Year>", "1.jpg", "Starfall #twelve",
                "2019"},
           Case{"<Series>Starfall</Series><Year>2019</Year><Month>3</Month>", "1.jpg", "Starfall", "2019-03"},
           Case{"<Year>2019</Year><Day>7</Day>", "Vol 1/001.jpg", "Vol 1", "2019"},
           Case{"<Year>19</Year>", "a/b/c.png", "b", {}},
           Case{"<Title> </Title>", "v1.001.jpg", "", {}},
           Case{"<Title>Rain</Title><Year>2019</Year><Summary>I <3 it", "1.jpg", "Rain", "2019"},
       }) {
    const auto book = cbz::read(comic(info, {std::string(page)})).first;
    EXPECT_EQ(book.title, title);
    EXPECT_EQ(book.published, published);
  }
}

TEST(Cbz, GivesTheCoverPageWhenItIsAKnownImage) {
  const std::vector<std::string> pages = {"1.jpg", "2.jpg", "3.jpg"};
  // Cutting off the three leading image bytes leaves the page's name.
  const auto cover = [&](std::string_view info) { return cbz::extract_cover(comic(info, pages))->bytes.substr(3); };
  // An index that is no number is passed over, while " +2 " is read as 2, the third page.
  EXPECT_EQ(cover("<Page Image='x' Type='FrontCover'/><Page Image=' +2 ' Type='FrontCover'>.</Page>"), "3.jpg");
  EXPECT_EQ(cover("<Page Image='1' Type='frontcover'/>"), "1.jpg");
  // Index 99 is a number, so the search ends there and the first page is used. Otherwise the
  // second element would give "2.jpg".
  EXPECT_EQ(cover("<Page Image='99' Type='FrontCover'/><Page Image='1' Type='FrontCover'/>"), "1.jpg");
  EXPECT_FALSE(cbz::extract_cover(crafted_zip({{"1.avif", "ftypavif"}})));
}

TEST(Cbz, NamesWhatIsMissingOrTooLarge) {
  const auto error = [](const std::string& file) { return error_of([&] { cbz::extract_cover(file); }); };
  EXPECT_EQ(error(comic("", {})), "required entry missing: page images in CBZ");
  // Broken or oversized book information does not stop the cover from being found. The spaces
  // alone are 8 MiB, and the tags around them push the entry above that.
  EXPECT_EQ(error(comic("<a></b>")), "no error");
  EXPECT_EQ(error(comic(std::string(8 << 20, ' '))), "no error");
  // The page holds a single byte, so it is the size given here, one more than 64 MiB, that is
  // refused.
  EXPECT_EQ(error(crafted_zip({{"1.jpg", "x", 8, 0, (64 << 20) + 1}})), "input exceeds safety limit: cover page");
}
