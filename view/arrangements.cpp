// How stacks and what else holds views share out the room.
#include <algorithm>

#include "view/animation.h"
#include "view/placing.h"

namespace view {

static bool isRow(const Element& e) { return e.kind() == Kind::hstack; }
static Stack stackOf(const Element& e) {
  const auto* a = e.find<StackAttribute>();
  return a ? a->stack : Stack{};
}

// --- Stacks

static double& along(Size& s, bool row) { return row ? s.w : s.h; }
// These hand back references, so share and chosen can write a side through them. They bind only to
// named variables, which is why a measured Size is stored before its side is read.
static double& along(Offer& o, bool row) { return row ? o.w : o.h; }
static double& along(Rect& r, bool row) { return row ? r.w : r.h; }
static double& across(Size& s, bool row) { return row ? s.h : s.w; }
static double& across(Offer& o, bool row) { return row ? o.h : o.w; }
static double& across(Rect& r, bool row) { return row ? r.h : r.w; }

// What each of several neighbours is offered of a length: from the least to the most flexible an equal part of what is
// left. Nothing is cut while all have room for their own length, and none takes the room that a later one cannot do
// without. Spacers get what remains.
template <class Ask, class IsSpacer>
static std::vector<double> parts(double length, double gap, size_t n, const Ask& ask, const IsSpacer& is_spacer) {
  // This is already the answer for a single neighbour, and for an Ideal or Unbounded length, where
  // there is nothing to divide.
  std::vector<double> out(n, length);
  if (n <= 1 || length == Ideal || length == Unbounded) return out;
  struct Item {
    double flexible;
    size_t i;
    double least, most;
    auto operator<=>(const Item&) const = default;
  };
  std::vector<Item> items;
  std::vector<size_t> spacers;
  // `left` is the room not yet handed out; `needed` is the sum of the least lengths of the views
  // still waiting.
  double left = length - gap * double(n - 1), needed = 0;
  for (size_t i = 0; i < n; ++i) {
    const double least = ask(i, 0);
    if (is_spacer(i)) {
      spacers.push_back(i);
      // A spacer's least length is taken off before the others share, so a crowded stack keeps its
      // spacers at their minimum.
      left -= out[i] = least;
    } else {
      const double most = ask(i, Unbounded);
      items.push_back({most - least, i, least, most});
      needed += least;
    }
  }
  // Sorted by flexibility, then by index. The stiff ones go first because whatever they leave of
  // their equal part raises the part of those behind them.
  std::sort(items.begin(), items.end());
  std::optional<double> wanted;  // by those that are left; asked when an equal part is too little for one
  for (size_t k = 0; k < items.size(); ++k) {
    const auto& [flexible, i, least, most] = items[k];
    const double others = double(items.size() - k);
    out[i] = std::max(0.0, left) / others;
    // The own lengths are summed once, at the first view that an equal part would cut and that
    // does not stretch without end. From then on the sum is only reduced, so it covers exactly the
    // views from k onwards.
    if (!wanted && out[i] > 0 && out[i] < most && most < Unbounded) {
      wanted = 0;
      for (size_t j = k; j < items.size(); ++j) *wanted += ask(items[j].i, Ideal);
    }
    if (wanted) {
      const double own = ask(i, Ideal);
      // With room 100 and own lengths 60 and 30, an equal part of 50 would cut the first. The sum
      // of 90 fits, so it is offered 60 + 10 / 2 = 65. If the sum does not fit, the equal part
      // stands.
      if (*wanted <= left) out[i] = own + (left - *wanted) / others;
      *wanted -= own;
    }
    needed -= least;
    // Keeps back what the later views need at least. With 100 left and 70 needed by others, a view
    // with a least length of 20 is offered 30 instead of 50. If not even its own least length
    // would remain, the offer is left as it is.
    if (left - needed > least) out[i] = std::min(out[i], left - needed);
    // What the view really takes is subtracted, not what it was offered, so unused room passes to
    // the more flexible ones.
    left -= ask(i, out[i]);
  }
  // Spacers divide the remainder equally on top of their minimum. When the others have overrun the
  // length, `left` is negative and nothing is added.
  for (const size_t i : spacers) out[i] += std::max(0.0, left) / double(spacers.size());
  return out;
}

// Declared ahead because the two functions need each other: placing a baseline row asks for
// baselines, and finding a baseline inside a container places its members.
static std::optional<double> textBaseline(Element&, Offer, Size);
// A view in which no baseline is found stands with its bottom edge on the line. The offer kept in
// Placed must be the one it was measured with, or its text could break differently.
static double baseline(const Placed& p) {
  return textBaseline(*p.element, p.offer, sizeOf(p.place)).value_or(p.place.h);
}

struct Line {
  std::vector<Placed> items;  // placed along the line, not across
  Size size;
  double ascent = 0;  // of a baseline row
};

// Measures the members three times over at most in purpose: to divide the length, to take their
// size in the part they got, and to stretch the short ones across. Only positions along the line
// are set; alignAcross does the other direction.
static Line share(const std::vector<Element*>& items, Offer offer, bool row, const Stack& stack) {
  Line line;
  const size_t n = items.size();
  if (n == 0) return line;
  // Baselines count only in a row; a column with that alignment is measured like any other.
  const bool baselines = row && stack.align & Baseline;
  const auto put = [&](Placed& p) {
    const Size s = measure(*p.element, p.offer);
    p.place.w = s.w, p.place.h = s.h;
  };
  const auto lengths = parts(
      along(offer, row), stack.gap, n,
      [&](size_t i, double length) {
        Offer part = offer;
        along(part, row) = length;
        Size s = measure(*items[i], part);
        return along(s, row);
      },
      [&](size_t i) { return items[i]->kind() == Kind::spacer; });
  double& breadth = across(line.size, row);
  double descent = 0;
  for (size_t i = 0; i < n; ++i) {
    Placed& p = line.items.emplace_back(items[i], offer, Rect{});
    along(p.offer, row) = lengths[i];
    put(p);
    breadth = std::max(breadth, across(p.place, row));
    if (!baselines) continue;
    const double above = baseline(p);
    // Ascent and descent are maximised separately, as they may come from different members.
    // Heights 20 and 24 with baselines at 15 and 12 give 15 + 12 = 27, more than either view is
    // high.
    line.ascent = std::max(line.ascent, above), descent = std::max(descent, p.place.h - above);
  }
  if (baselines) {
    breadth = line.ascent + descent;
  } else if (n > 1 && (stack.equal || across(offer, row) == Ideal)) {
    // Fixed before the second round, so that all are offered the same length even if one answers
    // with more and `breadth` grows.
    const double longest = breadth;
    for (Placed& p : line.items) {  // what can stretch is as long across as its longest neighbour
      if (across(p.place, row) >= longest || p.element->kind() == Kind::spacer) continue;
      across(p.offer, row) = longest;
      put(p);
      breadth = std::max(breadth, across(p.place, row));
    }
    // With `equal`, the place is widened even for a member that answered with less. This must wait
    // until `breadth` is final.
    for (Placed& p : line.items)
      if (stack.equal && p.element->kind() != Kind::spacer) across(p.place, row) = breadth;
  }
  double at = 0;
  for (Placed& p : line.items) {
    (row ? p.place.x : p.place.y) = at;
    at += along(p.place, row) + stack.gap;
  }
  // Takes off the gap added behind the last member: 30 and 50 with a gap of 8 end at 96 and give
  // 88. The early return for no members keeps this from going negative.
  along(line.size, row) = at - stack.gap;
  return line;
}

// A stack is mostly placed as it was last measured.
struct KeptLine {
  Offer offer;
  Line line;
};
// Returns a reference to the line kept with the element, which the next call with another offer
// overwrites. An empty `answers` forces a new line, as does a kept line without items, so a stack
// without members is simply shared out again.
static Line& stackLine(Element& e, Offer offer) {
  KeptLine& kept = e.kept<KeptLine>();
  if (e.answers.empty() || kept.offer != offer || kept.line.items.empty())
    kept = {offer, share(members(e), offer, isRow(e), stackOf(e))};
  return kept.line;
}

// Leading wins over Trailing and Top over Bottom; with neither, the middle is taken. An inner size
// of 120 in 100 is centred at -10, so it sticks out equally on both sides.
static Point aligned(Size outer, Size inner, Align align) {
  const double x = align & Leading ? 0 : align & Trailing ? 1 : 0.5, y = align & Top ? 0 : align & Bottom ? 1 : 0.5;
  return {(outer.w - inner.w) * x, (outer.h - inner.h) * y};
}

// Writes only the coordinate across the line, so it may run repeatedly on a kept line. For
// baselines `size` is not used: with an ascent of 15, a view whose baseline is at 12 starts at 3.
static void alignAcross(Line& line, bool row, Align align, Size size) {
  for (Placed& p : line.items) {
    const Point at = aligned(size, sizeOf(p.place), align);
    if (!row)
      p.place.x = at.x;
    else
      p.place.y = align & Baseline ? line.ascent - baseline(p) : at.y;
  }
}

// --- Views around one thing

static double limited(double offer, double child, double least, double most) {
  // An absent least never lets the view become smaller than its child, except where the most is
  // smaller still.
  const double low = least != Ideal ? least : std::min(child, most == Ideal ? child : most);
  const double high = most != Ideal ? most : std::max(child, low);
  // With only a most of 300, a child of 100 offered 500 becomes 300; without limits the child's
  // own length results. The inner max matters because std::clamp requires its lower bound not to
  // exceed the upper.
  return std::clamp(offer == Ideal ? child : offer, low, std::max(low, high));
}

// The least is applied last and so wins over a smaller most: 40 between a least of 50 and a most
// of 30 gives 50.
static double within(double offer, double least, double most) {
  if (most != Ideal) offer = std::min(offer, most);
  return least != Ideal ? std::max(offer, least) : offer;
}

// For overlay and background only layer 0 determines the size. Layer 1 is added in places, once
// that size is known.
static std::vector<Element*> hostOf(Element& e) {
  return e.kind() == Kind::overlay || e.kind() == Kind::background ? layer(e, 0) : members(e);
}
// Several views in a container that expects one are laid out as a column with the default Stack.
static Line host(Element& e, Offer offer) { return share(hostOf(e), offer, false, Stack{}); }

std::vector<Placed> inside(Element& e, Offer offer, Size& size) {
  Line line = host(e, offer);
  size = line.size;
  alignAcross(line, false, Center, size);
  return std::move(line.items);
}

// The largest size of a ratio in what is offered; an open side follows the other.
static Size fitted(Size room, double ratio) {
  // With both sides open there is nothing to fit. Otherwise the tighter side decides: a ratio of 2
  // in 300 by 100 gives 200 by 100, in 100 by 100 it gives 100 by 50.
  if (room.w == Unbounded && room.h == Unbounded) return room;
  return room.w <= room.h * ratio ? Size{room.w, room.w / ratio} : Size{room.h * ratio, room.h};
}

// What the one thing inside is offered.
static Offer offerInside(Element& e, Offer offer) {
  switch (e.kind()) {
    case Kind::padding: {
      const auto& p = *e.find<PaddingAttribute>();
      // Ideal is a marker and must not be calculated with, so it is passed on unchanged.
      return {offer.w == Ideal ? Ideal : std::max(0.0, offer.w - p.left - p.right),
              offer.h == Ideal ? Ideal : std::max(0.0, offer.h - p.top - p.bottom)};
    }
    case Kind::frame: {
      // Asks the animator, so that a frame whose size is changing is laid out with its size at
      // this moment. sizeAround asks the same.
      const Size own = e.tree.animator().size(e);
      return {own.w == Ideal ? offer.w : own.w, own.h == Ideal ? offer.h : own.h};
    }
    case Kind::limit: {
      const Limits& l = e.find<LimitAttribute>()->limits;
      if (offer.w == Ideal) offer.w = l.ideal_w;
      if (offer.h == Ideal) offer.h = l.ideal_h;
      if (offer.w != Ideal) offer.w = within(offer.w, l.min_w, l.max_w);
      if (offer.h != Ideal) offer.h = within(offer.h, l.min_h, l.max_h);
      // An ideal side is limited too, or a long text would ask for one endless line.
      if (offer.w == Ideal && (l.min_w != Ideal || l.max_w != Ideal)) {
        // With a most of 300, a text 900 long in one line is offered 300 and wraps, while one of
        // 120 keeps the Ideal offer.
        const double own = host(e, offer).size.w, most = within(own, l.min_w, l.max_w);
        if (own != most) offer.w = most;
      }
      // Height comes after width, because the width may just have been fixed and the height is
      // measured with it.
      if (offer.h == Ideal && (l.min_h != Ideal || l.max_h != Ideal)) {
        const double own = host(e, offer).size.h, most = within(own, l.min_h, l.max_h);
        if (own != most) offer.h = most;
      }
      return offer;
    }
    case Kind::fixed: {
      const auto& f = *e.find<FixedAttribute>();
      // A fixed side ignores the room there is: the content is asked for its own length even if it
      // then sticks out.
      return {f.w ? Ideal : offer.w, f.h ? Ideal : offer.h};
    }
    case Kind::aspect: {
      const bool ideal = offer.w == Ideal && offer.h == Ideal;
      const Size s = fitted(ideal ? host(e, offer).size : offered(offer, {Unbounded, Unbounded}),
                            e.find<AspectAttribute>()->ratio);
      return {s.w, s.h};
    }
    default: return offer;
  }
}

static Size sizeAround(Element& e, Offer offer) {
  const Offer inner = offerInside(e, offer);
  // The ratio alone decides the size; what the content makes of that offer matters only for its
  // place.
  if (e.kind() == Kind::aspect) return {inner.w, inner.h};
  const Size s = host(e, inner).size;
  switch (e.kind()) {
    case Kind::padding: {
      const auto& p = *e.find<PaddingAttribute>();
      return {s.w + p.left + p.right, s.h + p.top + p.bottom};
    }
    case Kind::frame: {
      const Size own = e.tree.animator().size(e);
      return {own.w == Ideal ? s.w : own.w, own.h == Ideal ? s.h : own.h};
    }
    case Kind::limit: {
      const Limits& l = e.find<LimitAttribute>()->limits;
      // Uses the offer as it came in, not the limited one passed inside, since `limited` applies
      // the bounds itself.
      return {limited(offer.w == Ideal ? l.ideal_w : offer.w, s.w, l.min_w, l.max_w),
              limited(offer.h == Ideal ? l.ideal_h : offer.h, s.h, l.min_h, l.max_h)};
    }
    default: return s;
  }
}

// A side that the view does not set is handed on: when a stack makes its members equally high, their backgrounds
// follow.
static std::vector<Placed> placesAround(Element& e, Offer offer, Size size) {
  // Must be called with the offer that gave `size`, so that the content is measured as before.
  // `size` may still be larger, when a stack has stretched this view.
  const Offer inner = offerInside(e, offer);
  Line line = host(e, inner);
  Rect room{0, 0, size.w, size.h};
  const auto align = [&](bool own_w, bool own_h, Align align) {
    // Only a side the view sets shrinks to the content. A frame with just a width of 200,
    // stretched to a height of 50 around a view of 80 by 20, gives a centred room of 80 by 50 at x
    // 60.
    if (own_w) room.w = line.size.w;
    if (own_h) room.h = line.size.h;
    const Point at = aligned(size, sizeOf(room), align);
    room.x = at.x, room.y = at.y;
  };
  if (const auto* p = e.find<PaddingAttribute>(); e.kind() == Kind::padding) {
    room = {p->left, p->top, size.w - p->left - p->right, size.h - p->top - p->bottom};
  } else if (e.kind() == Kind::frame) {
    const auto& frame = *e.find<FrameAttribute>();
    // Here it matters only which sides are set, so the described size will do instead of the
    // animated one.
    align(frame.size.w != Ideal, frame.size.h != Ideal, frame.align);
  } else if (e.kind() == Kind::limit) {
    const Limits& l = e.find<LimitAttribute>()->limits;
    align(l.min_w != Ideal || l.max_w != Ideal, l.min_h != Ideal || l.max_h != Ideal, l.align);
  } else if (e.kind() == Kind::aspect || &e == &e.tree.root()) {
    align(true, true, Center);
    // Content larger than the root begins at its top left corner, so the overflow lies to the
    // right and below.
    if (e.kind() != Kind::aspect) room.x = std::max(0.0, room.x), room.y = std::max(0.0, room.y);
  }
  if (line.items.size() == 1) {
    // A single view gets the whole room even if it measured smaller; several keep their own sizes
    // and are moved together.
    line.items[0].place = room;
  } else {
    alignAcross(line, false, Center, sizeOf(room));
    for (Placed& p : line.items) p.place.x += room.x, p.place.y += room.y;
  }
  return std::move(line.items);
}

// --- Layers

static void putLayer(const std::vector<Element*>& items, Offer offer, Size size, Align align,
                     std::vector<Placed>& out) {
  for (Element* child : items) {
    const Size s = measure(*child, offer);
    const Point at = aligned(size, s, align);
    out.push_back({child, offer, {at.x, at.y, s.w, s.h}});
  }
}

static std::vector<Placed> zstack(Element& e, Offer offer, Size& size) {
  // Marks all children but the last as skipped. This happens while measuring as well as placing,
  // so a repaint is requested only if a mark has changed.
  if (e.find<TopOnlyAttribute>()) {
    bool changed = false;
    for (auto& child : e.children) {
      const bool covered = child != e.children.back();
      changed |= std::exchange(child->skipped, covered) != covered;
    }
    if (changed) e.tree.paintChanged(e);
  }
  std::vector<Placed> out;
  const auto measured = [&](Element* child) {
    const Size s = measure(*child, offer);
    // `size` only grows, over both rounds, and therefore has to come in empty.
    size = {std::max(size.w, s.w), std::max(size.h, s.h)};
    return s;
  };
  const auto all = members(e);
  for (Element* child : all) measured(child);
  // Open sides are closed by the size that was found: what can stretch fills it.
  offer = {offer.w == Ideal ? size.w : offer.w, offer.h == Ideal ? size.h : offer.h};
  for (Element* child : all) {
    const Size s = measured(child);
    out.push_back({child, offer, {0, 0, s.w, s.h}});
  }
  return out;
}

// --- Flow: left to right in their own size, then the next line.

static std::vector<Placed> flow(Element& e, double width, Size& size) {
  const double gap = stackOf(e).gap;
  std::vector<Placed> out;
  double x = 0, y = 0, line = 0;
  for (Element* child : members(e)) {
    Offer offer;
    Size s = measure(*child, offer);
    if (s.w > width) offer.w = width, s = measure(*child, offer);  // no line would be long enough
    // The first view of a line never wraps, or one wider than the line would leave an empty line
    // above it. At width 100 and gap 10, views of 40, 40 and 30 break before the third, which
    // would begin at 100.
    if (x > 0 && x + s.w > width) {
      y += line + gap;
      x = line = 0;
    }
    out.push_back({child, offer, {x, y, s.w, s.h}});
    line = std::max(line, s.h);
    size = {std::max(size.w, x + s.w), y + line};
    x += s.w + gap;
  }
  return out;
}

// --- The first that fits

static Element* chosen(Element& e, Offer offer) {
  const bool wide = e.find<StackAttribute>()->axis != Axis::vertical;
  Element* last = nullptr;
  for (auto& child : e.children) {
    // Passed over before `last` is set, so such a child cannot become the fallback either.
    if (isOpen(*child) && members(*child).empty()) continue;
    last = child.get();
    Offer ideal = offer;
    along(ideal, wide) = Ideal;
    if (along(offer, wide) == Ideal) break;
    Size s = measure(*child, ideal);
    // Up to half a point too long still counts as fitting. If none fits, the loop ends with `last`
    // at the final candidate.
    if (along(s, wide) <= along(offer, wide) + 0.5) break;
  }
  return last;
}

// --- Labels and values in columns. First baselines meet; a row of one view reaches over all columns.

static std::vector<Placed> grid(Element& e, Offer offer, Size& size) {
  const auto& options = *e.find<StackAttribute>();
  size_t n = 0;
  // Columns are counted from the descriptions, not from the live children, so a missing cell does
  // not shift the others or turn its row into a single one.
  for (auto& row : e.children) n = std::max(n, row->node->children.size());
  const auto single = [](const Element& row) { return row.node->children.size() == 1; };
  const auto widest = [&](size_t column, double length) {
    double w = 0;
    for (auto& row : e.children)
      for (auto& cell : row->children)
        if (cell->index == column && !single(*row)) w = std::max(w, measure(*cell, {length, Ideal}).w);
    return w;
  };
  // Columns share the width like members of a stack, with the widest cell answering for its
  // column. Rows of one view are left out, or a long one would widen the first column.
  const std::vector<double> lengths = parts(offer.w, options.stack.gap, n, widest, [](size_t) { return false; });
  std::vector<double> widths(n);
  for (size_t i = 0; i < n; ++i) {
    widths[i] = widest(i, lengths[i]);
    size.w += widths[i] + (i ? options.stack.gap : 0);
  }
  const double reach = offer.w == Ideal ? size.w : offer.w;
  for (auto& row : e.children)
    if (single(*row) && !row->children.empty()) size.w = std::max(size.w, measure(*row->children[0], {reach, Ideal}).w);
  std::vector<Placed> out;
  for (auto& row : e.children) {
    if (row->children.empty()) continue;
    if (!out.empty()) size.h += options.row_gap;
    Line line;
    double descent = 0;
    for (auto& cell : row->children) {
      double x = 0;
      for (size_t i = 0; i < cell->index; ++i) x += widths[i] + options.stack.gap;
      // Cells are offered what their column was offered, not the width it ended up with, so they
      // answer as they did when the widths were found.
      const Offer part{single(*row) ? reach : lengths[cell->index], Ideal};
      const Size s = measure(*cell, part);
      Placed& p = line.items.emplace_back(cell.get(), part, Rect{x, 0, s.w, s.h});
      const double above = baseline(p);
      line.ascent = std::max(line.ascent, above), descent = std::max(descent, s.h - above);
    }
    alignAcross(line, true, Baseline, {});
    for (Placed& p : line.items) {
      // `size.h` is the top of the current row until the row's height is added below.
      p.place.y += size.h;
      out.push_back(p);
    }
    size.h += line.ascent + descent;
  }
  return out;
}

// --- All rules together

Size arrangedSize(Element& e, Offer offer) {
  switch (e.kind()) {
    case Kind::hstack:
    case Kind::vstack: return stackLine(e, offer).size;
    case Kind::zstack: {
      Size size;
      zstack(e, offer, size);
      return size;
    }
    case Kind::flow: {
      Size size;
      const bool open = offer.w == Ideal;
      // Without a width everything goes on one line.
      flow(e, open ? Unbounded : offer.w, size);
      return {open ? size.w : std::min(size.w, offer.w), size.h};
    }
    case Kind::firstThatFits: {
      Element* child = chosen(e, offer);
      // chosen judges by the ideal length, but the size that counts is the one in the real offer.
      return child ? measure(*child, offer) : Size{};
    }
    case Kind::grid: {
      Size size;
      grid(e, offer, size);
      return size;
    }
    default: return sizeAround(e, offer);
  }
}

std::vector<Placed> places(Element& e, Offer offer, Size size) {
  switch (e.kind()) {
    case Kind::hstack:
    case Kind::vstack: {
      Line& line = stackLine(e, offer);
      // Aligned in the size given, which may exceed the measured one when a parent stretches the
      // stack.
      alignAcross(line, isRow(e), stackOf(e).align, size);
      return line.items;
    }
    case Kind::zstack: {
      Size whole;
      std::vector<Placed> out = zstack(e, offer, whole);
      for (Placed& p : out) {
        const Point at = aligned(size, sizeOf(p.place), stackOf(e).align);
        p.place.x = at.x, p.place.y = at.y;
      }
      return out;
    }
    case Kind::overlay:
    case Kind::background: {
      std::vector<Placed> out = placesAround(e, offer, size);
      // The second layer is offered the finished size and cannot change it.
      putLayer(layer(e, 1), {size.w, size.h}, size, e.find<LayerAttribute>()->align, out);
      return out;
    }
    case Kind::geometry: {
      std::vector<Placed> out;
      putLayer(members(e), {size.w, size.h}, size, TopLeading, out);
      return out;
    }
    case Kind::flow: {
      Size whole;
      // Uses the resulting width, not the offer. That is enough for the longest line, so the lines
      // break in the same places as when measured.
      return flow(e, size.w, whole);
    }
    case Kind::firstThatFits:
      if (Element* child = chosen(e, offer)) return {{child, offer, {0, 0, size.w, size.h}}};
      return {};
    case Kind::grid: {
      Size whole;
      return grid(e, offer, whole);
    }
    default: return placesAround(e, offer, size);
  }
}

// --- Baselines

static std::optional<double> textBaseline(Element& e, Offer offer, Size size) {
  switch (e.kind()) {
    case Kind::text: return textBlock(e, offer)->baseline;
    // No text block to ask here, so a share of the height serves: an icon 20 high has its baseline
    // at 16.4.
    case Kind::icon: return size.h * 0.82;
    case Kind::field: return size.h * 0.78;
    case Kind::shape:
    case Kind::image:
    case Kind::native:
    case Kind::spacer:
    case Kind::divider:
    case Kind::scroll:
    case Kind::geometry:
    case Kind::lazyList:
    // The search ends at these kinds, even where text may stand inside them.
    case Kind::lazyGrid: return {};
    default: break;
  }
  // Goes depth first in placing order and takes the first baseline found, adding the offset at
  // each level: a text with baseline 15 below a padding of 10 gives 25.
  for (const Placed& p : places(e, offer, size))
    if (const auto found = textBaseline(*p.element, p.offer, sizeOf(p.place))) return p.place.y + *found;
  return {};
}

}  // namespace view
