/*
 * Builds tiny books in memory and checks when with_front_page puts a new page before the first
 * one, and that the book otherwise stays as it was. kepub() zips a book of one page whose body the
 * test chooses, and the result is read back as an archive, as metadata, as a reading order and as
 * chapters. An empty optional means that the book gets no page.
 */
#include "core/kobo/book_file.h"

#include <gtest/gtest.h>

#include "core/convert/open_check.h"
#include "core/formats/epub.h"
#include "tests/core/formats/zip_maker.h"

namespace kobo {
namespace {

using formats::ZipArchive;

// The prefix goes in front of the names of the package's own elements, so "opf:" gives
// <opf:package, and more is added at the end of the metadata.
std::string kepub(const std::string& first_page, const std::string& prefix = "", const std::string& more = "") {
  const auto tag = [&](const std::string& name) { return "<" + prefix + name; };
  const std::string package =
      tag("package") + " xmlns:opf='o' xmlns:dc='d'>" + tag("metadata") + "><dc:title>The Salt Ledger</dc:title>" +
      "<dc:creator>Marit Oyelaran</dc:creator>" + more + "</" + prefix + "metadata>" + tag("manifest") + ">" +
      tag("item") + " id='a' href='a.xhtml' media-type='application/xhtml+xml'/></" + prefix + "manifest>" +
      tag("spine") + ">" + tag("itemref") + " idref='a'/></" + prefix + "spine></" + prefix + "package>";
  return crafted_zip(
      {{"mimetype", "application/epub+zip"},
       {"META-INF/container.xml", "<rootfile full-path='OEBPS/p.opf'/>", 8},
       {"OEBPS/p.opf", package, 8},
       {"OEBPS/a.xhtml", "<html><head><title>x</title></head><body>" + first_page + "</body></html>", 8}});
}

TEST(KoboBookFile, OnlyABookThatBeginsWithTextGetsAFrontPage) {
  const std::string story = "<p>" + std::string(500, 'a') + "</p>";
  // A short text is still text, so the dedication gets a page. The title is recognized in capitals
  // and across a line break, the author across a doubled space.
  const std::tuple<const char*, std::string, bool> cases[] = {
      {"text", story, true},
      {"a title above its text", "<h1>The Salt Ledger</h1>" + story, true},
      {"a dedication", "<p>For Jonas</p>", true},
      {"a picture", "<img src='cover.jpg' alt='Cover'/>", false},
      {"a title", "<h1>THE SALT<br/>LEDGER</h1><p>a novel</p>", false},
      {"an author under a title of its own", "<h1>Ledger of Salt</h1><p>Marit  Oyelaran</p>", false},
      {"an empty page", "<p>&#160;</p>", false}};
  for (const auto& [name, page, needs_one] : cases) {
    EXPECT_EQ(with_front_page(kepub(page)).has_value(), needs_one) << name;
    EXPECT_FALSE(with_front_page(kepub(page, "", "<meta property='rendition:layout'>pre-paginated</meta>"))) << name;
  }
  EXPECT_FALSE(with_front_page("no book"));
}

TEST(KoboBookFile, TheFrontPageIsTheFirstOfABookThatIsOtherwiseTheSame) {
  for (const std::string prefix : {"", "opf:"}) {
    const std::string old = kepub("<p>Once.</p>", prefix);
    const std::string book = with_front_page(old).value();
    std::vector<std::string> pages;
    const auto opened = convert::open_check(ZipArchive(book));
    for (const auto& page : opened.spine()) pages.push_back(page.href);
    EXPECT_EQ(pages, (std::vector<std::string>{"OEBPS/quarrendel-front-page.xhtml", "OEBPS/a.xhtml"}));
    EXPECT_EQ(formats::epub::read(book).first, formats::epub::read(old).first);
    // An EPUB needs its mimetype as the first entry of the archive, so the new page may not be put
    // before it.
    EXPECT_EQ(ZipArchive(book).entries()[0].name, "mimetype");
    // A second pass adds nothing, so a book that comes through twice does not gain two pages.
    EXPECT_FALSE(with_front_page(book));
    EXPECT_NE(chapters(book), chapters(old));
  }
}

}  // namespace
}  // namespace kobo
