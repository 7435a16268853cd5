/*
 * Drives pages of views with clicks, wheel turns, keys and drops, and checks which handler
 * answers. Each test builds a Probe around a small view, acts on it by tag, label or raw
 * coordinates, and then reads what the handlers left behind: lines in a Log, the value of a Prop,
 * or the new place of a view. Raw events go to page.tree().input(), mostly followed by settle(),
 * so that places are read after the page has caught up. A take() from the log hands over only what
 * came since the last one, so the expectations depend on the order of the steps.
 */
#include "view/input.h"

#include <gtest/gtest.h>

#include "tests/view/box.h"
#include "tests/view/log.h"
#include "view/desktop.h"
#include "view/probe.h"

using namespace view;
using namespace std::chrono_literals;

TEST(Input, AClickGoesToTheUppermostThatTakesIt) {
  Log log;
  struct Case {
    const char* what;
    View view;
    Point at;
    const char* expected;  // null: nobody
  };
  // Both boxes start at the top left corner in most cases, so the button covers 0 to 40 each way
  // and the rest of the 200 by 200 belongs to "below".
  const View below = box("below", 200, 200).onTap(log("below"));
  const View button = box("button", 40, 40).onTap(log("button"));
  // The points follow from the shapes. Scaled by 3 from its corner, the button covers 120 by 120
  // and holds {110, 110}. Turned by 45 degrees about its middle {20, 20}, it becomes a diamond
  // reaching 28.3 to each side, up to x 48.3 at y 20: {46, 20} is inside and {2, 2} is not.
  // Clipped to a circle of radius 20, it loses {3, 3}, which is 24 from the middle.
  const Case cases[] = {
      {"the whole rectangle, also where nothing is drawn", below, {150, 20}, "below"},
      {"what lies above", ZStack(TopLeading, {below, button}), {20, 20}, "button"},
      {"a colour hides what lies behind",
       ZStack(TopLeading, {below, Filled({}, Black).frame(40, 40)}),
       {20, 20},
       nullptr},
      {"unless the mouse goes through",
       ZStack(TopLeading, {below, Filled({}, Black).frame(40, 40).mouseThrough()}),
       {20, 20},
       "below"},
      {"or it is an overlay without the mouse", below.overlay(Filled({}, Black), Center, false), {20, 20}, "below"},
      {"texts hide nothing", ZStack(TopLeading, {below, Text("words")}), {5, 5}, "below"},
      {"moved", ZStack(TopLeading, {below, button.offset(100, 50)}), {110, 60}, "button"},
      {"and no longer at its old place", ZStack(TopLeading, {below, button.offset(100, 50)}), {10, 10}, "below"},
      {"larger", ZStack(TopLeading, {below, button.scale(3, TopLeading)}), {110, 110}, "button"},
      {"turned by 45 degrees, its corner is elsewhere",
       ZStack(TopLeading, {below, button.rotation(45)}),
       {2, 2},
       "below"},
      {"and reaches out", ZStack(TopLeading, {below, button.rotation(45)}), {46, 20}, "button"},
      {"a clip cuts", ZStack(TopLeading, {below, button.frame(20, 20, TopLeading).clip()}), {30, 10}, "below"},
      {"a round one its corners", ZStack(TopLeading, {below, button.clip(circle())}), {3, 3}, "below"},
      {"a background lies under its host", button.frame(200, 200, TopLeading).background(below), {20, 20}, "button"},
      {"and takes the rest", button.frame(200, 200, TopLeading).background(below), {100, 100}, "below"},
      {"nobody, when it is disabled", ZStack(TopLeading, {below, button.disabled()}), {20, 20}, nullptr},
  };
  for (const Case& c : cases) {
    // The frame is pinned to the top left of a larger window, so the points of the table can be
    // used as page coordinates unchanged.
    Probe page(c.view.frame(200, 200, TopLeading).fill(TopLeading), {300, 300});
    page.click(c.at);
    // An empty Lines is a real expectation: a click that the colour or the disabled button
    // swallows must not fall through to "below".
    EXPECT_EQ(log.take(), c.expected ? Lines{c.expected} : Lines{}) << c.what;
  }
}

TEST(Input, ASecondClickIsADoubleTapWhereThereIsOne) {
  Log log;
  Probe page(VStack({
      Text("tapped").onTap(log("one")).onDoubleTap(log("two")),
      Button("row", log("press")).padding(4).onDoubleTap(log("open")),
      HStack({Button("box", log("check")), Text("name")}).onDoubleTap(log("open")),
  }));
  // The first click taps at once, without waiting to see whether a second follows. The second then
  // runs the double tap instead of another tap.
  page.doublePress("tapped");
  EXPECT_EQ(log.take(), (Lines{"one", "two"}));
  page.doublePress("row");
  EXPECT_EQ(log.take(), (Lines{"press", "open"}));
  // A button inside a row keeps its clicks to itself: both press it, and the double tap of the
  // HStack around it stays silent. In "row" above, the double tap is on the padded button itself,
  // so there the second click opens.
  page.doublePress("box");
  EXPECT_EQ(log.take(), (Lines{"check", "check"}));
}

TEST(Input, ASecondClickPressesNothingThatHasComeInThePlaceOfTheFirst) {
  // Serves as counter and as state at once: the first click raises it, the views below read it,
  // and so the page is a different one when the second click arrives.
  Prop<int> pressed{0};
  // The tag stays the same while name, id or surroundings change, so doublePress can name the
  // target in each case.
  const auto button = [&](const char* name) { return Button(name, [&] { pressed = pressed + 1; }).tag("button"); };
  // An expected 2 means that the second click counted as well, 1 that it was dropped. A new
  // container around the same button, or a "Back" with a new id, still takes it. Another name, or
  // the next "Remove" inside a Scroll, does not.
  const struct {
    const char* what;
    std::function<View()> make;
    int expected;
  } cases[] = {
      {"built anew", [&] { return pressed % 2 ? ZStack({button("Next")}) : HStack({button("Next")}); }, 2},
      {"another button", [&] { return button(pressed == 0 ? "Continue" : "Import"); }, 1},
      {"an icon with another name",
       [&] {
         return Button(Icon("x"), [&] { pressed = pressed + 1; }).label(pressed == 0 ? "Hide" : "Show").tag("button");
       },
       1},
      {"the way back from the next page", [&] { return button("Back").id(std::to_string(pressed)); }, 2},
      {"the next row", [&] { return Scroll(button("Remove").id(std::to_string(pressed))); }, 1},
      {"a slider",
       [&] {
         // The comma counts the event first and then returns true to take it. It counts events of
         // any kind, so a single one that reached the slider would push the total past 1.
         const auto slide = [&](const PointerEvent&) { return pressed = pressed + 1, true; };
         return pressed == 0 ? button("Close") : Text("Slider").fill().onPointer(slide);
       },
       1},
  };
  for (const auto& c : cases) {
    // Has to come before the page is built, since make reads it to choose the first view.
    pressed = 0;
    Probe(Later{c.make}).doublePress("button");
    EXPECT_EQ(*pressed, c.expected) << c.what;
  }
}

TEST(Input, AButtonIsOnlyPressedWhereItWasHeld) {
  Log log;
  Probe page(HStack({Button("a", log("a")).tag("a"), Button("b", log("b"))}));
  const Rect a = page.place("a"), b = page.place("b");
  // Five points in from the corner is well inside either button.
  const Point in_a{a.x + 5, a.y + 5}, in_b{b.x + 5, b.y + 5};
  Input& input = page.tree().input();
  // Both rounds press on a and pass over b. The first lets go on b and presses neither button; the
  // second returns to a before letting go and counts. That leaves a single "a" in the log, so
  // leaving a button while holding it does not end the press for good.
  for (const auto& [from, to] : {std::pair{in_a, in_b}, {in_a, in_a}}) {
    input.pointer({.kind = PointerEvent::press, .at = from});
    input.pointer({.kind = PointerEvent::move, .at = in_b});
    input.pointer({.kind = PointerEvent::release, .at = to});
    page.settle();
  }
  EXPECT_EQ(log.take(), Lines{"a"});
}

TEST(Input, HoveringFollowsTheMouseAndWhatMovesBelowIt) {
  Prop<bool> row{false}, cover{false}, shown{true};
  struct Page {
    // Pointers, so that the page and the test share the same three props and a change made in the
    // test reaches body().
    Prop<bool>*row, *cover, *shown;
    View body() const {
      return VStack({.gap = 0},
                    {
                        If(*shown,
                           [&] {
                             return box("row", 300, 50)
                                 .overlay(box("cover", 40, 40).onHover(cover->bind()))
                                 .onHover(row->bind());
                           }),
                        box("other", 300, 50),
                    })
          .fill(Top);
    }
  };
  Probe page(Page{&row, &cover, &shown});
  page.hover("cover");
  // The cover lies within the row, so the mouse is over both at once: hovering the inner view does
  // not take it from the outer one.
  EXPECT_TRUE(row && cover);
  page.hover("other");
  EXPECT_FALSE(row || cover);
  page.hover("cover");
  // Removing the row must reset both props although no pointer event comes. "other" moves up to
  // the place under the mouse meanwhile, and when the row returns, the last known position is
  // enough to set both again.
  shown = false;
  page.settle();
  EXPECT_FALSE(row || cover);
  shown = true;
  page.settle();
  EXPECT_TRUE(row && cover) << "the mouse has not moved";
}

TEST(Input, ATooltipComesWhenTheMouseRests) {
  Probe page(VStack({box("a", 50, 50).tooltip("First"), box("b", 50, 50).tooltip("Second").onTap([] {})}));
  // The time on a does not count for b. At the first check 700 ms have passed since the mouse came
  // to a, but only 400 ms on b, and nothing shows; after 700 ms on b its tooltip is there.
  page.hover("a").wait(300ms).hover("b").wait(400ms);
  EXPECT_EQ(page.tooltip(), "");
  page.wait(300ms);
  EXPECT_EQ(page.tooltip(), "Second");
  // The mouse stays on b for the five seconds, so a tooltip that was merely restarted by the click
  // would be back by then.
  page.press("b").wait(5s);
  EXPECT_EQ(page.tooltip(), "") << "a click ends it";
}

TEST(Input, AButtonThatShowsOnlyAnIconSaysItsName) {
  Probe page(
      HStack({Button(Icon("plus"), [] {}).label("Import"), Menu(Icon("ellipsis"), Button("Sort", [] {})).label("More"),
              Button("Done", [] {}).label("Close the sheet")}));
  // The label doubles as tooltip only where no words are visible. "Done" already shows text, so
  // its differing label finds the button here but brings no tooltip.
  EXPECT_EQ(page.hover("Import").wait(1s).tooltip(), "Import");
  EXPECT_EQ(page.hover("More").wait(1s).tooltip(), "More");
  EXPECT_EQ(page.hover("Close the sheet").wait(1s).tooltip(), "");
}

TEST(Input, PointerHandlersGetEverythingFromPressToRelease) {
  Log log;
  const auto note = [&](const PointerEvent& e) {
    // Indexed by the kind of the event, so the order must match the enumerators of PointerEvent.
    static const char* const names[] = {"press", "move", "release", "hover", "leave"};
    log.lines.push_back(names[e.kind] + (" " + std::to_string(int(e.at.x))));
    // Takes press, move and release, and declines hover and leave, which sort after them.
    return e.kind <= PointerEvent::release;
  };
  // Without a gap, "page" covers x 0 to 100 and "b" 100 to 200.
  Probe page(
      HStack({.gap = 0}, {box("page", 100, 100).onPointer(note), box("b", 100, 100).onTap(log("b"))}).fill(Leading),
      {400, 100});
  Input& input = page.tree().input();
  for (const auto& [kind, x] : {std::pair{PointerEvent::hover, 10.0},
                                {PointerEvent::press, 20},
                                {PointerEvent::move, 150},
                                {PointerEvent::release, 160},
                                {PointerEvent::hover, 170}})
    input.pointer({.kind = kind, .at = {x, 50}});
  // The press at 20 ties the pointer to "page", which therefore gets the move at 150 and the
  // release at 160 although both lie over b. Only the next hover, at 170, tells it that the mouse
  // has left. No "b" appears: a release over it without a press there is no tap.
  EXPECT_EQ(log.take(), (Lines{"hover 10", "press 20", "move 150", "release 160", "leave 170"}));
}

TEST(Input, TheWheelGoesToTheInnermostThatTakesIt) {
  std::vector<double> turned;
  Probe page(Scroll(VStack({box("top", 100, 50).onWheel([&](double, double dy) {
                              turned.push_back(dy);
                              // Takes turns downwards only; those upwards are noted but passed on
                              // to the Scroll around it.
                              return dy > 0;
                            }),
                            box("rest", 100, 500)})),
             {100, 200});
  page.scroll("top", 20);
  EXPECT_EQ(page.place("top").y, 0);
  // The turn over "rest" moves the page by 20 without asking "top". The turn back is declined by
  // "top", so the Scroll takes it and the page is at 0 again.
  page.scroll("rest", 20).scroll("top", -20);
  EXPECT_EQ(page.place("top").y, 0);
  EXPECT_EQ(turned, (std::vector{20.0, -20.0}));
}

TEST(Input, ThingsAreDraggedOutAndDroppedWhereTheyAreTaken) {
  Log log;
  Prop<bool> hovering{false};
  const auto take = [&](const char* who) {
    // Copies who, since the handler outlives this call, but refers to the log, which the test
    // owns.
    return [&log, who](const Drop& d) {
      log.lines.push_back(who + (" " + d.type + " " + d.text));
      for (const std::string& file : d.files) log.lines.push_back(file);
      return true;
    };
  };
  // Two targets with different types, one inside the other: the shelf takes only "book", the page
  // around it only "files".
  Probe page(VStack({
                        Button("Cover", log("press")).drag([] { return Drag{.type = "book", .text = "7"}; }),
                        VStack({box("shelf", 100, 50).onDrop({"book"}, take("shelf")), box("rest", 100, 50)}),
                    })
                 .fill()
                 .onDrop({"files"}, take("page"), hovering.bind()));
  page.drag("Cover", "shelf");
  EXPECT_EQ(log.take(), Lines{"shelf book 7"}) << "and the button was not pressed";
  // The shelf does not take files, so they go on to the page around it. They carry no text, hence
  // the space at the end of "page files ".
  page.drop("shelf", files({"a.epub"}));
  EXPECT_EQ(log.take(), (Lines{"page files ", "a.epub"}));
  // Nobody there takes a book, and the Probe reports that by throwing.
  EXPECT_THROW(page.drop("rest", {.type = "book"}), std::runtime_error);

  // With false the files are only held over the page, not let go: the bound prop turns true and no
  // handler runs, until dropLeft() clears it.
  page.tree().input().drop({.type = "files", .at = {10, 10}}, false);
  EXPECT_TRUE(hovering);
  page.tree().input().dropLeft();
  EXPECT_FALSE(hovering);
}

TEST(Input, TheWheelScrollsTheInnermostThatCanMove) {
  Probe page(Scroll(VStack({.gap = 0}, {Scroll(box("inner", 100, 150)).frame(100, 100), box("rest", 100, 900)})),
             {100, 400});
  page.scroll("inner", 30);
  EXPECT_EQ(page.place("inner").y, -30);
  EXPECT_EQ(page.place("rest").y, 100);
  // The inner scroll has 150 in 100 and so can move by 50. After the first 30, the turn by 100
  // uses the 20 that remain and the other 80 are lost, not handed to the page. Only the next turn,
  // which finds the inner one at its end, moves the page by 40: "rest" goes from 100 to 60.
  page.scroll("inner", 100).scroll("inner", 40);
  EXPECT_EQ(page.place("rest").y, 60);
  // By its bar: from the middle of the thumb to the very end.
  Input& input = page.tree().input();
  input.pointer({.kind = PointerEvent::press, .at = {95, 200}});
  // Far below the window of 400, so the movement has to be limited: the content stops with its
  // lower edge at 400.
  input.pointer({.kind = PointerEvent::move, .at = {95, 1000}});
  input.pointer({.kind = PointerEvent::release, .at = {95, 1000}});
  page.settle();
  EXPECT_EQ(page.place("rest").bottom(), 400);
}

TEST(Input, ATouchpadScrollsAPageAlsoOverARail) {
  Probe page(Scroll(VStack({.gap = 0}, {Scroll(Axis::horizontal, box("rail", 900, 100)), box("rest", 100, 900)})),
             {200, 400});
  const auto wheel = [&page](double dx, double dy) {
    page.tree().input().wheel({100, 50}, dx, dy);
    page.settle();
    return page.place("rail");
  };
  // The larger of the two directions decides and the smaller is dropped: {2, 30} moves the page up
  // and leaves the rail at x 0, {30, 2} moves only the rail.
  EXPECT_EQ(wheel(2, 30), (Rect{0, -30, 900, 100}));
  EXPECT_EQ(wheel(30, 2), (Rect{-30, -30, 900, 100}));
}

TEST(Input, TheWheelMovesABoardWhereNoColumnHasMoreToShow) {
  // Each column is 100 by 200 in a window 200 wide, so the board can move by 100 sideways. "full"
  // has 30 more to show; the other two have nothing to scroll.
  const auto column = [](const char* name, double height) { return Scroll(box(name, 100, height)).frame(100, 200); };
  Probe page(
      Scroll(Axis::horizontal, HStack({.gap = 0}, {column("full", 230), column("empty", 50), column("last", 50)}),
             {.board = true}),
      {200, 200});
  const auto wheel = [&page](double x, double dy) {
    page.tree().input().wheel({x, 100}, 0, dy);
    page.settle();
    return page.place("full");
  };
  // The first turn brings "full" to its end, and the same turn again does nothing. At x 150 the
  // mouse is over "empty", which could never scroll, so there the vertical turn moves the board by
  // 30 to the left.
  EXPECT_EQ(wheel(50, 30), (Rect{0, -30, 100, 230}));
  EXPECT_EQ(wheel(50, 30), (Rect{0, -30, 100, 230})) << "who reads a column to its end stays there";
  EXPECT_EQ(wheel(150, 30), (Rect{-30, -30, 100, 230}));
}

TEST(Input, AScrollMovesWhileSomethingIsHeldNearItsEdge) {
  Probe page(Scroll(box("shelves", 100, 2000).onDrop({"files"}, [](const Drop&) { return true; })), {100, 400});
  Input& input = page.tree().input();
  // In the middle of the window nothing moves, however long the files are held.
  input.drop({.type = "files", .at = {50, 200}}, false);
  page.wait(1s);
  EXPECT_EQ(page.place("shelves").y, 0);
  // Five points above the lower edge. This one event keeps the scroll moving for the whole second,
  // since time drives it and not further events.
  input.drop({.type = "files", .at = {50, 395}}, false);
  page.wait(1s);
  const double moved = page.place("shelves").y;
  EXPECT_LT(moved, -300);
  input.dropLeft();
  page.wait(1s);
  // Compares with the place reached before, as the distance depends on the speed: once the files
  // have left, it must not change at all.
  EXPECT_EQ(page.place("shelves").y, moved);
}

TEST(Input, UndoTakesBackWhatAContextMenuHasDoneAndNotTheWordsThatWereTypedBefore) {
  Prop<std::string> words;
  int undone = 0;
  Probe page(VStack({Field(words.bind()).label("Search"), Text("Emma").contextMenu(Button("Delete", [] {}))})
                 .shortcut("Ctrl+Z", [&] { ++undone; }));
  page.type("Search", "emma").contextMenu("Emma").press("Delete");
  // The field still has typed words that it could take back, but the menu's action came later, so
  // the key goes to the page's shortcut and "emma" stays.
  page.key("Ctrl+Z");
  EXPECT_EQ(undone, 1);
  EXPECT_EQ(*words, "emma");
}

TEST(Input, UndoTakesBackWhatWasDoneBesideASearchAndNotItsWords) {
  Prop<std::string> words;
  int undone = 0;
  Probe page(VStack({Field(words.bind(), {.search = true}).label("Search"), Button("Unfollow", [] {})})
                 .shortcut("Ctrl+Z", [&] { ++undone; }));
  page.type("Search", "mira").press("Unfollow").key("Ctrl+Z");
  EXPECT_EQ(undone, 1);
  page.type("Search", "odiel").key("Ctrl+Z");
  // Still 1: words were typed last this time, so the field handles the key itself and the shortcut
  // does not run again.
  EXPECT_EQ(undone, 1);
}

TEST(Input, AContextMenuBelongsToTheInnermostViewThatHasOne) {
  Log log;
  Probe page(VStack({
                        Button("Cover", log("press")).contextMenu(Button("Open", log("open"))),
                        Text("Title"),
                    })
                 .fill()
                 .contextMenu(Button("New", log("new"))));
  // The inner menu wins over the one of the page; "Title" has none of its own and falls back to
  // "New".
  page.contextMenu("Cover").press("Open");
  page.contextMenu("Title").press("New");
  page.press("Cover");  // a click opens no menu
  // Neither key may press the focused button or run an item, so the log ends with the click.
  page.key("Tab").key("Shift+F10");
  EXPECT_EQ(log.take(), (Lines{"open", "new", "press"}));
}

TEST(Input, AMenuWithoutItemsClosesTheOneThatIsOpen) {
  Probe page(HStack({Text("Full").contextMenu(Button("Open", [] {})),
                     Text("Empty").contextMenu(If(false, [] { return Button("Open", [] {}); }))}));
  page.contextMenu("Full");
  const Rect place = page.place("Empty");
  // Asks for the menu by a point just inside "Empty". Its only item is switched off by If(false),
  // so there is nothing to show, and yet "Full" must not keep its menu open.
  page.tree().input().contextMenu(Point{place.x + 1, place.y + 1});
  page.settle();
  EXPECT_FALSE(page.hasMenu());
}

// --- Texts

namespace {

// Letters are 10 wide, lines 25 high.
struct Reading : FakeDesktop {
  // Selects with the mouse and returns what Ctrl+C then copies. A move is sent even if both points
  // are the same, as for double and triple clicks.
  std::string drag(Probe& page, Point from, Point to, uint8_t clicks = 1) {
    Input& input = page.tree().input();
    input.pointer({.kind = PointerEvent::press, .at = from, .clicks = clicks});
    input.pointer({.kind = PointerEvent::move, .at = to});
    input.pointer({.kind = PointerEvent::release, .at = to});
    // Forgets an earlier copy, so that a selection that copies nothing returns an empty string and
    // not the previous result.
    copied.clear();
    page.key("Ctrl+C");
    return copied;
  }
};

}  // namespace

TEST(Input, ATextCanBeSelectedAndCopied) {
  // Declared before the page, and so destroyed after it, because the page is given a pointer to
  // it.
  Reading outside;
  Log log;
  Probe page(
      Text("The waves — broke on the shore").font(Font{.size = 20}).selectable().onTap(log("tap")).fill(TopLeading));
  page.with(desktop, &outside);
  // "waves" covers x 40 to 90, so 41 and 89 lie just inside its first and last letter. The ends go
  // to the nearest gap between letters, and the direction of the drag does not matter.
  EXPECT_EQ(outside.drag(page, {41, 10}, {89, 12}), "waves");
  EXPECT_EQ(outside.drag(page, {89, 12}, {41, 10}), "waves");
  EXPECT_EQ(outside.drag(page, {60, 10}, {60, 10}, 2), "waves") << "two clicks take a word";
  EXPECT_EQ(outside.drag(page, {60, 10}, {60, 10}, 3), "The waves — broke on the shore");
  // Throws away what the selecting above may have logged, so that the next check sees one click
  // only.
  log.take();
  page.click({60, 10});
  EXPECT_EQ(log.take(), Lines{"tap"}) << "a click is still a click";
  EXPECT_EQ(outside.drag(page, {60, 10}, {60, 10}), "");
}

TEST(Input, TwoClicksTakeAWordInEveryScript) {
  struct Case {
    std::string text, word;  // in the middle of the text
  };
  for (const auto& [text, word] : {Case{"I don’t know", "don’t"}, {"«mot»", "mot"}, {"吾輩は猫である", "猫"}}) {
    Reading outside;
    Probe page(Text(text).font(Font{.size = 20}).selectable().fill(TopLeading));
    page.with(desktop, &outside);
    // Counts bytes, not characters: 猫 starts at byte 9 and is 3 long, so 9 + 3 / 2 gives 10 and
    // the click lands at x 100.
    const double middle = 10 * double(text.find(word) + word.size() / 2);
    EXPECT_EQ(outside.drag(page, {middle, 10}, {middle, 10}, 2), word);
  }
}

TEST(Input, RunsOfATextArePressedOneByOne) {
  FakeDesktop outside;
  Log log;
  Probe page(Text({{.text = "See "},
                   {.text = "the site", .link = "https://example.org"},
                   {.text = " or "},
                   {.text = "he dies", .masked = true},
                   {.text = ", says "},
                   {.text = "Ada", .action = log("Ada")}}));
  page.with(desktop, &outside);
  EXPECT_TRUE(page.has("See the site or spoiler hidden, says Ada")) << page.dump();
  // Each run answers in its own way: the link asks the desktop to open it, the masked run uncovers
  // its words, and the last one calls its action. Until then the masked run is found and read as
  // "spoiler hidden".
  page.press("the site").press("spoiler hidden").press("Ada");
  EXPECT_EQ(outside.asked, Lines{"open https://example.org"});
  EXPECT_EQ(log.take(), Lines{"Ada"});
  EXPECT_TRUE(page.has("See the site or he dies, says Ada")) << page.dump();
  // Only the link and "Ada" are left as stops for Tab, so the second Tab reaches "Ada". If the
  // uncovered run still were a stop, it would catch that Tab and the log would stay empty.
  page.key("Tab").key("Tab").key("Return");
  EXPECT_EQ(log.take(), Lines{"Ada"}) << "an uncovered run is plain text";
}
