/*
 * Paints views into pictures and checks the pixels, some by their colour, others by comparing two
 * pictures. Tests that need input or several states use a Window without showing it: finish lets
 * its tree come to rest, and paintedWhole then gives the picture. A single picture comes from
 * drawView. A change reaches the pixels through the tree's turns, so finish runs between the
 * change and the reading.
 */
#include "view/painting.h"

#include <gtest/gtest.h>

#include <QCoreApplication>
#include <QMouseEvent>
#include <random>
#include <set>

#include "tests/support/seed.h"
#include "view/input.h"
#include "view/layout.h"
#include "view/qt/bitmap.h"
#include "view/qt/surface.h"
#include "view/qt/window.h"

using namespace view;

namespace {

SurfaceWidget& surfaceOf(Window& window) { return static_cast<SurfaceWidget&>(*window.widget()); }

void finish(Window& window) {
  // Gives up after 100 turns, so an endless animation can't hang a test; the tree may then still
  // be moving.
  for (int i = 0; i < 100 && !window.tree().resting(); ++i) window.tree().turn();
}

QImage paintedWhole(Window& window) {
  // The rectangle is larger than the windows here, so nothing stays from earlier painting. The
  // copy is unaffected when the surface paints again.
  surfaceOf(window).repaint({0, 0, 5000, 5000});
  return surfaceOf(window).picture().copy();
}

// By more than one level of a colour, which Qt rounds differently with another clip on ARM.
bool isOther(QRgb a, QRgb b) {
  // The largest gap among the four channels decides: 127 and 128 count as the same, 127 and 129
  // don't.
  return std::max({std::abs(qRed(a) - qRed(b)), std::abs(qGreen(a) - qGreen(b)), std::abs(qBlue(a) - qBlue(b)),
                   std::abs(qAlpha(a) - qAlpha(b))}) > 1;
}

// The rectangle in which two pictures differ; empty: nowhere.
std::string difference(const QImage& a, const QImage& b) {
  // Both pictures need the same size, as b is read at the places of a.
  if (a == b) return {};
  QRect found;
  for (int y = 0; y < a.height(); ++y)
    for (int x = 0; x < a.width(); ++x)
      if (isOther(a.pixel(x, y), b.pixel(x, y))) found |= QRect(x, y, 1, 1);
  if (found.isNull()) return {};
  return std::to_string(found.x()) + ',' + std::to_string(found.y()) + ' ' + std::to_string(found.width()) + 'x' +
         std::to_string(found.height());
}

// Slanted edges, half pixels, shadows and transparency make small errors in moved pixels show.
// Card 0 and each twelfth after it are both rotated and translucent.
View card(size_t i) {
  const View content =
      VStack({.gap = 4, .align = Leading}, {Text("Book " + std::to_string(i)).serif(Heading),
                                            Text("by somebody with a long name").font(Caption).lines(1)})
          .padding(9.5);
  return content.background(Color(ColorRole::surface), rounded(8))
      .border(ColorRole::rule, 1, rounded(8))
      .shadow({})
      .rotation(i % 3 == 0 ? 2.5 : 0)
      .opacity(i % 4 == 0 ? 0.6 : 1)
      .id(std::to_string(i));
}

// Searches depth first and returns the first scroller, or null if there is none.
Element* scrollOf(Element& e) {
  if (e.kind() == Kind::scroll) return &e;
  for (auto& child : e.children)
    if (Element* found = scrollOf(*child)) return found;
  return nullptr;
}

}  // namespace

TEST(Painting, ScrollingByMovedPixelsEqualsPaintingEverything) {
  std::vector<View> cards;
  for (size_t i = 0; i < 60; ++i) cards.push_back(card(i));
  const View rows = Scroll(VStack({.gap = 11.25}, cards).padding(20));
  const Gradient fade{.stops = {{ColorRole::paper, 0}, {ColorRole::accent, 1}}};
  const struct {
    const char* name;
    View view;
    bool moves;  // pixels, instead of painting everything
  } cases[] = {
      {"beside a sidebar",
       HStack({.gap = 0}, {Text("Sidebar").frame(120).fill().background(ColorRole::well), Divider(), rows}), true},
      {"below a pill",
       rows.overlay(Text("Three new").padding(10).background(ColorRole::accent, capsule()).padding(16), Top), true},
      {"in a round panel", rows.background(ColorRole::surface, rounded(20)).clip(rounded(20)).padding(13.3), true},
      {"above a gradient", rows.background(fade), false},
      {"in a faded page", rows.opacity(0.7), false},
  };
  for (const double scale : {1.0, 1.25, 2.0})
    for (const auto& c : cases) {
      Window window(c.view, {420, 380});
      surfaceOf(window).setPixels(scale);
      finish(window);
      surfaceOf(window).picture();
      Element* scroll = scrollOf(window.tree().root());
      ASSERT_TRUE(scroll);
      EXPECT_EQ(standsAbove(window.tree(),
                            Rect{toCanvas(*scroll, {}).x, toCanvas(*scroll, {}).y, scroll->place.w, scroll->place.h})
                    .has_value(),
                c.moves)
          << c.name;
      std::mt19937 random(support::seed());
      for (int step = 0; step < 40; ++step) {
        // From -120 to 179 pixels, so the page goes both ways but gets on by 29.5 on average.
        // Dividing by the scale keeps to whole pixels, and the cast comes before the subtraction
        // because random() is unsigned.
        const double by = (int(random() % 300) - 120) / scale;
        scrollBy(*scroll, 0, by);
        if (step % 3 == 0) scrollBy(*scroll, 0, 8);  // twice before painting
        finish(window);
        // Has to be copied before paintedWhole paints over the same surface. The next step then
        // starts from that whole picture.
        const QImage moved = surfaceOf(window).picture().copy();
        ASSERT_EQ(difference(moved, paintedWhole(window)), "") << c.name << " at scale " << scale << ", step " << step;
      }
    }
}

TEST(Painting, LinesAreEquallyThickWhereverTheyStand) {
  const std::vector<View> lines(7, Filled({}, Black).frame(20, 1));
  // A line is 1.5 pixels thick and the next begins 10.4 * 1.5 = 15.6 pixels on. Rounding both
  // edges by themselves would make 0 to 1.5 two thick but 15.6 to 17.1 only one.
  const QImage picture = drawView(VStack({.gap = 9.4}, lines), {.size = {20, 90}, .scale = 1.5});
  std::set<int> found;
  for (int y = 0, thick = 0; y < picture.height(); ++y)
    if (qRed(picture.pixel(10, y)) < 128)
      ++thick;
    else if (thick > 0)
      found.insert(std::exchange(thick, 0));
  EXPECT_EQ(found, std::set{2});
}

TEST(Painting, BlackLettersStayBlackUnderAMark) {
  const View letter = Filled(rectangle(), Black).frame(20, 20), mark = Filled(rectangle(), Color::hex(0xFFFF00, 0.5));
  Window window(ZStack(TopLeading, {letter, inked(mark)}).background(White), {40, 20});
  finish(window);
  // Plain blending would turn black into a dark yellow. With inked it stays black, while white
  // loses half its blue: 255 / 2 gives 127.
  const QImage picture = paintedWhole(window);
  EXPECT_EQ(QColor(picture.pixel(10, 10)), QColor(Qt::black));
  EXPECT_EQ(QColor(picture.pixel(30, 10)), QColor(255, 255, 127));
}

TEST(Painting, ARailFadesIntoWhateverLiesBehindIt) {
  const View rail = Scroll(Axis::horizontal, Filled({}, Black).frame(500, 100), {.edgeButtons = true});
  Window window(rail.background(Color::hex(0x00FF00)), {300, 100});
  const auto greenAt = [&](int x) {
    finish(window);
    const QRgb pixel = paintedWhole(window).pixel(x, 2);
    // Green less red tells the background from the rail: 255 for the pure green, 0 for black.
    return qGreen(pixel) - qRed(pixel);
  };
  EXPECT_EQ(greenAt(0), 0);
  EXPECT_GT(greenAt(299), 250);
  // A rail of 500 in a window of 300 leaves 200 to scroll, so this reaches the end and the fade
  // changes sides.
  window.tree().input().wheel({100, 50}, 200, 0);
  EXPECT_GT(greenAt(0), 250);
  EXPECT_EQ(greenAt(299), 0);
}

TEST(Painting, ALineShowsWhereADraggedRowWouldLand) {
  const Views rows{Row("a", "Emma"), Row("b", "Kim"), Row("c", "Walden")};
  Window window(List(Binding<Ids>{}, rows, {.reorder = [](size_t, size_t) {}}), {300, 200});
  finish(window);
  for (const auto& [type, y] : {std::pair(QEvent::MouseButtonPress, 20), std::pair(QEvent::MouseMove, 40),
                                std::pair(QEvent::MouseButtonRelease, 40)}) {  // at once, so Qt drags nothing
    QMouseEvent event(type, QPointF(50, y), QPointF(50, y), Qt::LeftButton, Qt::LeftButton, Qt::NoModifier);
    QCoreApplication::sendEvent(window.widget(), &event);
  }
  QCoreApplication::processEvents();
  finish(window);
  // Taken after the click, so that what the click changed isn't part of the difference.
  const QImage before = paintedWhole(window);
  window.tree().input().drop({.type = "row", .text = "a", .at = {50, 120}}, false);
  finish(window);
  // The line is 2 high and stands 10 from either side of the window: 10 + 280 + 10 = 300.
  EXPECT_EQ(difference(before, paintedWhole(window)), "10,142 280x2");
}

TEST(Painting, ALineServesAsACover) {
  QImage line(20'000, 1, QImage::Format_RGB32);
  line.fill(Qt::red);
  // Only the middle 200 of 20,000 pixels are green, so green at the picture's centre proves that
  // the line's middle lands there.
  for (int x = 9'900; x < 10'100; ++x) line.setPixelColor(x, 0, Qt::green);
  const QImage picture = drawView(Image(pictureOf(line), 1000, 1500), {.size = {1000, 1500}});
  EXPECT_EQ(QColor(picture.pixel(500, 750)), QColor(Qt::green));
}

TEST(Painting, EmojiHaveTheirColours) {
  const QImage picture = drawView(Text("\U0001F44D").color(Black).background(White), {.size = {30, 30}});
  // One strongly coloured pixel is enough: black, white and the greys between have saturation 0.
  bool coloured = false;
  for (int y = 0; y < picture.height(); ++y)
    for (int x = 0; x < picture.width(); ++x) coloured |= QColor(picture.pixel(x, y)).saturation() > 100;
  EXPECT_TRUE(coloured);
}
