/*
 * Writes EPUBs with EpubWriter and reads them back with the project's own readers, so that both
 * sides are held to the same meaning. Files are added first, then finish takes the metadata, the
 * spine, the contents and the cover and returns the bytes. One test gives everything, the other
 * next to nothing, to see what gets filled in.
 */
#include "core/convert/epub_writer.h"

#include <gtest/gtest.h>

#include <cstdlib>

#include "core/base/files.h"
#include "core/convert/open_check.h"
#include "core/formats/epub.h"
#include "core/formats/sniff.h"
#include "tests/support/folder.h"

namespace convert {
namespace {

using model::IdentifierScheme;

// The title and body are empty, yet the page is well-formed, as the check with xmllint below
// needs.
constexpr std::string_view empty_page =
    "<html xmlns='http://www.w3.org/1999/xhtml'><head><title/></head><body/></html>";

TEST(EpubWriter, WritesWhatOurReadersReadBack) {
  // The title ends in a control character that XML can't hold, so it must be gone when read back.
  // The third author has a blank name and is dropped, which leaves two. Tags and subjects are
  // written as one list in which case doesn't matter, so "fantasy" adds nothing to "Fantasy".
  model::BookMetadata metadata{.title = "A & <B>\x01",
                               .authors = {{"Jane \"J\" Austen", "Austen, Jane"}, {"Second", {}}, {" ", "x"}},
                               .language = "en",
                               .publisher = "P & Q",
                               .published = "1813",
                               .description = "<p>Text</p>",
                               .identifiers = {{{IdentifierScheme::isbn}, "9780306406157"}},
                               .tags = {"Fantasy"},
                               .subjects = {"fantasy", "Magic"}};
  // The depths run 0, 1, 2 and back to 0, so nested lists must be opened and closed correctly. The
  // space and the é in the path and the space in the fragment have to survive being written as
  // links.
  const std::vector<model::TocEntry> toc = {{"One", "OEBPS/text/1 é.xhtml", {}, 0, 0},
                                            {"Deep &", "OEBPS/text/1 é.xhtml", "a b", 0, 1},
                                            {"Deeper", "OEBPS/text/2.xhtml", {}, 1, 2},
                                            {"Two", "OEBPS/text/2.xhtml", {}, 1, 0}};
  // Called twice with the same input, it must give identical bytes, so nothing in the book may
  // depend on the clock or on chance.
  const auto write = [&] {
    EpubWriter writer("input");
    writer.add("OEBPS/text/1 é.xhtml", empty_page, "application/xhtml+xml", "svg");
    writer.add("OEBPS/text/2.xhtml", empty_page, "application/xhtml+xml");
    writer.add("OEBPS/images/1.jpg", "picture", "image/jpeg");
    return writer.finish(metadata, {"OEBPS/text/1 é.xhtml", "OEBPS/text/2.xhtml"}, toc, "OEBPS/images/1.jpg");
  };
  const std::string epub = write();
  EXPECT_EQ(write(), epub);
  EXPECT_EQ(formats::sniff_format(epub), model::BookFormat::epub);
  EXPECT_EQ(formats::epub::cover_bytes(epub), "picture");

  const formats::ZipArchive archive(epub);
  const auto opf = formats::epub::read_package(archive);
  const auto& read = opf.metadata;
  EXPECT_EQ(read.title, "A & <B>");
  ASSERT_EQ(read.authors.size(), 2u);
  EXPECT_EQ(read.authors[0].name + "/" + read.authors[0].sort.value_or(""), "Jane \"J\" Austen/Austen, Jane");
  EXPECT_EQ(*read.language + *read.publisher + *read.published + *read.description, "enP & Q1813<p>Text</p>");
  ASSERT_EQ(read.identifiers.size(), 1u);
  EXPECT_EQ(read.identifiers[0].scheme, metadata.identifiers[0].scheme);
  EXPECT_EQ(read.identifiers[0].value, "9780306406157");
  EXPECT_EQ(read.subjects, (std::vector<std::string>{"Fantasy", "Magic"}));

  const auto book = open_check(archive);
  EXPECT_EQ(book.toc(), toc);
  ASSERT_EQ(book.spine().size(), 2u);
  // The weight of a page is its size before compression.
  EXPECT_EQ(book.spine()[0].weight, empty_page.size());

  const support::Folder folder;
  for (const auto& entry : archive.entries()) {
    // Everything but the mimetype and the picture is XML and goes through the check below.
    if (entry.name == "mimetype" || entry.name.ends_with(".jpg")) continue;
    core::write_file(folder / "x.xml", archive.read(*archive.find(entry.name), {"entry", 1 << 20}));
    // Needs xmllint on the path, or the test fails. It exits with 0 only for well-formed input,
    // and --nonet keeps it from fetching anything.
    EXPECT_EQ(std::system(("xmllint --nonet --noout " + (folder / "x.xml").string()).c_str()), 0) << entry.name;
  }
}

TEST(EpubWriter, FillsWhatABookMustHave) {
  EpubWriter writer("input");
  writer.add("OEBPS/1.xhtml", empty_page, "application/xhtml+xml");
  // The metadata, contents and cover are all empty.
  const std::string epub = writer.finish({}, {"OEBPS/1.xhtml"}, {}, {});
  const formats::ZipArchive archive(epub);
  const auto metadata = formats::epub::read_package(archive).metadata;
  // The title falls back to "Untitled" and the language to "und", the code for undetermined.
  EXPECT_EQ(metadata.title + *metadata.language, "Untitledund");
  EXPECT_EQ(metadata.identifiers.at(0).scheme, IdentifierScheme{IdentifierScheme::uuid});
  // Without contents there is one entry, which leads to the first page and bears the title of the
  // book.
  EXPECT_EQ(open_check(archive).toc(), (std::vector<model::TocEntry>{{"Untitled", "OEBPS/1.xhtml", {}, 0, 0}}));
}

}  // namespace
}  // namespace convert
