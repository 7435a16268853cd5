/*
 * Changes values under a probed page and checks where elements stand, or are painted, as time
 * passes. A test sets a Prop, calls settle() so that the page takes it up, and then wait() to let
 * the motion run; what is read after settle() alone is the start of the motion. The first four
 * tests share one view, and the others declare their own. Views reach the Props by pointer,
 * reference or binding, so each test declares its Props before its Probe.
 */
#include "view/animation.h"

#include <gtest/gtest.h>

#include "view/controls.h"
#include "view/painting.h"
#include "view/probe.h"

using namespace view;
using namespace std::chrono_literals;

namespace {

// Four cases under one animated value: an offset and a width that follow it, an offset that
// follows another value, and a text that comes and goes. The frame is trailing, so widening it
// from 100 to 200 carries its text 100 to the right.
struct Moving {
  Prop<bool>* on;
  Prop<int>* other;
  Motion motion;
  View body() const {
    const bool now = on->get();
    return VStack(
               {.gap = 0, .align = Leading},
               {
                   Text("Moved").offset(now ? 100 : 0, 0).animate(motion, now),
                   Text("Sized").frame(now ? 200 : 100, 20, Trailing).animate(motion, now),
                   Text("Jumps").offset(other->get(), 0).animate(motion, now),
                   VStack({If(now, [] { return Text("Notice").transition({.from = Leading}); })}).animate(motion, now),
               })
        .fill(TopLeading);
  }
};

// The left edge on the canvas, with offsets and running motion included. It looks the element up
// anew each time, so a name must be in the page when this is called.
double x(Probe& page, const char* name) { return toCanvas(*page.find(name).element, {}).x; }

}  // namespace

TEST(Animation, MovesWhatChangedTogetherWithItsValue) {
  Prop<bool> on{false};
  Prop<int> other{0};
  Probe page(Moving{&on, &other, easeOut(0.2)});
  on = true;
  page.settle();
  // The change is taken up but no time has passed, so the text still stands at its start.
  EXPECT_EQ(x(page, "Moved"), 0);
  // Half of the 0.2 seconds. The bounds are wide, so they hold for the curve's shape without
  // fixing its exact values.
  page.wait(100ms);
  EXPECT_GT(x(page, "Moved"), 20);
  EXPECT_LT(x(page, "Moved"), 95);
  const double halfway = x(page, "Sized");
  page.wait(200ms);
  EXPECT_EQ(x(page, "Moved"), 100);
  EXPECT_GT(x(page, "Sized"), halfway);
  // The text ends at the right edge of the frame: one 40 wide would stand at 160.
  EXPECT_EQ(x(page, "Sized"), 200 - page.find("Sized").place.w);

  // The value given to animate() stays the same, so the new offset is there at once, without a
  // wait.
  other = 50;  // nothing animated has changed
  page.settle();
  EXPECT_EQ(x(page, "Jumps"), 50);
}

TEST(Animation, ASpringThatTurnsBackKeepsItsSpeed) {
  Prop<bool> on{false};
  Prop<int> other{0};
  Probe page(Moving{&on, &other, spring(0.4, 0.8)});
  on = true;
  page.settle();
  page.wait(100ms);
  const double before = x(page, "Moved");
  on = false;
  page.settle();
  // Turning back must not make the text jump: it goes on from where it was.
  EXPECT_NEAR(x(page, "Moved"), before, 3);
  page.wait(20ms);
  // A spring started afresh from rest would head for 0 at once; this one first spends the speed it
  // had.
  EXPECT_GT(x(page, "Moved"), before);  // still on its way out
  page.wait(3s);
  EXPECT_EQ(x(page, "Moved"), 0);
}

TEST(Animation, WithReducedMotionNothingTravels) {
  Prop<bool> on{false};
  Prop<int> other{0};
  Probe page(Moving{&on, &other, easeOut(0.2)});
  page.with(reducedMotion, true);
  on = true;
  page.settle();
  EXPECT_EQ(x(page, "Moved"), 100);
}

TEST(Animation, WhatLeavesIsPaintedUntilItHasGone) {
  Prop<bool> on{true};
  Prop<int> other{0};
  Probe page(Moving{&on, &other, easeOut(0.2)});
  // Taken while the notice is still there, since find() no longer knows it once it leaves. The
  // stack around it stays in the page, so the reference holds.
  Element& parent = *page.find("Notice").element->parent;
  on = false;
  page.settle();
  EXPECT_FALSE(page.has("Notice"));
  ASSERT_EQ(page.tree().animator().leaving(parent).size(), 1U);
  page.wait(100ms);
  // At 100 of 200 milliseconds the old notice is still leaving, so for a while old and new exist
  // together. Later only the new one may remain, at its own place.
  on = true;  // comes back while the old one leaves
  page.settle();
  EXPECT_TRUE(page.has("Notice"));
  page.wait(1s);
  EXPECT_TRUE(page.tree().animator().leaving(parent).empty());
  EXPECT_EQ(x(page, "Notice"), 0);
}

TEST(Animation, WhatLeavesEndsWithWhatStandsAroundIt) {
  struct Nested {
    Prop<bool>&outer, &inner;
    View body() const {
      const bool shown = inner;
      const View notice = If(shown, [] { return Text("Notice").transition(); });
      return VStack({If(outer, [&] { return VStack({notice}).animate(easeOut(0.2), shown); })});
    }
  };
  Prop<bool> outer{true}, inner{true};
  Probe page(Nested{outer, inner});
  inner = false;
  page.wait(50ms);
  // At 50 of 200 milliseconds the stack that holds the leaving notice goes too. The wait then runs
  // past the time at which the fade would have ended.
  outer = false;  // while the notice still fades
  page.wait(1s);
  EXPECT_FALSE(page.has("Notice"));
}

// A chain within one turn: step 1 ends the task of step 0, whose end clears notice; the notice
// disappears and clears around, which takes away the whole stack.
TEST(Animation, WhatLeavesMayEndInTheTurnInWhichItHasChanged) {
  Prop<int> step{0};
  Prop<bool> notice{true}, around{true};
  int changes = 0;
  struct Notices {
    Prop<int>* step;
    Prop<bool>*notice, *around;
    int* changes;
    View body() const {
      const int now = step->get();
      // Copies the pointer and the step, because it runs after body() has returned. Only the end
      // of step 0 acts.
      const Action end = [notice = notice, now] {
        if (now == 0) *notice = false;
      };
      const View shown = If(notice->get(), [&] {
        return Text("Notice " + std::to_string(now))
            .onChange(now, [this] { ++*changes; })
            .onDisappear([around = around] { *around = false; })
            .transition({});
      });
      return If(around->get(), [&] {
        return VStack({shown, Text("Below").task(now, [end] { return end; })}).animate(easeOut(1), now);
      });
    }
  };
  Probe page(Notices{&step, &notice, &around, &changes});
  step = 1;
  page.settle();
  EXPECT_FALSE(around);
  // The notice was given a new value, but it went before its onChange was called.
  EXPECT_EQ(changes, 0);
}

TEST(Animation, AnEndlessOneInASheetHoldsUpNoTimerBelow) {
  Prop<bool> isOpen{true};
  Probe page(Text("Page").sheet(isOpen.bind(), [] { return Spinner(); }));
  bool hasRung = false;
  // Due at 50 milliseconds, well within the wait of 100, while the spinner above keeps asking for
  // frames.
  page.tree().surface.after(0.05, [&] { hasRung = true; });
  page.wait(100ms);
  EXPECT_TRUE(hasRung);
}

TEST(Animation, AHeroTravelsFromWhereItStoodBefore) {
  struct Cover {
    double side;
    View body() const { return Filled({}, ColorRole::accent).frame(side, side); }
  };
  // Two elements with different ids, joined only by the hero name.
  struct Book {
    Prop<bool>* open;
    View body() const {
      return If(
          open->get(), [] { return View(Cover{200}).hero("cover").label("Large").fill(BottomTrailing).id("large"); },
          [] { return View(Cover{50}).hero("cover").label("Small").fill(TopLeading).id("small"); });
    }
  };
  Prop<bool> open{false};
  Probe page(Book{&open}, {600, 600});
  open = true;
  page.settle();
  const Spoken large = page.find("Large");
  const auto painted = [&] { return paintedPlace(*large.element); };
  // Layout is final at once: 600 less 200 gives 400 on both axes. Only the painted place travels,
  // from the small cover's corner and width of 50.
  EXPECT_EQ(large.place, (Rect{400, 400, 200, 200}));
  EXPECT_NEAR(painted().x, 0, 1);
  EXPECT_NEAR(painted().w, 50, 1);
  page.wait(80ms);
  EXPECT_GT(painted().x, 20);
  EXPECT_LT(painted().x, 399);
  page.wait(2s);
  EXPECT_EQ(painted(), large.place);
}
