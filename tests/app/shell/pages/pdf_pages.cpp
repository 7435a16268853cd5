/*
 * Builds small PDF files in memory, opens them through shell::openPdf and checks the pictures,
 * letters and texts that their pages give. Answers come later, so the helpers wait for them and
 * the tests read as if the calls were direct. Letters are compared with places worked out from the
 * font's widths or with the ink of the drawn page. Several tests stop or kill the processes that
 * work on the files, which are looked up under /proc.
 */
#include "app/shell/pdf_pages.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QTemporaryDir>
#include <csignal>
#include <fstream>

#include "app/ui/reader/pdf_text.h"
#include "core/base/digest.h"
#include "core/base/files.h"
#include "core/features/reader/anchor.h"
#include "core/interface/reader.h"
#include "tests/core/features/desk.h"
#include "tests/core/formats/pdf_maker.h"
#include "tests/view/qt/settle.h"
#include "view/qt/bitmap.h"

namespace {

constexpr auto& until = settle_until;

std::shared_ptr<app::PdfPages> open(const std::filesystem::path& path) {
  // The outer optional tells "no answer yet" from an answer that is a null pointer, as for a file
  // that is no PDF.
  std::optional<std::shared_ptr<app::PdfPages>> opened;
  shell::openPdf(path, [&](std::shared_ptr<app::PdfPages> pages) { opened = std::move(pages); });
  until([&] { return opened.has_value(); });
  return *opened;
}

QImage image(app::PdfPages& pages, std::uint32_t page) {
  // Asked anew in each round, since a picture is null until it is drawn. A page that is given up
  // ends the wait too, and the result is then a null QImage.
  until([&] { return pages.image(page, 1) || pages.isTooCostly(page); });
  const view::Picture picture = pages.image(page, 1);
  return picture ? picture->image : QImage();
}

app::PdfText letters(app::PdfPages& pages, std::uint32_t page) {
  std::optional<app::PdfText> found;
  pages.letters(page, [&](app::PdfText text) { found = std::move(text); });
  // The answer may not come from within the call itself. As the callback writes to a local
  // variable, the function waits for it before it returns.
  EXPECT_FALSE(found);
  until([&] { return found.has_value(); });
  return *found;
}

std::vector<std::string> texts(app::PdfPages& pages) {
  std::optional<std::vector<std::string>> found;
  pages.texts([&](std::vector<std::string> texts) { found = std::move(texts); });
  EXPECT_FALSE(found);
  until([&] { return found.has_value(); });
  return *found;
}

// A file of one page for each content, in Helvetica.
std::string pages_of(const std::vector<std::string>& contents, const std::string& font = "",
                     const std::vector<std::string>& more_objects = {}) {
  // Objects 1 to 3 are the catalog, the page list and the font. Page i, from 0, takes 4 + 2i and
  // its content 5 + 2i, so more_objects begin at 4 + 2n, which is also where X points. With one
  // page that is 6, the number the fonts below name in "6 0 R".
  std::string kids,
      resources = "/Resources<</Font<</F 3 0 R>>/XObject<</X " + std::to_string(4 + 2 * contents.size()) + " 0 R>>>>";
  std::vector<std::string> objects{"<</Type/Catalog/Pages 2 0 R>>", "",
                                   "<</Type/Font/Subtype/Type1/BaseFont/Helvetica" + font + ">>"};
  for (const std::string& content : contents) {
    const std::string number = std::to_string(objects.size() + 1);
    kids += number + " 0 R ";
    // The page itself is not in the list yet: it becomes size + 1, and its content, pushed next,
    // size + 2.
    objects.push_back("<</Type/Page/Parent 2 0 R/Contents " + std::to_string(objects.size() + 2) + " 0 R>>");
    objects.push_back(pdf_stream("", content));
  }
  // Filled in last, when the kids are known. The pages inherit their size and resources from here.
  objects[1] = "<</Type/Pages/Count " + std::to_string(contents.size()) + "/Kids[" + kids + "]/MediaBox[0 0 400 300]" +
               resources + ">>";
  objects.insert(objects.end(), more_objects.begin(), more_objects.end());
  return pdf_file(objects);
}

struct PdfFile : testing::Test {
  QTemporaryDir folder;
  // Needs folder, which therefore has to be declared before it.
  std::filesystem::path path = folder.filePath("book.pdf").toStdString();

  std::shared_ptr<app::PdfPages> open(const std::string& file) {
    // The stream is a temporary and is closed at the end of this statement, so the file is
    // complete when it is opened.
    std::ofstream(path) << file;
    // Without the colons the path would turn into a string and this member would call itself
    // without end.
    return ::open(path);
  }
};

// Two columns of two lines on the first page, the very first with a blank at its end; one line on the second.
const std::string two_pages =
    pages_of({"BT /F 12 Tf 20 260 Td (Caf\\351 cr\\350me ) Tj 0 -20 Td (\\340 Besan\\347on) Tj "
              "200 20 Td (\\334ber Stra\\337en) Tj 0 -20 Td (nach K\\366ln) Tj ET",
              "BT /F 12 Tf 20 260 Td (The end) Tj ET"},
             "/Encoding/WinAnsiEncoding");

TEST_F(PdfFile, ShowsItsPages) {
  const auto pages = open(two_pages);
  ASSERT_TRUE(pages);
  EXPECT_EQ(pages->count(), 2u);
  EXPECT_EQ(pages->size(0), (view::Size{400, 300}));
  // The first request gives nothing and sets the drawing going; drawn then tells when a picture
  // has come.
  EXPECT_FALSE(pages->image(0, 2));
  until([&] { return pages->drawn.peek() > 0; });
  const QImage first = pages->image(0, 2)->image;
  // 400 by 300 points at scale 2 make 800 by 600, times the pixel ratio of the screen.
  EXPECT_EQ(first.size(), QSize(800, 600) * qApp->devicePixelRatio());
  EXPECT_EQ(first.pixelColor(2, 2), QColor(Qt::white));
  until([&] { return bool(pages->image(1, 2)); });
  EXPECT_NE(pages->image(1, 2)->image, first);
  EXPECT_EQ(pages->image(0, 3)->image.size(), first.size());  // until it is drawn anew
}

// Every letter can be the first or the last of a selection.
TEST_F(PdfFile, ASelectionBeginsAndEndsAtTheLettersUnderTheMouse) {
  const app::PdfText found = letters(*open(two_pages), 0);
  EXPECT_EQ(found.text, "Café crème à Besançon Über Straßen nach Köln");
  const app::PageText text(found);
  int compared = 0;
  for (const app::PdfLetter& first : found.letters)
    for (const app::PdfLetter& last : found.letters) {
      // Leaves out pairs in the wrong order and a letter paired with itself.
      if (last.place.start <= first.place.start) continue;
      // Both points lie 0.3 inside the outer edges of their letters, at half height, where a hit
      // is least certain to be told from the neighbour's.
      const view::Point a{first.box.x + 0.3, first.box.y + first.box.h / 2},
          b{last.box.right() - 0.3, last.box.y + last.box.h / 2};
      const app::TextSpan expected{first.place.start, last.place.end};
      ++compared;
      EXPECT_EQ(text.between(a, b), expected) << text.part(expected) << ", not " << text.part(text.between(a, b));
    }
  // Keeps the loops from passing with next to nothing compared: 14 letters make only 91 pairs,
  // while the 37 signs here that are no blanks make 666.
  EXPECT_GT(compared, 100);
}

// A mark that was made over two columns comes back from the core over the same letters.
TEST_F(PdfFile, MarksStandWhereTheirTextWasSelected) {
  // Declared before the desk and so destroyed after it, which puts the former loop back once the
  // desk is gone.
  const struct Loops {  // the desk brings its own
    core::Loop* const before = core::Loop::current();
    ~Loops() { core::Loop::current() = before; }
  } loops;
  support::Desk desk;
  desk.cache().put_blob(two_pages, cache::BlobKind::original, {});
  // The digest is taken from the very bytes that were put into the cache, as the book and its file
  // have to match.
  const core::Id id =
      desk.add_book({{"title", "Atlas"}, {"blake3", core::hex(core::blake3(two_pages))}, {"format", "pdf"}});
  const auto book = desk.get(desk.clients.reader->openReader(id, "Desk", {}));
  ASSERT_EQ(book->format(), model::ReaderFormat::pdf);
  const auto pages = ::open(book->path());
  ASSERT_TRUE(pages);
  const app::PageText text(letters(*pages, 0));
  book->setPageTexts(texts(*pages));

  // The baseline at 260 is 40 below the top of a page 300 high, so 36 runs through the letters. 48
  // lies in the blank before "crème", which begins near 48.7, and 245 in the last letter of
  // "Über", which ends near 246. Between them the selection runs down the first column and on to
  // the top of the second.
  const app::TextSpan selected = text.between({48, 36}, {245, 36});
  EXPECT_EQ(text.part(selected), "crème à Besançon Über");
  desk.get(book->createHighlight({.segment = 0,
                                  .segment_text = text.text(),
                                  .start = selected.start,
                                  .end = selected.end,
                                  .text = text.part(selected),
                                  .pages = pages->count()},
                                 "blue", {}));
  const auto marks = desk.get(book->highlightMarks(0, text.text()));
  ASSERT_EQ(marks.size(), 1u);
  EXPECT_EQ((app::TextSpan{marks[0].start, marks[0].end}), selected);
}

TEST_F(PdfFile, TextsAreInTheOrderInWhichTheyAreRead) {
  // A to D are the letters of a Hebrew word, I and J the first three of an Arabic one.
  const std::string letters_of_codes = pdf_stream(
      "",
      "1 begincodespacerange <00> <ff> endcodespacerange 12 beginbfchar <41> <05E9> <42> <05DC> <43> <05D5> "
      "<44> <05DD> <45> <66006900> <46> <2010> <47> <5C71> <48> <D55C> <49> <0627> <4A> <06440623> <4B> <FEF8> "
      "<4C> <05B0> endbfchar");
  // The twelfth width, that of L, is 0, so the vowel sign takes no room in the line. Without this
  // entry L would be as wide as in Helvetica.
  const char* const with_vowels =
      "/ToUnicode 6 0 R/FirstChar 65/LastChar 76/Widths[667 667 722 722 667 611 778 722 278 500 667 0]";
  // Text is the order of reading, content that of printing: DCBA, drawn from left to right, has to
  // come back as A, B, C, D. In the case written letter by letter, 1400 moves 16.8 points back at
  // size 12, past the 8 points of the A just drawn, so that B comes to stand at its left.
  const struct {
    const char *name, *content, *font, *text;
  } cases[] = {
      {"lines end with a blank or their hyphen", "20 TL 20 280 Td (a long moun-) ' (tain road) ' (to the) ' (sea) '",
       "", "a long moun-tain road to the sea"},
      {"from right to left", "100 200 Td (DCBA CB) Tj", "/ToUnicode 6 0 R", "לו שלום"},
      {"a name within", "20 200 Td (DCBA CB DCBA CB tea, sea-air & 3.5 mm CB DCBA CB DCBA) Tj", "/ToUnicode 6 0 R",
       "שלום לו שלום לו tea, sea-air & 3.5 mm לו שלום לו שלום"},
      {"written letter by letter", "200 200 Td [(A) 1400 (B) 1400 (C) 1400 (D)] TJ -50 0 Td [(B) 1400 (C)] TJ",
       "/ToUnicode 6 0 R", "שלום לו"},
      {"Arabic letters of one sign", "200 200 Td (JI) Tj", "/ToUnicode 6 0 R", "الأ"},
      {"told by their form", "200 200 Td (KI) Tj", "/ToUnicode 6 0 R", "الأ"},
      {"told beside it", "200 200 Td /Span<</ActualText<FEFF06440623>>>BDC (G) Tj EMC (I) Tj", "/ToUnicode 6 0 R",
       "الأ"},
      {"a vowel, written before its letter", "200 200 Td (CB) Tj 0 0 Td (L) Tj 12 0 Td (A) Tj", "/ToUnicode 6 0 R",
       "שְלו"},
      {"a vowel, moved into its letter", "200 200 Td [(DCB) -150 (L) 150 (A)] TJ", with_vowels, "שְלום"},
      {"vowels above their letters, close to each other",
       "230 200 Td (A) Tj -1.1 0 Td (L) Tj -6.9 0 Td (B) Tj 6 0 Td (L) Tj -14.7 0 Td (C) Tj", with_vowels, "שְלְו"},
      {"brackets", "200 200 Td (\\)CB\\( DCBA) Tj", "/ToUnicode 6 0 R", "שלום (לו)"},
      {"brackets told by their shape", "200 200 Td (\\(CB\\) DCBA) Tj", "/ToUnicode 6 0 R", "שלום (לו)"},
      {"printed twice, to be bold", "20 280 Td (bold) Tj 0.4 0 Td (bold) Tj", "", "bold"},
      {"a browser's hyphen", "20 TL 20 280 Td (EF) ' (EE) '", "/ToUnicode 6 0 R", "fi‐fifi"},
      {"Chinese", "20 TL 20 280 Td (GG) ' (GG) '", "/ToUnicode 6 0 R", "山山山山"},
      {"Korean", "20 TL 20 280 Td (HH) ' (HH) '", "/ToUnicode 6 0 R", "한한 한한"},
      {"letters of one sign, as Ghostscript writes them", "20 280 Td (E E) Tj", "/ToUnicode 6 0 R", "fi fi"},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(c.name);
    // With a single page, letters_of_codes becomes object 6, to which the cases' ToUnicode entries
    // point.
    const auto pages = open(pages_of({std::string("BT /F 12 Tf ") + c.content + " ET"}, c.font, {letters_of_codes}));
    const app::PdfText found = letters(*pages, 0);
    EXPECT_EQ(found.text, c.text);
    // The text read with the letters and the one read for the whole file have to agree, since
    // places in the one are used in the other.
    EXPECT_EQ(texts(*pages), std::vector{found.text});
    ASSERT_GT(found.letters.size(), 2u);
    // D7 and D8 are the first bytes of the Hebrew and Arabic letters in UTF-8. Where the text
    // begins with one, its first letter has to stand to the right of its last.
    EXPECT_EQ(found.letters[0].box.x > found.letters.back().box.x, *c.text == '\xD7' || *c.text == '\xD8');
  }
}

// As TeX prints them: before a small letter and behind the word of a capital one.
TEST_F(PdfFile, LettersHaveTheAccentsThatStandAboveThem) {
  // The f is 5.6 wide, so the u begins at 25.6 and has its middle near 31.2, as does the dieresis
  // set at 27.8. The one of "Ol" is centred on the O in the same way and raised by 4. The acute in
  // "don´t" has a place of its own in the line and stays a sign by itself.
  const auto pages = open(pages_of({"BT /F 20 Tf 1 0 0 1 20 200 Tm (f) Tj 1 0 0 1 27.8 200 Tm (\\250) Tj "
                                    "1 0 0 1 25.6 200 Tm (ur don\\264t) Tj 1 0 0 1 120 200 Tm (Ol) Tj "
                                    "1 0 0 1 124.4 204 Tm (\\250) Tj 1 0 0 1 160 200 Tm (ist) Tj ET"},
                                   "/Encoding/WinAnsiEncoding"));
  EXPECT_EQ(letters(*pages, 0).text, "für don´t Öl ist");
  EXPECT_EQ(features::squash(texts(*pages)[0]), features::squash("für don´t Öl ist")) << "where a passage is found";
}

TEST_F(PdfFile, EachLetterOfAChinesePageCanBeSelected) {
  const std::string chinese =
      pdf_stream("",
                 "1 begincodespacerange <00> <ff> endcodespacerange 4 beginbfrange <80> <d7> <4E00> <d8> <d8> <2F63> "
                 "<d9> <fe> <4E59> <ff> <ff> <300C> endbfrange");
  std::string widths;
  // At size 12 these are 3 points for a blank, 6 for a code below 128 and 12 for the others, the
  // same numbers the loop below adds up.
  for (int code = 32; code < 256; ++code) widths += code == 32 ? "250 " : code < 128 ? "500 " : "1000 ";
  // The literal is split before "06" because a hex escape takes in all the hex digits that follow
  // it.
  const std::string line =
      "19\xC0\xC1 \xC2[C\xC3\xC4 \xC5 \xD1 \xD2 \xD3\xD4\xD5\xD6\xFF\xD8\xD9"
      "06";
  const auto pages = open(pages_of(
      {"BT /F 12 Tf 20 TL 10 280 Td (A \xCA\xCB) Tj 300 0 Td (7) Tj -300 0 Td (" + line + ") ' ET"},
      "/Encoding/WinAnsiEncoding/ToUnicode 6 0 R/FirstChar 32/LastChar 255/Widths[" + widths + "]", {chinese}));
  const app::PdfText found = letters(*pages, 0);
  EXPECT_TRUE(found.text.ends_with("「生乙06")) << found.text;  // not "⽣", as a browser writes it
  // The title begins at 10, and A with its blank takes 6 + 3, so the next sign starts at 19. The 7
  // drawn 300 points further on may not shift it.
  EXPECT_NEAR(found.letters.at(1).box.x, 19, 3) << "a title, far from the page's number";
  double x = 10;
  // Blanks have no letter of their own, so A, the two signs behind it and the 7 are numbers 0 to
  // 3, and the second line begins at 4.
  std::size_t at = 4;
  for (const char letter : line) {
    // The cast is needed where char is signed, as codes from 128 on would be negative and pass for
    // narrow ones.
    const double width = letter == ' ' ? 3 : std::uint8_t(letter) < 128 ? 6 : 12;
    if (letter != ' ') {
      ASSERT_LT(at, found.letters.size());
      const view::Rect& box = found.letters[at++].box;
      EXPECT_NEAR(box.x + box.w / 2, x + width / 2, 3) << at;
    }
    // A blank moves x as well, though it uses up no letter.
    x += width;
  }
}

// Fonts of formulas have them where others have no letter.
TEST_F(PdfFile, ALargeBracketIsLeftOutAndMovesNoLetterBehindIt) {
  std::string widths;
  for (int code = 0; code < 127; ++code) widths += "500 ";
  const std::string line = "in (a mixed (x) - one. Behind, 2 more";
  std::string written = line;
  // Codes 0 and 1 are the large brackets in the font's Differences. One character becomes the four
  // of an octal escape, so the search goes on four further.
  for (std::size_t at = 0; (at = written.find('(', at)) != written.npos; at += 4) written.replace(at, 1, "\\000");
  written.replace(written.find(')'), 1, "\\001");
  const auto pages = open(pages_of(
      {"BT /F 12 Tf 20 200 Td (" + written + ") Tj 0 -20 Td (The end of it) Tj ET"},
      "/Encoding<</Differences[0/parenleftbig/parenrightbig]>>/FirstChar 0/LastChar 126/Widths[" + widths + "]"));
  const app::PdfText found = letters(*pages, 0);
  EXPECT_TRUE(found.text.starts_with("in a mixed x - one.")) << found.text;
  std::size_t at = 0;
  for (const app::PdfLetter& letter : found.letters) {
    // Finds the next sign of the line that is neither blank nor bracket; at thus counts the
    // brackets that were left out.
    at = line.find_first_not_of("() ", at);
    if (at == line.npos) break;
    EXPECT_EQ(found.text[letter.place.start], line[at]);
    // Each code is 6 wide, so the a at index 4 has its middle at 20 + 6 * 4.5 = 47. Were the
    // bracket's width dropped along with it, the a would be 6 off, twice what is allowed.
    EXPECT_NEAR(letter.box.x + letter.box.w / 2, 20 + 6 * (double(at) + 0.5), 3) << line.substr(at);
    ++at;
  }
  // The first letter of the second line finds nothing left and sets at to npos. Had a letter of
  // the first line been missing, the comparison above would have failed or at would still be a
  // number.
  EXPECT_EQ(at, line.npos) << found.text;
}

// Of a font that is not in the file.
const std::string japanese =
                      "<</Type/Font/Subtype/CIDFontType0/BaseFont/Ryumin-Light/CIDSystemInfo<</Registry(Adobe)"
                      "/Ordering(Japan1)/Supplement 2>>/FontDescriptor 7 0 R>>",
                  described =
                      "<</Type/FontDescriptor/FontName/Ryumin-Light/Flags 6/FontBBox[0 -200 1000 900]"
                      "/ItalicAngle 0/Ascent 800/Descent -200/CapHeight 700/StemV 80>>";

TEST_F(PdfFile, LettersHaveTheirPlacesWhereTheirFontIsNotInTheFile) {
  std::string content = "BT /F 12 Tf 20 TL 20 280 Td ";
  const int first = 0x30A1, lines = 3, wide = 24;
  for (int code = first, line = 0; line < lines; ++line) {
    content += "<";
    // Four hex digits for each sign, as the encoding takes two bytes a code. The code counts on
    // from line to line, so a sign's number tells its line and its column.
    for (int i = 0; i < wide; ++i) content += QByteArray::number(code++, 16).toStdString();
    // The middle line ends with a hyphen, U+2010. It lies below first, so its number is negative
    // and the loop passes over it.
    content += line == 1 ? "2010> ' " : "> ' ";
  }
  // With one page the two objects become 6 and 7: the font names the first, and the first names
  // the second as its descriptor.
  const auto pages = open(pages_of({content + "ET"}, "/Subtype/Type0/Encoding/UniJIS-UCS2-H/DescendantFonts[6 0 R]",
                                   {japanese, described}));
  const app::PdfText found = letters(*pages, 0);
  const QString text = QString::fromStdString(found.text);
  ASSERT_GT(found.letters.size(), std::size_t(lines * wide - 1));
  for (const app::PdfLetter& letter : found.letters) {
    // Places count characters, not the bytes of UTF-8, so the sign is looked up in the QString.
    const int number = text[letter.place.start].unicode() - first;
    if (number < 0) continue;
    // Number 25 is the second sign of the second line: its middle is at 20 + 12 * 1.5 = 38 across
    // and 36 + 20 = 56 down.
    EXPECT_NEAR(letter.box.x + letter.box.w / 2, 20 + 12 * (number % wide + 0.5), 5) << number;
    EXPECT_NEAR(letter.box.y + letter.box.h / 2, 36 + 20 * (number / wide), 6) << number;
  }
}

TEST_F(PdfFile, ALetterWithoutEndLeavesTheOthersToBeSelected) {
  const std::string endless(300, '9');
  // The endless number stretches the H alone; 100 Tz sets the usual width again, and 19 more from
  // 1 starts the line at 20.
  const auto pages = open(pages_of({"BT /F 12 Tf " + endless + " Tz 1 200 Td (H) Tj 100 Tz 19 0 Td (A line) Tj ET"}));
  const app::PageText text(letters(*pages, 0));
  // The point at 15 lies left of the line but within reach of the stretched H, which may not be
  // taken in its stead.
  EXPECT_EQ(text.part(text.between({15, 95}, {100, 95})), "A line");
}

TEST_F(PdfFile, EachSignOfSmallPrintHasARoom) {
  const auto pages = open(pages_of({"BT /F 6 Tf 20 100.2 Td (End. a-b, il|l) Tj ET"}));
  // Fourteen characters less two blanks. The narrow i, l and | count too, though each is hardly
  // more than a point wide at this size.
  EXPECT_EQ(letters(*pages, 0).letters.size(), 12u);
}

// The smallest rectangle around all dark pixels, null if there are none. Setting it against the
// letters' boxes takes a pixel for a point, which holds at scale 1 and a pixel ratio of 1.
QRect ink(const QImage& drawn) {
  QRect ink;
  for (int y = 0; y < drawn.height(); ++y)
    for (int x = 0; x < drawn.width(); ++x)
      if (qGray(drawn.pixel(x, y)) < 128) ink |= QRect(x, y, 1, 1);
  return ink;
}

QRectF room(const app::PdfText& text) {
  QRectF room;
  for (const app::PdfLetter& letter : text.letters)
    room |= QRectF(letter.box.x, letter.box.y, letter.box.w, letter.box.h);
  return room;
}

TEST_F(PdfFile, LettersOfAVerticalLineAreFoundWhereTheyStand) {
  const auto pages =
      open(pages_of({"BT /F 20 Tf 200 250 Td <5C71 5DDD 65E5> Tj ET"},
                    "/Subtype/Type0/Encoding/UniJIS-UCS2-V/DescendantFonts[6 0 R]", {japanese, described}));
  const QRectF marked = room(letters(*pages, 0)), drawn = ink(image(*pages, 0));
  // Checked both ways: the boxes have to cover the ink, and may not reach more than 5 beyond it.
  EXPECT_TRUE(marked.adjusted(-3, -3, 3, 3).contains(drawn)) << marked.x() << ' ' << marked.y();
  EXPECT_TRUE(drawn.adjusted(-5, -5, 5, 5).contains(marked)) << marked.x() << ' ' << marked.y();
}

// What is selected with the mouse is painted where its letters are, on cropped and turned pages too.
TEST_F(PdfFile, TextIsFoundOnCroppedAndTurnedPages) {
  std::vector<std::string> objects{"<</Type/Catalog/Pages 2 0 R>>", "",
                                   "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>"},
      names;
  std::string kids;
  // Two crops, four turns of the page and three of the letters make 24 pages, numbered as in
  // pages_of: the page is size + 1, its content size + 2.
  for (const char* crop : {"", "/CropBox[50 40 350 280]"})
    for (const int turn : {0, 90, 180, 270})
      for (const char* letters_turned : {"1 0 0 1", "0 1 -1 0", "0 -1 1 0"}) {
        names.push_back(std::string(crop) + " turned by " + std::to_string(turn) + ", letters " + letters_turned);
        kids += std::to_string(objects.size() + 1) + " 0 R ";
        objects.push_back("<</Type/Page/Parent 2 0 R/Rotate " + std::to_string(turn) + crop + "/Contents " +
                          std::to_string(objects.size() + 2) + " 0 R>>");
        objects.push_back(pdf_stream("", "BT /F 12 Tf " + std::string(letters_turned) + " 200 150 Tm (HHHH) Tj ET"));
      }
  objects[1] = "<</Type/Pages/Count " + std::to_string(names.size()) + "/Kids[" + kids +
               "]/MediaBox[0 0 400 300]/Resources<</Font<</F 3 0 R>>>>>>";
  const std::string file = pdf_file(objects);
  const auto pages = open(file);
  ASSERT_TRUE(pages);
  for (std::uint32_t page = 0; page < names.size(); ++page) {
    SCOPED_TRACE(names[page]);
    const QRectF drawn = ink(image(*pages, page));
    // Four letters H of size 12 cover about 35 by 9. Without enough ink there would be nothing to
    // hold the boxes against.
    ASSERT_GT(drawn.width() * drawn.height(), 200);
    const app::PdfText found = letters(*pages, page);
    EXPECT_EQ(found.letters.size(), 4u);
    const QRectF marked = room(found);
    EXPECT_TRUE(marked.adjusted(-2, -2, 2, 2).contains(drawn)) << marked.x() << ' ' << marked.y();
    EXPECT_TRUE(drawn.adjusted(-4, -4, 4, 4).contains(marked)) << marked.x() << ' ' << marked.y();
    const app::PageText text(found);
    // From the upper left to the lower right of the ink as it is seen, whichever way the letters
    // run.
    EXPECT_EQ(text.part(text.between({drawn.left(), drawn.top()}, {drawn.right(), drawn.bottom()})), "HHHH");
  }
}

TEST_F(PdfFile, ALongStripIsDrawnInItsWholeLength) {
  const auto pages = open(pdf_file({"<</Pages 2 0 R>>", "<</Type/Pages/Count 1/Kids[3 0 R]>>",
                                    "<</Type/Page/Parent 2 0 R/MediaBox[0 0 100 14000]>>"}));
  ASSERT_TRUE(pages);
  // The page has no content, as only the size counts: one pixel for each point, with no limit
  // reached at 14000.
  EXPECT_EQ(image(*pages, 0).size(), QSize(100, 14000));
}

TEST_F(PdfFile, WhatIsNoPdfIsNotOpened) {
  // A failure is answered as well, with a null pointer; otherwise the wait in the helper would not
  // end.
  EXPECT_FALSE(::open("/nothing.pdf"));
  EXPECT_FALSE(open("%PDF-1.7 and nothing else"));
}

const std::string line = "BT /F 12 Tf 20 260 Td (A line) Tj ET";

std::vector<int> other_processes() {  // those of PDF files; the web engine has its own
  // The task with the number of the process is its main thread, so these are the children which
  // that thread started.
  std::ifstream list("/proc/self/task/" + std::to_string(::getpid()) + "/children");
  std::vector<int> all{std::istream_iterator<int>(list), {}};
  std::erase_if(all, [](int process) {
    std::string name;
    // A process that has ended in the meantime leaves the name empty and so drops out.
    std::getline(std::ifstream("/proc/" + std::to_string(process) + "/comm"), name);
    return name != "quarrendel-pdf";
  });
  return all;
}

// The second page draws a form that draws the next one a hundred times, and so on, ten million squares at last.
TEST_F(PdfFile, APageThatCostsTooMuchIsLeftOutWhileOthersGoOn) {
  std::vector<std::string> forms;
  // Four pages take the objects 4 to 11, so the first form is 12, the one that X means on a page.
  // Form 12 draws 13 a hundred times, 13 draws 14 a hundred times, and 14 has 1000 squares: 100 *
  // 100 * 1000 = 10,000,000.
  const int first = 4 + 2 * 4, levels = 2;
  for (int level = 0; level < levels; ++level) {
    const std::string next = std::to_string(first + level + 1);
    std::string hundred;
    for (int i = 0; i < 100; ++i) hundred += "/X Do ";
    forms.push_back(pdf_stream(
        "/Type/XObject/Subtype/Form/BBox[0 0 400 300]/Resources<</XObject<</X " + next + " 0 R>>>>", hundred));
  }
  std::string squares;
  for (int i = 0; i < 1000; ++i) squares += "0 0 1 1 re f ";
  forms.push_back(pdf_stream("/Type/XObject/Subtype/Form/BBox[0 0 400 300]", squares));
  const auto hostile = open(pages_of({line, "/X Do", line, line}, "", forms));
  // Taken before the other file is opened, so that only the processes of the first are stopped.
  const std::vector<int> processes = other_processes();
  for (const int process : processes) ::kill(process, SIGSTOP);  // however fast this computer is
  // The fixture writes to path; a new name keeps the first file from being overwritten.
  path = folder.filePath("other.pdf").toStdString();
  const auto other = open(pages_of({line, line, line, line}));
  ASSERT_TRUE(hostile && other);

  EXPECT_FALSE(hostile->image(1, 1));
  // All of the other file is drawn while the first one's processes stand still, so neither file
  // waits for the other.
  for (const std::uint32_t page : {0, 1, 2, 3}) EXPECT_FALSE(image(*other, page).isNull());
  EXPECT_EQ(hostile->drawn.peek(), 0);
  for (const int process : processes) ::kill(process, SIGCONT);
  // drawn moves on when a page is given up too, not just when there is a new picture.
  until([&] { return hostile->drawn.peek() > 0; });
  EXPECT_TRUE(hostile->isTooCostly(1));
  EXPECT_FALSE(hostile->image(1, 1));
  for (const std::uint32_t page : {0, 2, 3}) EXPECT_FALSE(image(*hostile, page).isNull());
  EXPECT_EQ(texts(*hostile), (std::vector<std::string>{"A line", "", "A line", "A line"}));
}

TEST_F(PdfFile, APageWithTooManyLettersIsShownWithoutItsText) {
  std::string many = "BT /F 1 Tf 1 TL 0 300 Td ";
  // 300 lines of 400 letters make 120,000. Text beyond the limit is not cut short but left out
  // whole, while the picture and the other pages stay as they are.
  for (int i = 0; i < 300; ++i) many += "(" + std::string(400, 'n') + ") ' ";
  const auto pages = open(pages_of({line, many + "ET", line}));
  EXPECT_EQ(letters(*pages, 1).text, "");
  EXPECT_FALSE(image(*pages, 1).isNull());
  EXPECT_EQ(texts(*pages), (std::vector<std::string>{"A line", "", "A line"}));
}

TEST_F(PdfFile, APageThatCostsTooMuchWhenEnlargedIsShownLessSharply) {
  const auto pages = open(pages_of({line}));
  const QSize usual = image(*pages, 0).size();
  const double scale = 30;
  // Until the larger picture is there, the usual one is given. At scale 30 the page would be
  // 12,000 by 9,000 pixels.
  EXPECT_EQ(pages->image(0, scale)->image.size(), usual);
  const std::vector<int> first = other_processes();
  for (const int process : first) ::kill(process, SIGKILL);
  std::vector<int> second;  // as somebody outside may have ended the first
  until([&] {
    second = other_processes();
    // Leaves only processes that were not among the first, which shows that new ones have taken
    // over the work.
    std::erase_if(second, [&](int process) { return std::ranges::count(first, process) > 0; });
    return !second.empty();
  });
  for (const int process : second) ::kill(process, SIGKILL);
  until([&] { return pages->isTooCostly(0) || pages->image(0, scale)->image.size() != usual; });
  // Two processes lost in a row may not be put down to the page itself.
  ASSERT_FALSE(pages->isTooCostly(0));
  const QSize enlarged = pages->image(0, scale)->image.size();
  // Sharper than before, yet far from the thirtyfold that was asked for: for 400 pixels, between
  // 800 and 4000.
  EXPECT_GT(enlarged.width(), 2 * usual.width());
  EXPECT_LT(enlarged.width(), 10 * usual.width());
}

TEST_F(PdfFile, LettersOfPagesThatWereLeafedOverAreNotRead) {
  const auto pages = open(pages_of({line, line, line, line}));
  int passed = 0;
  // Each request takes the place of the one before it, so these callbacks are dropped without
  // being called.
  for (const std::uint32_t page : {0, 1, 2}) pages->letters(page, [&](const app::PdfText&) { ++passed; });
  EXPECT_EQ(letters(*pages, 3).text, "A line");
  // Once this has been answered, a late answer to the first three requests would have come as
  // well.
  texts(*pages);  // is last in the queue
  EXPECT_EQ(passed, 0);
}

TEST_F(PdfFile, PagesAreDrawnAndReadAfterTheirFileIsGoneAndTheirProcessesHaveBeenKilled) {
  const auto pages = open(pages_of({line, line, line, line}));
  const QImage first = image(*pages, 0);
  // From here on the pages have to manage without the path, even in processes that start later.
  std::filesystem::remove(path);
  EXPECT_EQ(letters(*pages, 0).text, "A line");
  const std::vector<int> killed = other_processes();
  EXPECT_GE(killed.size(), 2u);
  for (const int process : killed) ::kill(process, SIGKILL);
  // Page 3 was not asked for before, so no picture kept from earlier can answer; having the same
  // content, it has to look like page 0.
  EXPECT_EQ(image(*pages, 3), first);
  EXPECT_EQ(letters(*pages, 3).text, "A line");
}

}  // namespace
