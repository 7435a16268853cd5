/*
 * Lays out the element tree: measure asks an element for its size under an offer, then arrange
 * fixes the size and hands the children to place, which calls arrange one level down. Answers are
 * remembered and unchanged elements are skipped, so both rest on measureAgain and arrangeAgain
 * marking the path up to the root. Open groups are passed over, and their members go to whoever
 * asks. After the passes, arrangeTree tells the surface where native widgets stand.
 */
#include "view/layout.h"

#include "view/animation.h"
#include "view/input.h"
#include "view/painting.h"
#include "view/placing.h"

namespace view {

// --- Who takes part

static bool needsPlace(const Node& node) {
  for (const Attribute& a : node.attributes) {
    // Whatever paints needs a rectangle of its own; a style alone does not.
    if (a.type->effect & Paints && a.type != &attributeType<StyleAttribute>) return true;
    for (const AttributeType* handler :
         {&attributeType<PressAttribute>, &attributeType<TapAttribute>, &attributeType<HoverAttribute>,
          &attributeType<PointerAttribute>, &attributeType<WheelAttribute>, &attributeType<DragAttribute>,
          &attributeType<DropAttribute>, &attributeType<MenuAttribute>, &attributeType<SpeakAttribute>})
      if (a.type == handler) return true;
  }
  return false;
}

bool isOpen(const Element& e) {
  if (e.kind() != Kind::group && e.kind() != Kind::composed) return false;
  if (needsPlace(*e.node)) return false;
  // A composed view is as open as its first child: around a text it is not open, around a plain
  // group it is.
  return e.kind() == Kind::group || e.children.empty() || isOpen(*e.children.front());
}

static void member(Element& child, std::vector<Element*>& out) {
  if (child.skipped) return;
  if (isOpen(child))
    members(child, out);
  else
    out.push_back(&child);
}

void members(Element& e, std::vector<Element*>& out) {
  for (auto& child : e.children) member(*child, out);
}

std::vector<Element*> members(Element& e) {
  std::vector<Element*> out;
  members(e, out);
  return out;
}

// Several children can share one index, and an open child adds all its members, so a layer may
// hold any number of elements.
std::vector<Element*> layer(Element& e, size_t index) {
  std::vector<Element*> out;
  for (auto& child : e.children)
    if (child->index == index) member(*child, out);
  return out;
}

// --- Measuring

static Size answer(Element& e, Offer offer) {
  switch (e.kind()) {
    case Kind::scroll: return measureScroll(e, offer);
    case Kind::lazyList:
    case Kind::lazyGrid: return measureLazy(e, offer);
    case Kind::geometry: return leafSize(e, offer);
    // Relies on the order of Kind: whatever stands from text to native is measured as a leaf.
    default: return e.kind() >= Kind::text && e.kind() <= Kind::native ? leafSize(e, offer) : arrangedSize(e, offer);
  }
}

Size measure(Element& e, Offer offer) {
  for (const auto& known : e.answers)
    if (known.offer == offer) return known.size;
  const Size size = answer(e, offer);
  e.answers.add({offer, size});
  return size;
}

// --- Placing

// While a view that has moved is repainted as a whole, what lies in it need not ask for that again.
static bool repainted = false;

void place(const Placed& p) {
  Element& e = *p.element;
  // Inside a view that is already being repainted this stays false, so only the outermost moved
  // view reports.
  const bool moved = !repainted && e.place != p.place;
  // Reported twice: here with the old place, after arranging with the new one.
  if (moved) e.tree.paintChanged(e);
  const bool outer = std::exchange(repainted, repainted || moved);
  // Width and height are left to arrange, which compares the old ones with the new to see whether
  // it has work.
  e.place.x = p.place.x, e.place.y = p.place.y;
  arrange(e, p.offer, sizeOf(p.place));
  repainted = outer;
  if (moved) e.tree.paintChanged(e);
}

// Open children fill their parent: what they hold has its place within it.
static void fillOpen(Element& e, Size size) {
  for (auto& child : e.children)
    if (isOpen(*child)) {
      child->place = {0, 0, size.w, size.h};
      if (e.kind() != Kind::grid) fillOpen(*child, size);
    }
}

struct KeptGeometry {
  std::shared_ptr<const Node> node;
  Size size;
};
void makeContent(Element& e, Size size) {
  KeptGeometry& k = e.kept<KeptGeometry>();
  // The kept pointer keeps the node alive, so an equal address really means the same description.
  if (k.node == e.node && k.size == size) return;
  k = {e.node, size};
  e.tree.setChildren(e, {Later{[f = e.find<GeometryAttribute>()->make, size] { return f(size); }}});
}

void arrange(Element& e, Offer offer, Size size) {
  // This leaves out the whole subtree, so a change further down is reached only if each element
  // above it is marked too.
  if (!e.to_arrange && sizeOf(e.place) == size && e.offered == offer) return;
  e.place.w = size.w, e.place.h = size.h;
  e.offered = offer;
  // Cleared before the children are placed: if one of them calls measureAgain meanwhile, the mark
  // survives and arrangeTree sees it at the root.
  e.to_arrange = false;
  switch (e.kind()) {
    case Kind::text:
      if (arrangeText(e, offer, size) && !repainted) e.tree.paintChanged(e);
      return;
    case Kind::scroll: return arrangeScroll(e, offer, size);
    case Kind::lazyList:
    case Kind::lazyGrid: return arrangeLazy(e, size);
    case Kind::geometry:
      makeContent(e, size);
      e.to_arrange = false;
      break;
    default: break;
  }
  const auto placed = places(e, offer, size);
  if (e.kind() == Kind::firstThatFits)
    for (auto& child : e.children) {
      // With nothing placed, all children are skipped, and members and findNatives then pass them
      // over.
      const bool skipped = placed.empty() || child.get() != placed[0].element;
      if (std::exchange(child->skipped, skipped) != skipped && !repainted) e.tree.paintChanged(e);
    }
  else
    fillOpen(e, size);
  for (const Placed& p : placed) place(p);
}

void arrangeAgain(Element& e) {
  for (Element* x = &e; x && &x->tree == &e.tree; x = x->parent) x->to_arrange = true;
}

// The sizes of the elements above may rest on this one's, so their answers go too; siblings keep
// theirs.
void measureAgain(Element& e) {
  for (Element* x = &e; x && &x->tree == &e.tree; x = x->parent) {
    x->to_arrange = true;
    x->answers.clear();
  }
}

static void findNatives(Element& e, std::vector<Element*>& out) {
  if (e.skipped) return;
  if (e.kind() == Kind::field || e.kind() == Kind::native) out.push_back(&e);
  for (auto& child : e.children) findNatives(*child, out);
}

// How far a page that comes or goes is from its place.
static Point onItsWay(const Element& e) {
  Point by;
  for (const Element* x = &e; x && &x->tree == &e.tree; x = x->parent)
    if (const auto passing = e.tree.animator().passing(*x)) by.x += passing->x, by.y += passing->y;
  return by;
}

void placeNatives(Tree& tree) {
  std::vector<NativePlace> places;
  for (Element* e : tree.root().kept<KeptNatives>().all) {
    const Point by = onItsWay(*e);
    Rect visible = tree.input().seenPlace(*e);
    visible.x += by.x, visible.y += by.y;
    Point at = toCanvas(*e, {});
    at.x += by.x, at.y += by.y;
    // The field being typed into stays in the list even when scrolled out of sight, with an empty
    // visible part.
    const bool typed_into = e->kind() == Kind::field && e == tree.input().focused();
    if (!visible.empty() || typed_into) places.push_back({e, {at.x, at.y, e->place.w, e->place.h}, visible});
  }
  tree.surface.placeNatives(places);
}

void arrangeTree(Tree& tree) {
  Element& root = tree.root();
  repainted = false;
  // Rows that came into sight may be higher than was thought; mostly the second pass changes nothing.
  for (int pass = 0; pass < 10; ++pass) {
    place({&root, {tree.size().w, tree.size().h}, {0, 0, tree.size().w, tree.size().h}});
    // Marked again during the pass, for instance by a lazy list whose length came out different.
    // After ten passes the last result stands.
    if (!root.to_arrange) break;
  }
  auto& natives = root.kept<KeptNatives>().all;
  const bool had = !natives.empty();
  natives.clear();
  findNatives(root, natives);
  // When the last native widget has gone, the surface is still told once, with an empty list.
  if (had || !natives.empty()) placeNatives(tree);
}

// {0, 0, 10, 10} and {6, 8, 10, 10} share {6, 8, 4, 2}. Where they lie apart the negative extent
// becomes 0, though the other side may keep its length.
Rect common(const Rect& a, const Rect& b) {
  const double x = std::max(a.x, b.x), y = std::max(a.y, b.y);
  return {x, y, std::max(0.0, std::min(a.right(), b.right()) - x), std::max(0.0, std::min(a.bottom(), b.bottom()) - y)};
}

}  // namespace view
