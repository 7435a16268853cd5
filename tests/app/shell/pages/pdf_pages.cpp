#include "app/shell/pdf_pages.h"

#include <gtest/gtest.h>

#include <QApplication>
#include <QTemporaryDir>
#include <fstream>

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
