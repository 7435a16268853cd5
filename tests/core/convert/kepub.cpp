/*
 * Converts small books made in memory to KEPUB and checks the archive that comes out: the sentence
 * marks in its pages, the package, the copied entries and the list of pages left out. The book
 * helper builds an EPUB from bare pages, convert runs the conversion without progress or stop, and
 * read takes one entry from the result. Most checks compare exact text, while one test makes
 * random pages and compares only their words. The last test needs pandoc and xmllint on the path,
 * as it has real books made and the resulting pages judged by another XML reader.
 */
#include "core/convert/kepub.h"

#include <gtest/gtest.h>

#include <cstdlib>
#include <functional>
#include <random>

#include "core/base/files.h"
#include "core/base/text.h"
#include "core/convert/error.h"
#include "core/convert/markup.h"
#include "core/convert/open_check.h"
#include "tests/core/convert/page_text.h"
#include "tests/core/formats/error_of.h"
#include "tests/core/formats/zip_maker.h"
#include "tests/support/folder.h"
#include "tests/support/seed.h"

namespace convert {
namespace {

// Entries of up to 1 GiB are read, so that the limit plays no part in these tests.
constexpr formats::Limit any{"entry", 1 << 30};
const CraftedEntry container{"META-INF/container.xml", "<rootfile full-path='p.opf'/>", 8};

// Entry 0 is mimetype, 1 the container, then come the pages as 0.xhtml, 1.xhtml and so on, p.opf,
// and last the entries of more; tests that look up an entry by number rely on this order. The
// caller's items go into the package before those of the pages.
std::string book(const std::vector<std::string>& pages, std::vector<CraftedEntry> more = {}, std::string items = {}) {
  std::vector<CraftedEntry> entries{{"mimetype", "application/epub+zip"}, container};
  for (std::size_t i = 0; i < pages.size(); ++i) {
    const std::string name = std::to_string(i) + ".xhtml";
    items += "<item id='" + name + "' href='" + name + "' media-type='application/xhtml+xml'/><itemref idref='" + name +
             "'/>";
    entries.push_back({name, pages[i], 8});
  }
  entries.push_back({"p.opf", "<package>" + items + "</package>", 8});
  entries.insert(entries.end(), more.begin(), more.end());
  return crafted_zip(entries);
}

Converted convert(const std::string& epub) {
  return to_kepub(epub, [](float) {}, {});
}

// An entry that is not there gives "missing", so that a comparison fails with a readable text
// instead of reading through an empty index.
std::string read(const Converted& book, std::string_view name) {
  const formats::ZipArchive archive(book.bytes);
  const auto index = archive.find(name);
  return index ? archive.read(*index, any) : "missing";
}

std::string error_of_book(const std::string& epub) {
  return error_of<ConvertError>([&] { convert(epub); });
}

// The inside of the body, with "[P.S " for the start of a marked sentence and "]" for its end.
std::string marked(const std::string& body) {
  // Converts one page and shortens its marks to make the expected texts readable: <span
  // class="koboSpan" id="kobo.1.2">Two.</span> becomes [1.2 Two.]. The two wrapping divs are
  // checked and then cut off.
  std::string page = read(convert(book({"<html><body>" + body + "</body></html>"})), "0.xhtml");
  const std::string front = "<html><body><div id=\"book-columns\"><div id=\"book-inner\">",
                    end = "</div></div></body></html>";
  EXPECT_TRUE(page.starts_with(front) && page.ends_with(end)) << page;
  page = page.substr(front.size(), page.size() - front.size() - end.size());
  const auto replace = [&](std::string_view from, std::string_view to) {
    // The search goes on behind the inserted text, so a replacement is never itself replaced.
    for (std::size_t at = 0; (at = page.find(from, at)) != page.npos; at += to.size())
      page.replace(at, from.size(), to);
  };
  replace("<span class=\"koboSpan\" id=\"kobo.", "[");
  // This closes the shortened mark, but it matches any tag that ends in a double quote, so the
  // bodies given to this helper should have no such attributes.
  replace("\">", " ");
  replace("</span>", "]");
  return page;
}

TEST(Kepub, MarksEverySentence) {
  // The first number counts paragraphs, the second the pieces within one. A mark cannot cross a
  // tag, so "A <i>b. C</i> d." gives four pieces, 1.1 to 1.4, for two sentences. An image takes a
  // paragraph number of its own, and text after a nested block starts a new one. Blank text gets
  // no mark and uses up no number, as the third paragraph of the &nbsp; case is still 1.1.
  // Drawings, scripts, formulas, text fields and CDATA stay unmarked.
  const std::pair<std::string, std::string> cases[] = {
      {"<p>One. Two?  “Three!” she said.</p>", "<p>[1.1 One. ][1.2 Two?  ][1.3 “Three!” ][1.4 she said.]</p>"},
      {"<p>3.14 a.b.c … end</p>", "<p>[1.1 3.14 a.b.c … ][1.2 end]</p>"},
      {"<p>A <i>b. C</i> d.</p> <h1>E</h1>", "<p>[1.1 A ]<i>[1.2 b. ][1.3 C]</i>[1.4  d.]</p> <h1>[2.1 E]</h1>"},
      {"<p>&nbsp;</p><p>\n</p><p>A</p>", "<p>\u00A0</p><p>\n</p><p>[1.1 A]</p>"},
      {"<p>R&amp;D&eacute;&#xE9; &lt;x>. &quot;Go.&quot; B</p>",
       "<p>[1.1 R&amp;Déé &lt;x>. ][1.2 \"Go.\" ][1.3 B]</p>"},
      {"a<ul><li>b<p>c</p>d</li></ul>e", "[1.1 a]<ul><li>[2.1 b]<p>[3.1 c]</p>[4.1 d]</li></ul>[5.1 e]"},
      {"<p>a<img/>b<img></img></p>", "<p>[1.1 a][2.1 <img/>][3.1 b][4.1 <img></img>]</p>"},
      {"<svg><text>a</text><img/></svg><script>b.</script><math><mi>c</mi></math><textarea>d</textarea>f",
       "<svg><text>a</text><img/></svg><script>b.</script><math><mi>c</mi></math><textarea>d</textarea>[1.1 f]"},
      {"<ruby>字<rp>(</rp><rt>ji</rt><rp>)</rp></ruby>", "<ruby>[1.1 字]<rp>(</rp><rt>[1.2 ji]</rt><rp>)</rp></ruby>"},
      {"<p>a<!-- b. c -->d<![CDATA[e. <f>]]></p>", "<p>[1.1 a]<!-- b. c -->[1.2 d]<![CDATA[e. <f>]]></p>"}};
  for (const auto& [body, result] : cases) EXPECT_EQ(marked(body), result);
}

TEST(Kepub, KeepsEveryWordOfAnyPage) {
  constexpr const char* tags[] = {"p", "i", "div", "li", "td", "svg", "script", "pre", "a", "img", "blockquote"};
  constexpr const char* texts[] = {
      " ",       "word",   ". ",  "! ",      "”",      "&amp;",         "&nbsp;",
      "&#46;",   "&quot;", "…\n", "<br/>",   "<img/>", "<!-- x. y -->", "<![CDATA[a. <b> c]]>",
      "<?x y?>", "é",      ")",   "&eacute;"};
  for (unsigned round = 0; round < 300; ++round) {
    SCOPED_TRACE(round);
    // Each round has its own generator, seeded from the common seed and its number, so a failing
    // round can be repeated without those before it.
    std::mt19937 random(support::seed() + round);
    // A std::function has a name and type that the lambda can use to call itself. Each level holds
    // 0 to 5 pieces, and at depth 0 only texts are drawn, which ends the recursion.
    const std::function<std::string(int)> inside = [&](int depth) {
      std::string text;
      for (unsigned count = random() % 6; count > 0; --count) {
        const std::string tag = tags[random() % std::size(tags)];
        text += depth > 0 && random() % 2 ? "<" + tag + ">" + inside(depth - 1) + "</" + tag + ">"
                                          : texts[random() % std::size(texts)];
      }
      return text;
    };
    const std::string page = "<html><body>" + inside(5) + "</body></html>";
    const auto kepub = convert(book({page}));
    // A page that was left out would be copied as it is and pass the comparison of words without
    // having been marked, so this check comes first.
    ASSERT_EQ(kepub.left_out.size(), 0u) << page;
    const std::string marked = read(kepub, "0.xhtml");
    ASSERT_TRUE(strict_xml(marked)) << marked;
    ASSERT_EQ(page_text(marked), page_text(page));
  }
}

TEST(Kepub, LeavesPagesThatItCannotMark) {
  // The first page already has marks, the second has no body, and the third names an unknown
  // encoding for a byte that is not ASCII. They must come out byte for byte and be reported.
  const std::string pages[] = {"<html><body><span class='koboSpan'>x</span></body></html>", "<html><frameset/></html>",
                               "<?xml version='1.0' encoding='wingdings'?><html><body>\xCF</body></html>"};
  for (const auto& page : pages) {
    const auto kepub = convert(book({"<body/>", page}));
    EXPECT_EQ(read(kepub, "1.xhtml"), page);
    ASSERT_EQ(kepub.left_out.size(), 2u);  // also the body without an end
    EXPECT_EQ(kepub.left_out[1].path, "1.xhtml");
  }
}

TEST(Kepub, MendsPagesThatAreNoXml) {
  for (const char* body : {"<p>One. <br>Two", "<P a=b>One. <i>Two</p>", "<p>One. Two &unknown;</p>"}) {
    const auto kepub = convert(book({"<html><body>" + std::string(body) + "</body></html>"}));
    const std::string page = read(kepub, "0.xhtml");
    EXPECT_TRUE(strict_xml(page)) << page;
    // The mark 1.2 proves that the mended page was also split into its sentences, not just made
    // well-formed.
    EXPECT_TRUE(page.contains("id=\"kobo.1.2\"")) << page;
    EXPECT_EQ(kepub.left_out.size(), 0u);
  }
  // The contents page is not in the reading order, yet it must be mended as well.
  const std::string contents = "<html><body><nav><ol><li><a href='0.xhtml'>One<br></a></ol></nav></body></html>";
  const auto kepub = convert(book({"<html><body>x</body></html>"}, {{"nav", contents}},
                                  "<item id='n' href='nav' properties='nav' media-type='application/xhtml+xml'/>"));
  EXPECT_TRUE(strict_xml(read(kepub, "nav"))) << read(kepub, "nav");
}

TEST(Kepub, SaysUtf8WhereItWritesIt) {
  // The byte E9 is é in ISO-8859-1 and becomes two bytes in UTF-8. Both declarations must change
  // with it, or a reader that goes by either would show two wrong characters.
  const std::string page =
      "<?xml version='1.0' encoding='ISO-8859-1'?><html><head>"
      "<meta http-equiv='Content-Type' content='text/html; charset=iso-8859-1'/></head><body>\xE9</body></html>";
  const std::string kepub = read(convert(book({page})), "0.xhtml");
  EXPECT_TRUE(
      kepub.starts_with("<?xml version=\"1.0\" encoding=\"utf-8\"?><html><head>"
                        "<meta http-equiv='Content-Type' content='text/html; charset=utf-8'/></head>"));
  EXPECT_NE(kepub.find(">é</span>"), kepub.npos);
}

TEST(Kepub, MarksTheCover) {
  const std::string meta = "<meta name='cover' content='c'/>", page = "<html><body>x</body></html>";
  // The old meta element names item c as the cover. The item gains the property, or has it added
  // to those it has; it stays as it was if it is no image or if another item is already marked as
  // the cover.
  const std::pair<std::string, std::string> cases[] = {
      {"<item id='c' href='c.jpg' media-type='image/jpeg'/>", "<item properties=\"cover-image\" id='c' href"},
      {"<item id='c' properties='x' href='c.jpg' media-type='image/jpeg'/>", "properties='x cover-image' href"},
      {"<item id='c' href='c.xhtml' media-type='application/xhtml+xml'/>", "<item id='c' href='c.xhtml'"},
      {"<item id='d' href='d' properties='cover-image'/><item id='c' href='c' media-type='image/png'/>",
       "<item id='c' href='c' "}};
  for (const auto& [items, result] : cases) {
    const std::string package = read(convert(book({page}, {}, meta + items)), "p.opf");
    EXPECT_NE(package.find(result), package.npos) << package;
  }
}

TEST(Kepub, CopiesTheRestOfTheArchive) {
  const std::string picture(10'000, 'x');
  // The second entry of the same name, the leftovers of macOS and the empty rights.xml are
  // dropped.
  const auto kepub = convert(book({"<html><body>x</body></html>"}, {{"a/é.jpg", picture, 8},
                                                                    {"a/é.jpg", "second", 8},
                                                                    {"__MACOSX/x", "x"},
                                                                    {"a/.DS_Store", "x"},
                                                                    {"META-INF/rights.xml", ""}}));
  const formats::ZipArchive archive(kepub.bytes);
  std::string names;
  for (const auto& entry : archive.entries()) names += std::string(entry.name) + " ";
  EXPECT_EQ(names, "mimetype META-INF/container.xml 0.xhtml p.opf a/é.jpg ");
  // Entry 4 is the picture, after mimetype, the container, the page and the package.
  EXPECT_EQ(archive.packed(4).text(), deflated(picture));
  // A local ZIP header takes 30 bytes, followed by the 8 of the name and the 20 of the content.
  // This holds only if mimetype comes first, unpacked and without an extra field.
  EXPECT_EQ(kepub.bytes.substr(30, 28), "mimetypeapplication/epub+zip");
}

TEST(Kepub, NamesWhyABookIsNotConverted) {
  EXPECT_EQ(error_of_book("x"), "input is malformed: not a valid container: no end of the central directory");
  EXPECT_EQ(error_of_book(book({"x"}, {{"META-INF/rights.xml", "x"}})),
            "input is DRM-protected: META-INF/rights.xml present");
  EXPECT_EQ(error_of_book(book({})), "input is malformed: the book has no readable pages");
  // The page is listed and present but has a wrong checksum, so it counts as unreadable, and no
  // other page is left.
  EXPECT_EQ(error_of_book(book({}, {{"gone", "x", 8, 0, -1, 1}},
                               "<item id='a' href='gone' "
                               "media-type='text/html'/><itemref idref='a'/>")),
            "input is malformed: the book has no readable pages");
}

TEST(Kepub, StopsWhenAsked) {
  std::stop_source stop;
  int pages = 0;
  const auto progress = [&](float) {
    // The stop is asked for during the second report, and a third must not follow although the
    // book has five pages.
    if (++pages == 2) stop.request_stop();
  };
  const std::string epub = book(std::vector<std::string>(5, "<html><body>x</body></html>"));
  EXPECT_THROW(to_kepub(epub, progress, stop.get_token()), core::Cancelled);
  EXPECT_EQ(pages, 2);
}

TEST(Kepub, KeepsABookOfPandocWhole) {
  const support::Folder folder;
  core::write_file(folder / "book.md",
                   "---\ntitle: A book\nauthor: Somebody\nlang: en\n---\n# One\n\nFirst sentence. *Second* one! "
                   "Third…\n\n- item\n\n# Two\n\n| a | b |\n|---|---|\n| c | d |\n\nA note.[^1]\n\n[^1]: The note.\n");
  core::write_file(folder / "own.css", "p { margin: 0 }");
  for (const std::string version : {"epub2", "epub3"}) {
    const std::string path = (folder / "book.epub").string();
    ASSERT_EQ(std::system(("cd " + folder.path.string() + " && pandoc --quiet -t " + version +
                           " --css own.css book.md -o " + path)
                              .c_str()),
              0);
    const std::string epub = core::read_file(path, 1 << 20);
    const auto kepub = convert(epub);
    EXPECT_EQ(kepub.left_out.size(), 0u);
    // Converting the same book twice must give the same bytes.
    EXPECT_EQ(convert(epub).bytes, kepub.bytes);
    const formats::ZipArchive before(epub), after(kepub.bytes);
    const auto book = open_check(after);
    EXPECT_EQ(book.toc(), open_check(before).toc());
    // Without this, two empty lists of contents would pass as equal.
    EXPECT_FALSE(book.toc().empty());
    for (const auto& page : book.spine()) {
      // The pages overwrite one file in turn, and --nonet keeps xmllint from fetching their DTDs.
      core::write_file(folder / "page.xhtml", after.read(*after.find(page.href), any));
      EXPECT_EQ(std::system(("xmllint --nonet --noout " + (folder / "page.xhtml").string()).c_str()), 0) << page.href;
    }
  }
}

}  // namespace
}  // namespace convert
