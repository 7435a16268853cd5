/*
 * Checks which metadata a PDF yields and which source wins. file_with() builds a file with an Info
 * dictionary, a catalog language and an XMP packet; pdf::read returns the book and the technical
 * details as a pair. XMP goes first for the book and Info for the programs, unless a text is
 * damaged, says nothing or is encrypted. The last two tests check text decoding and dates on their
 * own.
 */
#include "core/formats/pdf/metadata.h"

#include <gtest/gtest.h>

#include "tests/core/formats/error_of.h"
#include "tests/core/formats/pdf_maker.h"

using namespace formats;
using namespace std::string_literals;

namespace {

std::string joined(const std::vector<std::string>& texts) {
  std::string all;
  // The bar after each item makes empty ones and their number visible.
  for (const auto& text : texts) all += text + "|";
  return all;
}

std::string authors(const model::BookMetadata& book) {
  std::string all;
  for (const auto& author : book.authors) all += author.name + "|";
  return all;
}

// A catalog, its pages, the texts of the file and an XMP packet.
std::string file_with(std::string_view info, std::string_view xmp = "<none", std::string_view trailer = {}) {
  return pdf_file({"<</Pages 2 0 R/Metadata 4 0 R/Lang(en)>>", "<</Count 12.9>>", "<<" + std::string(info) + ">>",
                   pdf_stream("", xmp)},
                  "/Info 3 0 R" + std::string(trailer));
}

const std::string info =
    "/Title(first)/Title(Sea)/Author(A; B & C, Jr.;;)/Subject(About it)/Keywords(a, b; a)/Creator(Writer)"
    "/Producer(Maker)/CreationDate(D:2023)/ModDate(yesterday)";
const std::string xmp =
    "<r:RDF xmlns:r='http://www.w3.org/1999/02/22-rdf-syntax-ns#' xmlns:d='http://purl.org/dc/elements/1.1/'"
    " xmlns:p='http://ns.adobe.com/pdf/1.3/' xmlns:x='http://ns.adobe.com/xap/1.0/'>"
    "<r:Description p:Producer='XMP maker' x:CreatorTool='XMP writer'><d:title>XMP sea</d:title>"
    "<d:creator>A; B</d:creator><d:subject>b</d:subject><d:subject>c</d:subject><d:language>de</d:language>"
    "<d:date>2020</d:date><d:publisher>House</d:publisher></r:Description></r:RDF>";

}  // namespace

TEST(PdfMetadata, ComesFromTheTextsOfTheFile) {
  const auto [book, details] = pdf::read(file_with(info));
  EXPECT_EQ(book.title, "Sea");
  // Authors are parted at `;` and `&` but not at a comma, which may belong to a name as in `C,
  // Jr.`; empty parts are dropped.
  EXPECT_EQ(authors(book), "A|B|C, Jr.|");
  EXPECT_EQ(book.description, "About it");
  // Keywords are parted at commas, too, and the second `a` is dropped.
  EXPECT_EQ(joined(book.subjects), "a|b|");
  EXPECT_EQ(book.language, "en");
  EXPECT_EQ(details.version, "1.7");
  EXPECT_EQ(details.creator, "Writer");
  EXPECT_EQ(details.producer, "Maker");
  EXPECT_EQ(details.created, "2023");
  // `yesterday` is no date, so `modified` stays empty.
  EXPECT_FALSE(details.modified || details.encrypted || details.has_xmp);
  // The count is 12.9 in the file and loses its fraction.
  EXPECT_EQ(details.page_count, 12);
}

TEST(PdfMetadata, ComesFromXmpFirst) {
  const auto [book, details] = pdf::read(file_with(info, xmp));
  EXPECT_EQ(book.title, "XMP sea");
  // An XMP creator is one author already and is not parted at the semicolon.
  EXPECT_EQ(authors(book), "A; B|");
  EXPECT_EQ(book.description, "About it");
  // Subjects are joined instead of replaced: b and c from XMP, then a from the keywords, whose b
  // is known already.
  EXPECT_EQ(joined(book.subjects), "b|c|a|");
  EXPECT_EQ(book.language, "de");
  EXPECT_EQ(book.publisher, "House");
  EXPECT_EQ(book.published, "2020");
  EXPECT_EQ(details.creator, "Writer");  // but for the programs
  EXPECT_EQ(details.producer, "Maker");
  EXPECT_TRUE(details.has_xmp);
}

TEST(PdfMetadata, PassesOverXmpWithLettersThatWereLost) {
  std::string spoiled = xmp;
  spoiled.replace(spoiled.find("XMP sea"), 7, "\uFFFD\uFFFD");
  spoiled.replace(spoiled.find("A; B"), 4, "\uFFFD");
  const auto book = pdf::read(file_with(info, spoiled)).first;
  EXPECT_EQ(book.title, "Sea");
  EXPECT_EQ(authors(book), "A|B|C, Jr.|");
  // With nothing better in the Info dictionary the spoiled title is still kept.
  EXPECT_EQ(pdf::read(file_with("", spoiled)).first.title, "\uFFFD\uFFFD");

  std::string misread = xmp;
  // `ü` is C3 BC in UTF-8; read byte by byte as Latin-1 this becomes `Ã¼`. The Info text shows the
  // proper spelling and wins.
  misread.replace(misread.find("XMP sea"), 7, "MÃ¼ller");
  misread.replace(misread.find("A; B"), 4, "ZoÃ«");
  const auto printed = pdf::read(file_with("/Title(Müller)/Author(Zoë)", misread)).first;
  EXPECT_EQ(printed.title, "Müller");
  EXPECT_EQ(authors(printed), "Zoë|");
}

TEST(PdfMetadata, HasNoTitleThatOnlySaysSo) {
  // Placeholders and file names are no titles. They give way to the other source, and if both hold
  // one the title stays empty.
  for (const std::string none :
       {"Untitled", "PowerPoint Presentation", "Microsoft Word - 2.doc", "01_Prelims.INDD", "Dhir_FRM.P65"}) {
    std::string untitled = xmp;
    untitled.replace(untitled.find("XMP sea"), 7, none);
    EXPECT_EQ(pdf::read(file_with("/Title(" + none + ")", untitled)).first.title, "");
    EXPECT_EQ(pdf::read(file_with("/Title(Sea)", untitled)).first.title, "Sea");
  }
}

TEST(PdfMetadata, TakesNoTextOfAnEncryptedFile) {
  for (const std::string_view packet : {std::string_view(xmp), std::string_view("<none")}) {
    // The key alone marks the file as encrypted, even with the value null.
    const auto [book, details] = pdf::read(file_with(info, packet, "/Encrypt null"));
    EXPECT_TRUE(details.encrypted);
    EXPECT_EQ(book.title, packet == xmp ? "XMP sea" : "");
    // The catalog's language is a string as well, so `en` is not used; the page count is a number
    // and stays readable.
    EXPECT_EQ(book.language, packet == xmp ? std::optional<std::string>("de") : std::nullopt);
    EXPECT_EQ(details.producer, packet == xmp ? std::optional<std::string>("XMP maker") : std::nullopt);
    EXPECT_FALSE(book.description || details.created);
    EXPECT_EQ(details.page_count, 12);
  }
}

TEST(PdfMetadata, MayBeMissingOrDamaged) {
  // The damage is a catalog that is a number, a page tree leading back to the catalog, an Info
  // that is an array, and a count of 2^32. A name as title and a number as author are no strings
  // and are ignored.
  for (const std::string& file : {"%PDF-"s, pdf_file({"5"}), pdf_file({"<</Pages 1 0 R/Count -1>>"}, "/Info[1]"),
                                  pdf_file({"<</Pages<</Count 4294967296>>>>"}, "/Info<</Title/Name/Author 5>>")}) {
    const auto [book, details] = pdf::read(file);
    EXPECT_EQ(book, model::BookMetadata{}) << file;
    EXPECT_FALSE(details.page_count) << file;
  }
  EXPECT_EQ(error_of([] { pdf::read("text"); }), "not a valid container: missing %PDF- header");

  // A packet may have 8 MiB.
  const std::string large = xmp + std::string(8'388'608 - xmp.size(), ' ');
  EXPECT_TRUE(pdf::read(file_with(info, large)).second.has_xmp);
  // One byte above the limit drops the whole packet instead of cutting it.
  EXPECT_FALSE(pdf::read(file_with(info, large + " ")).second.has_xmp);
}

TEST(PdfMetadata, DecodesTexts) {
  // Without a mark, bytes that are no valid UTF-8 are read in PDF's own encoding, where 0x9F
  // stands for nothing. After FE FF come UTF-16 units: D83D DE00 is U+1F600, the second DE00 lacks
  // its partner, and the odd last byte is dropped.
  for (const auto& [bytes, text] : {
           std::pair{"a\x18\x80\x9F\xA0\xE9"s, "a˘•\uFFFD€é"s},
           {"\xFE\xFF\0S\xD8\x3D\xDE\0\xDE\0x"s, "S😀\uFFFD"},
           {"\xFE\xFF\0"s, ""},
           {"\xEF\xBB\xBF\xC3\xA9\xFF", "é\uFFFD"},
           {"\xFF\xFE"
            "S\0"s,
            "S"},
           {"Война", "Война"},  // from a program that knows no mark
       })
    EXPECT_EQ(pdf::decode_text(bytes), text);
}

TEST(PdfMetadata, WritesDatesInIso) {
  // Only complete steps are kept: an hour without minutes falls back to the day, and a zone
  // without minutes is left out. Missing seconds become 00.
  for (const auto& [date, iso] : {
           std::pair{"D:2023", "2023"},
           {" 202303 ", "2023-03"},
           {"D:2023031509", "2023-03-15"},
           {"D:202303150930Z", "2023-03-15T09:30:00Z"},
           {"D:20230315093012+01'00'", "2023-03-15T09:30:12+01:00"},
           {"D:20230315093000-08'30", "2023-03-15T09:30:00-08:30"},
           {"D:20230315093000+05", "2023-03-15T09:30:00"},
           {"D:123", "none"},
           {"", "none"},
       })
    EXPECT_EQ(pdf::parse_date(date).value_or("none"), iso) << date;
}
