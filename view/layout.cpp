#include "view/layout.h"

#include <algorithm>
#include <cmath>

namespace view {

// --- Who takes part

static bool needsPlace(const Node& node) {
  for (const Attribute& a : node.attributes) {
    if (a.type->effect & Paints && a.type != &attributeType<StyleAttribute>) return true;
    for (const AttributeType* handler :
         {&attributeType<PressAttribute>, &attributeType<TapAttribute>, &attributeType<HoverAttribute>,
          &attributeType<PointerAttribute>, &attributeType<DragAttribute>, &attributeType<DropAttribute>,
          &attributeType<MenuAttribute>, &attributeType<SpeakAttribute>})
      if (a.type == handler) return true;
  }
  return false;
}

bool isOpen(const Element& e) {
  if (e.kind() != Kind::group && e.kind() != Kind::composed) return false;
  if (needsPlace(*e.node)) return false;
  return e.kind() == Kind::group || e.children.empty() || isOpen(*e.children.front());
}

void members(Element& e, std::vector<Element*>& out) {
  for (auto& child : e.children) {
    if (child->skipped) continue;
    if (isOpen(*child))
      members(*child, out);
    else
      out.push_back(child.get());
  }
}

static std::vector<Element*> members(Element& e) {
  std::vector<Element*> out;
  members(e, out);
  return out;
}

// --- Texts

std::vector<StyledRun> styledRuns(const Element& e) {
  Tree::Scope scope(e);
  const double scale = textScale;
  std::vector<StyledRun> out;
  for (const Run& run : e.find<TextAttribute>()->runs) {
    Font font = run.font.value_or(e.style->font);
    if (run.weight != Weight::automatic) font.weight = run.weight;
    font.italic |= run.italic;
    font.size *= scale, font.lineSpacing *= scale;
    out.push_back({run.text, font, run.color.value_or(e.style->color), run.background, run.underline, run.masked});
  }
  return out;
}

static std::shared_ptr<const TextBlock> setText(Element& e, Offer offer) {
  return e.tree.surface.typesetter().set(styledRuns(e), {.width = offer.w == Ideal ? Unbounded : offer.w,
                                                         .height = offer.h == Ideal ? Unbounded : offer.h,
                                                         .lines = e.style->lines,
                                                         .align = e.style->align,
                                                         .least_scale = e.style->least_scale});
}

// --- Stacks

static double& along(Size& s, bool row) { return row ? s.w : s.h; }
static double& across(Size& s, bool row) { return row ? s.h : s.w; }

struct Line {
  std::vector<Element*> items;
  std::vector<Size> sizes;
  Size size;
};

// Shares the length: from the least to the most flexible, each is offered an equal part of what is left.
static Line share(Element& e, Offer offer, bool row, double gap) {
  Line line{members(e), {}, {}};
  const size_t n = line.items.size();
  line.sizes.resize(n);
  if (n == 0) return line;
  const auto ask = [&](size_t i, double length) {
    return measure(*line.items[i], row ? Offer{length, offer.h} : Offer{offer.w, length});
  };
  const double length = row ? offer.w : offer.h;
  double used = gap * double(n - 1);
  if (length == Ideal || length == Unbounded) {
    for (size_t i = 0; i < n; ++i) line.sizes[i] = ask(i, length);
  } else {
    std::vector<std::pair<double, size_t>> order(n);
    for (size_t i = 0; i < n; ++i) {
      Size least = ask(i, 0), most = ask(i, Unbounded);
      const bool yields = line.items[i]->kind() == Kind::spacer;
      order[i] = {yields ? Unbounded : std::min(along(most, row), 1e9) - along(least, row), i};
      if (yields) used += along(least, row);  // kept free for spacers
    }
    std::sort(order.begin(), order.end());
    double left = std::max(0.0, length - used);
    for (size_t k = 0; k < n; ++k) {
      const size_t i = order[k].second;
      const bool spacer = line.items[i]->kind() == Kind::spacer;
      const double own = spacer ? along(line.sizes[i] = ask(i, 0), row) : 0;
      line.sizes[i] = ask(i, own + left / double(n - k));
      left = std::max(0.0, left - (along(line.sizes[i], row) - own));
    }
  }
  along(line.size, row) = gap * double(n - 1);
  for (Size& s : line.sizes) {
    along(line.size, row) += along(s, row);
    across(line.size, row) = std::max(across(line.size, row), across(s, row));
  }
  return line;
}

static Point aligned(Size outer, Size inner, Align align) {
  const double x = align & Leading ? 0 : align & Trailing ? 1 : 0.5, y = align & Top ? 0 : align & Bottom ? 1 : 0.5;
  return {(outer.w - inner.w) * x, (outer.h - inner.h) * y};
}

static void place(Element& e, Point at, Size size) {
  e.place.x = at.x, e.place.y = at.y;
  arrange(e, size);
}

// --- Rules

static Size offered(Offer offer, Size otherwise) {
  return {offer.w == Ideal ? otherwise.w : offer.w, offer.h == Ideal ? otherwise.h : offer.h};
}

static double limited(double offer, double child, double least, double most) {
  const double low = least != Ideal ? least : std::min(child, most == Ideal ? child : most);
  const double high = most != Ideal ? most : std::max(child, low);
  return std::clamp(offer == Ideal ? child : offer, low, std::max(low, high));
}

static double clampOffer(double offer, double least, double ideal, double most) {
  if (offer == Ideal) offer = ideal;
  if (offer == Ideal) return Ideal;
  if (most != Ideal) offer = std::min(offer, most);
  return least != Ideal ? std::max(offer, least) : offer;
}

static bool isRow(const Element& e) { return e.kind() == Kind::hstack; }
static Stack stackOf(const Element& e) {
  const auto* a = e.find<StackAttribute>();
  return a ? a->stack : Stack{};
}

static Size answer(Element& e, Offer offer) {
  const auto only = [&]() -> Element* {
    auto all = members(e);
    return all.size() == 1 ? all[0] : nullptr;
  };
  const auto host = [&](Offer o) {
    Element* child = only();
    return child ? measure(*child, o) : share(e, o, false, Stack{}.gap).size;
  };
  switch (e.kind()) {
    case Kind::text: return setText(e, offer)->size;
    case Kind::icon: {
      const double side = std::round(e.style->font.size * 1.2);
      return {side, side};
    }
    case Kind::image: {
      const Size own = e.find<ImageAttribute>()->size;
      return {own.w == Ideal ? offered(offer, {}).w : own.w, own.h == Ideal ? offered(offer, {}).h : own.h};
    }
    case Kind::spacer: {
      const double least = stackOf(e).gap;
      bool row = true;
      for (Element* p = e.parent; p; p = p->parent)
        if (!isOpen(*p)) {
          row = isRow(*p);
          break;
        }
      return row ? Size{std::max(least, offered(offer, {}).w), 0} : Size{0, std::max(least, offered(offer, {}).h)};
    }
    case Kind::divider: {
      const bool in_row = e.parent && isRow(*e.parent);
      return in_row ? Size{1, offered(offer, {}).h} : Size{offered(offer, {}).w, 1};
    }
    case Kind::shape:
    case Kind::native:
    case Kind::geometry: return offered(offer, {10, 10});
    case Kind::hstack:
    case Kind::vstack: return share(e, offer, isRow(e), stackOf(e).gap).size;
    case Kind::zstack: {
      Size size;
      for (Element* child : members(e)) {
        const Size s = measure(*child, offer);
        size = {std::max(size.w, s.w), std::max(size.h, s.h)};
      }
      return size;
    }
    case Kind::padding: {
      const auto& p = *e.find<PaddingAttribute>();
      const double w = p.left + p.right, h = p.top + p.bottom;
      const Size s = host({offer.w == Ideal ? Ideal : std::max(0.0, offer.w - w),
                           offer.h == Ideal ? Ideal : std::max(0.0, offer.h - h)});
      return {s.w + w, s.h + h};
    }
    case Kind::frame: {
      const Size own = e.find<FrameAttribute>()->size;
      const Size s = host({own.w == Ideal ? offer.w : own.w, own.h == Ideal ? offer.h : own.h});
      return {own.w == Ideal ? s.w : own.w, own.h == Ideal ? s.h : own.h};
    }
    case Kind::limit: {
      const Limits& l = e.find<LimitAttribute>()->limits;
      const Size s =
          host({clampOffer(offer.w, l.min_w, l.ideal_w, l.max_w), clampOffer(offer.h, l.min_h, l.ideal_h, l.max_h)});
      return {limited(offer.w, s.w, l.min_w, l.max_w), limited(offer.h, s.h, l.min_h, l.max_h)};
    }
    case Kind::fixed: {
      const auto& f = *e.find<FixedAttribute>();
      return host({f.w ? Ideal : offer.w, f.h ? Ideal : offer.h});
    }
    default: return host(offer);
  }
}

Size measure(Element& e, Offer offer) {
  for (const auto& known : e.answers)
    if (known.offer == offer) return known.size;
  const Size size = answer(e, offer);
  if (e.answers.size() >= 4) e.answers.erase(e.answers.begin());
  e.answers.push_back({offer, size});
  return size;
}

void arrange(Element& e, Size size) {
  if (!e.to_arrange && e.place.w == size.w && e.place.h == size.h) return;
  e.place.w = size.w, e.place.h = size.h;
  e.to_arrange = false;
  for (auto& child : e.children)
    if (isOpen(*child)) {  // its members are placed with this one's own
      child->place = {0, 0, size.w, size.h};
      child->to_arrange = false;
    }
  if (e.kind() == Kind::geometry)
    e.tree.setChildren(e, {Later{[f = e.find<GeometryAttribute>()->make, size] { return f(size); }}});
  const auto items = members(e);
  switch (e.kind()) {
    case Kind::text: e.kept<KeptText>().block = setText(e, {size.w, size.h}); return;
    case Kind::padding: {
      const auto& p = *e.find<PaddingAttribute>();
      for (Element* child : items)
        place(*child, {p.left, p.top}, {size.w - p.left - p.right, size.h - p.top - p.bottom});
      return;
    }
    case Kind::frame:
    case Kind::limit: {
      const auto* frame = e.find<FrameAttribute>();
      for (Element* child : items) {
        const Size s = measure(*child, {size.w, size.h});
        place(*child, aligned(size, s, frame ? frame->align : e.find<LimitAttribute>()->limits.align), s);
      }
      return;
    }
    case Kind::zstack:
    case Kind::overlay:
    case Kind::background: {
      const bool stack = e.kind() == Kind::zstack;
      const Align align = stack ? stackOf(e).align : e.find<LayerAttribute>()->align;
      for (Element* child : items) {
        const Size s = !stack && child == items.front() ? size : measure(*child, {size.w, size.h});
        place(*child, aligned(size, s, align), s);
      }
      return;
    }
    default: break;
  }
  if (items.size() == 1 && e.kind() != Kind::hstack && e.kind() != Kind::vstack) {
    place(*items[0], {}, size);
    return;
  }
  const bool row = isRow(e);
  const Stack stack = stackOf(e);
  Line line = share(e, {size.w, size.h}, row, stack.gap);
  double at = 0;
  for (size_t i = 0; i < line.items.size(); ++i) {
    Size s = line.sizes[i];
    const Point p = aligned(size, s, stack.align);
    place(*line.items[i], row ? Point{at, p.y} : Point{p.x, at}, s);
    at += along(s, row) + stack.gap;
  }
}

void arrangeTree(Tree& tree) {
  arrange(tree.root(), tree.size());
  tree.surface.repaint({0, 0, tree.size().w, tree.size().h});
}

double firstBaseline(Element& e) {
  if (e.kind() == Kind::text) return setText(e, {e.place.w, e.place.h})->baseline;
  for (Element* child : members(e)) return child->place.y + firstBaseline(*child);
  return e.place.h;
}

}  // namespace view
