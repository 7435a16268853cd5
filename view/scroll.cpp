// What can be moved within its frame. Elements keep their places; only Element::scrolled changes.
#include <algorithm>

#include "view/input.h"
#include "view/placing.h"

namespace view {

struct KeptScroll {
  Size content;
  Size arranged;    // the content, as it was laid out last
  double left = 0;  // to the end, after the last layout or move
  bool opened = false;
  Element* held = nullptr;   // the innermost list at the top of what is in sight: its rows stay
  double held_from = 0;      // where this was scrolled to
  std::vector<Handle> lazy;  // lists and grids somewhere below, which need to know what is in sight
  std::string target;        // an id on its way into sight
  Align toward = Center;
  std::optional<ScrollPlace> told;
  std::optional<int> pages;
  std::shared_ptr<const Node> watched;
};

static const ScrollAttribute& options(const Element& e) { return *e.find<ScrollAttribute>(); }
static bool movesAside(const Element& e) { return options(e).axis != Axis::vertical; }
static bool movesUp(const Element& e) { return options(e).axis != Axis::horizontal; }
static KeptScroll& keptOf(const Element& e) { return const_cast<Element&>(e).kept<KeptScroll>(); }

static Point furthest(const Element& e) {
  const Size content = keptOf(e).content;
  return {movesAside(e) ? std::max(0.0, content.w - e.place.w) : 0,
          movesUp(e) ? std::max(0.0, content.h - e.place.h) : 0};
}

static Point kept(const Element& e, Point p) {
  const Point most = furthest(e);
  return {std::clamp(p.x, 0.0, most.x), std::clamp(p.y, 0.0, most.y)};
}

// --- Layout

static bool holdsScroll(const Element& e) {
  return std::ranges::any_of(e.children, [](const auto& child) {
    return !child->skipped && ((child->kind() == Kind::scroll && movesUp(*child)) || holdsScroll(*child));
  });
}

static Offer offerContent(Element& e, Offer offer) {
  if (e.find<LastResortAttribute>() && offer.h != Ideal) {
    if (holdsScroll(e)) return offer;
    Size own;
    inside(e, {offer.w, Ideal}, own);
    if (own.h <= offer.h) return offer;
  }
  return {movesAside(e) ? Ideal : offer.w, movesUp(e) ? Ideal : offer.h};
}

Size measureScroll(Element& e, Offer offer) {
  Size content;
  inside(e, offerContent(e, offer), content);
  if (e.find<LastResortAttribute>() && offer.h != Ideal) return {content.w, std::min(content.h, offer.h)};
  return {movesAside(e) && offer.w != Ideal ? offer.w : content.w,
          movesUp(e) && offer.h != Ideal ? offer.h : content.h};
}

Point contentPlace(const Element& e, const Element& scroll) {
  Point at;
  for (const Element* x = &e; x != &scroll; x = x->parent) {
    at.x += x->place.x, at.y += x->place.y;
    if (x->parent != &scroll) at.x -= x->parent->scrolled.x, at.y -= x->parent->scrolled.y;
  }
  return at;
}

static Element* below(Element& e, const std::string& id) {
  if (e.skipped) return nullptr;
  for (auto& child : e.children) {
    if (child->node->id == id) return child.get();
    if (Element* found = below(*child, id)) return found;
  }
  return nullptr;
}

// Where an id stands in the content; by estimate when it is a row that does not exist yet.
static std::optional<Rect> find(Element& scroll, const std::string& id) {
  if (Element* e = below(scroll, id)) {
    const Point at = contentPlace(*e, scroll);
    return Rect{at.x, at.y, e->place.w, e->place.h};
  }
  for (Element* const lazy : keptOf(scroll).lazy)
    if (lazy)
      if (auto rect = lazyPlace(*lazy, id)) {
        const Point at = contentPlace(*lazy, scroll);
        return Rect{at.x + rect->x, at.y + rect->y, rect->w, rect->h};
      }
  return {};
}

static double toward(double now, double seen, double from, double length, Align align, Side start, Side end) {
  if (align == AllSides) {  // as little as needed
    if (from <= now && from + length >= now + seen) return now;
    if (from < now || length > seen) return from;
    return from + length > now + seen ? from + length - seen : now;
  }
  return align & start ? from : align & end ? from + length - seen : from + (length - seen) / 2;
}

static Point bringing(const Element& scroll, const Rect& r, Align align) {
  return kept(scroll, {toward(scroll.scrolled.x, scroll.place.w, r.x, r.w, align, Leading, Trailing),
                       toward(scroll.scrolled.y, scroll.place.h, r.y, r.h, align, Top, Bottom)});
}

static void tell(Element& e) {
  KeptScroll& k = keptOf(e);
  const ScrollPlace now = scrollPlace(e);
  k.left = now.left();
  if (k.told == now) return;
  k.told = now;
  if (options(e).options.moved)
    e.tree.afterwards(e, [&e, now] {
      if (options(e).options.moved) options(e).options.moved(now);
    });
}

static void askForRows(Element& e) {
  KeptScroll& k = keptOf(e);
  std::erase_if(k.lazy, [](Element* lazy) { return !lazy; });
  for (Element* const lazy : k.lazy)
    if (lacksRows(*lazy)) arrangeAgain(*lazy);
}

void watchLazy(Element& lazy) {
  for (Element* x = lazy.parent; x && &x->tree == &lazy.tree; x = x->parent)
    if (x->kind() == Kind::scroll) keptOf(*x).lazy.push_back(&lazy);
}

void holdPlace(Element& lazy, double by) {
  Element* scroll = lazy.parent;
  while (scroll && (scroll->kind() != Kind::scroll || !movesUp(*scroll))) scroll = scroll->parent;
  if (!scroll) return;
  const KeptScroll& k = keptOf(*scroll);
  const Element* x = k.held;
  while (x && x != &lazy && x != scroll) x = x->parent;
  if (x == &lazy) scroll->scrolled.y = k.held_from + by;  // those around the one that is held come first
}

static bool isLazy(const Element& e) { return e.kind() == Kind::lazyList || e.kind() == Kind::lazyGrid; }

static constexpr double most_gap = 100;  // between two things on a page

struct Seen {
  Element* element;
  double y;  // in what is scrolled
};

// The lists and leaves between `top` and `bottom`. `at` is where `e` stands.
static void findSeen(Element& e, double at, double top, double bottom, std::vector<Seen>& out) {
  for (auto& child : e.children) {
    const Kind kind = child->kind();
    const double y = at + child->place.y;
    if (child->skipped || child->place.h <= 0 || y + child->place.h <= top || y >= bottom) continue;
    const bool is_leaf = kind <= Kind::native && kind >= Kind::text && kind != Kind::shape && kind != Kind::spacer;
    if (isLazy(*child) || is_leaf || kind == Kind::scroll)
      out.push_back({child.get(), y});
    else
      findSeen(*child, y, top, bottom, out);
  }
}

static bool isShown(const Element& e, const Element& scroll) {
  const Element* x = &e;
  while (x != &scroll && !x->skipped && !x->hasGone()) x = x->parent;
  return x == &scroll;
}

// How far things have moved: as the one that moved least, for a row may have gone elsewhere, or be centred beside what
// grows.
static double moved(const std::vector<Seen>& seen, const Element& scroll) {
  std::optional<double> least;
  for (const Seen& s : seen) {
    if (!isShown(*s.element, scroll)) continue;
    const double by = contentPlace(*s.element, scroll).y - s.y;
    if (!least || std::abs(by) < std::abs(*least)) least = by;
  }
  return least.value_or(0);
}

static void followBinding(Element& e) {
  const ScrollOptions& o = options(e).options;
  const std::string id = o.to.get();
  if (id.empty()) return;
  keptOf(e).target = id, keptOf(e).toward = o.toward;
  e.tree.afterwards(e, [&e, to = o.to, id, jumps = o.toward == Top] {
    to.set({});
    if (Element* const part = jumps ? below(e, id) : nullptr) e.tree.input().goOnAt(*part);
  });
  arrangeAgain(e);
  e.tree.layoutChanged(e.tree.root());
}

static void turnPages(Element& e) {
  KeptScroll& k = keptOf(e);
  const int now = e.find<ScrollPagesAttribute>()->pages.get(), by = now - k.pages.value_or(now);
  k.pages = now;
  if (by) scrollBy(e, by * e.place.w * 0.8, by * e.place.h * 0.8);
}

void arrangeScroll(Element& e, Offer offer, Size size) {
  KeptScroll& k = keptOf(e);
  if (k.watched != e.node) {
    k.watched = e.node;
    if (options(e).options.to.bound()) e.tree.watch(e, [&e] { followBinding(e); });
    if (e.find<ScrollPagesAttribute>()) e.tree.watch(e, [&e] { turnPages(e); });
  }
  const Point before = e.scrolled;
  const bool at_end = options(e).options.startAtEnd && (!k.opened || k.left < 1);
  const bool holds = !at_end && k.target.empty() && before.y > 0 && options(e).axis == Axis::vertical;
  std::vector<Seen> seen;  // the first one stays where it is while others change
  if (holds) findSeen(e, 0, before.y, before.y + size.h, seen);
  if (!seen.empty()) std::swap(seen[0], *std::ranges::min_element(seen, {}, &Seen::y));  // rows may have a new order
  if (!seen.empty() && seen[0].y > before.y + most_gap) seen.clear();  // what stood above it has just gone
  k.held = nullptr, k.held_from = before.y;
  for (std::vector<Seen> in = seen; !in.empty() && isLazy(*in[0].element);) {
    const Seen list = in[0];
    k.held = list.element;
    in.clear();
    findSeen(*list.element, list.y, before.y, before.y + size.h, in);
  }
  for (Element* x = k.held; x && x != &e; x = x->parent) x->to_arrange = true;  // also when it only moves
  std::vector<Placed> content = inside(e, offerContent(e, offer), k.content);
  if (options(e).axis == Axis::both && k.arranged.w > 0 && k.arranged.h > 0)  // as a picture: its middle stays
    e.scrolled = {(before.x + size.w / 2) * (k.content.w / k.arranged.w) - size.w / 2,
                  (before.y + size.h / 2) * (k.content.h / k.arranged.h) - size.h / 2};
  k.arranged = k.content;
  if (at_end) e.scrolled = furthest(e);
  if (content.size() == 1) {
    if (!movesAside(e)) content[0].place.w = size.w;
    if (!movesUp(e)) content[0].place.h = size.h;
  }
  for (const Placed& p : content) place(p);
  if (!std::exchange(k.held, nullptr) && !seen.empty() && isShown(*seen[0].element, e)) e.scrolled.y += moved(seen, e);
  if (!e.to_arrange) {  // else its length has just changed, and there will be another pass
    e.scrolled = at_end ? furthest(e) : kept(e, e.scrolled);
    k.opened = true;
    if (!k.target.empty()) {
      const auto rect = find(e, k.target);
      const Point there = rect ? bringing(e, *rect, k.toward) : e.scrolled;
      if (there == e.scrolled) k.target.clear();
      e.scrolled = there;
    }
    askForRows(e);
    tell(e);
  }
  if (e.scrolled != before) e.tree.paintChanged(e);
}

// --- Moving

static bool moveTo(Element& e, Point there) {
  there = kept(e, there);
  const double dx = there.x - e.scrolled.x, dy = there.y - e.scrolled.y;
  if (dx == 0 && dy == 0) return false;
  keptOf(e).target.clear();  // or the next change would lead back to it
  e.scrolled = there;
  e.tree.surface.scrolled(e.tree.input().seenPlace(e), -dx, -dy);
  e.tree.input().tellPlaces();
  tell(e);
  askForRows(e);
  if (e.to_arrange)
    e.tree.layoutChanged(e.tree.root());  // a turn, without forgetting what was measured
  else if (!e.tree.root().kept<KeptNatives>().all.empty())
    placeNatives(e.tree);
  return true;
}

bool scrollBy(Element& e, double dx, double dy) { return moveTo(e, {e.scrolled.x + dx, e.scrolled.y + dy}); }

bool scrollTo(Element& e, const std::string& id, Align align) {
  const auto rect = find(e, id);
  if (!rect) return false;
  moveTo(e, bringing(e, *rect, align));
  keptOf(e).target = id, keptOf(e).toward = align;  // again when its surroundings exist
  arrangeAgain(e);
  e.tree.layoutChanged(e.tree.root());
  return true;
}

void bringIntoSight(Element& e) {
  constexpr double around = 8;  // for the ring that shows the focus, and the frame of a field
  for (Element* x = e.parent; x && &x->tree == &e.tree; x = x->parent)
    if (x->kind() == Kind::scroll) {
      const Point at = contentPlace(e, *x);
      moveTo(*x,
             bringing(*x, {at.x - around, at.y - around, e.place.w + 2 * around, e.place.h + 2 * around}, AllSides));
    }
}

ScrollPlace scrollPlace(const Element& e) {
  const Size content = keptOf(e).content;
  return movesUp(e) ? ScrollPlace{e.scrolled.y, e.place.h, content.h} : ScrollPlace{e.scrolled.x, e.place.w, content.w};
}

ScrollBar scrollBar(const Element& e, Axis axis) {
  constexpr double breadth = 12, least = 24;
  const bool row = axis == Axis::horizontal;
  const Size content = keptOf(e).content;
  const double seen = row ? e.place.w : e.place.h, length = row ? content.w : content.h;
  if (!(row ? movesAside(e) : movesUp(e)) || !options(e).options.bars || length <= seen + 0.5) return {};
  const double thumb = std::min(seen, std::max(least, seen * seen / length));
  const double at = (row ? e.scrolled.x : e.scrolled.y) / (length - seen) * (seen - thumb);
  if (row) return {{0, e.place.h - breadth, seen, breadth}, {at, e.place.h - breadth, thumb, breadth}};
  return {{e.place.w - breadth, 0, breadth, seen}, {e.place.w - breadth, at, breadth, thumb}};
}

}  // namespace view
