/*
 * Checks what finger gestures do on a page 390 wide and 600 high: scrolling, swiping a row,
 * pulling, long presses and taps near small controls. A test builds a Probe, sends it a gesture,
 * lets time pass with wait or settle, and then compares what the callbacks wrote to log or where
 * things ended. Each log.take() is expected to hold only what came since the last one.
 */
#include "view/touch.h"

#include <gtest/gtest.h>

#include "tests/view/log.h"
#include "view/input.h"
#include "view/probe.h"

using namespace view;
using namespace std::chrono_literals;

namespace {

struct Touch : testing::Test {
  Log log;
  // Written by the moved callback alone. Cases in one test share it, so a new page has to report
  // its place by itself: the full swipe expects 0 right after a case that ended at 20.
  double offset = 0;

  // With a height of 50 and no gap in the list, Row n starts at y = 50 * n: 125 lies in Row 2, 525
  // in Row 10. A swipe to the right brings Keep, one to the left Delete and Ban; a full one to the
  // left performs Delete, the first of them.
  View row(const std::string& name) {
    const View button = Button(Text(name).fillWidth(Leading).frame(Ideal, 50), log("open " + name));
    return swipeable(
        menuWithPreview(button.buttonLook(PlainButton), Button("Share", log("share " + name)), "Cover of " + name),
        {.leading = {{"Keep", "", log("keep " + name)}},
         .trailing = {{"Delete", "", log("delete " + name), ButtonRole::destructive},
                      {"Ban", "", log("ban " + name)}}});
  }
  View rows() {
    const Items all{1000, [](size_t i) { return std::to_string(i); },
                    [this](size_t i) { return row("Row " + std::to_string(i)); }};
    return Scroll(Axis::vertical, LazyList(0, all), {.moved = [this](const ScrollPlace& at) { offset = at.offset; }})
        .refresh(log("refresh"));
  }
  static Probe phone(const View& view) { return Probe(view.environment(touchMode, true), {390, 600}); }
  // With the mouse, a frame for each step.
  static void trace(Probe& page, const std::vector<Point>& way, std::chrono::milliseconds rest = 200ms) {
    // The first point is told by its address, so way must not be empty; a single point makes a
    // tap. The rest before the release takes the speed out of a drag, so the offset is just the
    // way travelled, while 0ms leaves a flick that glides on.
    for (const Point& at : way) {
      page.tree().input().pointer({.kind = &at == &way[0] ? PointerEvent::press : PointerEvent::move, .at = at});
      page.wait(16ms);
    }
    page.wait(rest);
    page.tree().input().pointer({.kind = PointerEvent::release, .at = way.back()});
    page.settle();
  }
};

}  // namespace

TEST_F(Touch, EachGestureDoesOneThingOnce) {
  // The first direction decides: the drag that turns aside scrolls by 125 - 105 = 20, and the 330
  // to the left after it uncover nothing.
  const struct {
    const char* what;
    std::vector<Point> way;
    Lines done;
    double offset = 0;
  } cases[] = {
      {"a tap", {{200, 125}}, {"open Row 2"}},
      {"a trembling tap", {{200, 125}, {203, 120}}, {"open Row 2"}},
      {"a tap where the mouse has its scroll bar", {{386, 525}}, {"open Row 10"}},
      {"a drag within a row", {{200, 140}, {200, 110}}, {}, 30},
      {"a drag that comes back", {{200, 125}, {200, 100}, {200, 125}}, {}},
      {"a drag that turns aside", {{350, 125}, {350, 105}, {20, 105}}, {}, 20},
      {"a full swipe", {{350, 125}, {300, 125}, {100, 125}, {20, 125}}, {"delete Row 2"}},
      {"one that slips to another row", {{20, 125}, {60, 125}, {350, 60}}, {"keep Row 2"}},
      {"one that is taken back", {{350, 125}, {20, 125}, {345, 125}}, {}},
      {"a pull", {{200, 25}, {200, 100}, {200, 300}}, {"refresh"}},
      {"a short pull", {{200, 25}, {200, 70}}, {}},
      {"a pull that is taken back", {{200, 25}, {200, 300}, {200, 40}}, {}},
  };
  for (const auto& c : cases) {
    Probe page = phone(rows());
    trace(page, c.way);
    page.wait(2s);
    EXPECT_EQ(offset, c.offset) << c.what;
    EXPECT_EQ(log.take(), c.done) << c.what;
    EXPECT_FALSE(page.hasMenu()) << c.what;
  }
}

TEST_F(Touch, TheMouseIsNoFingerElsewhere) {
  Probe page(rows(), {390, 600});
  // y 140 and 110 both lie in Row 2, so without touchMode this drag is a click on it. The swipe
  // further down scrolls all the same.
  trace(page, {{200, 140}, {200, 110}});
  EXPECT_EQ(offset, 0);
  EXPECT_EQ(log.take(), Lines{"open Row 2"});
  page.swipe("Row 5", 0, -100);
  EXPECT_EQ(offset, 100);
}

TEST_F(Touch, AFlickGlidesOnUntilATapThatPressesNothing) {
  Probe page = phone(rows());
  trace(page, {{200, 400}, {200, 360}, {200, 320}, {200, 280}}, 0ms);
  page.wait(200ms);
  // The drag itself covers 400 - 280 = 120, so more than 130 of it is gliding. The tap comes
  // before any more time passes, hence the exact comparison after it.
  const double reached = offset;
  EXPECT_GT(reached, 250);
  page.click({200, 200}).wait(2s);
  EXPECT_EQ(offset, reached);
  EXPECT_EQ(log.take(), Lines{});
}

TEST_F(Touch, ATapBesideWhatGlidesCounts) {
  Probe page = phone(VStack({Button("Back", log("back")), rows()}));
  trace(page, {{200, 400}, {200, 360}, {200, 320}, {200, 280}}, 0ms);
  page.wait(200ms).click({200, 5}).wait(2s);
  EXPECT_EQ(log.take(), Lines{"back"});
}

TEST_F(Touch, AShortSwipeUncoversTheButtonsOfOneRow) {
  Probe page = phone(rows());
  EXPECT_FALSE(page.has("Ban"));
  page.swipe("Row 1", -100).wait(1s).swipe("Row 2", -100).wait(1s);
  EXPECT_EQ(page.all("Ban").size(), 1u);
  page.press("Ban").wait(1s);
  EXPECT_EQ(log.take(), Lines{"ban Row 2"});
  EXPECT_FALSE(page.has("Ban"));

  for (const char* tapped : {"Row 2", "Row 4"}) {
    page.swipe("Row 2", 60).wait(1s).press(tapped).wait(1s);  // only closes it
    EXPECT_FALSE(page.has("Keep"));
  }
  // Focuses Row 0, uncovers Keep, goes to it and presses it, without a finger. The exact list also
  // proves that neither tap in the loop opened a row.
  page.act("Row 3", "Delete").key("Tab").key("Ctrl+Right").wait(1s).key("Tab").key("Space");
  EXPECT_EQ(log.take(), (Lines{"delete Row 3", "keep Row 0"}));
}

TEST_F(Touch, ALongPressOpensTheMenuUnderItsPreview) {
  Probe page = phone(rows());
  page.longPress("Row 2");
  EXPECT_TRUE(page.sheet().has("Cover of Row 2"));
  page.menu().press("Share");
  EXPECT_EQ(log.take(), Lines{"share Row 2"});
  EXPECT_FALSE(page.hasSheet());

  phone(Button("Save", log("saved"))).longPress("Save");  // without a menu it is a slow tap
  EXPECT_EQ(log.take(), Lines{"saved"});
}

TEST_F(Touch, RailsAndSlidersTakeWhatGoesSidewaysOnly) {
  Prop<double> value{50};
  Prop<std::string> selected;
  const View rail = Scroll(Axis::horizontal, Text("Rail").frame(2000, 100));
  Probe page =
      phone(Scroll(VStack({Spacer().frame(1, 200), rail, Slider("Size", value.bind(), 0, 100).tag("slider"),
                           List(selected.bind(), {Row("a", "Emma")}).frame(390, 100), Spacer().frame(1, 900)})));
  const Rect before = page.place("Rail");
  // The first swipe goes mostly sideways and moves the rail by 100. The second is mostly upright,
  // 30 against 10, and scrolls the page, as do the 20 that start on the slider: 50 in all. The one
  // on Emma must not select the row.
  page.swipe({200, 250}, {100, 240}).swipe({200, 250}, {190, 220}).swipe("slider", 0, -20).swipe("Emma", 100);
  EXPECT_EQ(page.place("Rail"), (Rect{before.x - 100, before.y - 50, before.w, before.h}));
  EXPECT_EQ(*value, 50);
  EXPECT_EQ(*selected, "");
  page.swipe("slider", 300);
  EXPECT_EQ(*value, 100);
}

TEST_F(Touch, WhatIsDrawnOverAfterALongPressOffersItsMenu) {
  Prop<bool> marked{false};
  const auto mark = [&](const PointerEvent& event) {
    if (event.kind == PointerEvent::move) marked = true;
    return true;
  };
  Probe page = phone(Later{[&] {
    return Text("Page").fill().onPointer(mark).contextMenu(If(*marked, [&] { return Button("Copy", log("copy")); }));
  }});
  page.tree().input().touch({.kind = PointerEvent::press, .at = {100, 100}});
  page.wait(1s).tree().input().touch({.kind = PointerEvent::move, .at = {120, 200}});
  page.settle();
  page.tree().input().touch({.kind = PointerEvent::release, .at = {120, 200}});
  page.settle();
  page.menu().press("Copy");
  EXPECT_EQ(log.take(), Lines{"copy"});
}

TEST_F(Touch, ARowMayGoUnderTheFinger) {
  Prop<bool> there{true};
  Probe page = phone(Later{[&] { return there ? row("Emma").fill(Top) : Button(Text("Other").fill(), log("other")); }});
  // At 350 the finger has not moved, at 20 it is in a swipe; either way the release may reach
  // neither the row that is gone nor the button now in its place.
  for (const double x : {350, 20}) {
    there = true;
    page.settle();
    page.tree().input().touch({.kind = PointerEvent::press, .at = {350, 25}});
    page.tree().input().touch({.kind = PointerEvent::move, .at = {x, 25}});
    there = false;
    page.settle();
    page.tree().input().touch({.kind = PointerEvent::release, .at = {x, 25}});
    EXPECT_EQ(log.take(), Lines{});
  }
}

TEST_F(Touch, AScreenLearnsEachTimeThatItComesIntoSight) {
  Prop<size_t> tab{0};
  Prop<std::vector<std::string>> path;
  const auto screen = [&](const std::string& name) { return onSight(name, log("+" + name), log("-" + name)); };
  Probe page =
      phone(Later{[&] { return OneOf(tab, {Pages(screen("home"), path.bind(), screen), screen("library")}); }});
  const auto after = [&](const Action& change) { return change(), page.settle(), log.take(); };
  EXPECT_EQ(log.take(), Lines{"+home"});
  EXPECT_EQ(after([&] { path = {"book"}; }), (Lines{"-home", "+book"}));
  EXPECT_EQ(after([&] { tab = 1; }), (Lines{"-book", "+library"}));
  // Emptied while the other tab is in sight, so nothing is logged; the way back to the first tab
  // then finds home in place of book.
  EXPECT_EQ(after([&] { path = Lines(); }), Lines{});
  EXPECT_EQ(after([&] { tab = 0; }), (Lines{"-library", "+home"}));
}

TEST_F(Touch, ASmallControlIsReachedFromBesideIt) {
  const auto button = [this](const char* name) {
    return Button(Text(name).frame(20, 20), log(name)).buttonLook(PlainButton);
  };
  const View card = HStack({.gap = 0}, {Text("Emma"), Spacer(), button("more")}).padding(10).frame(390, 100);
  const View toast = Text("Added").frame(390, 60).background(ColorRole::surface);
  Probe page = phone(VStack({.gap = 0}, {Button(card, log("open")).buttonLook(PlainButton),
                                         HStack({.gap = 10}, {button("a"), button("b")}).frame(390, 40), toast})
                         .fill(Top));
  // The nearest button within reach wins: a spans x 170 to 190 and b 200 to 220, so 194 is 4 from
  // a and 6 from b, while 196 is the other way round. more starts at 360: 350 still counts for it,
  // 340 goes to the card.
  const struct {
    Point at;
    Lines done;
  } cases[] = {
      {{370, 50}, {"more"}}, {{350, 40}, {"more"}}, {{340, 50}, {"open"}}, {{170, 120}, {"a"}},
      {{194, 120}, {"a"}},   {{196, 120}, {"b"}},   {{236, 105}, {}},      {{180, 145}, {}},  // on the toast
  };
  for (const auto& c : cases) {
    trace(page, {c.at}, 0ms);
    EXPECT_EQ(log.take(), c.done) << c.at.x << ' ' << c.at.y;
  }
}

TEST_F(Touch, ASheetTakesTheFullWidth) {
  Probe page = phone(Text("Page").sheet(Binding<bool>::constant(true), [] { return Text("Sheet"); }, {.width = 300}));
  EXPECT_EQ(page.sheet().tree().size().w, 390);
}
