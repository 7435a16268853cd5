// Turning to a page of text, which another process draws, beside drawing it here; and its text, below a detailed plot.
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

// Each stroke is a line between two random points and comes before the words, so a reader has to
// get through all of them to reach the text. The generator keeps its default seed: the same count
// gives the same page.
std::string page_of_text(int strokes = 0) {
  std::mt19937 random;
  std::string text;
  for (int i = 0; i < strokes; ++i) {
    // From 50 to 549.9 in tenths: a random 1234 gives 50 + 123.4 = 173.4.
    const auto place = [&] { return std::to_string(50 + random() % 5000 / 10.0) + " "; };
    text += place() + place() + "m " + place() + place() + "l S ";
  }
  text += "BT /F 10 Tf 14 TL 50 800 Td ";
  for (int line = 0; line < 52; ++line) {
    text += "(";
    for (int word = 0; word < 14; ++word) {
      for (std::size_t letters = 2 + random() % 7; letters > 0; --letters) text += char('a' + random() % 26);
      text += ' ';
    }
    // The ' operator goes down by the 14 set with TL, then shows the string. The first line is
    // thus at 786 and the last at 800 - 52 * 14 = 72, still on the page.
    text += ") ' ";
  }
  return pdf_file({"<</Type/Catalog/Pages 2 0 R>>", "<</Type/Pages/Count 1/Kids[3 0 R]/MediaBox[0 0 595 842]>>",
                   "<</Type/Page/Parent 2 0 R/Resources<</Font<</F 4 0 R>>>>/Contents 5 0 R>>",
                   "<</Type/Font/Subtype/Type1/BaseFont/Times-Roman>>", pdf_stream("", text + "ET")});
}

// Turns a call that answers later into one that returns the answer, by running Qt's events until
// it has come. The callback writes to a local variable, so it must not be called again after the
// return.
template <class T>
T wait_for(const std::function<void(std::function<void(T)>)>& ask) {
  std::optional<T> answer;
  ask([&](T given) { answer = std::move(given); });
  while (!answer) QApplication::processEvents(QEventLoop::WaitForMoreEvents);
  return *answer;
}

std::shared_ptr<app::PdfPages> open(const std::filesystem::path& path) {
  return wait_for<std::shared_ptr<app::PdfPages>>([&](const auto& answer) { shell::openPdf(path, answer); });
}

}  // namespace

int main(int count, char** arguments) {
  const QApplication application(count, arguments);
  const support::Folder folder;
  const std::filesystem::path path = folder / "book.pdf", plot = folder / "plot.pdf";
  std::ofstream(path) << page_of_text();
  std::ofstream(plot) << page_of_text(60'000);

  const auto pages = open(path), with_plot = open(plot);
  double scale = 1.7;
  const auto turn = [&] {
    // Read before asking, so that a drawing that is done within the call to image() ends the wait,
    // too.
    const int before = pages->drawn.peek();
    pages->image(0, scale += 1e-6);  // which it has not drawn before
    while (pages->drawn.peek() == before) QApplication::processEvents(QEventLoop::WaitForMoreEvents);
  };

  QPdfDocument document;
  document.load(QString::fromStdString(path.string()));
  // Takes the scale that `turn` last used, so both draw the same size: about 1012 by 1431 pixels.
  const auto draw = [&] {
    const QSize size = (document.pagePointSize(0) * scale).toSize();
    QImage paper(size, QImage::Format_RGB32);
    paper.fill(Qt::white);
    QPainter(&paper).drawImage(0, 0, document.render(0, size));
    bench::keep(paper);
  };
  turn(), draw();  // both look for their fonts
  bench::report("turning a page of a PDF", turn, draw, 1.3, bench::passed);

  // Only now, as `draw` renders whatever this document holds.
  document.load(QString::fromStdString(plot.string()));
  const auto read = [&] {
    bench::keep(wait_for<std::vector<std::string>>([&](const auto& answer) { with_plot->texts(answer); }));
  };
  const auto read_here = [&] { bench::keep(document.getAllText(0).text()); };
  bench::report("text and letters below a detailed plot", read, read_here, 3, bench::passed);
}
