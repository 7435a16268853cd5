/*
 * Checks where the pages of a Kindle book begin, as byte offsets into its unpacked text, and the
 * page file built from them. offsets_for is tried on small books with known text, and for_book is
 * compared byte for byte. The last test goes from an EPUB through the converter and compares with
 * the breaks found in the text itself.
 */
#include "core/kindle/apnx.h"

#include <gtest/gtest.h>

#include "core/base/digest.h"
#include "core/convert/azw3.h"
#include "core/formats/mobi_text.h"
#include "tests/core/convert/small_epub.h"
#include "tests/core/formats/error_of.h"
#include "tests/core/kindle/samples.h"
#include "tests/support/repeated.h"

namespace kindle::apnx {
namespace {

using kindle_test::azw3, support::repeated;
using Offsets = std::vector<std::uint32_t>;

TEST(PageFile, EachMethodFindsItsPages) {
  using enum PageMethod::Kind;
  // A page holds 32 lines, so these 31 paragraphs leave one line to fill before a second page
  // starts. That line ends with its paragraph or after 70 characters, where an entity, a two-byte
  // letter or a run of blanks counts as one: 70 times &amp; gives 248 + 350. The 267 is 248, 16
  // for the b paragraph and 3 for the tag before c.
  const std::string line_31 = repeated(31, "<p>a</p>");  // 248 bytes
  const struct {
    std::string text;
    // With count, the length is divided and the rest dropped: 10 / 4 gives steps of 2, and a fifth
    // offset, 8, is left out to keep four pages. For 11 pages the step would be 0, and one page
    // remains.
    PageMethod method;
    // Where lines finds no visible text or pagebreak no break, steps of 2300 take over. A break
    // with nothing behind it opens no page, yet still prevents that fallback.
    Offsets pages;
  } cases[] = {
      {repeated(4601, "a"), {fast}, {0, 2300, 4600}},
      {repeated(10, "a"), {count, 3}, {0, 3, 6}},
      {repeated(10, "a"), {count, 4}, {0, 2, 4, 6}},
      {repeated(10, "a"), {count, 11}, {0}},
      {line_31 + "<P class=x>b</P><p>c</p>", {lines}, {0, 267}},
      {line_31 + "<span>b</span> <span>c</span>", {lines}, {0}},
      {line_31 + repeated(75, "b"), {lines}, {0, 248 + 70}},
      {line_31 + repeated(70, "&amp;") + "c", {lines}, {0, 248 + 350}},
      {line_31 + repeated(70, "é") + "c", {lines}, {0, 248 + 140}},
      {line_31 + repeated(35, "b  ") + "c", {lines}, {0, 248 + 105}},
      {repeated(1000, "<i> "), {lines}, {0, 2300}},
      {"a<mbp:pagebreak/>b", {pagebreak}, {0, 17}},
      {repeated(3000, "a") + "<MBP:PAGEBREAK>", {pagebreak}, {0}},
      {repeated(3000, "a"), {pagebreak}, {0, 2300}},
  };
  for (const auto& [text, method, pages] : cases)
    EXPECT_EQ(offsets_for(azw3("T", {}, text, ""), method), pages) << text;
}

TEST(PageFile, IsLaidOutAsAKindleReadsIt) {
  std::string record = MobiHeader{.version = 8, .text_length = 2301, .exth = {{113, "B00ABCDEFG"}}}.record();
  const auto expected = [](const std::string& book, const std::string& rest) {
    const std::string header = R"({"contentGuid":")" + core::hex(core::blake3(book)).substr(0, 8) +
                               R"(","asin":"B00ABCDEFG","cdeType":"EBOK",)" + rest,
                      pages = R"x({"asin":"B00ABCDEFG","pageMap":"(1,a,1)"})x";
    // The 12 covers the three numbers before the header, so the second number tells where the part
    // after the header starts. The 2 shifted above 32 matches the two pages: 2301 bytes of text
    // just reach a second one at 2300.
    return number(0x10001) + number(12 + header.size()) + number(header.size()) + header +
           number(1 << 16 | pages.size()) + number(2 << 16 | 32) + pages + number(0) + number(2300);
  };
  const std::string old = palm_file({record});
  EXPECT_EQ(for_book(old), expected(old, R"("fileRevisionId":"1"})"));
  formats::put_u32be(record, 104, 8);
  const std::string kf8 = palm_file({record}, "My Book!!?");
  EXPECT_EQ(for_book(kf8), expected(kf8, R"("format":"MOBI_8","fileRevisionId":"1","acr":"My Book_"})"));
}

TEST(PageFile, SaysWhyThereIsNone) {
  // These books only claim a length. Pages round up, so 65535 * 2300 bytes just fit and one byte
  // more makes 65536; UINT32_MAX shows that the rounding does not wrap at 32 bits.
  const auto declared = [](std::uint32_t length) { return palm_file({MobiHeader{.text_length = length}.record()}); };
  const auto why = [](const std::string& book) {
    return error_of<ApnxError>([&] { for_book(book, {PageMethod::lines}); });
  };
  EXPECT_EQ(why("%PDF"), "not a MOBI file");
  EXPECT_EQ(why(declared(1).substr(0, 90)), "not a MOBI file");
  EXPECT_EQ(why(declared(0)), "no pages");
  EXPECT_EQ(why(declared(65'535 * 2300 + 1)), "too many pages (65536; max 65535)");
  EXPECT_EQ(why(declared(UINT32_MAX)), "too many pages (1867378; max 65535)");
  EXPECT_EQ(offsets_for(declared(65'535 * 2300), {}).size(), 65'535);
}

TEST(PageFile, ADamagedRecordEndsItsTextEarly) {
  // The bytes after a refer back 255 bytes where only one exists, so "lost" is dropped. The next
  // record still counts, which puts b at 1 + 11 = 12. There \5 announces five literal bytes and
  // finds one.
  const std::string book = palm_file({MobiHeader{.text_length = 99, .compression = 2, .text_records = 2}.record(),
                                      "a\x87\xF8lost", "<pagebreak>b\5c"});
  EXPECT_EQ(offsets_for(book, {PageMethod::pagebreak}), (Offsets{0, 12}));
}

TEST(PageFile, PagesOfOurOwnBooksBeginWhereTheirTextSays) {
  const std::string page = "<p>" + repeated(300, "שלום wörld ") + "</p><hr class='pagebreak'/>";
  const std::string styled = "<head><link rel='stylesheet' href='a.css'/></head>";
  const std::string epub =
      small_epub({styled + repeated(20, page) + "<p>End</p>"}, {{"a.css", repeated(9000, "p{} ")}});
  const std::string book = convert::to_azw3(epub, {}, {}).bytes;
  const formats::mobi::PalmDb database(book);
  const std::string text = formats::mobi::TextRecords(database, 0, "KF8").read_text({});

  Offsets breaks{0};
  for (std::size_t at = 0; (at = text.find("pagebreak", at)) != text.npos;)
    breaks.push_back(at = text.find('>', at) + 1);
  ASSERT_EQ(breaks.size(), 21);
  EXPECT_EQ(offsets_for(book, {PageMethod::pagebreak}), breaks);
  // The stylesheet follows the markup in the same text, and its 36000 bytes would add some 15
  // pages if they counted. So the last page must start before it, by 2300 bytes at most.
  const std::uint32_t end = text.find("p{}"), last = offsets_for(book, {}).back();
  EXPECT_TRUE(last < end && end - last <= 2300) << last << " of " << end;
}

}  // namespace
}  // namespace kindle::apnx
