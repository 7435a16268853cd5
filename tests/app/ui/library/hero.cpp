/*
 * Checks where the zoom of a cover into a pushed page starts and ends. The rectangle arithmetic is
 * tested with tables. The registry is fed frames by hand and asked which book a zoom would start
 * from, then one real page reports its own target. A book has to have both a frame and a call of
 * appeared() before the registry offers it as a source.
 */
#include "app/ui/library/hero.h"

#include <gtest/gtest.h>

#include "view/probe.h"

namespace app {
namespace {

const core::Id first = core::Id::at(1), second = core::Id::at(2);
const Rect screen{0, 0, 400, 800};

// Adds up all four differences, which leaves room for expected values rounded to two decimals,
// such as 33.33 for a third of 100.
bool near(const Rect& a, const Rect& b) {
  return std::abs(a.x - b.x) + std::abs(a.y - b.y) + std::abs(a.w - b.w) + std::abs(a.h - b.h) < 0.02;
}

TEST(Hero, GeometryKeepsProportions) {
  using namespace HeroGeometry;
  const Rect cover{10, 20, 100, 150};
  // The height decides: 150 shrinks to 50, so the width becomes 33.33, centred on 225 and thus
  // starting at 208.33.
  const Alignment small = align(cover, {200, 300, 50, 50});
  const struct {
    const char* what;
    Rect got, expected;
  } cases[] = {
      {"fits into the middle", small.map(cover), {208.33, 300, 33.33, 50}},
      {"and back", small.unmap(small.map(cover)), cover},
      {"an empty target moves nothing", align({5, 5, 0, 9}, screen).map(cover), cover},
      {"never shrinks to nothing", align(cover, {50, 50, 0, 0}).map(cover), {49.5, 49.25, 1, 1.5}},
      {"a row takes the width", fallbackTarget({0, 0, 300, 100}, {10, 0, 400, 800}, 50), {26, 58, 368, 122.67}},
      {"a small cover grows", fallbackTarget(cover, screen, 50), {120, 66, 160, 240}},
      {"a large one shrinks", fallbackTarget({0, 0, 400, 600}, screen, 50), {110, 66, 180, 270}},
      {"no source", fallbackTarget({}, screen, 50), {200, 50, 1, 1}},
  };
  for (const auto& c : cases) EXPECT_TRUE(near(c.got, c.expected)) << c.what;
}

TEST(Hero, StartsFromWhatWasTouchedOrIsSeenBest) {
  const Rect large{0, 0, 200, 200}, small{300, 300, 50, 50};
  // The small cover spans 300 to 350 both ways. A touch 3 away from two of its edges still counts,
  // one 5 to its left doesn't. The tall one shows just 400 of its 1000 points, so even a touch on
  // it doesn't help.
  const struct {
    const char* what;
    Rect one, other;
    std::optional<Point> touch;
    core::Id chosen;
  } cases[] = {
      {"the larger", large, small, {}, first},
      {"touched just beside", large, small, Point{297, 353}, second},
      {"touched too far away", large, small, Point{295, 320}, first},
      {"a tie", small, {0, 0, 50, 50}, {}, second},
      {"mostly out of sight, though touched", {0, -600, 400, 1000}, small, Point{5, 5}, second},
      {"narrow and too narrow", {0, 0, 3, 300}, {0, 0, 1.5, 800}, {}, first},
      {"none", {0, 900, 50, 50}, {Unbounded, 0, 50, 50}, {}, {}},
  };
  const ZoomSourceID id{route::clubs};
  for (const auto& c : cases) {
    HeroRegistry hero;
    hero.updateSource(id, first, c.one, 0), hero.updateSource(id, second, c.other, 0);
    hero.appeared(first), hero.appeared(second);
    hero.lastTouch = c.touch;
    // Without a source, the default one supplies an empty id, which is what the last row expects.
    EXPECT_EQ(hero.source(id, screen).value_or(HeroSource()).first, c.chosen) << c.what;
  }
}

TEST(Hero, TheRegistryKnowsOnlyWhatIsOnTheStack) {
  HeroRegistry hero;
  const ZoomSourceID root{route::clubs, 0}, pushed{route::clubs, 1};
  const Rect row{0, 0, 300, 60}, cover{4, 4, 30, 45};
  hero.updateContent(root, first, cover);
  EXPECT_TRUE(hero.sources.empty());
  // The cover's frame is accepted once the row is known, even with an empty frame, and must
  // survive the row's later update.
  hero.updateSource(root, first, {}, 0), hero.updateContent(root, first, cover), hero.updateSource(root, first, row, 8);
  EXPECT_FALSE(hero.source(root, first));
  hero.updateSource(pushed, second, row, 0), hero.updateTarget(1, cover, 3);
  hero.appeared(first), hero.appeared(second);
  // Keeps depth 0 and drops what belongs to depth 1: the pushed source, its target and its book on
  // screen.
  hero.prune(1);
  EXPECT_EQ(hero.source(root, first), (HeroSourceFrame{row, cover, 8}));
  EXPECT_EQ(hero.onScreen, std::set{first});
  EXPECT_TRUE(hero.targets.empty() && hero.sources.size() == 1);
}

TEST(Hero, APushedPageTellsWhereItsTargetIs) {
  for (const int depth : {0, 2}) {
    const auto hero = std::make_shared<HeroRegistry>();
    const View cover = Text("Cover").frame(100, 150).with(HeroTarget{3}).with(HeroContent{});
    Probe page(Scroll(cover.padding(40).frame(400, 2000, TopLeading))
                   .environment(qvlZoom, ZoomContext{.hero = hero, .depth = depth}),
               {400, 800});
    // At depth 0 nothing has been pushed, so there is no target to tell of.
    EXPECT_EQ(hero->targets.size(), depth ? 1u : 0u);
    if (!depth) continue;
    EXPECT_EQ(hero->targets[2], (HeroTargetFrame{{40, 40, 100, 150}, 3}));
    page.scroll("Cover", 30);
    // Scrolling by 30 moves the reported frame from 40 to 10, so the target follows the page.
    EXPECT_EQ(hero->targets[2].frame.y, 10);
  }
}

}  // namespace
}  // namespace app
