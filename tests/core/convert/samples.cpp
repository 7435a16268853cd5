// Books that other programs make. script/setup installs them.
#include <gtest/gtest.h>

#include <cstdlib>

#include "core/base/files.h"
#include "core/base/text.h"
#include "core/convert/clean_html.h"
#include "core/convert/open_check.h"
#include "core/convert/pipeline.h"
#include "core/convert/retitle.h"
#include "core/formats/book_file.h"
#include "tests/core/formats/image_maker.h"
#include "tests/core/formats/pdf_maker.h"
#include "tests/support/folder.h"

using model::BookFormat;

namespace {

// Each test gets a fixture of its own, and with it a folder that already holds picture.jpg. The
// bytes stay in memory as well, so a test can check that a cover comes out unchanged.
struct Samples : testing::Test {
  const support::Folder folder;
  const std::string picture = plain_jpeg(40, 60, JCS_RGB, "\x20\x60\xA0", false);

  Samples() { core::write_file(folder / "picture.jpg", picture); }

  // Runs in the folder.
  void run(const std::string& command) const {
    // The command goes through the shell, so it may redirect output and chain steps, and file
    // names with blanks need quotes. A failing ASSERT leaves this function but not the test that
    // called it.
    ASSERT_EQ(std::system(("cd " + folder.path.string() + " && " + command).c_str()), 0) << command;
  }
  std::string file(const std::string& name) const { return core::read_file(folder / name, 1 << 24); }

  // The words of all pages, each of which must be sound XML.
  std::string words(const std::string& epub) const {
    const formats::ZipArchive archive(epub);
    const convert::Publication book = convert::open_check(archive);
    std::string words;
    for (const auto& page : book.spine()) {
      const std::string text = archive.read(archive.find(page.href).value(), {"page", 1 << 24});
      // Each page overwrites the one before, since xmllint needs a file to look at.
      core::write_file(folder / "page.xhtml", text);
      run("xmllint --nonet --noout page.xhtml");
      // The blank keeps the last word of a page apart from the first of the next; collapse then
      // tidies up surplus ones.
      words += convert::plain_text(text) + " ";
    }
    return core::collapse(words);
  }
};

std::vector<std::string> labels(const std::string& epub) {
  const convert::Publication book = convert::open_check(formats::ZipArchive(epub));
  std::vector<std::string> labels;
  // The list is flat: how deep an entry lies is not compared.
  for (const auto& entry : book.toc()) labels.push_back(entry.label);
  return labels;
}

// The text that a page goes on with at an element.
std::string text_at(const std::string& page, const std::string& id) {
  // From the id the search goes back to the bracket that opens its tag, so plain_text gets whole
  // tags. In <h1 id="x">Two</h1> the id is found at 3 and the cut made at 0. The text runs on to
  // the end of the page, not just of the element.
  return convert::plain_text(page.substr(page.rfind('<', page.find(" id=\"" + id + "\""))));
}

}  // namespace

TEST_F(Samples, APdfTakesTheNamesOfTheLibraryAndStaysSound) {
  const std::string packet =
      "<rdf:RDF xmlns:rdf='http://www.w3.org/1999/02/22-rdf-syntax-ns#' xmlns:dc='http://purl.org/dc/elements/1.1/'>"
      "<rdf:Description><dc:title><rdf:Alt><rdf:li xml:lang='x-default'>Old</rdf:li></rdf:Alt></dc:title>"
      "<dc:creator><rdf:Seq><rdf:li>Nobody</rdf:li></rdf:Seq></dc:creator><dc:language>en</dc:language>"
      "</rdf:Description></rdf:RDF>";
  const std::string page = "<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]>>", info = "<</Title(Old)/Producer(P)>>";
  // The clef lies outside the Basic Multilingual Plane and takes two units in UTF-16, which a
  // writer of single units would break.
  const model::BookMetadata names{.title = "Salt & Wäter 𝄞", .authors = {{"Ada Ek"}, {"Bo"}}};
  for (const char* metadata : {"", "/Metadata 5 0 R"}) {
    // The references rely on the order of this list: 2 is the page tree, 3 the page, 4 the Info
    // dictionary and 5 the XMP packet. Without the Metadata key the packet is there but nothing
    // points to it.
    core::write_file(folder / "made.pdf", pdf_file({"<</Type/Catalog/Pages 2 0 R" + std::string(metadata) + ">>",
                                                    "<</Type/Pages/Count 1/Kids[3 0 R]>>", page, info,
                                                    pdf_stream("/Type/Metadata/Subtype/XML", packet)},
                                                   "/Info 4 0 R/Size 6"));
    for (const char* kind : {"disable", "generate"}) {
      SCOPED_TRACE(metadata + std::string(kind));
      // The made file lacks cross-references, so qpdf rebuilds them and warns; the option keeps
      // that warning from failing the command. Disabled object streams give a classic table,
      // generated ones a cross-reference stream, and both have to be handled.
      run("qpdf --warning-exit-0 --object-streams=" + std::string(kind) + " made.pdf old.pdf 2> log");
      const std::string old = file("old.pdf"), now = convert::retitled_pdf(old, names).value();
      const auto [book, details] = formats::pdf::read(now);
      EXPECT_EQ(book.title, names.title);
      EXPECT_EQ(book.authors, names.authors);
      EXPECT_EQ(details.producer, "P");
      // The change is appended, and the bytes of the old file stay as they were.
      EXPECT_TRUE(now.starts_with(old));
      core::write_file(folder / "new.pdf", now);
      run("qpdf --check new.pdf > log");
      // Once the names are in, a second run finds nothing to do.
      EXPECT_EQ(convert::retitled_pdf(now, names), std::nullopt);
    }
  }
  // An empty user password lets anyone open the file, but its strings are encrypted all the same,
  // and such a file is left alone.
  run("qpdf --encrypt '' owner 256 -- old.pdf secret.pdf");
  EXPECT_EQ(convert::retitled_pdf(file("secret.pdf"), names), std::nullopt);
  EXPECT_EQ(convert::retitled_pdf(file("made.pdf"), names), std::nullopt);  // it has no cross-references
}

TEST_F(Samples, ABookOfPandocKeepsEveryWordOnItsWayToAKindleAndBack) {
  core::write_file(folder / "own.css", "p { margin: 0 }");
  // The text gathers what conversions tend to lose: a footnote, a link between chapters, nested
  // lists, a table, code with several blanks and a picture that is also the cover.
  core::write_file(folder / "book.md", R"(---
title: The Long Way
author: Ada Lovelace
lang: en
cover-image: picture.jpg
---
# One

"Quotes" --- and dashes, *stress*, x^2^ & y < z. See [the second](#two). A note.[^1]

![A picture](picture.jpg)

[^1]: With *its* text.

# Two {#two}

- first
    1. inner
- second

| a | b |
|---|---|
| c | d |

    code   here
)");
  for (const std::string version : {"epub2", "epub3"}) {
    SCOPED_TRACE(version);
    run("pandoc --quiet -t " + version + " --css own.css book.md -o book.epub");
    const std::string epub = file("book.epub");
    const auto azw3 = convert::find(BookFormat::epub, BookFormat::azw3)(epub, {}, {});
    // Nothing may be left out in either direction; a loss on the way there could otherwise pass
    // for one on the way back.
    EXPECT_EQ(azw3.left_out.size(), 0u);
    const auto back = convert::find(BookFormat::azw3, BookFormat::epub)(azw3.bytes, {}, {});
    EXPECT_EQ(back.left_out.size(), 0u);
    // Comparing with the first EPUB, not with a fixed text, leaves pandoc free to choose its own
    // title page and notes.
    EXPECT_EQ(words(back.bytes), words(epub));
    EXPECT_EQ(labels(back.bytes), labels(epub));
    for (const std::string& book : {epub, azw3.bytes, back.bytes}) {
      const auto info = formats::read_metadata(book);
      EXPECT_EQ(info.metadata.title, "The Long Way");
      EXPECT_EQ(info.metadata.authors.at(0).name, "Ada Lovelace");
      // The cover comes out byte for byte, so no step may encode it again.
      EXPECT_EQ(formats::extract_cover(book).value().bytes, picture);
    }
  }
}

TEST_F(Samples, PdfFilesTellTheirTitleHoweverTheyArePacked) {
  core::write_file(folder / "book.ps",
                   "%!PS\n[ /Title (The Long Way) /Author (Ada Lovelace) /DOCINFO pdfmark\n"
                   "/Times-Roman findfont 20 scalefont setfont 72 700 moveto (Some text) show showpage showpage\n");
  run("ps2pdf book.ps plain.pdf");
  // The first way has no options because plain.pdf already exists, so the loop skips qpdf for it.
  // The others pack the same document with object streams, for fast web view, both together, or
  // spread out in readable form.
  const std::pair<const char*, const char*> ways[] = {{"plain", ""},
                                                      {"objects", "--object-streams=generate"},
                                                      {"linear", "--linearize"},
                                                      {"both", "--linearize --object-streams=generate"},
                                                      {"open", "--qdf"}};
  for (const auto& [name, options] : ways) {
    SCOPED_TRACE(name);
    const std::string book = std::string(name) + ".pdf";
    if (*options) run("qpdf plain.pdf " + std::string(options) + " " + book);
    const auto info = formats::read_metadata(file(book));
    EXPECT_EQ(info.metadata.title, "The Long Way");
    EXPECT_EQ(info.metadata.authors, std::vector{model::Author{"Ada Lovelace"}});
    // The PostScript calls showpage twice, which makes a second, empty page.
    EXPECT_EQ(std::get<formats::pdf::Details>(info.details).page_count, 2u);
  }
  run("qpdf plain.pdf --encrypt '' owner 256 -- locked.pdf");
  const auto locked = formats::read_metadata(file("locked.pdf"));
  EXPECT_TRUE(std::get<formats::pdf::Details>(locked.details).encrypted);
  // The author in a locked file is encrypted, so the list has to stay empty and not show scrambled
  // bytes.
  EXPECT_TRUE(locked.metadata.authors.empty());
}

TEST_F(Samples, APageThatIsAPictureIsTheCover) {
  run("img2pdf --title 'The Long Way' picture.jpg -o book.pdf");
  EXPECT_EQ(formats::read_metadata(file("book.pdf")).metadata.title, "The Long Way");
  // img2pdf embeds a JPEG as it is, which is why the original bytes can be expected back.
  EXPECT_EQ(formats::extract_cover(file("book.pdf")).value().bytes, picture);
}

TEST_F(Samples, AComicBeginsWithItsFirstPage) {
  // In plain byte order "page 10" comes before "page 2", and the archive lists it first too. Its
  // content is no picture, so the cover is found only if the numbers are compared as numbers.
  core::write_file(folder / "page 10.jpg", "no picture");
  run("mv picture.jpg 'page 2.jpg' && zip -q 'The Long Way.cbz' 'page 10.jpg' 'page 2.jpg'");
  const std::string comic = file("The Long Way.cbz");
  EXPECT_EQ(std::get<formats::cbz::Details>(formats::read_metadata(comic).details).page_count, 2u);
  EXPECT_EQ(formats::extract_cover(comic).value().bytes, picture);
}

TEST_F(Samples, BooksForKindleReadersOpen) {
  // The command runs in the test's folder, so the script needs a full path. It is built from the
  // current directory, which has to be the root of the source tree.
  run("python3 " + (std::filesystem::current_path() / "tests/core/convert/kindle_books.py").string() + " picture.jpg");
  // The 200 lines make 8,690 bytes of UTF-8, more than two text records of 4,096 bytes, with many
  // characters of several bytes that a record border may split. The script has to write the same
  // lines, as the words are compared whole.
  std::string filling;
  for (int i = 0; i < 200; ++i) filling += "Line " + std::to_string(i) + " — “naïve” words, é and ü. ";
  // The labels differ from the headings on purpose, as with "Öne" and "One", so a contents list
  // made up from the headings would fail. In the second book "Before" stands ahead of the second
  // heading, so its place needs a fragment and not just the right page.
  const struct {
    const char *file, *title, *language, *first_author, *identifier;
    BookFormat format;
    std::vector<std::string> contents;
    std::string words;
  } books[] = {
      {"old.mobi",
       "The Old “Way”",
       "en",
       "Ann Lee",
       "9780306406157",
       BookFormat::mobi,
       {"One – first", "Two"},
       "One Go to the second. " + filling + "Two The end"},
      {"new.azw3",
       "The New — Way",
       "de",
       "Zoë Ann",
       "B00TEST123",
       BookFormat::azw3,
       {"Öne", "Two"},
       "One Go to the second. " + filling + "Before Two The end"},
  };
  for (const auto& book : books) {
    SCOPED_TRACE(book.file);
    const std::string kindle = file(book.file);
    const auto info = formats::read_metadata(kindle);
    EXPECT_EQ(info.format, book.format);
    EXPECT_EQ(info.metadata.title, book.title);
    EXPECT_EQ(info.metadata.language, book.language);
    // The second author is the same in both books.
    EXPECT_EQ(info.metadata.authors, (std::vector<model::Author>{{book.first_author}, {"Bo Chen"}}));
    EXPECT_EQ(info.metadata.identifiers.at(0).value, book.identifier);
    EXPECT_EQ(formats::extract_cover(kindle).value().bytes, picture);

    const auto epub = convert::find(book.format, BookFormat::epub)(kindle, {}, {});
    EXPECT_EQ(epub.left_out.size(), 0u);
    EXPECT_EQ(words(epub.bytes), book.words);
    EXPECT_EQ(labels(epub.bytes), book.contents);
    const formats::ZipArchive archive(epub.bytes);
    const auto page = [&](const std::string& path) {
      return archive.read(archive.find(path).value(), {"page", 1 << 24});
    };
    const convert::Publication read = convert::open_check(archive);
    const auto& second = read.toc().at(1);
    // The text from the anchor to the end of the page leaves out "Before", which shows that the id
    // sits on the heading itself.
    EXPECT_EQ(text_at(page(second.href), second.fragment.value()), "Two The end");
    // The link in the text has to lead to the very id that the contents use.
    const std::string first = page(read.spine().at(0).href), link = "part0002.xhtml#" + *second.fragment;
    EXPECT_NE(first.find("href=\"" + link + "\">the second</a>"), first.npos);
    EXPECT_NE(first.find("src=\"../images/00001.jpg\""), first.npos);
  }
}
