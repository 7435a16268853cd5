/*
 * Converts a book on disk from one format to another and checks which pairs are allowed. The first
 * test goes through convert_file with a real file, the second asks find directly whether a
 * converter exists for a pair.
 */
#include "core/convert/convert_file.h"

#include <gtest/gtest.h>

#include "core/base/files.h"
#include "core/convert/error.h"
#include "tests/core/formats/zip_maker.h"
#include "tests/support/folder.h"

namespace convert {
namespace {

using model::BookFormat;

TEST(ConvertFile, ConvertsWhatTheFormatsAllow) {
  const support::Folder folder;
  // The smallest book that will do: the container names p.opf, which lists one page and puts it in
  // the spine.
  core::write_file(folder / "book", crafted_zip({{"META-INF/container.xml", "<rootfile full-path='p.opf'/>"},
                                                 {"p.opf",
                                                  "<p><item id='p' href='p' media-type='text/html'/>"
                                                  "<itemref idref='p'/></p>"},
                                                 {"p", "<html><body>text</body></html>"}}));
  // Gives the first two bytes of the result, which are "PK" for a ZIP, or the text of a
  // ConvertError. Other exceptions pass through.
  const auto convert = [&](const BookFormat& from, const BookFormat& to) -> std::string {
    try {
      return convert_file(folder / "book", from, to, {}, {}).substr(0, 2);
    } catch (const ConvertError& error) { return error.what(); }
  };
  EXPECT_EQ(convert(BookFormat::epub, BookFormat::kepub), "PK");
  EXPECT_EQ(convert(BookFormat::epub, BookFormat::epub), "conversion epub → epub is not supported");
  EXPECT_EQ(convert(BookFormat::from_word("pages"), BookFormat::azw3), "conversion pages → azw3 is not supported");
  // A file that can't be read is a FileError, not a ConvertError.
  EXPECT_THROW(convert_file(folder / "gone", BookFormat::epub, BookFormat::kepub, {}, {}), core::FileError);
}

TEST(Pipeline, HasAConverterForEachPair) {
  const BookFormat::Kind pairs[][2] = {{BookFormat::epub, BookFormat::kepub},
                                       {BookFormat::epub, BookFormat::azw3},
                                       {BookFormat::mobi, BookFormat::epub},
                                       {BookFormat::azw3, BookFormat::epub}};
  for (const auto& [from, to] : pairs) EXPECT_TRUE(find(from, to));
  // Pairs have a direction: EPUB to KEPUB exists, the way back doesn't.
  EXPECT_FALSE(find(BookFormat::kepub, BookFormat::epub));
  EXPECT_FALSE(find(BookFormat::pdf, BookFormat::epub));
}

}  // namespace
}  // namespace convert
