/*
 * Builds small MOBI 7 and KF8 books in memory, turns them into EPUBs with to_reading_epub and
 * compares the outcome. Most tests go through convert_book, which opens the EPUB again, demands
 * strict XML of each page and keeps the page bodies, the contents and the image paths. Tests about
 * omissions, the package or errors call to_reading_epub themselves. The expected pages are
 * compared byte for byte, so a change in how attributes or ids are written shows up here.
 */
#include "core/convert/reading_epub.h"

#include <gtest/gtest.h>

#include "core/convert/clean_html.h"
#include "core/convert/error.h"
#include "core/convert/markup.h"
#include "core/convert/open_check.h"
#include "core/formats/kf8/indx.h"
#include "core/formats/kf8/write.h"
#include "core/formats/zip.h"
#include "tests/core/convert/small_epub.h"
#include "tests/core/formats/mobi_maker.h"

using namespace convert;

namespace {

struct Page {
  std::string path, text;
};

struct Book {
  std::vector<std::string> pages;  // their bodies
  std::vector<model::TocEntry> toc;
  std::vector<std::string> images;
};

Book convert_book(const std::string& mobi) {
  const Converted epub = to_reading_epub(mobi, {}, {});
  const formats::ZipArchive archive(epub.bytes);
  // A path that is not in the archive makes value() throw, which fails the test.
  const auto read = [&](std::string_view path) { return archive.read(archive.find(path).value(), {"entry", 1 << 30}); };
  const Publication publication = open_check(archive);
  Book book{{}, publication.toc(), {}};
  for (const auto& page : publication.spine()) {
    const std::string text = read(page.href);
    EXPECT_TRUE(strict_xml(text)) << text;
    // The search for the closing bracket starts at the body tag, so attributes on it are skipped
    // along with the whole head.
    const std::size_t begin = text.find('>', text.find("<body")) + 1;
    book.pages.push_back(text.substr(begin, text.find("</body>") - begin));
  }
  for (const auto& item : publication.manifest())
    if (item.media_type.starts_with("image/")) book.images.push_back(item.href);
  return book;
}

// A MOBI 7 book with its contents as (title, offset, parent).
std::string mobi7(const std::string& text,
                  const std::vector<std::tuple<std::string, std::uint64_t, int>>& contents = {},
                  const std::vector<std::string>& images = {}) {
  formats::kf8::indx::Strings titles;
  std::vector<formats::kf8::indx::NewEntry> entries;
  for (const auto& [title, offset, parent] : contents) {
    // Tag 1 holds the offset into the text and tag 3 what titles.add returned for the title. Tag
    // 21 names the parent by its index and is left out for entries at the top, which pass -1.
    entries.push_back({"", {{1, {offset}}, {3, {titles.add(title)}}}});
    if (parent >= 0) entries.back().tags.push_back({21, {static_cast<std::uint64_t>(parent)}});
  }
  MobiHeader header;
  // In this code page the byte E9 is é, which the first test expects back as UTF-8.
  header.encoding = 1252;
  header.text_records = 1;
  header.toc = 2;
  const auto table = formats::kf8::indx::encode({{1, 1}, {3, 1}, {21, 1}}, entries, titles.take_records());
  // Record 0 is the header, record 1 the text, and the index starts at 2, so the pictures follow
  // at 2 plus the records of the index. The insertions below have to keep this order.
  header.first_image = 2 + table.size();
  std::vector<std::string> records = {header.record(), text};
  records.insert(records.end(), table.begin(), table.end());
  records.insert(records.end(), images.begin(), images.end());
  return palm_file(records);
}

}  // namespace

TEST(ReadingEpub, CutsAMobi7BookIntoPagesWithWorkingLinks) {
  std::string text =
      "<html><head><guide><reference filepos=0000000100></guide></head><body><p>caf\xE9 <a filepos=AAAAAAAAAA>to</a>"
      "<img recindex=\"00002\"><img recindex=9 alt=gone><mbp:pagebreak/><mbp:pagebreak/><h1>two</h1><p>text";
  const std::size_t target = text.find("<h1>");
  // The placeholder has ten characters and so has the number, padded with zeros, so nothing behind
  // it moves. Here <h1> stands at byte 185 and the link becomes 0000000185.
  text.replace(text.find("AAAAAAAAAA"), 10,
               std::string(10 - std::to_string(target).size(), '0') + std::to_string(target));
  // The second entry points into the word "text", and the id goes to the paragraph around it. The
  // third lies beyond the end and is dropped. The first picture record holds no picture yet still
  // counts, so recindex 2 finds the GIF.
  const Book book = convert_book(
      mobi7(text, {{"Two", target, -1}, {"Text", text.size() - 2, 0}, {"Nowhere", 99'999, -1}}, {"no image", pixel}));
  // Two page breaks in a row make one cut and no empty page. Picture 9 does not exist, so its alt
  // text takes its place.
  EXPECT_EQ(book.pages,
            (std::vector<std::string>{
                R"(<p>café <a href="part0002.xhtml#place35">to</a><img src="../images/00002.gif"/>gone</p>)",
                R"(<h1 id="place35">two</h1><p id="place46">text</p>)"}));
  ASSERT_EQ(book.toc.size(), 2u);
  EXPECT_EQ(book.toc[0].fragment, "place35");
  EXPECT_EQ(book.toc[1].depth, 1u);
  EXPECT_EQ(book.images, (std::vector<std::string>{"OEBPS/images/00002.gif"}));
}

TEST(ReadingEpub, GivesMobi7ParagraphsTheirLayout) {
  const Book book = convert_book(
      mobi7("<p height=1em width='-20' ALIGN=Center style='color:red'>a<div height='1;x:y' width=5%>b</div>"
            "<span bgcolor='#000'>c</span><img src=cover.gif recindex=1 width=9>",
            {}, {pixel}));
  // Height becomes the top margin. A negative width becomes a hanging indent, -20 giving an indent
  // of -20px and a padding of 20px, and the paragraph's own style comes last. The height "1;x:y"
  // is no length and disappears, so it cannot smuggle in a declaration. On a picture, width stays
  // an attribute and recindex wins over src.
  EXPECT_EQ(book.pages.at(0),
            R"(<p style="margin-top:1em;margin-bottom:0;text-indent:-20px;padding-left:20px;text-align:center;)"
            R"(color:red">a</p>)"
            R"(<div style="text-indent:5%;">b</div><span bgcolor="#000" style="background-color:#000;">c</span>)"
            R"(<img src="../images/00001.gif" width="9"/>)");
}

TEST(ReadingEpub, ReportsAMissingPictureOnceAndNamesItsPages) {
  const Converted epub = to_reading_epub(mobi7("<img recindex=2><img recindex=2>", {}, {pixel}), {}, {});
  // Both tags ask for the same absent picture, and the list names it once.
  ASSERT_EQ(epub.left_out.size(), 1u);
  EXPECT_EQ(epub.left_out[0].path, "resource 2");
  const formats::ZipArchive archive(epub.bytes);
  const std::string page = archive.read(archive.find("OEBPS/text/part0001.xhtml").value(), document_size);
  EXPECT_TRUE(page.contains("<title>palm name</title>")) << page;
}

TEST(ReadingEpub, CutsLongMobi7TextAtBlocks) {
  MobiHeader header;
  header.text_records = 20;
  std::vector<std::string> records = {header.record()};
  std::string paragraph = "<p>" + std::string(60'000, 'x') + "</p>";
  // Each paragraph has 60,007 bytes and fills a record of its own, 1,200,140 bytes in all. A page
  // whose size is a multiple of 60,007 has no paragraph cut in two.
  records.insert(records.end(), 20, paragraph);
  const Book book = convert_book(palm_file(records));
  EXPECT_EQ(book.pages.size(), 4u);
  for (const auto& page : book.pages) EXPECT_EQ(page.size() % paragraph.size(), 0u);
}

TEST(ReadingEpub, FollowsTheLinksOfAKf8Book) {
  formats::kf8::NewBook kf8;
  // The 12 is where the text goes into the frame, right behind <html><body>. Parts count from 0,
  // so fid 0001 is the second one, and offset 4 falls into its first paragraph. Embedded resources
  // count from 1.
  kf8.parts = {{"<html><body></body></html>",
                "<p>a</p><p>b <a href=\"kindle:pos:fid:0001:off:0000000004\">c</a>"
                "<img src=\"kindle:embed:0001?mime=image/gif\"/><img src='kindle:embed:0002'/>"
                "<img src=\"kindle:flow:0002?mime=image/svg+xml\"/></p>",
                12},
               {"<html><body></body></html>", "<p>d</p><p style='x:url(kindle:embed:0001)'>e</p>", 12}};
  kf8.flows = {"p{x:url(kindle:embed:0001?mime=image/gif)}", "<svg onclick='x'><path/></svg>"};
  kf8.resources = {pixel, "a font"};
  // Offset 8 is the length of <p>a</p>, so B starts at the second paragraph. Offset 12 lies inside
  // the opening tag of the paragraph with e, which gets the id.
  kf8.toc = {{"B", 0, 8, 0}, {"E", 1, 12, 0}, {"Below B", 1, 0, 1}};
  const std::string file = formats::kf8::write(kf8, {});
  const Converted epub = to_reading_epub(file, {}, {});
  // Resource 2 is no picture, so the tag that shows it vanishes and the loss is reported.
  ASSERT_EQ(epub.left_out.size(), 1u);
  EXPECT_EQ(epub.left_out[0].path, "resource 2");
  const Book book = convert_book(file);
  EXPECT_EQ(book.pages[0],
            R"(<p>a</p><p id="place22">b <a href="part0002.xhtml#place14">c</a><img src="../images/00001.gif"/>)"
            R"(<img src="../styles/flow0002.svg"/></p>)");
  EXPECT_EQ(book.pages[1], R"x(<p id="place14">d</p><p id="place22" style="x:url(../images/00001.gif)">e</p>)x");
  EXPECT_EQ(book.toc[1].fragment, "place22");
}

TEST(ReadingEpub, SaysWhatAPageNeeds) {
  const std::string file = mobi7(
      "<a href='http://a/'>a</a><img src='http://a/b.png' alt='b'><math><mi>x</mi></math>"
      "<svg></svg><form></form>");
  // A link to the web stays, while a picture from the web gives way to its alt text.
  EXPECT_TRUE(convert_book(file).pages[0].starts_with("<a href=\"http://a/\">a</a>b<math"));
  const std::string epub = to_reading_epub(file, {}, {}).bytes;
  const formats::ZipArchive archive(epub);
  const std::string package = archive.read(archive.find("OEBPS/content.opf").value(), {"entry", 1 << 20});
  // The properties follow from the svg, math and form elements; a form counts as scripted.
  EXPECT_TRUE(package.contains("properties=\"svg mathml scripted\"")) << package;
}

TEST(ReadingEpub, NamesWhatItCannotConvert) {
  const auto error = [](std::string_view book) -> std::string {
    try {
      to_reading_epub(book, {}, {});
    } catch (const ConvertError& error) { return error.what(); }
    return "no error";
  };
  MobiHeader header;
  header.compression = 17480;
  header.text_records = 1;
  EXPECT_EQ(error(palm_file({header.record(), "text"})), "unsupported content: HUFF/CDIC compression");
  // The compression is still the unsupported one, so this also shows that encryption is reported
  // first.
  header.encryption = 2;
  EXPECT_EQ(error(palm_file({header.record()})), "input is DRM-protected: MOBI record 0 is encrypted");
  EXPECT_EQ(error("no book"), "input is malformed: truncated input: PalmDB header");
  std::stop_source stop;
  // The stop is requested before the work begins, and it surfaces as Cancelled, not as a
  // ConvertError.
  stop.request_stop();
  EXPECT_THROW(to_reading_epub(mobi7("text"), {}, stop.get_token()), core::Cancelled);
}
