/*
 * Lays out small pages in a probe of a given size and checks where things stand after scrolling,
 * dragging, resizing or covering them. A test builds a view, acts through the probe or its input,
 * and then asks for places or for what can still be found. Where a test sets a value directly, it
 * settles the page before it looks.
 */
#include <gtest/gtest.h>

#include "tests/view/box.h"
#include "view/input.h"
#include "view/layout.h"
#include "view/probe.h"
#include "view/touch.h"

using namespace view;

TEST(Panes, ARailHasButtonsWhereThereIsMore) {
  // The row is 300 + 300 + 100 = 700 wide in a page of 500, so 200 are out of sight and one press
  // reaches the end.
  Probe page(Scroll(Axis::horizontal, HStack({.gap = 0}, {box("a", 300, 50), box("b", 300, 50), box("c", 100, 50)}),
                    {.edgeButtons = true}),
             {500, 100});
  EXPECT_FALSE(page.has("Scroll back"));
  page.press("Scroll on");
  EXPECT_EQ(page.place("c").right(), 500) << page.dump();
  EXPECT_FALSE(page.has("Scroll on"));
  page.press("Scroll back");
  EXPECT_EQ(page.place("a").x, 0);
  EXPECT_FALSE(page.with(touchMode, true).has("Scroll on"));
}

TEST(Panes, TheEdgeOfASidebarIsDraggedWithinItsLimits) {
  Prop<bool> shown{true};
  const auto pane = [](const char* tag) { return box(tag, 10, 10).fill().background(White); };
  Probe page(Split(pane("side"), pane("detail"), pane("inspector"), {.inspector_shown = shown.bind()}), {900, 400});
  const auto drag = [&](double from, double to) {
    for (const auto& [kind, x] :
         {std::pair{PointerEvent::press, from}, {PointerEvent::move, to}, {PointerEvent::release, to}}) {
      // Settling after each event lets the next one meet the layout that the last one led to.
      page.tree().input().pointer({.kind = kind, .at = {x, 200}});
      page.settle();
    }
  };
  const double middle = page.place("detail").x;
  drag(202, 212);
  EXPECT_EQ(page.place("detail").x, middle + 5);
  drag(212, 500);
  EXPECT_EQ(page.place("detail").x, middle + 10);  // 220 at most
  drag(600, 550);
  EXPECT_EQ(page.place("inspector").x, 895 - 175);
  shown = false;
  page.settle();
  EXPECT_FALSE(page.has("inspector"));
}

TEST(Panes, AnInspectorOverANarrowPageLeavesItsToolsInReachAndClosesWithEscape) {
  Prop<bool> shown{true};
  const View tool = Button("Info", [&] { shown = !shown.peek(); });
  Probe page(Split({}, box("detail", 10, 10).title("Page").toolbar(tool), box("inspector", 10, 10),
                   {.inspector_shown = shown.bind()}),
             {500, 400});
  page.press("Info");
  EXPECT_FALSE(page.has("inspector"));
  page.press("Info").key("Escape");
  EXPECT_FALSE(page.has("inspector"));
  // Escape has set shown to false through the binding, so this press turns it on again. At 900
  // wide the same key must leave it on.
  page.resize(900, 400).press("Info").key("Escape");
  EXPECT_TRUE(page.has("inspector")) << "it stands beside the page";
}

TEST(Panes, APageBelowAnotherKeepsItsPlace) {
  Prop<int> pages{1};
  struct Stack {
    Prop<int>* pages;
    View body() const {
      const View list = Scroll(LazyList(0, {100, {}, [](size_t i) { return Text("Row " + std::to_string(i)); }}));
      return add(ZStack({list, If(*pages > 1, [] { return Button("Above", [] {}).fill(); })}), TopOnlyAttribute{});
    }
  };
  Probe page(Stack{&pages}, {300, 200});
  scrollBy(*page.find("Row 0").element->parent->parent->parent, 0, 1000);
  page.settle();
  const Rect place = page.place("Row 60");
  pages = 2;
  page.settle();
  EXPECT_FALSE(page.has("Row 60"));
  page.press("Above");
  // The size changes while the list is covered, so its place has to outlast a layout it takes no
  // visible part in.
  page.resize(300, 150);
  pages = 1;
  page.settle();
  EXPECT_EQ(page.place("Row 60"), place) << page.dump();
  EXPECT_FALSE(page.has("Above"));
}
