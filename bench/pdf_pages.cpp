// Turning to a page of text, which another process draws, beside drawing it here.
#include "app/shell/pdf_pages.h"

#include <QApplication>
#include <QPainter>
#include <QPdfDocument>
#include <fstream>
#include <random>

#include "bench/bench.h"
#include "tests/core/formats/pdf_maker.h"
#include "tests/support/folder.h"
#include "view/qt/bitmap.h"

namespace {

std::string page_of_text() {
  std::mt19937 random;
  std::string text = "BT /F 10 Tf 14 TL 50 800 Td ";
  for (int line = 0; line < 52; ++line) {
    text += "(";
    for (int word = 0; word < 14; ++word) {
      for (std::size_t letters = 2 + random() % 7; letters > 0; --letters) text += char('a' + random() % 26);
      text += ' ';
    }
    text += ") ' ";
  }
  return pdf_file({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 595 842]>>",
                   "<</Type/Page/Parent 2 0 R/Resources<</Font<</F 4 0 R>>>>/Contents 5 0 R>>",
                   "<</Type/Font/Subtype/Type1/BaseFont/Times-Roman>>", pdf_stream("", text + "ET")});
}

}  // namespace

int main(int count, char** arguments) {
  const QApplication application(count, arguments);
  const support::Folder folder;
  const std::filesystem::path path = folder / "book.pdf";
  std::ofstream(path) << page_of_text();

  std::optional<std::shared_ptr<app::PdfPages>> pages;
  shell::openPdf(path, [&](std::shared_ptr<app::PdfPages> opened) { pages = std::move(opened); });
  while (!pages) QApplication::processEvents(QEventLoop::WaitForMoreEvents);
  double scale = 1.7;
  const auto turn = [&] {
    const int before = (*pages)->drawn.peek();
    (*pages)->image(0, scale += 1e-6);  // which it has not drawn before
    while ((*pages)->drawn.peek() == before) QApplication::processEvents(QEventLoop::WaitForMoreEvents);
  };

  QPdfDocument document;
  document.load(QString::fromStdString(path.string()));
  const auto draw = [&] {
    const QSize size = (document.pagePointSize(0) * scale).toSize();
    QImage paper(size, QImage::Format_RGB32);
    paper.fill(Qt::white);
    QPainter(&paper).drawImage(0, 0, document.render(0, size));
    bench::keep(paper);
  };
  turn(), draw();  // both look for their fonts
  bench::report("turning a page of a PDF", turn, draw, 1.3, bench::passed);
}
