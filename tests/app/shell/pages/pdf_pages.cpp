#include "app/shell/pdf_pages.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QTemporaryDir>
#include <fstream>

#include "core/base/digest.h"
#include "core/base/files.h"
#include "core/formats/pdf/pages.h"
#include "core/interface/reader.h"
#include "tests/core/features/desk.h"
#include "tests/core/formats/pdf_maker.h"
#include "view/qt/bitmap.h"

namespace {

// Two columns of two lines on the first page, one line on the second.
struct PdfFile : testing::Test {
  QTemporaryDir folder;
  std::filesystem::path path = folder.filePath("book.pdf").toStdString();
  std::shared_ptr<app::PdfPages> pages;

  PdfFile() {
    const std::string page = "<</Type/Page/Parent 2 0 R/Resources<</Font<</F 5 0 R>>>>/Contents ";
    std::ofstream(path) << pdf_file(
        {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Count 2/Kids[3 0 R 4 0 R]/MediaBox[0 0 400 300]>>",
         page + "6 0 R>>", page + "7 0 R>>", "<</Type/Font/Subtype/Type1/BaseFont/Helvetica/Encoding/WinAnsiEncoding>>",
         pdf_stream("",
                    "BT /F 12 Tf 20 260 Td (Caf\\351 cr\\350me) Tj 0 -20 Td (\\340 Besan\\347on) Tj "
                    "200 20 Td (\\334ber Stra\\337en) Tj 0 -20 Td (nach K\\366ln) Tj ET"),
         pdf_stream("", "BT /F 12 Tf 20 260 Td (The end) Tj ET")});
    pages = shell::openPdf(path);
  }

  // The letters of a span, whose offsets count UTF-16 units.
  std::string letters(app::TextSpan span) {
    return QString::fromStdString(pages->text(0)).mid(span.start, span.end - span.start).toStdString();
  }
};

TEST_F(PdfFile, ShowsItsPages) {
  ASSERT_TRUE(pages);
  EXPECT_EQ(pages->count(), 2u);
  EXPECT_EQ(pages->size(0), (view::Size{400, 300}));
  const view::Picture picture = pages->image(0, 2);
  ASSERT_TRUE(picture);
  const QImage& image = picture->image;
  EXPECT_EQ(image.size(), QSize(800, 600) * qApp->devicePixelRatio());
  EXPECT_EQ(image.pixelColor(2, 2), QColor(Qt::white));
}

TEST_F(PdfFile, TextBetweenTwoPointsIsWhereItsBoxesAre) {
  const app::TextSpan line = pages->between(0, {20, 36}, {390, 36}), back = pages->between(0, {390, 56}, {215, 56});
  EXPECT_EQ(letters(back), "nach Köln");
  EXPECT_TRUE(letters(line).starts_with("Café crème"));
  const std::vector<view::Rect> boxes = pages->boxes(0, back);
  ASSERT_EQ(boxes.size(), 1u);
  EXPECT_NEAR(boxes[0].x, 220, 3);
  EXPECT_TRUE(boxes[0].contains({230, 56}));
  EXPECT_EQ(pages->between(0, {boxes[0].x, 56}, {boxes[0].right(), 56}), back);
}

// Every letter can be the first or the last of a selection.
TEST_F(PdfFile, ASelectionBeginsAndEndsAtTheLettersUnderTheMouse) {
  const QString text = QString::fromStdString(pages->text(0));
  const auto box = [&](int letter) {
    const auto boxes = pages->boxes(0, {std::uint32_t(letter), std::uint32_t(letter + 1)});
    return boxes.empty() || text[letter].isSpace() ? view::Rect() : boxes[0];
  };
  int compared = 0;
  for (int first = 0; first < text.size(); ++first)
    for (int last = first + 1; last < text.size(); last += 3) {
      const view::Rect from = box(first), to = box(last);
      if (from.empty() || to.empty()) continue;
      ++compared;
      const view::Point a{from.x + 0.3, from.y + from.h / 2}, b{to.right() - 0.3, to.y + to.h / 2};
      const app::TextSpan expected{std::uint32_t(first), std::uint32_t(last + 1)};
      EXPECT_EQ(pages->between(0, a, b), expected)
          << first << " to " << last << ": " << letters(pages->between(0, a, b));
      EXPECT_EQ(pages->between(0, b, a), expected) << last << " to " << first;
    }
  EXPECT_GT(compared, 100);
}

// A mark that was made over two columns comes back from the core over the same letters.
TEST_F(PdfFile, MarksStandWhereTheirTextWasSelected) {
  const struct Loops {  // the desk brings its own
    core::Loop* const before = core::Loop::current();
    ~Loops() { core::Loop::current() = before; }
  } loops;
  support::Desk desk;
  const std::string file = core::read_file(path, 1'000'000);
  desk.cache().put_blob(file, cache::BlobKind::original, {});
  const core::Id id = desk.add_book({{"title", "Atlas"}, {"blake3", core::hex(core::blake3(file))}, {"format", "pdf"}});
  const auto book = desk.get(desk.clients.reader->openReader(id, "Desk", {}));
  ASSERT_EQ(book->format(), model::ReaderFormat::pdf);
  pages = shell::openPdf(book->path());
  ASSERT_TRUE(pages);
  pages->setMatrix(0, *desk.get(book->pdfPage(0)).matrix);
  book->setPageTexts({pages->text(0), pages->text(1)});

  const app::TextSpan selected = pages->between(0, {48, 36}, {245, 36});
  EXPECT_EQ(letters(selected).substr(0, 6), "crème");
  EXPECT_TRUE(letters(selected).ends_with("Über")) << letters(selected);
  desk.get(book->createHighlight({.segment = 0,
                                  .segment_text = pages->text(0),
                                  .start = selected.start,
                                  .end = selected.end,
                                  .text = letters(selected),
                                  .pages = pages->count()},
                                 "blue", {}));
  const auto marks = desk.get(book->highlightMarks(0, pages->text(0)));
  ASSERT_EQ(marks.size(), 1u);
  EXPECT_EQ((app::TextSpan{marks[0].start, marks[0].end}), selected);
}

TEST_F(PdfFile, LinesEndWithABlankOrTheirHyphen) {
  std::ofstream(path) << pdf_file(
      {"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 400 300]>>",
       "<</Type/Page/Parent 2 0 R/Resources<</Font<</F 4 0 R>>>>/Contents 5 0 R>>",
       "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>",
       pdf_stream("", "BT /F 12 Tf 20 TL 20 280 Td (a long moun-) ' (tain road) ' (to the) ' (sea) ' ET")});
  pages = shell::openPdf(path);
  ASSERT_EQ(pages->text(0), "a long moun-tain road to the sea");
  EXPECT_EQ(pages->between(0, {19, 96}, {60, 96}), (app::TextSpan{29, 32}));
  const std::vector<view::Rect> boxes = pages->boxes(0, {29, 32});
  ASSERT_EQ(boxes.size(), 1u);
  EXPECT_TRUE(boxes[0].contains({22, 97}) && boxes[0].contains({37, 97}));
  EXPECT_EQ(pages->boxes(0, {7, 16}).size(), 2u);
}

// What is selected with the mouse is painted where its letters are, on cropped and turned pages too.
TEST_F(PdfFile, TextIsFoundOnCroppedAndTurnedPages) {
  for (const char* crop : {"", "/CropBox[50 40 350 280]"})
    for (const int turn : {0, 90, 180, 270})
      for (const char* letters_turned : {"1 0 0 1", "0 1 -1 0", "0 -1 1 0"}) {
        SCOPED_TRACE(std::string(crop) + " turned by " + std::to_string(turn) + ", letters " + letters_turned);
        const std::string file =
            pdf_file({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 400 300]>>",
                      "<</Type/Page/Parent 2 0 R/Rotate " + std::to_string(turn) + crop +
                          "/Resources<</Font<</F 4 0 R>>>>/Contents 5 0 R>>",
                      "<</Type/Font/Subtype/Type1/BaseFont/Helvetica>>",
                      pdf_stream("", "BT /F 12 Tf " + std::string(letters_turned) + " 200 150 Tm (HHHH) Tj ET")});
        std::ofstream(path) << file;
        pages = shell::openPdf(path);
        ASSERT_TRUE(pages);
        pages->setMatrix(0, *formats::pdf::read_pages(file).at(0).matrix);

        const QImage image = pages->image(0, 1)->image;
        QRect ink;
        for (int y = 0; y < image.height(); ++y)
          for (int x = 0; x < image.width(); ++x)
            if (qGray(image.pixel(x, y)) < 128) ink |= QRect(x, y, 1, 1);
        ASSERT_GT(ink.width() * ink.height(), 200);
        QRectF marked;
        for (const view::Rect& box : pages->boxes(0, {0, 4})) marked |= QRectF(box.x, box.y, box.w, box.h);
        EXPECT_TRUE(marked.adjusted(-2, -2, 2, 2).contains(ink)) << marked.x() << ' ' << marked.y();
        EXPECT_TRUE(QRectF(ink).adjusted(-4, -4, 4, 4).contains(marked)) << marked.x() << ' ' << marked.y();
        const app::TextSpan found =
            pages->between(0, {ink.left() - 1.0, ink.top() - 1.0}, {ink.right() + 2.0, ink.bottom() + 2.0});
        EXPECT_EQ(letters(found), "HHHH");
      }
}

TEST_F(PdfFile, AllTextsArriveLater) {
  std::optional<std::vector<std::string>> texts;
  pages->texts([&](std::vector<std::string> found) { texts = std::move(found); });
  EXPECT_FALSE(texts);
  while (!texts) QApplication::processEvents(QEventLoop::WaitForMoreEvents);
  EXPECT_EQ(*texts, (std::vector{pages->text(0), pages->text(1)}));
  EXPECT_TRUE(texts->at(1).starts_with("The end"));
}

TEST_F(PdfFile, WhatIsNoPdfIsNotOpened) {
  EXPECT_FALSE(shell::openPdf("/work/nothing.pdf"));
  std::FILE* const file = std::fopen(path.c_str(), "w");
  std::fputs("%PDF-1.7 and nothing else", file);
  std::fclose(file);
  EXPECT_FALSE(shell::openPdf(path));
}

}  // namespace
