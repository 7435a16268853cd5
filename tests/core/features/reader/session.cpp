/*
 * Checks the session of an open book by itself, without an account or a database. One half is
 * about places: locator turns a page of the view into a stored place, resolve fits a stored place
 * to the book at hand, and describe makes the label. The other half is about resource, which hands
 * files of an EPUB to a web engine and has to mend markup, correct types, unscramble fonts and
 * refuse what is too large or not for display. Most books are built in memory by small_epub and
 * written to a temporary folder.
 */
#include "core/features/reader/session.h"

#include <gtest/gtest.h>

#include "core/base/files.h"
#include "core/convert/clean_html.h"
#include "core/convert/error.h"
#include "core/convert/markup.h"
#include "core/convert/text.h"
#include "tests/core/convert/small_epub.h"
#include "tests/core/formats/error_of.h"
#include "tests/support/folder.h"

using core::Id;
using features::ReaderSession;
using model::Locator;
using model::PagePosition;

namespace {

struct ReaderSessions : testing::Test {
  const support::Folder folder;
  // The PDF is never written to disk, since its places need only page numbers. The folder is
  // declared first because this path is built from it.
  const ReaderSession pdf{{Id::random(), "Plans", folder / "plans.pdf", model::ReaderFormat::pdf, nullptr}, "Desk"};

  // The path is the same each time, so a later book replaces the file of an earlier one in the
  // same test.
  ReaderSession open(const std::string& epub) {
    core::write_file(folder / "emma.epub", epub);
    return {{Id::random(), "Emma", folder / "emma.epub", model::ReaderFormat::epub,
             std::make_shared<features::EpubFile>(folder / "emma.epub")},
            "Desk"};
  }
  // Chapters of 100, 300 and 600 bytes, of which the last two stand in the contents.
  ReaderSession chapters() {
    return open(small_epub(
        {std::string(100, 'x'), std::string(300, 'x'), std::string(600, 'x')},
        {{"nav",
          "<nav epub:type='toc'><ol><li><a href='1.xhtml'>One</a></li><li><a href='2.xhtml'>Two</a></li></ol>"
          "</nav>"}},
        "<item id='n' href='nav' properties='nav'/>"));
  }
};

// "1.xhtml 1 0.5 of all 0.25: One · 25%"
std::string text(const model::ReaderPosition& position) {
  // Cuts to three decimals and doesn't round, so 0.9994 is shown as 0.999.
  const auto number = [](double value) { return std::to_string(value).substr(0, 5); };
  const Locator& place = position.locator;
  std::string text = place.href.value_or("-");
  if (place.spine) text += " " + std::to_string(*place.spine) + " " + number(place.prog);
  if (place.page) text += " page " + std::to_string(*place.page);
  if (place.pages) text += " of " + std::to_string(*place.pages);
  return text + " of all " + number(place.total) + ": " + position.label;
}

}  // namespace

TEST_F(ReaderSessions, SayWhereAPageOfTheViewLies) {
  const ReaderSession epub = chapters();
  // In an EPUB the total goes by bytes: half of chapter 1 is (100 + 150) / 1000 = 0.25. Chapter 0
  // has no entry in the contents and so no title in its label. In a PDF the total is page / (pages
  // - 1), as in 5 / 10; a single page counts as 100%, and an unknown number of pages gives 0.
  // Values beyond the end are brought back to the last chapter or page, and percentages are
  // rounded down.
  const std::tuple<const ReaderSession&, PagePosition, std::string> cases[] = {
      {epub, {}, "0.xhtml 0 0.000 of all 0.000: 0%"},
      {epub, {.spine = 1, .progression = 0.5}, "1.xhtml 1 0.500 of all 0.250: One · 25%"},
      {epub, {.spine = 2, .progression = 0.999}, "2.xhtml 2 0.999 of all 0.999: Two · 99%"},
      {epub, {.spine = 9, .progression = 7}, "2.xhtml 2 1.000 of all 1.000: Two · 100%"},
      {pdf, {}, "- page 0 of all 0.000: Page 1 · 0%"},
      {pdf, {.page = 3}, "- page 3 of all 0.000: Page 4 · 0%"},
      {pdf, {.page = 0, .pages = 1}, "- page 0 of 1 of all 1.000: Page 1 of 1 · 100%"},
      {pdf, {.page = 5, .pages = 11}, "- page 5 of 11 of all 0.500: Page 6 of 11 · 50%"},
      {pdf, {.page = 90, .pages = 11}, "- page 10 of 11 of all 1.000: Page 11 of 11 · 100%"},
  };
  for (const auto& [session, position, expected] : cases)
    EXPECT_EQ(text(session.describe(session.locator(position))), expected);
  // The quote and the mark for the end pass through unchanged, while the device name comes from
  // the session.
  const Locator place = epub.locator({.quote = model::TextQuote{"a", "b", "c"}, .at_end = true});
  EXPECT_EQ(place.text->highlight, "b");
  EXPECT_TRUE(place.at_end);
  EXPECT_EQ(place.device, "Desk");
}

TEST_F(ReaderSessions, FindAPlaceOfAnotherVersionOfTheBook) {
  const ReaderSession epub = chapters();
  // The href decides before the spine index, and the index, held within the book, helps when the
  // href is gone. With only a total, 0.25 of 1000 bytes is byte 250, which is 150 of the 300 in
  // chapter 1. In a PDF 0.5 of 11 pages is page 0.5 * 10 = 5. A given total is kept even where the
  // page had to be moved, so the percentage doesn't jump. A count of 0 pages is treated as
  // unknown.
  const std::tuple<const ReaderSession&, Locator, std::optional<std::uint32_t>, std::string> cases[] = {
      {epub, {.href = "1.xhtml", .spine = 0, .prog = 0.5, .total = 0.3}, {}, "1.xhtml 1 0.500 of all 0.300: One · 30%"},
      {epub, {.href = "gone", .spine = 2, .prog = 0.5, .total = 0.7}, {}, "2.xhtml 2 0.500 of all 0.700: Two · 70%"},
      {epub, {.href = "gone", .spine = 8, .prog = 0.5, .total = 0.7}, {}, "2.xhtml 2 0.500 of all 0.700: Two · 70%"},
      {epub, {.total = 0.25}, {}, "1.xhtml 1 0.500 of all 0.250: One · 25%"},
      {pdf, {.total = 0.5}, 11, "- page 5 of 11 of all 0.500: Page 6 of 11 · 50%"},
      {pdf, {.total = 0.5, .page = 30}, 11, "- page 10 of 11 of all 0.500: Page 11 of 11 · 50%"},
      {pdf, {.total = 0.5, .pages = 3}, {}, "- page 1 of 3 of all 0.500: Page 2 of 3 · 50%"},
      {pdf, {.total = 0.5}, {}, "- of all 0.500: 50%"},
      {pdf, {.total = 0.5, .page = 2}, 0, "- page 2 of all 0.500: Page 3 · 50%"},
  };
  for (const auto& [session, place, pages, expected] : cases)
    EXPECT_EQ(text(session.describe(session.resolve(place, pages))), expected);
}

TEST_F(ReaderSessions, KnowHowTheirPagesRunAndWhichAreFixed) {
  // A stated page direction beats the language, and an Arabic title is enough even if the language
  // says English. For the layout, the property on a single spine item beats the one for the whole
  // book.
  const std::tuple<const char*, bool, bool> cases[] = {
      {"<spine page-progression-direction='rtl'/>", true, false},
      {"<dc:language>ar-EG</dc:language>", true, false},
      {"<dc:language>en-US</dc:language><dc:title>1984 (رواية)</dc:title>", true, false},
      {"<dc:language>he</dc:language><spine page-progression-direction='ltr'/>", false, false},
      {"<meta property='rendition:layout'>pre-paginated</meta>", false, true},
      {"<itemref idref='0.xhtml' properties='rendition:layout-pre-paginated'/>", false, true},
      {"<meta property='rendition:layout'>pre-paginated</meta>"
       "<itemref idref='0.xhtml' properties='rendition:layout-reflowable'/>",
       false, false},
  };
  for (const auto& [package, is_right_to_left, is_fixed] : cases) {
    const ReaderSession epub = open(small_epub({"<html/>"}, {}, package));
    EXPECT_EQ(epub.publication().is_right_to_left, is_right_to_left) << package;
    EXPECT_EQ(epub.publication().spine()[0].is_fixed, is_fixed) << package;
  }
}

// A font of zeros shows the key.
TEST_F(ReaderSessions, UndoTheObfuscationOfFonts) {
  // The path is a URI, so "a%20b.otf" has to be matched with the file "a b.otf".
  const auto entry = [](const std::string& algorithm, const std::string& path) {
    return "<EncryptedData><EncryptionMethod Algorithm='" + algorithm + "'/><CipherReference URI='" + path +
           "'/></EncryptedData>";
  };
  // Longer than the 1040 and 1024 bytes that the two methods change, so the test also sees that
  // the rest is left alone.
  const std::string zeros(1100, '\0');
  const ReaderSession epub = open(small_epub(
      {"<html/>"},
      {{"a b.otf", zeros},
       {"old.otf", zeros},
       {"plain.otf", zeros},
       {"META-INF/encryption.xml", "<encryption>" + entry("http://www.idpf.org/2008/embedding", "a%20b.otf") +
                                       entry("http://ns.adobe.com/pdf/enc#RC", "old.otf") + "</encryption>"}},
      "<package unique-identifier='u'/><dc:identifier>urn:uuid:30313233-3435-3637-3839-616263646566</dc:identifier>"
      "<dc:identifier id='u'> a b\nc</dc:identifier>"));
  // Repeats the key up to reach, which must be a multiple of the key's length: 52 * 20 = 1040 and
  // 64 * 16 = 1024. Otherwise the expected font would come out too long.
  const auto scrambled = [&](const std::string& key, std::size_t reach) {
    std::string font;
    while (font.size() < reach) font += key;
    return font + zeros.substr(reach);
  };
  // The key of the first method is the SHA-1 of the book's unique identifier without its white
  // space, so " a b\nc" counts as "abc".
  const std::string sha1_of_abc = "\xA9\x99\x3E\x36\x47\x06\x81\x6A\xBA\x3E\x25\x71\x78\x50\xC2\x6C\x9C\xD0\xD8\x9D";
  EXPECT_EQ(epub.resource("a b.otf", {}).bytes, scrambled(sha1_of_abc, 1040));
  // The second method takes its key from the 16 bytes of the UUID, though that isn't the book's
  // unique identifier. A path in other case must find the same file and be unscrambled as well.
  for (const char* path : {"old.otf", "Old.OTF"})
    EXPECT_EQ(epub.resource(path, {}).bytes, scrambled("0123456789abcdef", 1024));
  EXPECT_EQ(epub.resource("plain.otf", {}).bytes, zeros);
}

TEST_F(ReaderSessions, GivePagesThatTheWebEngineShowsToTheirEnd) {
  // A bare ampersand, a named entity, a Latin-1 byte that nothing announces, and unclosed tags in
  // a declared encoding. An XML parser would stop at such errors, and the reader would lose the
  // rest of the page.
  const std::pair<std::string, std::string> cases[] = {
      {"<html><body><p>Tom & Jerry</p><p>End</p></body></html>", "Tom & Jerry End"},
      {"<!DOCTYPE html><html><body><p>Tom&nbsp;Jerry</p><p>End</p></body></html>", "Tom Jerry End"},
      {"<html><body><p>Caf\xE9</p><p>End</p></body></html>", "Café End"},
      {"<?xml version='1.0' encoding='iso-8859-1'?><body><p>Caf\xE9<br>Jerry<p>End", "Café Jerry End"}};
  for (const auto& [page, words] : cases) {
    const std::string shown = open(small_epub({page})).resource("0.xhtml", {}).bytes;
    // The byte order mark settles the encoding as UTF-8, whatever the page itself declared.
    EXPECT_TRUE(shown.starts_with("\xEF\xBB\xBF")) << shown;
    EXPECT_TRUE(convert::strict_xml(convert::decode_text(shown))) << shown;
    EXPECT_EQ(shown.find("&nbsp;"), shown.npos);
    // Without this namespace a web engine takes the elements for unknown XML and doesn't lay them
    // out as a page.
    EXPECT_TRUE(shown.contains("<html xmlns=\"http://www.w3.org/1999/xhtml\"")) << shown;
    // The last word of each page is there, so nothing was cut off at the place that was mended.
    EXPECT_EQ(convert::plain_text(convert::decode_text(shown)), words);
  }
}

TEST_F(ReaderSessions, SayWhatTheNamesOfAPageStandFor) {
  const ReaderSession epub = open(small_epub(
      {"<html xmlns='http://www.w3.org/TR/REC-html40' xmlns:w='urn:word'><body xml:lang='en' epub:type='bodymatter'>"
       "<p w:st='on'>Tom<o:p></o:p></p><image xlink:href='a.png'/></body></html>"}));
  const std::string page = epub.resource("0.xhtml", {}).bytes, start = page.substr(0, page.find('>'));
  // Skips the three bytes of the byte order mark. The prefixes epub, o and xlink were used without
  // a declaration and get one, while w keeps its own and xml needs none. The old default namespace
  // is replaced, not joined by a second, as an attribute may stand only once in a tag.
  EXPECT_EQ(start.substr(3),
            "<html xmlns:epub=\"urn:epub\" xmlns:o=\"urn:o\" xmlns:xlink=\"http://www.w3.org/1999/xlink\""
            " xmlns='http://www.w3.org/1999/xhtml' xmlns:w='urn:word'");
}

TEST_F(ReaderSessions, GiveFilesATypeThatTheWebEngineShows) {
  // Old, oddly written and empty types must all lead to the same page, and the tags in capitals
  // must come out in small letters, since XHTML tells them apart.
  for (const std::string type : {"text/html", "text/x-oeb1-document", "Application/XHTML+XML", ""}) {
    const ReaderSession epub = open(
        small_epub({}, {{"a.html", "<HTML><BODY><P>Café</P></BODY></HTML>"}, {"a.css", "p {}"}, {"a.svg", "<svg/>"}},
                   "<item id='a' href='a.html' media-type='" + type + "'/><itemref idref='a'/>" +
                       "<item id='b' href='a.css' media-type='text/x-oeb1-css'/>" +
                       "<item id='c' href='a.svg' media-type='text/xml'/>"));
    const auto [page, shown_type] = epub.resource("a.html", {});
    EXPECT_EQ(shown_type, "application/xhtml+xml") << type;
    EXPECT_TRUE(page.starts_with("\xEF\xBB\xBF") && page.contains("<p>Café</p>")) << type << page;
    EXPECT_EQ(epub.resource("a.css", {}).media_type, "text/css");
    EXPECT_EQ(epub.resource("a.svg", {}).media_type, "image/svg+xml");
  }
}

TEST_F(ReaderSessions, LeaveAsItIsWhatMendingWouldHarm) {
  // This page is well-formed as it stands, and its text comes from an entity it declares itself.
  // Rewriting the markup could lose that.
  const std::string with_entity = "<!DOCTYPE html [<!ENTITY co 'Smith &#38; Sons'>]><html><body>&co;</body></html>";
  // The bare ampersand would need mending, but at more than 33 MiB the page is given as it is.
  const std::string huge = "<html><body>Tom & Jerry" + std::string(33 << 20, ' ') + "</body></html>";
  std::string utf16;  // that doesn't say so
  // Puts a zero byte after each character, without a byte order mark.
  for (const char c : std::string("<html><body>Tom</body></html>")) (utf16 += c) += '\0';
  const ReaderSession epub = open(small_epub({with_entity, huge, utf16}, {{"a.gif", pixel}},
                                             "<item id='a' href='a.gif' media-type='application/xhtml+xml'/>"));
  EXPECT_EQ(epub.resource("0.xhtml", {}).bytes, with_entity);
  // Compared inside EXPECT_TRUE so that a failure doesn't print both texts.
  EXPECT_TRUE(epub.resource("1.xhtml", {}).bytes == huge);
  EXPECT_EQ(epub.resource("2.xhtml", {}).bytes, utf16);
  EXPECT_EQ(epub.resource("a.gif", {}).bytes, pixel);
}

// A small file may hold a picture that fills the memory once a page names it often enough.
TEST_F(ReaderSessions, GiveAPageAGigabyteOfFilesAtMost) {
  // Each claims to unpack to 200 MiB but holds nothing. The limit has to act on the claimed size,
  // before anything is unpacked.
  const CraftedEntry large{"a.png", "", 8, 0, 200 << 20}, other{"b.png", "", 8, 0, 200 << 20};
  const ReaderSession epub = open(small_epub({"<html/>"}, {large, other},
                                             "<item id='b' href='b.png' media-type='image/png'/><itemref idref='b'/>"));
  // Whether they are given out; then the reader finds that they hold less than they say.
  const auto given = [&](const std::string& paths) {
    std::string answers;
    for (const char path : paths) {
      const std::string name = path == '0' ? "0.xhtml" : path + std::string(".png");
      // Any other error counts as given out, because it shows that the request got past the limit
      // for a page.
      const std::string why = error_of<convert::ConvertError>([&] { epub.resource(name, {}); });
      answers += why.starts_with("input exceeds safety limit: size of a page's files") ? '-' : path;
    }
    return answers;
  };
  // The page starts a new sum. Five pictures make 1000 MiB and pass, a sixth would make 1200 and
  // is refused, as it is over 1024.
  EXPECT_EQ(given("0aaaaaaa"), "0aaaaa--");
  // Reading a page only for its text must not start a new sum, so the next picture is still
  // refused until the page is really shown.
  epub.resource("0.xhtml", {}, false);  // for its text
  EXPECT_EQ(given("a0aaaaaa"), "-0aaaaa-");
  // The picture also stands in the spine. If it started a new sum like a page does, all seven
  // would be given out.
  EXPECT_EQ(given("0bbbbbbb"), "0bbbbb--") << "itself a page";
}

TEST_F(ReaderSessions, GiveOutOnlyWhatABookShows) {
  const std::string page = "<html xmlns='http://www.w3.org/1999/xhtml'/>";
  // The first picture claims one byte more than 256 MiB, and the folder in small letters checks
  // that META-INF is recognised in any case.
  const ReaderSession epub = open(small_epub({page}, {{"a b.css", "p {}"},
                                                      {"meta-inf/RIGHTS.xml", ""},
                                                      {"large.png", "", 8, 0, (256 << 20) + 1},
                                                      {"broken.png", "x", 8, 0, -1, 1}}));
  // Folds success and failure into one string, so both can be compared the same way.
  const auto read = [](const ReaderSession& session, const char* path) {
    try {
      const auto [bytes, media_type] = session.resource(path, {});
      return media_type + ": " + bytes;
    } catch (const core::Failure& failure) { return failure.error().message; }
  };
  EXPECT_EQ(read(epub, "0.xhtml"), "application/xhtml+xml: " + page);
  EXPECT_EQ(read(epub, "//a b.css"), "text/css: p {}");
  // A path with ".." is refused even where it would lead back to a page of the book, and files of
  // the container stay hidden whether they exist or not.
  for (const char* path : {"../0.xhtml", "a/../0.xhtml", "meta-inf/RIGHTS.xml", "META-INF/encryption.xml", ""})
    EXPECT_EQ(read(epub, path), std::string(path) + " isn't in this book");
  EXPECT_EQ(read(epub, "large.png"), "input exceeds safety limit: content document size");
  EXPECT_TRUE(read(epub, "broken.png").starts_with("input is malformed: "));
  EXPECT_EQ(read(pdf, "0.xhtml"), "This book has no resources.");
}
