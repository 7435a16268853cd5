#include "view/painting.h"

#include "view/layout.h"

namespace view {

Point toCanvas(const Element& e, Point p) {
  for (const Element* x = &e; x && &x->tree == &e.tree; x = x->parent) {
    p.x += x->place.x, p.y += x->place.y;
    if (x->parent && &x->parent->tree == &e.tree) p.x -= x->parent->scrolled.x, p.y -= x->parent->scrolled.y;
  }
  return p;
}

Point fromCanvas(const Element& e, Point p) {
  const Point origin = toCanvas(e, {});
  return {p.x - origin.x, p.y - origin.y};
}

static void paint(Element& e, Canvas& canvas) {
  if (e.skipped) return;
  canvas.save();
  canvas.move(e.place.x, e.place.y);
  const Rect own{0, 0, e.place.w, e.place.h};
  for (auto a = e.node->attributes.rbegin(); a != e.node->attributes.rend(); ++a) {
    if (a->type == &attributeType<BackgroundAttribute>) {
      const auto& background = *static_cast<const BackgroundAttribute*>(a->value.get());
      canvas.fill(background.shape, own, background.fill);
    }
  }
  if (e.kind() == Kind::text && e.kept<KeptText>().block) canvas.text(*e.kept<KeptText>().block, {});
  if (e.kind() == Kind::icon) canvas.icon(e.find<IconAttribute>()->symbol, own, e.style->color);
  if (const auto* shape = e.find<ShapeAttribute>()) canvas.fill(shape->shape, own, shape->fill);
  if (e.kind() == Kind::divider) canvas.fill({}, own, ColorRole::rule);
  canvas.move(-e.scrolled.x, -e.scrolled.y);
  for (auto& child : e.children) paint(*child, canvas);
  canvas.restore();
}

void paint(Tree& tree, Canvas& canvas) { paint(tree.root(), canvas); }

}  // namespace view
