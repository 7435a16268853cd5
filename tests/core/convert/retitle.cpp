/*
 * Puts titles and authors into small EPUBs with retitled_epub and reads them back. The first test
 * runs one set of names over packages written in different styles and checks that the other
 * entries keep their contents. The second covers names that are not given and packages that need
 * mending. An empty result means that the book needs no change, which is also what a second run on
 * the outcome has to give.
 */
#include "core/convert/retitle.h"

#include <gtest/gtest.h>

#include "core/formats/epub.h"
#include "core/formats/zip.h"
#include "tests/core/convert/small_epub.h"

namespace convert {
namespace {

using Authors = std::vector<model::Author>;

TEST(Retitle, APackageSaysWhatTheLibraryDoes) {
  // They differ in how they mark roles, in prefixes, in the older dc-metadata wrapper and in empty
  // elements. The last has stray brackets and no closing metadata tag.
  const std::string packages[] = {
      "<metadata><title>Old</title><creator role='aut' file-as='Man, Old'>Old Man</creator>"
      "<creator role='ill'>A Painter</creator><language>en</language></metadata>",
      "<metadata><dc:creator id='a'>Old Man</dc:creator><dc:title id='t'> O<!-- -->ld </dc:title>"
      "<dc:title>A subtitle</dc:title><meta refines='#t' property='file-as'>Old</meta>"
      "<meta refines='#a' property='role'>ann</meta><meta refines='#a' property='role'>aut</meta>"
      "<dc:creator id='b'>Ed</dc:creator>"
      "<meta refines='#b' property='role'>edt</meta><dc:language>en</dc:language></metadata>",
      "<metadata><dc-metadata><dc:language>en</dc:language></dc-metadata></metadata>",
      "<metadata><dc:title/><dc:creator> </dc:creator><dc:language>en</dc:language></metadata>",
      "<metadata><dc:title>A <3 B</dc:title><dc:description>a<br>b</dc:description><dc:language>en</dc:language>"};
  // The title has blanks around it, which are trimmed, and characters that XML has to escape.
  const model::BookMetadata names{.title = " Salt & <Water> ", .authors = {{"Ada \"A\" Ek"}, {"Bo"}}};
  for (const std::string& package : packages) {
    SCOPED_TRACE(package);
    const std::string before = small_epub({"<p>Text.</p>"}, {{"x.bin", "bytes", 8}}, package);
    const std::string after = retitled_epub(before, names).value();
    const model::BookMetadata now = formats::epub::read(after).first;
    EXPECT_EQ(now.title, "Salt & <Water>");
    EXPECT_EQ(now.authors, (Authors{{"Ada \"A\" Ek"}, {"Bo"}}));
    EXPECT_EQ(now.language, "en");
    const formats::ZipArchive archive(after);
    const std::string written = archive.read(*archive.find("p.opf"), formats::input_file);
    for (const char* empty : {"<dc:title/>", "<dc:creator> </dc:creator>"}) EXPECT_FALSE(written.contains(empty));
    // The EPUB container format wants mimetype as the first entry, so rewriting must not reorder
    // the archive.
    EXPECT_EQ(archive.entries()[0].name, "mimetype");
    EXPECT_EQ(archive.read(*archive.find("0.xhtml"), formats::input_file), "<p>Text.</p>");
    EXPECT_EQ(archive.read(*archive.find("x.bin"), formats::input_file), "bytes");
    // The names still carry their blanks, so the comparison has to trim them too.
    EXPECT_EQ(retitled_epub(after, names), std::nullopt);
  }
}

TEST(Retitle, WhatTheLibraryDoesNotKnowStays) {
  const std::string book = small_epub({""}, {}, "<metadata><title>Old</title><creator>Ada</creator></metadata>");
  EXPECT_EQ(retitled_epub(book, {}), std::nullopt);
  EXPECT_EQ(formats::epub::read(retitled_epub(book, {.title = "New"}).value()).first.authors, Authors{{"Ada"}});
  // This package has no metadata element to write into.
  EXPECT_THROW(retitled_epub(small_epub({""}), {.title = "New"}), formats::FormatError);

  // No names are given, yet the book comes back changed because its package was not well-formed:
  // the bare ampersand and the unclosed br become text.
  const std::string mended =
      retitled_epub(small_epub({""}, {}, "<metadata><title>R&D<br></title></metadata>"), {}).value();
  const formats::ZipArchive archive(mended);
  EXPECT_TRUE(archive.read(*archive.find("p.opf"), formats::input_file).contains("<title>R&amp;D&lt;br></title>"));
}

}  // namespace
}  // namespace convert
