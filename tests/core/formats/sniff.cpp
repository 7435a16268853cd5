/*
 * Checks how files and images are recognised by their bytes, and which archive entry names count
 * as staying inside their folder. Many cases come in pairs that sit on either side of a limit, so
 * moving a search window by one byte breaks a test. Formats are recognised from short made-up
 * beginnings; telling an EPUB from a comic archive without a mark at the front takes a real ZIP
 * file.
 */
#include "core/formats/sniff.h"

#include <gtest/gtest.h>

#include "core/formats/cover.h"
#include "tests/core/formats/zip_maker.h"

namespace formats {
namespace {

using model::BookFormat;

// Fills front with blanks up to offset, or cuts it there, so that mark begins exactly at offset.
// With an empty mark the result is offset bytes long.
std::string at(std::size_t offset, std::string_view mark, std::string front = {}) {
  front.resize(offset, ' ');
  return front.append(mark);
}

TEST(Sniff, KnowsABookByItsFirstBytes) {
  const std::string zip = "PK\3\4", epub = "application/epub+zip";
  // PDF and FictionBook marks must end within the first 1024 bytes: 1019 + 5 and 1012 + 12 both
  // reach 1024, and one byte later nothing is found. The EPUB type may start at 2047 but not at
  // 2048, where the file counts as a plain ZIP and so as a comic. A PDF mark at the front wins
  // over BOOKMOBI at 60. The literal after \xEA is split because the D would otherwise be read as
  // another hex digit.
  const std::pair<std::string, std::optional<BookFormat>> cases[] = {{"", {}},
                                                                     {"%PDF-1.4", BookFormat::pdf},
                                                                     {at(60, "BOOKMOBI"), BookFormat::mobi},
                                                                     {at(60, "BOOKMOB"), {}},
                                                                     {at(60, "BOOKMOBI", "%PDF-"), BookFormat::pdf},
                                                                     {"\xEA"
                                                                      "DRMION\xEE",
                                                                      BookFormat::kfx},
                                                                     {"CONT", BookFormat::kfx},
                                                                     {zip, BookFormat::cbz},
                                                                     {at(2047, epub, zip), BookFormat::epub},
                                                                     {at(2048, epub, zip), BookFormat::cbz},
                                                                     {"Rar!\x1A\x07", BookFormat::cbr},
                                                                     {"AT&TFORM....DJVU", BookFormat::djvu},
                                                                     {"TPZ", BookFormat::topaz},
                                                                     {at(1019, "%PDF-"), BookFormat::pdf},
                                                                     {at(1020, "%PDF-"), {}},
                                                                     {at(1012, "<FictionBook"), BookFormat::fb2},
                                                                     {at(1013, "<FictionBook"), {}}};
  for (const auto& [file, format] : cases) EXPECT_EQ(sniff_format(file), format) << file.size() << file.substr(0, 8);
}

TEST(Sniff, KnowsAnEpubWhoseTypeIsNotNamedAtItsFront) {
  // The picture comes first, so the type is not at the front of the archive where an EPUB usually
  // has it.
  const CraftedEntry picture{"_static/icon.png", std::string(3000, 'x')};
  const std::string epub = crafted_zip({picture, {"META-INF/container.xml"}, {"mimetype", "application/epub+zip"}});
  EXPECT_EQ(sniff_format(epub), BookFormat::epub);
  // The whole entry name has to match; the same path below another folder leaves the archive a
  // comic.
  EXPECT_EQ(sniff_format(crafted_zip({picture, {"extra/META-INF/container.xml"}})), BookFormat::cbz);
}

TEST(Sniff, KnowsAnImageByItsFirstBytes) {
  // The dots in the WebP case stand where the file size would be, so its value does not matter. A
  // bitmap needs 26 bytes: with BM in front, 26 are accepted and 25 are not.
  const std::pair<std::string, std::optional<ImageType>> cases[] = {{"\xFF\xD8\xFF", ImageType::jpeg},
                                                                    {"\x89PNG\r\n\x1A\n", ImageType::png},
                                                                    {"GIF87a", ImageType::gif},
                                                                    {"GIF88a", {}},
                                                                    {"RIFF....WEBP", ImageType::webp},
                                                                    {at(26, "", "BM"), ImageType::bmp},
                                                                    {at(25, "", "BM"), {}}};
  for (const auto& [image, type] : cases) EXPECT_EQ(sniff_image(image), type) << image;
}

TEST(Sniff, TellsWhichEntryNamesStayInsideTheirFolder) {
  using namespace std::string_view_literals;
  // The sv suffix keeps the zero byte in the second name, at which a plain C string would end.
  // Both kinds of slash count, and a single letter before a colon is refused like a drive.
  for (const auto name :
       {""sv, "a\0"sv, "a/../b"sv, "a\\..\\b"sv, ".."sv, "a/.."sv, "/a"sv, "\\a"sv, "C:a"sv, "c:\\a"sv, "a:b"sv})
    EXPECT_FALSE(is_safe_entry_name(name)) << name;
  // Near misses that have to pass: dots that are part of a longer name, a digit before the colon,
  // and two letters before it.
  for (const auto name : {"..a", "a..", "./a", "a//b", "1:a", "ab:c"}) EXPECT_TRUE(is_safe_entry_name(name)) << name;
}

}  // namespace
}  // namespace formats
