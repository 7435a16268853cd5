/*
 * Builds a tiny book in each format that can be read and checks that read_metadata() and
 * extract_cover() choose the reader from the bytes alone. The books share one title and one
 * picture, so a single loop can check them all. Bytes of other formats must make both functions
 * fail alike.
 */
#include "core/formats/book_file.h"

#include <gtest/gtest.h>

#include "tests/core/formats/error_of.h"
#include "tests/core/formats/kfx_maker.h"
#include "tests/core/formats/mobi_maker.h"
#include "tests/core/formats/pdf_maker.h"
#include "tests/core/formats/zip_maker.h"

using namespace formats;
using model::BookFormat;

namespace {

// Only the first three bytes are those of a JPEG, which is enough here as no picture is decoded.
const std::string jpeg = "\xFF\xD8\xFF picture";

// The manifest calls the cover a JPEG whatever its bytes are, so "<svg/>" shows that the bytes
// decide.
std::string epub_file(const std::string& cover) {
  return crafted_zip({{"mimetype", "application/epub+zip"},
                      {"META-INF/container.xml", "<rootfile full-path='p.opf'/>"},
                      {"p.opf",
                       "<package><dc:title>Sea</dc:title>"
                       "<item id='c' href='c' media-type='image/jpeg' properties='cover-image'/></package>"},
                      {"c", cover}});
}

// The version makes the format: 6 is read as mobi, 8 as azw3. The cover is counted from
// first_image, so 0 means record 1, the picture after the header.
std::string mobi_file(std::uint32_t version) {
  MobiHeader header;
  header.version = version, header.name = "Sea", header.first_image = 1;
  header.exth = {{mobi::exth::cover, number(0)}};
  return palm_file({header.record(), jpeg});
}

// The filter decides whether there is a cover: a DCTDecode stream is a JPEG as it stands, while
// JPXDecode gives none.
std::string pdf_book(const std::string& filter) {
  return pdf_file({"<</Pages<</Type/Page/Resources<</XObject<</X 2 0 R>>>>>>>>",
                   pdf_stream("/Subtype/Image/Filter/" + filter, jpeg)},
                  "/Info<</Title(Sea)>>");
}

}  // namespace

TEST(BookFile, IsReadByTheReaderOfItsFormat) {
  for (const auto& [format, file, has_cover] : {
           std::tuple<BookFormat, std::string, bool>{BookFormat::epub, epub_file(jpeg), true},
           {BookFormat::epub, epub_file("<svg/>"), false},
           {BookFormat::mobi, mobi_file(6), true},
           {BookFormat::azw3, mobi_file(8), true},
           {BookFormat::kfx, kfx_file({fact("title", "Sea")}), false},
           {BookFormat::pdf, pdf_book("DCTDecode"), true},
           {BookFormat::pdf, pdf_book("JPXDecode"), false},
           {BookFormat::cbz, crafted_zip({{"Sea/1.jpg", jpeg}}), true},
       }) {
    const auto book = read_metadata(file);
    EXPECT_EQ(book.metadata.title, "Sea");
    EXPECT_EQ(book.format, format);
    const auto cover = extract_cover(file);
    // With "none" for a missing cover one comparison checks both its presence and its bytes.
    EXPECT_EQ(cover ? cover->bytes : "none", has_cover ? jpeg : "none") << format.word();
  }
}

TEST(BookFile, MayBeOfAFormatThatHasNoReader) {
  // The empty file and the short ones also make sure that looking for a signature copes with too
  // few bytes.
  for (const std::string_view file : {"", "text", "Rar!\x1A\x07", "AT&TFORM....DJVU", "TPZ0", "<FictionBook"}) {
    EXPECT_EQ(error_of([&] { read_metadata(file); }), "unsupported format") << file;
    EXPECT_EQ(error_of([&] { extract_cover(file); }), "unsupported format") << file;
  }
}
