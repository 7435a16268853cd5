/*
 * Checks where views are placed, in two ways. The first test goes through a table of small views
 * with an offered size and the exact rectangles that must result, found by tag. The second grows
 * random trees, changes and resizes them, and checks what must hold for any tree: no trace of the
 * earlier state, finite places, children within their parents, and sizes that do not depend on
 * what was measured before. It walks the elements themselves rather than tags, with the helpers in
 * between.
 */
#include "view/layout.h"

#include <gtest/gtest.h>

#include <cmath>

#include "tests/support/seed.h"
#include "tests/view/box.h"
#include "tests/view/random_view.h"
#include "view/probe.h"

using namespace view;

namespace view {
// Has to be in the namespace of Rect, where GoogleTest finds it by argument; failures then show
// numbers instead of raw bytes.
void PrintTo(const Rect& r, std::ostream* out) { *out << r.x << ", " << r.y << "  " << r.w << " x " << r.h; }
}  // namespace view

namespace {

// Letters are 10 wide, lines 25 high, the baseline at 20.
View text(const char* tag, std::string words) { return Text(std::move(words)).font(Font{.size = 20}).tag(tag); }
View panel(const char* tag) { return Filled({}, Clear).tag(tag); }  // as large as it may be, 10 x 10 by itself

// One row of the table. offer is the size of the window, and places names only the tags that
// matter for the rule, not each view in it.
struct Case {
  const char* rule;
  View view;
  Size offer;
  std::vector<std::pair<const char*, Rect>> places;
};

}  // namespace

TEST(Layout, PutsEverythingWhereTheRulesSay) {
  // An empty view, which must take neither room nor a gap in a stack and leaves its cell blank in
  // a Grid.
  const View none;
  // A stack that names no gap puts 8 between its members. In the first case that leaves 266 - 50 -
  // 2 * 8 = 200, so 100 for each panel.
  const Stack tight{.gap = 0}, top{.align = Top};
  // Some of the sums: the wrapped text has 138 - 50 - 8 = 80 left, enough for "one two" with 70
  // but not for 130, so it takes two lines. On the baseline, the text of size 40 has it at 40 and
  // the one of size 20 at 20, so "b" starts at y 20, and "c", without text, stands on 40 with its
  // lower edge. Between the panes there are two dividers of 1: 900 - 200 - 300 - 2 = 398.
  const Case cases[] = {
      // Stacks
      {"an equal part of what is left, the least flexible first", HStack({panel("a"), box("b", 50, 20), panel("c")}),
       {266, 40}, {{"a", {0, 0, 100, 40}}, {"b", {108, 10, 50, 20}}, {"c", {166, 0, 100, 40}}}},
      {"but not what a later one needs", HStack(tight, {panel("a").limit({.max_w = 90}), panel("b").limit({.min_w = 160})}),
       {200, 40}, {{"a", {0, 0, 40, 40}}, {"b", {40, 0, 160, 40}}}},
      {"spacers yield to text", HStack({text("a", "one two three"), Spacer(), text("b", "four")}),
       {186, 100}, {{"a", {0, 0, 130, 25}}, {"b", {146, 0, 40, 25}}}},
      {"spacers share what remains", HStack(tight, {Spacer(), box("a", 20, 20), Spacer(60)}), {200, 20},
       {{"a", {60, 0, 20, 20}}}},
      {"a text wraps rather than push its neighbour out", HStack({text("a", "one two three"), box("b", 50, 20)}),
       {138, 100}, {{"a", {0, 0, 70, 50}}, {"b", {78, 15, 50, 20}}}},
      {"members of groups are the stack's own, empty ones take no gap",
       VStack({Group({box("a", 10, 10), none, box("b", 10, 10)}), Group({}),
               ForEach(std::vector{"c", "d"}, [](const char* tag) { return box(tag, 10, 10); })}),
       {100, 100},
       {{"a", {0, 0, 10, 10}}, {"b", {0, 18, 10, 10}}, {"c", {0, 36, 10, 10}}, {"d", {0, 54, 10, 10}}}},
      {"by itself a stack is as long as its members", HStack({text("a", "one two"), panel("b")}).fixed(), {120, 40},
       {{"a", {0, 0, 70, 25}}, {"b", {78, 0, 10, 25}}}},
      {"a panel takes the height of its neighbour", HStack(top, {panel("a"), box("b", 20, 70), box("c", 20, 30)}).fixed(false, true),
       {156, 400}, {{"a", {0, 0, 100, 70}}, {"b", {108, 0, 20, 70}}, {"c", {136, 0, 20, 30}}}},
      {"equal heights reach the background",
       HStack({.align = Top, .equal = true}, {text("a", "one").fillWidth().padding(5).background(panel("card")), box("b", 50, 80)}).fixed(false, true),
       {258, 400}, {{"card", {0, 0, 200, 80}}, {"a", {85, 5, 30, 70}}}},
      {"first baselines meet, without text the lower edge",
       HStack({.align = Baseline}, {Text("a").font(Font{.size = 40}).tag("a"), text("b", "b").padding(5), box("c", 10, 10)}),
       {200, 100}, {{"a", {0, 0, 20, 50}}, {"b", {33, 20, 10, 25}}, {"c", {56, 30, 10, 10}}}},
      {"stacks lie on each other, as large as the largest", ZStack(BottomTrailing, {box("a", 80, 20), box("b", 30, 60), panel("c")}).fixed(),
       {400, 400}, {{"a", {0, 40, 80, 20}}, {"b", {50, 0, 30, 60}}, {"c", {0, 0, 80, 60}}}},

      {"nothing is cut while all have room for their own length",
       VStack(tight, {VStack(tight, {box("a", 50, 75), text("b", "one two")}), text("c", "three four")}), {50, 175},
       {{"b", {10, 75, 30, 50}}, {"c", {0, 125, 50, 50}}}},

      // Around one view
      {"a frame aligns its content and does not cut it", HStack({box("a", 100, 10).frame(50, 20, TopLeading), box("b", 10, 20)}),
       {400, 20}, {{"a", {0, 0, 100, 10}}, {"b", {58, 0, 10, 20}}}},
      {"at most 60 wide, in the middle of the rest", panel("a").limit({.max_w = 60}).fillWidth(), {200, 30},
       {{"a", {70, 0, 60, 30}}}},
      {"a least side", VStack({box("a", 10, 10).limit({.min_h = 50, .align = Top}), box("b", 10, 10)}), {10, 200},
       {{"a", {0, 0, 10, 10}}, {"b", {0, 58, 10, 10}}}},
      {"an ideal width is limited too", text("a", "one two three four").limit({.min_w = 60, .max_w = 100}).fixed(), {400, 400},
       {{"a", {0, 0, 100, 50}}}},
      {"as many lines as needed, never cut", VStack({text("a", "one two three").fixed(false, true), panel("b")}), {60, 60},
       {{"a", {5, 0, 50, 75}}}},
      {"the largest size of a ratio", panel("a").aspect(2), {100, 400}, {{"a", {0, 0, 100, 50}}}},
      {"also when the height is less", panel("a").aspect(2), {100, 20}, {{"a", {0, 0, 40, 20}}}},
      {"padding, overlay and background leave the host alone",
       box("a", 40, 30).padding(Horizontal, 5).overlay(box("b", 10, 10), TopTrailing).background(panel("c")).padding(Top, 7),
       {400, 400}, {{"a", {5, 7, 40, 30}}, {"b", {40, 7, 10, 10}}, {"c", {0, 7, 50, 30}}}},
      {"a divider is 1 across", VStack(tight, {box("a", 50, 10), Divider().tag("b"), box("c", 50, 10)}).fixed(), {400, 400},
       {{"b", {0, 10, 50, 1}}, {"c", {0, 11, 50, 10}}}},
      {"a text is cut at the offered height, one line stays", text("a", "one two three"), {60, 10}, {{"a", {0, 0, 30, 25}}}},
      {"and at its line limit", text("a", "one two three").lines(2), {50, 400}, {{"a", {0, 0, 30, 50}}}},

      // Choices and flow
      {"the first that fits, to half a point", FirstThatFits(Axis::horizontal, {box("a", 120, 10), box("b", 100.4, 10), box("c", 50, 10)}),
       {100, 100}, {{"b", {0, 0, 100.4, 10}}}},
      {"else the last", FirstThatFits(Axis::vertical, {box("a", 10, 120), box("b", 10, 110)}), {100, 100}, {{"b", {0, 0, 10, 110}}}},
      {"flow: an exact fit stays on the line", Flow(8, {box("a", 40, 10), box("b", 50, 20), box("c", 30, 10)}), {98, 400},
       {{"a", {0, 0, 40, 10}}, {"b", {48, 0, 50, 20}}, {"c", {0, 28, 30, 10}}}},
      {"flow: a point less does not", Flow(8, {box("a", 40, 10), box("b", 50, 20), box("c", 30, 10)}).tag("all"), {97, 400},
       {{"b", {0, 18, 50, 20}}, {"c", {58, 18, 30, 10}}, {"all", {0, 0, 88, 38}}}},
      {"flow: what is too wide stands alone and overflows", Flow(8, {box("a", 10, 10), box("b", 200, 10), box("c", 10, 10)}).tag("all"),
       {100, 400}, {{"b", {0, 18, 200, 10}}, {"c", {0, 36, 10, 10}}, {"all", {0, 0, 100, 46}}}},
      {"flow: a text that no line has room for takes more", Flow(8, {box("a", 10, 10), text("b", "one two")}), {50, 400},
       {{"b", {18, 0, 30, 50}}}},
      {"flow: one line by itself", Flow(8, {box("a", 40, 10), box("b", 50, 20)}).tag("all").fixed(), {20, 20},
       {{"b", {48, 0, 50, 20}}, {"all", {0, 0, 98, 20}}}},
      {"labels and values in columns",
       Grid(10, 5, {{text("a", "Title"), text("b", "x")}, {none, text("c", "one two")}, {panel("d").frame(Ideal, 1)}}), {400, 400},
       {{"a", {0, 0, 50, 25}}, {"b", {60, 0, 10, 25}}, {"c", {60, 30, 70, 25}}, {"d", {0, 60, 400, 1}}}},

      // Scrolls, lazy ones, panes
      {"a scroll offers its content the full breadth and its own length",
       VStack({Scroll(VStack({panel("a").frame(Ideal, 300), box("b", 10, 300)})).tag("all"), box("c", 10, 12)}), {100, 120},
       {{"a", {0, 0, 100, 300}}, {"b", {45, 308, 10, 300}}, {"all", {0, 0, 100, 100}}, {"c", {45, 108, 10, 12}}}},
      {"a rail is as high as its content", VStack({Scroll(Axis::horizontal, HStack({box("a", 90, 40), box("b", 90, 30)})), panel("c")}),
       {100, 148}, {{"a", {0, 0, 90, 40}}, {"b", {98, 5, 90, 30}}, {"c", {0, 48, 100, 100}}}},
      {"panes at the sides have their own widths, what is between takes the rest",
       Split(panel("a"), panel("b"), panel("c")),
       {900, 400},
       {{"a", {0, 0, 200, 400}}, {"b", {201, 0, 398, 400}}, {"c", {600, 0, 300, 400}}}},
      {"geometry takes the offer", Geometry([](Size s) { return box("a", s.w / 2, s.h / 4); }), {100, 80},
       {{"a", {0, 0, 50, 20}}}},
      {"a lazy grid has as many columns as fit, rows as high as their highest cell",
       LazyGrid({.least = 40, .gap = 10, .row_gap = 5}, {5, {}, [](size_t i) {
         // Item i is 10 * (i + 1) high, so the cells of a row differ. Three columns of at least 40
         // with gaps of 10 need 140 of the 145, four would need 190; each gets (145 - 20) / 3 =
         // 41.67. The first row is as high as "c" with 30, so "d" starts at 30 + 5 = 35.
         const char* const tags[] = {"a", "b", "c", "d", "e"};
         return panel(tags[i]).frame(Ideal, 10 * double(i + 1));
       }}),
       {145, 400},
       {{"a", {0, 0, 41.666666666666664, 10}}, {"c", {103.33333333333333, 0, 41.666666666666664, 30}}, {"d", {0, 35, 41.666666666666664, 40}}}},
      {"cells of a lazy grid that do not stretch stand as near to one another as they are told",
       LazyGrid({.least = 40, .gap = 10, .row_gap = 5, .stretch = false}, {4, {}, [](size_t i) {
         // In 180 there is again room for three columns only, but the cells keep their 40 and the
         // 40 left over stay at the side: "c" starts at 2 * (40 + 10) = 100, "d" in the next row
         // at 10 + 5 = 15.
         return panel(std::string(1, char('a' + i)).c_str()).frame(Ideal, 10);
       }}),
       {180, 400},
       {{"a", {0, 0, 40, 10}}, {"c", {100, 0, 40, 10}}, {"d", {0, 15, 40, 10}}}},
  };
  for (const Case& c : cases) {
    // Holds the view at the top left without stretching it, so that the expected places count from
    // 0, 0.
    Probe page(c.view.fill(TopLeading), c.offer);
    for (const auto& [tag, place] : c.places) {
      // Stops the test here, as there is no place to compare without the tag; the dump shows what
      // the page has instead.
      ASSERT_TRUE(page.has(tag)) << c.rule << ": no " << tag << "\n" << page.dump();
      EXPECT_EQ(page.place(tag), place) << c.rule << ": " << tag;
    }
  }
}

// --- Random trees

namespace {

// Visits a parent before its children. A skipped element is left out together with what is below
// it.
void each(Element& e, const std::function<void(Element&)>& f) {
  if (e.skipped) return;
  f(e);
  for (auto& child : e.children) each(*child, f);
}

// Writes the laid out tree as text, so that two trees can be compared at once and a difference can
// be read line by line. The return for an open element leaves only the callback: its children are
// still visited and written. Numbers have six decimals, which hides smaller differences.
std::string places(Element& root) {
  std::string out;
  each(root, [&](Element& e) {
    if (isOpen(e)) return;
    out += std::string(size_t(e.depth), ' ') + std::to_string(int(e.kind()));
    for (const double n : {e.place.x, e.place.y, e.place.w, e.place.h}) out += ' ' + std::to_string(n);
    out += '\n';
  });
  return out;
}

bool mayOverflow(const Element& e) {  // says its size without asking what is inside
  switch (e.kind()) {
    case Kind::frame:
    case Kind::limit:
    case Kind::aspect:
    case Kind::overlay:
    case Kind::flow:
    case Kind::scroll:
    case Kind::lazyList:
    case Kind::lazyGrid:
    case Kind::geometry: return true;
    // The root has no parent and counts as well, since the window may be smaller than its content
    // needs.
    default: return !e.parent;
  }
}

}  // namespace

TEST(Layout, HoldsItsPropertiesOverRandomTrees) {
  for (unsigned round = 0; round < 60; ++round) {
    SCOPED_TRACE("round " + std::to_string(round));
    // Each round has its own seed, so one that fails can be run again. The trees below come from
    // generators of their own with the same seed, so building them does not advance this one.
    RandomView random(support::seed() + round);
    // Braces evaluate from left to right, so the width is drawn before the height with any
    // compiler and a seed gives the same sizes everywhere.
    const auto size = [&] { return Size{100 + double(random.below(800)), 100 + double(random.below(600))}; };
    Probe page(RandomView(support::seed() + round).view(4), size());
    const View next = RandomView(support::seed() + round, random.below(20)).view(4);
    // Sometimes the size stays as it is, so that the new view alone has to bring about the new
    // layout.
    const Size last = random.chance(2) ? page.tree().size() : size();
    page.resize(last.w, last.h).tree().show(next);
    page.settle();

    // What was kept from before leaves no trace, but for the heights of rows that lazy lists have seen.
    Probe fresh(next, last);  // may have chosen another arrangement for them
    const auto isLazy = [](Probe& shown) {
      bool lazy = false;
      // Relies on the order of the enumerators: lazyList and whatever is declared after it count
      // as lazy.
      each(shown.tree().root(), [&](Element& e) { lazy |= e.kind() >= Kind::lazyList; });
      return lazy;
    };
    // Compares only if neither page has a lazy part, since the two may have chosen differently. A
    // failure here ends the test at once, unlike one inside a callback of each().
    if (!isLazy(page) && !isLazy(fresh)) { ASSERT_EQ(places(page.tree().root()), places(fresh.tree().root())); }

    each(page.tree().root(), [&](Element& e) {
      // One check for four numbers: an infinity or a NaN in one of them carries through to the
      // sum, and two opposite infinities give a NaN.
      ASSERT_TRUE(std::isfinite(e.place.x + e.place.y + e.place.w + e.place.h)) << int(e.kind());
      if (e.kind() == Kind::text && e.place.w > 0) {
        const auto& block = *e.kept<KeptText>().block;
        const auto again =
            e.tree.surface.typesetter().set(styledRuns(e), {.width = block.size.w, .lines = e.style->lines});
        // A block is as wide as its longest line and not as the offer, so setting the text again
        // at that width must break it at the same words: "one two three" in 80 becomes 70 wide and
        // must still break after "two". A cut block is exempt, because the height that cut it is
        // not given here.
        ASSERT_TRUE(block.cut || again->lines == block.lines);
      }
      // Climbs past open elements to the nearest one whose place can be compared with this one.
      const Element* around = e.parent;
      while (around && isOpen(*around)) around = around->parent;
      if (isOpen(e) || !around || mayOverflow(*around)) return;
      const Rect& p = e.place;
      // Places count from the corner of the element around, so the bounds are 0 and its size. The
      // 0.01 allows for rounding.
      ASSERT_TRUE(p.x > -0.01 && p.y > -0.01 && p.right() < around->place.w + 0.01 &&
                  p.bottom() < around->place.h + 0.01)
          << testing::PrintToString(p) << " in " << testing::PrintToString(around->place) << "\n"
          << places(page.tree().root());
    });

    // The same offer, the same answer, whatever was asked before.
    std::vector<std::pair<Element*, Offer>> asked;
    std::vector<Size> answers;
    each(page.tree().root(), [&](Element& e) {
      // Width and height are drawn separately, so mixed offers come up too, such as an ideal width
      // with a height of 0.
      const double offers[] = {Ideal, Unbounded, 0, random.length() * 3};
      asked.push_back({&e, {offers[random.below(4)], offers[random.below(4)]}});
    });
    // The first pass may use answers that elements remember from the layout or from earlier
    // questions in this loop.
    for (const auto& [e, offer] : asked) answers.push_back(measure(*e, offer));
    // Forgets the remembered answers of all asked elements before the second pass. Otherwise it
    // would only read back what the first has stored.
    for (const auto& [e, offer] : asked) e->answers.clear();
    // Asks in reverse, so that children come before their parents, while the first pass had
    // parents first. The index is tested before it is lowered, which ends the loop at 0 without
    // wrapping around.
    for (size_t i = asked.size(); i-- > 0;) ASSERT_EQ(measure(*asked[i].first, asked[i].second), answers[i]);
    // A failed ASSERT inside a callback of each() leaves only that callback and the walk goes on,
    // so the test has to stop here by itself, before the next round.
    if (HasFatalFailure()) return;
  }
}
