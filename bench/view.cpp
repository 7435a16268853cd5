// A library of 5,000 books in a window: the first picture, scrolling, hovering, memory.
#include <QApplication>
#include <QPainter>
#include <cmath>
#include <fstream>

#include "bench/bench.h"
#include "view/input.h"
#include "view/painting.h"
#include "view/qt/surface.h"
#include "view/qt/text.h"
#include "view/qt/window.h"

using namespace view;

namespace {

// The declarative window and the hand-painted one are both this large, so their drawing times
// cover the same area.
constexpr Size window_size{1280, 820};
// Both versions take their layout from these numbers. A change here moves the cells of both, but
// the fixed text offsets in Plain have to be adapted by hand.
constexpr double side = 220, cover_width = 148, cover_height = 222, gap = 24, row_gap = 32, margin = 40;

struct Book {
  std::string title, author;
  uint32_t cloth;
};

std::vector<Book> makeBooks() {
  static const char* const titles[] = {"Middlemarch", "The Tenant of Wildfell Hall", "Moby-Dick", "Bleak House",
                                       "Walden"};
  static const char* const authors[] = {"George Eliot", "Anne Brontë", "Herman Melville", "Charles Dickens",
                                        "H. D. Thoreau"};
  static constexpr uint32_t cloths[] = {0x5a3a52, 0x3c3a34, 0x4a5058, 0x6a2c2a, 0x2c4060};
  std::vector<Book> books;
  // The factors 7 and 3 share no divisor with 5, so titles, authors and cloths run through their
  // lists in different orders: book 1 has title 1, author 7 % 5 = 2 and cloth 3. From book 5 on
  // the index is added ("Middlemarch 5"), which keeps all titles distinct.
  for (size_t i = 0; i < 5000; ++i)
    books.push_back(
        {titles[i % 5] + std::string(i < 5 ? "" : " " + std::to_string(i)), authors[i * 7 % 5], cloths[i * 3 % 5]});
  return books;
}
// Cells keep pointers into this vector, so it must neither grow nor move once it is built.
const std::vector<Book> books = makeBooks();

struct Cell {
  const Book* book;
  // Drives the shadow in body(): the radius goes from 8 to 14 while the pointer is over the cell.
  State<bool> hovering{false};
  View body() const {
    // The gradient starts 0x18 lighter in each channel, by one addition on the whole number:
    // 0x5a3a52 becomes 0x72526a. This works while no channel carries into the next one; the
    // highest here is 0x6a, which gives 0x82.
    const View cover =
        VStack({.gap = 8}, {Text(book->title).serif(Title3).color(White).textAlign(Center).lines(4),
                            Text(book->author).font(Caption, Weight::semibold).color(White).lines(1)})
            .padding(12)
            .frame(cover_width, cover_height)
            .background(Gradient{.stops = {{Color::hex(book->cloth + 0x181818), 0}, {Color::hex(book->cloth), 1}}},
                        rounded(4))
            .border(Color::hex(0xC8B48A), 1, rounded(2), -8)
            .shadow({.radius = hovering ? 14.0 : 8.0});
    // The hover handler sits on the outer stack, so the title and author below the cover count as
    // well.
    return VStack({.gap = 8, .align = Leading},
                  {cover, Text(book->title).serif(Heading).lines(2), Text(book->author).font(Caption).lines(1)})
        .onHover(hovering.bind());
  }
  // Compares the book by its pointer, not by its text.
  bool operator==(const Cell&) const = default;
};

struct Library {
  View body() const {
    std::vector<View> lines;
    for (int i = 0; i < 24; ++i)
      lines.push_back(HStack({Icon("books"), Text("Shelf " + std::to_string(i)), Spacer(),
                              Text(std::to_string(i * 7)).font(Caption)})
                          .padding(6));
    // The grid gets a count and two functions, one for the key and one for the view of an index,
    // instead of 5,000 finished views. The index can serve as the key because the books never
    // change their order.
    const View grid = LazyGrid(
        {.least = cover_width, .gap = gap, .row_gap = row_gap},
        {books.size(), [](size_t i) { return std::to_string(i); }, [](size_t i) { return View(Cell{&books[i]}); }});
    return HStack({.gap = 0},
                  {VStack({.gap = 0}, lines).padding(10).frame(side).fill(Top).frame(side).background(ColorRole::well),
                   Divider(), Scroll(grid.padding(margin))});
  }
};

// The same visible cells by hand, at places known before.
class Plain : public QWidget {
 public:
  // Gives the baseline for the first picture: the same look with no view tree and no layout pass,
  // just painter calls.
  void paintEvent(QPaintEvent*) override {
    QPainter p(this);
    p.setRenderHint(QPainter::Antialiasing);
    p.fillRect(rect(), QColor(0xF7, 0xF3, 0xEC));
    p.fillRect(0, 0, int(side), height(), QColor(0xEC, 0xE7, 0xDF));
    const QFont body = fontOf(sansFont(Body)), caption = fontOf(sansFont(Caption)),
                heading = fontOf(serifFont(Heading)), title = fontOf(serifFont(Title3));
    p.setFont(body);
    for (int i = 0; i < 24; ++i) p.drawText(QPointF(40, 26 + i * 28), "Shelf " + QString::number(i));
    // What is left for the grid beside the sidebar, the divider of 1 and both margins: 1280 - 220
    // - 1 - 80 = 979.
    const double room = width() - side - 1 - 2 * margin;
    // The last column has no gap after it, so one gap is added before dividing: (979 + 24) / 172 =
    // 5.8, which gives 5 columns.
    const int columns = int((room + gap) / (cover_width + gap));
    // Three rows fill the window: they begin at 40, 354 and 668, and a fourth would begin at 982,
    // below the height of 820.
    for (int i = 0; i < columns * 3; ++i) {
      // Evaluated from left to right, so the remainder and the quotient come before the product.
      // With 5 columns, book 7 is in column 2 of row 1: x = 260 + 2 * 172 = 604, y = 40 + 314 =
      // 354.
      const double x = side + margin + i % columns * (cover_width + gap),
                   y = margin + i / columns * (cover_height + 60 + row_gap);
      const Book& book = books[size_t(i)];
      const QRectF cover(x, y, cover_width, cover_height);
      QLinearGradient cloth(cover.topLeft(), cover.bottomLeft());
      cloth.setColorAt(0, QColor(book.cloth + 0x181818)), cloth.setColorAt(1, QColor(book.cloth));
      p.setPen(Qt::NoPen);
      p.setBrush(cloth);
      p.drawRoundedRect(cover, 4, 4);
      p.setPen(QColor(0xC8, 0xB4, 0x8A));
      p.setBrush(Qt::NoBrush);
      // The line lies 8 inside the cover; the further 0.5 puts the middle of the 1 wide pen on the
      // middle of a pixel.
      p.drawRoundedRect(cover.adjusted(8.5, 8.5, -8.5, -8.5), 2, 2);
      const QString name = QString::fromStdString(book.title), author = QString::fromStdString(book.author);
      p.setPen(Qt::white);
      p.setFont(title);
      p.drawText(cover.adjusted(12, 0, -12, -30), int(Qt::AlignCenter) | Qt::TextWordWrap, name);
      p.setFont(caption);
      p.drawText(cover.adjusted(12, 140, -12, 0), Qt::AlignHCenter, author);
      p.setPen(Qt::black);
      p.setFont(heading);
      p.drawText(QRectF(x, cover.bottom() + 8, cover_width, 40), Qt::TextWordWrap, name);
      p.setFont(caption);
      // This overload takes the start of the baseline, not a box, so the author stands at the
      // lower edge of the 60 that a row keeps for text.
      p.drawText(QPointF(x, cover.bottom() + 60), author);
    }
  }
};

// Reads the first three fields of statm, which count pages, and takes the shared ones off the
// resident ones. With 30,000 resident and 10,000 shared pages of 4096 bytes it gives 81.9. If the
// file can't be read, the result is 0.
double megabytes() {
  std::ifstream pages("/proc/self/statm");
  double all = 0, resident = 0, shared = 0;
  pages >> all >> resident >> shared;
  return (resident - shared) * 4096 / 1e6;
}

// Stops after 100 turns, so a tree that never comes to rest can't hang the measurement.
void settle(Window& window) {
  for (int i = 0; i < 100 && !window.tree().resting(); ++i) window.tree().turn();
}

// Passes the run's number to the step, so that steps can alternate. Needs at least one run; with
// an even count it takes the upper of the two middle values, for 20 runs all[10].
template <class Step>
double median(int times, const Step& step) {
  std::vector<double> all;
  for (int i = 0; i < times; ++i) {
    const double start = bench::work();
    step(i);
    all.push_back(bench::work() - start);
  }
  std::sort(all.begin(), all.end());
  return all[all.size() / 2];
}

}  // namespace

int main(int count, char** arguments) {
  QApplication application(count, arguments);
  Theme theme;
  // Gives the roles different colors, each 0x15 darker per channel than the one before: 0xF7F3EC,
  // then 0xE2DED7.
  for (int i = 0; i < color_roles; ++i) theme.roles[i] = {uint32_t(0xF7F3EC - i * 0x151515), 1};
  setTheme(theme);

  Plain plain;
  plain.resize(int(window_size.w), int(window_size.h));
  QImage target(plain.size(), QImage::Format_RGB32);
  const double by_hand = bench::best([&] { plain.render(&target); });
  // Read after the hand-drawn picture and before the first Window, so what Qt loaded for that
  // picture belongs to the baseline.
  const double empty = megabytes();

  // Every run builds a new window, lets it settle and draws it, so nothing is kept in the window
  // from one run to the next.
  const double first = bench::best([&] {
    Window window(Library{}, window_size);
    settle(window);
    bench::keep(static_cast<SurfaceWidget&>(*window.widget()).picture());
  });
  bench::report("first window, 5,000 books", first, by_hand, 1.5);

  // This window stays until the end: scrolling, memory and hovering are measured on it in turn.
  Window window(Library{}, window_size);
  settle(window);
  auto& surface = static_cast<SurfaceWidget&>(*window.widget());
  surface.picture();
  // Marks the whole window as changed and draws it. Its median is what scrolling and hovering are
  // compared with, as these should redraw less.
  const auto whole = [&](int) {
    surface.repaint({0, 0, window_size.w, window_size.h});
    surface.picture();
  };
  const double all = median(20, whole);
  // The point lies right of the sidebar, over the grid. The 400 steps move 12,000 points, far from
  // the end of 1,000 rows.
  const auto step = [&](int) {
    window.tree().input().wheel({800, 400}, 0, 30);
    settle(window);
    surface.picture();
  };
  bench::report("scroll by 30 px", median(400, step), all, 0.4);
  const double used = megabytes();
  std::printf("%-40s %10.1f MB  baseline %10.1f MB  %6.2f x  (wanted: at most %.1f x)%s\n", "memory after scrolling",
              used, empty, used / empty, 1.6, used / empty > 1.6 ? "  LARGER" : "");
  // Twice the pixels in each direction make four times as many to fill, so the whole picture is
  // measured again as the baseline for this scale.
  surface.setPixels(2);
  surface.picture();
  const double all_fine = median(10, whole);
  // Most of it moves what stays in sight: 17 MB, more than the processor keeps at hand.
  bench::report("scroll by 30 px, two pixels a point", median(200, step), all_fine, 0.5);
  // Hovering is compared with `all`, which was measured at one pixel a point, so the scale goes
  // back and the redraw happens before the timing.
  surface.setPixels(1);
  surface.picture();
  bench::report("hover from cover to cover",
                median(100,
                       [&](int i) {
                         // x alternates between 320 and 492, in the first and the second column,
                         // so each step leaves one cell and enters another.
                         window.tree().input().pointer({.kind = PointerEvent::hover,
                                                        .at = {side + margin + 60 + i % 2 * (cover_width + gap), 300}});
                         settle(window);
                         surface.picture();
                       }),
                all, 0.3);
}
