/*
 * Each test changes what a window shows, turns the tree until it rests, and so gets a picture that
 * was painted in parts. Three tests then repaint the whole area and compare: a difference means
 * that old pixels were left behind. The test of the two pages compares one pixel with the theme's
 * colour instead. The first picture has to be copied before the full repaint, since that changes
 * the picture of the same surface.
 */
#include <gtest/gtest.h>

#include "tests/support/seed.h"
#include "tests/view/random_view.h"
#include "view/input.h"
#include "view/qt/surface.h"
#include "view/qt/window.h"
#include "view/theme.h"
#include "view/touch.h"

using namespace view;

// Qt rounds a blended colour in another way where a line of pixels ends, once for each layer.
static bool lookAlike(const QImage& a, const QImage& b) {
  // The walk takes its bounds from a alone, so b has to be at least as large.
  for (int y = 0; y < a.height(); ++y)
    for (int x = 0; x < a.width(); ++x) {
      const QRgb p = a.pixel(x, y), q = b.pixel(x, y);
      // Red, green and blue may each be off by 8; a channel that is off by 9 fails the whole
      // picture. Alpha is not compared.
      if (std::max({std::abs(qRed(p) - qRed(q)), std::abs(qGreen(p) - qGreen(q)), std::abs(qBlue(p) - qBlue(q))}) > 8)
        return false;
    }
  return true;
}

// Only what has changed is painted again. Nothing of what stood there before may stay.
TEST(Repaint, LeavesNoTraceOfWhatWasThere) {
  for (unsigned round = 0; round < 40; ++round) {
    SCOPED_TRACE("round " + std::to_string(round));
    Window window(RandomView(support::seed() + round).view(4), {300, 300});
    SurfaceWidget& surface = static_cast<SurfaceWidget&>(*window.widget());
    const auto settle = [&] {
      // The bound of 100 turns keeps a view that does not come to rest from hanging the test.
      for (int i = 0; i < 100 && !window.tree().resting(); ++i) window.tree().turn();
      return surface.picture().copy();
    };
    settle();
    for (size_t step = 0; step < 8; ++step) {
      window.tree().show(RandomView(support::seed() + round, step * 2).view(4));
      const QImage changed = settle();
      surface.repaint({0, 0, 300, 300});
      ASSERT_TRUE(lookAlike(changed, surface.picture())) << "step " << step;
    }
  }
}

TEST(Repaint, LeavesNoTraceOfTheFocusThatMovedOn) {
  const View links =
      Text({view::Run{"By continuing, you agree to the "}, view::Run{.text = "Terms", .link = "https://example.org"}});
  Window window(VStack({.gap = 20}, {Button("One", [] {}), links, Button("Two", [] {})}), {300, 300});
  SurfaceWidget& surface = static_cast<SurfaceWidget&>(*window.widget());
  for (int step = 0; step < 5; ++step) {
    window.tree().input().key(keyPress("Tab"));
    for (int i = 0; i < 100 && !window.tree().resting(); ++i) window.tree().turn();
    const QImage changed = surface.picture().copy();
    surface.repaint({0, 0, 300, 300});
    // Compared to the last bit, without the allowance that lookAlike makes.
    ASSERT_TRUE(changed == surface.picture()) << "step " << step;
  }
}

TEST(Repaint, LeavesNoTraceOfThePageThatWasOnTop) {
  Prop<size_t> shown{0};
  const auto page = [](Color color) { return Filled({}, color).frame(300, 300); };
  Window window(Later{[&] { return OneOf(shown, {page(ColorRole::accent), page(ColorRole::ink)}); }}, {300, 300});
  SurfaceWidget& surface = static_cast<SurfaceWidget&>(*window.widget());
  // The first 0 is what the property already holds, so the page shown from the beginning is
  // checked as well.
  for (const size_t next : {0, 1, 0, 1}) {
    shown = next;
    for (int i = 0; i < 100 && !window.tree().resting(); ++i) window.tree().turn();
    const QRgb wanted = theme().resolve(next ? ColorRole::ink : ColorRole::accent).rgb;
    ASSERT_EQ(surface.picture().pixel(150, 150) & 0xFFFFFF, wanted);
  }
}

TEST(Repaint, LeavesNoTraceOfWhatStoodOutOfItsPlace) {
  const View bar = Filled({}, ColorRole::ink).frame(60, 20);
  // Both draw beyond the bar's own 60 by 20 frame, one by its offset and one by a wide shadow.
  // What follows reaches less far, so the area to clean is larger than the new drawing.
  const View before[] = {bar.offset(0, -40), bar.shadow({.color = Black, .radius = 20, .y = 10})};
  const View after[] = {bar.offset(0, 0), bar.shadow({.color = Black, .radius = 2})};
  for (size_t i = 0; i < std::size(before); ++i) {
    Window window(before[i], {300, 300});
    SurfaceWidget& surface = static_cast<SurfaceWidget&>(*window.widget());
    const auto settle = [&] {
      for (int turns = 0; turns < 100 && !window.tree().resting(); ++turns) window.tree().turn();
      return surface.picture().copy();
    };
    settle();
    window.tree().show(after[i]);
    const QImage changed = settle();
    surface.repaint({0, 0, 300, 300});
    EXPECT_TRUE(changed == surface.picture()) << i;
  }
}
