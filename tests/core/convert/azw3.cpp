/*
 * Builds small EPUBs in memory, converts them to AZW3 and checks what survives. Many tests convert
 * the result back to an EPUB, open it with open_check and look at its spine, contents and files;
 * others read the AZW3 directly through the mobi and kf8 readers. What a conversion drops is
 * expected in left_out with a path and a reason, while input that can't be converted at all
 * throws. The random test takes its seed from the test support.
 */
#include "core/convert/azw3.h"

#include <gtest/gtest.h>

#include <random>

#include "core/convert/clean_html.h"
#include "core/convert/error.h"
#include "core/convert/markup.h"
#include "core/convert/open_check.h"
#include "core/convert/reading_epub.h"
#include "core/formats/epub.h"
#include "core/formats/kf8/read.h"
#include "core/formats/mobi.h"
#include "core/formats/mobi_write.h"
#include "core/formats/zip.h"
#include "tests/core/convert/small_epub.h"
#include "tests/core/formats/error_of.h"
#include "tests/core/formats/image_maker.h"
#include "tests/support/seed.h"

using namespace convert;

namespace {

// An absent entry gives the word "missing" instead of an exception, so a failed comparison shows
// what happened.
std::string file(const formats::ZipArchive& archive, std::string_view path) {
  const auto index = archive.find(path);
  return index ? archive.read(*index, {"entry", 1 << 30}) : "missing";
}

// Yields the message of the ConvertError that the conversion throws.
std::string error_of_book(std::string_view epub) {
  return error_of<ConvertError>([&] { to_azw3(epub, {}, {}); });
}

// The description is escaped twice: reading the XML leaves HTML, <p>A&amp;B</p>c, and the text of
// that is "A&B c", with a space where the paragraph ended.
const std::string package = R"(<metadata><dc:title>Title</dc:title><dc:creator>Ann</dc:creator>
<dc:identifier>urn:isbn:9780306406157</dc:identifier><dc:description>&lt;p&gt;A&amp;amp;B&lt;/p&gt;c</dc:description>
</metadata><item id="c" href="i/c.gif" media-type="image/gif" properties="cover-image"/>
<item id="n" href="nav.xhtml" media-type="application/xhtml+xml" properties="nav"/>)";

}  // namespace

TEST(Azw3, KeepsWordsPicturesContentsAndLinksOnTheWayThereAndBack) {
  // The first page holds four kinds of link: to a place in another page, to a file that doesn't
  // exist, to a file that exists but is no page of the book and differs from 1.xhtml only in case,
  // and to the web. The two pictures differ by one byte, so they can't pass for the same one.
  const std::string epub = small_epub(
      {R"(<html><head><link rel="stylesheet" href="a.css"/></head><body class="x"><p>one <img src="i/c.gif"/></p>
<p><a href="1.xhtml#two">to two</a> <a href="gone.xhtml">nowhere</a> <a href="1.XHTML">else</a>
<a href="https://host/">away</a></p></body></html>)",
       R"(<html><body><p>before &mdash; é</p><h1 id="two">two</h1><a href="0.xhtml">back</a></body></html>)"},
      {{"1.XHTML", "<p>no page of the book</p>"},
       {"a.css", "p{background:url(i/d.gif)}"},
       {"i/c.gif", pixel},
       {"i/d.gif", pixel + "x"},
       {"nav.xhtml",
        "<nav><ol><li><a href='0.xhtml'>One</a><ol><li><a href='1.xhtml#two'>Two</a></li></ol></li></ol></nav>"}},
      package);
  const Converted azw3 = to_azw3(epub, {}, {});
  EXPECT_TRUE(azw3.left_out.empty());
  // Converting the same book twice has to give the same bytes.
  EXPECT_EQ(azw3.bytes, to_azw3(epub, {}, {}).bytes);
  const auto info = formats::mobi::read(azw3.bytes);
  EXPECT_EQ(info.metadata.title, "Title");
  EXPECT_EQ(info.metadata.description, "A&B c");
  EXPECT_EQ(info.metadata.identifiers.at(0).value, "9780306406157");
  EXPECT_EQ(formats::mobi::extract_cover(azw3.bytes)->bytes, pixel);

  const Converted back = to_reading_epub(azw3.bytes, {}, {});
  const formats::ZipArchive archive(back.bytes);
  const Publication book = open_check(archive);
  ASSERT_EQ(book.spine().size(), 2u);
  // The pages come back under new names, so they are looked up through the spine and not by their
  // old paths.
  const std::string first = file(archive, book.spine()[0].href), second = file(archive, book.spine()[1].href);
  EXPECT_TRUE(strict_xml(first) && strict_xml(second)) << first << second;
  // Links without a target lose their href but keep their words.
  EXPECT_EQ(plain_text(first), "one to two nowhere else away");
  EXPECT_EQ(plain_text(second), "before — é two back");
  // 1.xhtml is the second page and becomes part0002.xhtml; the link follows it and keeps its
  // fragment.
  EXPECT_TRUE(first.contains(R"(<a href="part0002.xhtml#two">to two</a> <a>nowhere</a> <a>else</a>
<a href="https://host/">)"))
      << first;
  // Pictures are numbered from 1: the cover, also shown in the page, is 00001 and the background
  // of the style sheet is 00002.
  EXPECT_TRUE(first.contains(R"(<img src="../images/00001.gif"/>)")) << first;
  EXPECT_TRUE(first.contains(R"(href="../styles/flow0001.css")")) << first;
  EXPECT_TRUE(second.contains(R"(<h1 id="two">two</h1>)")) << second;
  // The URL in the sheet is rewritten too, relative to the folder that the sheet now lies in.
  EXPECT_EQ(file(archive, "OEBPS/styles/flow0001.css"), "p{background:url(../images/00002.gif)}");
  EXPECT_EQ(file(archive, "OEBPS/images/00002.gif"), pixel + "x");

  ASSERT_EQ(book.toc().size(), 2u);
  EXPECT_EQ(book.toc()[0].label, "One");
  EXPECT_EQ(book.toc()[1].label, "Two");
  // The nested list of nav.xhtml becomes depth 1, and the entry points at the second page, which
  // has index 1.
  EXPECT_EQ(book.toc()[1].depth, 1u);
  EXPECT_EQ(book.toc()[1].spine, 1u);
  EXPECT_EQ(book.toc()[1].fragment, "two");
  EXPECT_EQ(formats::epub::cover_bytes(back.bytes), pixel);
}

TEST(Azw3, LosesNoWordOfAnyBook) {
  std::mt19937 random(support::seed());
  // Tags are opened and closed at random, so the pages are mostly badly nested, and links may lead
  // to ids or pages that don't exist.
  constexpr std::string_view pieces[] = {
      "<p>",           "</p>", "<b id='i'>",           "</b>",  "<div>",      "</div>", "&nbsp;", "é",
      "<a href='#i'>", "</a>", "<a href='1.xhtml#i'>", "<br/>", "<table><td>"};
  for (int round = 0; round < 20; ++round) {
    std::vector<std::string> pages(1 + random() % 5), words;
    for (auto& page : pages) {
      for (std::size_t i = random() % 1000; i > 0; --i) {
        // Each word is its own index, counted on across the pages, so no word occurs twice in a
        // round.
        words.push_back(std::to_string(words.size()));
        // The spaces on both sides keep a search for " 1 " from matching within 11.
        page.append(pieces[random() % std::size(pieces)]).append(" ").append(words.back()).append(" ");
      }
    }
    const Converted back = to_reading_epub(to_azw3(small_epub(pages), {}, {}).bytes, {}, {});
    const formats::ZipArchive archive(back.bytes);
    std::string text;
    const Publication book = open_check(archive);
    for (const auto& page : book.spine()) {
      const std::string xhtml = file(archive, page.href);
      ASSERT_TRUE(strict_xml(xhtml)) << "round " << round;
      text += " " + plain_text(xhtml) + " ";
    }
    // The search goes on from the last hit, so words that change their order fail as well as lost
    // ones.
    std::size_t at = 0;
    for (const auto& word : words) {
      at = text.find(" " + word + " ", at);
      ASSERT_NE(at, text.npos) << "round " << round << ", word " << word;
    }
  }
}

// For programs that don't show them, each page names the contents in its place.
TEST(Azw3, KeepsThePicturesThatAreAComicsPages) {
  // The pictures themselves stand in the spine, with the page "Contents" as the fallback of both.
  const std::string spine =
      "<item id='a' href='1.gif' media-type='image/gif' fallback='0.xhtml'/><itemref idref='a'/>"
      "<item id='b' href='2.gif' media-type='image/gif' fallback='0.xhtml'/><itemref idref='b'/>";
  const Converted azw3 = to_azw3(small_epub({"Contents"}, {{"1.gif", pixel}, {"2.gif", pixel + "x"}}, spine), {}, {});
  const Converted back = to_reading_epub(azw3.bytes, {}, {});
  const formats::ZipArchive archive(back.bytes);
  const Publication book = open_check(archive);
  // Two pictures and the page of contents make three; the pictures come first and must be shown as
  // such, not replaced by their fallback.
  ASSERT_EQ(book.spine().size(), 3u);
  EXPECT_TRUE(file(archive, book.spine()[0].href).contains("00001.gif"));
  EXPECT_TRUE(file(archive, book.spine()[1].href).contains("00002.gif"));
}

TEST(Azw3, ReportsWhatItLeavesOut) {
  const Converted azw3 =
      to_azw3(small_epub({"<img src='a.svg'/><img src='gone.gif'/><img src='a.svg'/><audio src='b.mp3'/>text", "x"},
                         {{"a.svg", "no drawing"}, {"b.mp3", "ID3"}}),
              {}, {});
  std::vector<std::string> paths;
  for (const auto& [path, reason] : azw3.left_out) paths.push_back(path);
  // One entry for each path, in the order in which the page names them: a.svg is used twice but
  // reported once.
  EXPECT_EQ(paths, (std::vector<std::string>{"a.svg", "gone.gif", "b.mp3"}));
}

TEST(Azw3, KeepsDrawingsAndPicturesThatStandInThePage) {
  // The data holds a line break and an escaped "=" (%3D), and both must be undone before the
  // base64 gives the bytes of the picture.
  const std::string data = "data:image/gif;base64,R0lGODlhAQABAIAAAAAAAP///ywAAAAA\nAQABAAACAkQBADs%3D";
  const Converted azw3 = to_azw3(small_epub({"<img src='" + data + "'/><p style='background:url(" + data + ")'/>" +
                                             "<svg><s:linearGradient xmlns:s='http://www.w3.org/2000/svg' id='g'/>"
                                             "<path id='p' style='fill:url(#g)'/><use xlink:href='#p'/></svg>"}),
                                 {}, {});
  EXPECT_TRUE(azw3.left_out.empty());
  const auto content = formats::kf8::read_content(azw3.bytes, 1, {});
  // The picture stands in an img and in a style, yet is stored once, and both places refer to
  // number 0001.
  EXPECT_EQ(content.resources, std::vector{pixel});
  for (const auto* kept : {R"(<img src="kindle:embed:0001?mime=image/gif"/>)", "background:url(kindle:embed:0001",
                           R"(<linearGradient id="g">)", "fill:url(#g)", R"(<use xlink:href="#p">)"})
    EXPECT_TRUE(content.parts[0].text.contains(kept)) << kept << content.parts[0].text;
}

TEST(Azw3, KeepsDrawingsInFilesOnTheWayThereAndBack) {
  // Both drawings have this content, so a.svg shows b.svg, and b.svg would show itself.
  const std::string drawing =
      "<?xml version='1.0'?><svg viewBox='0 0 9 9'><a href='0.xhtml'><path d='M0 0L9 9'/></a>"
      "<image xlink:href='c.gif'/><image xlink:href='b.svg'/></svg>";
  const Converted azw3 = to_azw3(small_epub({"<img src='a.svg' alt='Alice'/>", "<img src='a.svg?version=2'/>"},
                                            {{"a.svg", drawing, 8}, {"b.svg", drawing, 8}, {"c.gif", pixel}}),
                                 {}, {});
  ASSERT_EQ(azw3.left_out.size(), 1u);
  EXPECT_EQ(azw3.left_out[0].path, "b.svg") << "no program shows one within another";
  const Converted back = to_reading_epub(azw3.bytes, {}, {});
  const formats::ZipArchive archive(back.bytes);
  const Publication book = open_check(archive);
  // The second page asks for a.svg?version=2; the query is ignored, so both pages lead to the one
  // stored drawing.
  for (const auto& page : book.spine())
    EXPECT_TRUE(file(archive, page.href).contains("flow0001.svg")) << file(archive, page.href);
  const std::string kept = file(archive, "OEBPS/styles/flow0001.svg");
  // Within the kept drawing the path is unchanged and the link to c.gif follows the picture to its
  // new name.
  EXPECT_TRUE(kept.contains("M0 0L9 9") && kept.contains("00001.gif")) << kept;
}

// As manga and Japanese novels, also where only the language says it.
TEST(Azw3, KeepsTheDirectionOfThePagesOnTheWayThereAndBack) {
  // Hebrew implies right to left without any attribute on the spine; with neither of them the book
  // runs left to right.
  const std::pair<std::string, bool> cases[] = {
      {"<spine page-progression-direction='rtl'/>", true}, {"<dc:language>he</dc:language>", true}, {"", false}};
  for (const auto& [says, is_right_to_left] : cases) {
    const std::string azw3 = to_azw3(small_epub({"x"}, {}, says), {}, {}).bytes;
    EXPECT_EQ(formats::mobi::read(azw3).right_to_left, is_right_to_left) << says;
    const Converted back = to_reading_epub(azw3, {}, {});
    EXPECT_EQ(open_check(formats::ZipArchive(back.bytes)).is_right_to_left, is_right_to_left) << says;
  }
}

// A Western book has them in the heads of its tables.
TEST(Azw3, TellsAKindleOfVerticalLinesWherePagesRunToTheLeftOrHaveNoOthers) {
  const std::string rtl = "<spine page-progression-direction='rtl'/>";
  // A rule for a mere class counts only when the pages also run to the left; a rule for body is
  // enough by itself.
  for (const auto& [styled, spine, is_vertical] :
       {std::tuple(".tate", rtl, true), {".tate", "", false}, {"body", "", true}}) {
    const std::string page = "<style>" + std::string(styled) + "{writing-mode:vertical-rl}</style><p>山路</p>";
    const std::string azw3 = to_azw3(small_epub({page}, {}, spine), {}, {}).bytes;
    const auto records = formats::mobi::read_exth(azw3)[0].records;
    // The count is compared with a bool, so a vertical book must have exactly one such record and
    // the others none.
    EXPECT_EQ(std::ranges::count(records, formats::mobi::ExthRecord{525, "vertical-rl"}), is_vertical) << styled;
  }
}

TEST(Azw3, ReportsALayoutThatItDoesNotKeep) {
  // The layout may be set for the whole book or for a single page of the spine; both give the same
  // reason.
  const std::pair<std::string, std::string> cases[] = {
      {"<meta property='rendition:layout'>pre-paginated</meta>", "fixed layout"},
      {"<itemref idref='0.xhtml' properties='x rendition:layout-pre-paginated'/>", "fixed layout"},
      {"<meta property='rendition:layout'>reflowable</meta><spine page-progression-direction='ltr'/>", ""}};
  for (const auto& [says, expected] : cases) {
    // All reasons are joined, so an empty string means that nothing was left out, and a reason
    // given twice would fail.
    std::string reasons;
    for (const auto& each : to_azw3(small_epub({"x"}, {}, says), {}, {}).left_out) reasons += each.reason;
    EXPECT_EQ(reasons, expected) << says;
  }
}

TEST(Azw3, DecodesNoMorePixelsThanTheBookIsWorth) {
  // A row of 8000 pixels at one bit each takes 1000 bytes plus the filter byte, hence 1001 for
  // each of 4000 rows. That is 32 million pixels in a picture that compresses to very little.
  const std::string picture = png(8000, 4000, 0, std::string(1001 * 4000, '\0'), 1);
  const Converted azw3 =
      to_azw3(small_epub({"<img src='a'/><img src='b'/>"}, {{"a", picture, 8}, {"b", picture, 8}}), {}, {});
  // One such picture is within the limit; the second takes the sum for the book over it and is
  // left out, while the conversion goes on.
  ASSERT_EQ(azw3.left_out.size(), 1u);
  EXPECT_EQ(azw3.left_out[0].path, "b");
  EXPECT_EQ(azw3.left_out[0].reason, "input exceeds safety limit: pixels of the book");
}

TEST(Azw3, TakesABookWhosePagesAllImportOneLargeSheet) {
  // Counted once for each page, the sheet of 1 MiB would come to 60 MiB, which must not make the
  // book exceed a limit.
  const std::vector<std::string> pages(60, "<style>@import 's.css';</style><p>x");
  const std::string sheet = "/*" + std::string(1 << 20, ' ') + "*/";
  EXPECT_TRUE(to_azw3(small_epub(pages, {{"s.css", sheet, 8}}), {}, {}).left_out.empty());
}

TEST(Azw3, NamesWhatItCannotConvert) {
  EXPECT_EQ(error_of_book("no book"), "input is malformed: not a valid container: no end of the central directory");
  EXPECT_EQ(error_of_book(small_epub({"x"}, {{"META-INF/rights.xml", "x"}})),
            "input is DRM-protected: META-INF/rights.xml present");
  // The stop is requested from within the progress callback, so it arrives while the conversion is
  // under way and has to be noticed after the start.
  std::stop_source stop;
  const Progress cancel = [&](float done) {
    if (done > 0.3f) stop.request_stop();
  };
  EXPECT_THROW(to_azw3(small_epub({"x", "x", "x"}), cancel, stop.get_token()), core::Cancelled);
}
