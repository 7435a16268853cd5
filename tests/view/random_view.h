/*
 * Grows a random tree of views: view picks an arrangement or a modifier and calls itself with a
 * depth one lower, until 0 gives a leaf. The choices come from next, so the tree hangs on the seed
 * and on the order of the draws. A leaf is counted as it is drawn, and the one whose number equals
 * changed is swapped for a fixed one.
 */
#pragma once
#include <random>

#include "view/view.h"

namespace view {

// Any view, made of the arrangements, modifiers and leaves that take part in layout.
struct RandomView {
  std::mt19937 next;
  size_t changed;  // this leaf is another one; all else is as the seed says
  size_t leaves = 0;
  explicit RandomView(unsigned seed, size_t changed = size_t(-1)) : next(seed), changed(changed) {}
  size_t below(size_t n) { return next() % n; }
  double length() { return double(below(150)); }
  bool chance(size_t n) { return below(n) == 0; }
  Align align() {
    const Align all[] = {Center, Leading, Trailing, Top, Bottom, TopLeading, Baseline};
    return all[below(7)];
  }

  Color color() { return Color::hex(uint32_t(next() & 0xFFFFFF), 0.6); }
  // Zero to four views. depth has to be 1 or more, as view ends its descent at exactly 0.
  Views several(int depth) {
    Views out;
    for (size_t n = below(5); n > 0; --n) out.push_back(view(depth - 1));
    return out;
  }
  View leaf() {
    // Drawn even where it is replaced, so that the generator moves on by the same number of draws.
    // With changed at 2 the third leaf is the other one; the default of size_t(-1) is out of
    // reach.
    const View usual = anyLeaf();
    return leaves++ == changed ? Filled({}, ColorRole::accent).frame(30, 20) : usual;
  }
  View anyLeaf() {
    switch (below(7)) {
      case 0: return Filled(rounded(3), color());
      case 1: return Filled(rounded(3), color()).frame(length(), length());
      case 2: return Spacer(length() / 10);
      case 3: return Divider();
      case 4: return View();
      default: {
        std::string words;
        for (size_t n = 1 + below(12); n > 0; --n) words += std::string(1 + below(9), 'x') + (n > 1 ? " " : "");
        return Text(words).lines(chance(3) ? 2 : 0).textAlign(chance(3) ? Center : Leading);
      }
    }
  }
  View view(int depth) {
    if (depth == 0) return leaf();
    switch (below(18)) {
      case 0:
      case 1:
      case 2: return HStack({.gap = double(below(12)), .align = align(), .equal = chance(4)}, several(depth));
      case 3:
      case 4:
      case 5: return VStack({.gap = double(below(12)), .align = align(), .equal = chance(4)}, several(depth));
      case 6: return ZStack(align(), several(depth));
      case 7: return view(depth - 1).padding(double(below(20)));
      case 8: return view(depth - 1).frame(chance(2) ? Ideal : length(), chance(2) ? Ideal : length(), align());
      case 9:
        return view(depth - 1).limit({.min_w = chance(2) ? Ideal : length(), .max_h = chance(2) ? 200 : Unbounded});
      case 10: return view(depth - 1).fixed(chance(2), chance(2));
      case 11: return view(depth - 1).aspect(0.5 + double(below(4)));
      case 12: return view(depth - 1).overlay(view(depth - 1), align());
      case 13: return Flow(5, several(depth));
      case 14: return FirstThatFits(chance(2) ? Axis::horizontal : Axis::vertical, several(depth));
      case 15: return Group(several(depth));
      case 16: return Grid(6, 4, {several(depth), several(depth), {view(depth - 1)}});
      default: {
        std::vector<View> rows = several(depth);
        for (View& row : rows)
          if (!row) row = leaf().padding(1);
        // The rows are drawn beforehand and copied into the function: it may be called later and
        // more than once for an index, and has to give the same view without a draw.
        const Items items{rows.size(), {}, [rows](size_t i) { return rows[i]; }};
        return Scroll(chance(2) ? LazyList(3, items) : LazyGrid({.least = 40, .gap = 5, .row_gap = 5}, items));
      }
    }
  }
};

}  // namespace view
