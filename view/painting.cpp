/*
 * Maps points between elements and the canvas, works out how far an element's paint reaches, and
 * draws a tree through a Canvas. moveOf gives the value of a moving attribute at this moment;
 * point mapping, bounds and painting share it, so that they agree while an animation runs.
 * Attributes lie from the innermost to the outermost: points on their way out and bounds pass them
 * forwards, painting and fromCanvas backwards. Painting goes from element through within to
 * contents and children, and keeps `dirty` in step with the canvas state to skip work.
 * Surroundings walks the tree in the same order without drawing, and paintAbove runs the same
 * painting with drawing held back until the native element is reached.
 */
#include "view/painting.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "view/animation.h"
#include "view/finger.h"
#include "view/input.h"
#include "view/layout.h"

namespace view {

// An empty rectangle adds nothing, wherever it lies, so a union can start from an empty one.
// Otherwise the result is the smallest rectangle around both: x 0 to 10 and x 30 to 40 give x 0 to
// 40.
static Rect united(const Rect& a, const Rect& b) {
  if (a.empty()) return b;
  if (b.empty()) return a;
  const double x = std::min(a.x, b.x), y = std::min(a.y, b.y);
  return {x, y, std::max(a.right(), b.right()) - x, std::max(a.bottom(), b.bottom()) - y};
}
static Rect grown(const Rect& r, double by) { return {r.x - by, r.y - by, r.w + 2 * by, r.h + 2 * by}; }
// Without a bit for an axis the middle is taken: Center of a 100 by 40 rectangle at (10, 20) is
// (60, 40), Leading alone gives (10, 40).
static Point anchorOf(const Rect& r, Align a) {
  return {r.x + r.w * (a & Leading ? 0 : a & Trailing ? 1 : 0.5), r.y + r.h * (a & Top ? 0 : a & Bottom ? 1 : 0.5)};
}

// --- Attributes that move what is painted, with their value at this moment

template <class T>
static const T* as(const Attribute& a) {
  // The address of attributeType<T> identifies the type, so the cast is made only on an exact
  // match; other attributes give null.
  return a.type == &attributeType<T> ? static_cast<const T*>(a.value.get()) : nullptr;
}
template <class T>
static size_t countBefore(const Node& node, size_t i) {
  // The animator is asked with the number of an attribute among those of its own type. With
  // offset, scale, offset, the last one at i = 2 gets 1.
  return size_t(std::count_if(node.attributes.begin(), node.attributes.begin() + long(i),
                              [](const Attribute& a) { return a.type == &attributeType<T>; }));
}

struct Move {  // first scaled and turned about the anchor, then moved
  double x = 0, y = 0, factor = 1, degrees = 0;
  Align anchor = Center;
  Point apply(Point p, Point about) const {
    // Example about (0, 0) with factor 2, 90 degrees and x = 5: (10, 0) is scaled to (20, 0),
    // turned to (0, 20) and moved to (5, 20).
    const double turn = degrees * std::numbers::pi / 180, c = std::cos(turn), s = std::sin(turn);
    const double dx = (p.x - about.x) * factor, dy = (p.y - about.y) * factor;
    return {about.x + dx * c - dy * s + x, about.y + dx * s + dy * c + y};
  }
  Point undo(Point p, Point about) const {
    const double turn = degrees * std::numbers::pi / 180, c = std::cos(turn), s = std::sin(turn);
    // The steps of apply in reverse: move back, turn back, then divide by the factor; (5, 20) from
    // the example there becomes (10, 0) again. A factor of 0 has no inverse, so a huge one stands
    // in: it avoids the division and throws points off the anchor far away.
    const double dx = p.x - x - about.x, dy = p.y - y - about.y, f = factor == 0 ? 1e9 : 1 / factor;
    return {about.x + (dx * c + dy * s) * f, about.y + (dy * c - dx * s) * f};
  }
};

// Empty for an attribute that moves nothing, which callers use as the test. Numbers come from the
// animator and may lie between two values; the anchor is taken from the attribute as it is.
static std::optional<Move> moveOf(const Element& e, size_t i) {
  const Attribute& a = e.node->attributes[i];
  const Animator& animator = e.tree.animator();
  if (const auto* offset = as<OffsetAttribute>(a)) {
    const OffsetAttribute now = animator.offset(e, *offset, countBefore<OffsetAttribute>(*e.node, i));
    return Move{.x = now.x, .y = now.y};
  }
  if (const auto* scale = as<ScaleAttribute>(a))
    return Move{.factor = animator.scale(e, *scale, countBefore<ScaleAttribute>(*e.node, i)), .anchor = scale->anchor};
  if (const auto* turn = as<RotationAttribute>(a))
    return Move{.degrees = animator.degrees(e, *turn, countBefore<RotationAttribute>(*e.node, i)),
                .anchor = turn->anchor};
  return {};
}

Point outward(const Element& e, Point p) {
  // Anchors are taken on the unmoved place at (0, 0), because the point is still in the element's
  // own coordinates here. The place within the parent is added only after the last attribute.
  const Rect own{0, 0, e.place.w, e.place.h};
  for (size_t i = 0; i < e.node->attributes.size(); ++i)
    if (const auto move = moveOf(e, i)) p = move->apply(p, anchorOf(own, move->anchor));
  return {p.x + e.place.x, p.y + e.place.y};
}

Point inward(const Element& e, Point p) {
  const Rect own{0, 0, e.place.w, e.place.h};
  p.x -= e.place.x, p.y -= e.place.y;
  // Exactly outward backwards: first the place, then the attributes from the last to the first. A
  // change to the order in one of the two must be made in the other, or hits and painting part.
  for (size_t i = e.node->attributes.size(); i-- > 0;)
    if (const auto move = moveOf(e, i)) p = move->undo(p, anchorOf(own, move->anchor));
  return p;
}

// The parent, but only within the same tree. An element whose parent belongs to another tree
// counts as a root, so walks upwards end at the canvas of its own tree.
static const Element* above(const Element& e) { return e.parent && &e.parent->tree == &e.tree ? e.parent : nullptr; }

Point toCanvas(const Element& e, Point p) {
  for (const Element* x = &e; x; x = above(*x)) {
    p = outward(*x, p);
    // Children are placed in the content of the parent, so what is scrolled away is taken off: a
    // row at y = 500 in a list scrolled by 450 shows at 50.
    if (const Element* parent = above(*x)) p.x -= parent->scrolled.x, p.y -= parent->scrolled.y;
  }
  return p;
}

Point fromCanvas(const Element& e, Point p) {
  if (const Element* parent = above(e)) {
    // The outermost element has to be undone first, therefore the recursion comes before this
    // element's own step.
    p = fromCanvas(*parent, p);
    p.x += parent->scrolled.x, p.y += parent->scrolled.y;
  }
  return inward(e, p);
}

// --- What an element shows

// The outline that shadows and the focus ring follow: that of the look within attribute `upTo`.
static Shape shapeOf(const Element& e, size_t upTo) {
  // Searched from the outside inwards, so the outermost look below `upTo` wins. A shadow passes
  // its own index and thus ignores looks that lie around it.
  for (size_t i = upTo; i-- > 0;) {
    const Attribute& a = e.node->attributes[i];
    if (const auto* clip = as<ClipAttribute>(a)) return clip->shape;
    if (const auto* background = as<BackgroundAttribute>(a)) return background->shape;
    if (const auto* glass = as<GlassAttribute>(a)) return glass->shape;
    if (const auto* border = as<BorderAttribute>(a)) return border->shape;
  }
  if (const auto* shape = e.find<ShapeAttribute>()) return shape->shape;
  if (e.children.size() != 1) return {};
  const Element& only = *e.children.front();
  // A wrapper without a look takes the outline of its only child, if that has the same size to
  // within one unit. Otherwise a ring around the wrapper would not fit what is seen.
  const bool fills = std::abs(only.place.w - e.place.w) < 1 && std::abs(only.place.h - e.place.h) < 1;
  return fills ? shapeOf(only, only.node->attributes.size()) : Shape{};
}

static constexpr double ring_gap = 2, ring_width = 2;

static bool isScroll(const Element& e) { return e.kind() == Kind::scroll; }

// What begins where a scroll or the window does would have its ring cut there.
static bool hasRoomAround(const Element& e) {
  const Point at = toCanvas(e, {});
  bool scrolls = false;
  for (const Element* x = above(e); x; x = above(*x)) {
    if (!isScroll(*x)) continue;
    scrolls = true;
    const Point begin = toCanvas(*x, {});
    // Adding back what is scrolled gives the distance from the beginning of the content, not from
    // the visible edge. At 3 the ring, which needs 2 + 2 = 4, would be cut even when scrolled
    // fully back.
    if (std::min(at.x - begin.x + x->scrolled.x, at.y - begin.y + x->scrolled.y) < ring_gap + ring_width) return false;
  }
  // Within scrolls that all leave room the window is not asked, as the position there changes with
  // scrolling.
  return scrolls || std::min(at.x, at.y) >= ring_gap + ring_width;
}

static Rect moved(const Rect& r, const Move& move, Point about) {
  // A mere offset keeps its exact size; the corners are needed only for scales and turns.
  if (move.factor == 1 && move.degrees == 0) return {r.x + move.x, r.y + move.y, r.w, r.h};
  Rect out;
  for (const Point corner : {Point{r.x, r.y}, {r.right(), r.y}, {r.x, r.bottom()}, {r.right(), r.bottom()}}) {
    const Point p = move.apply(corner, about);
    // The box around the four moved corners: 100 by 20 turned by 90 degrees becomes 20 by 100.
    // Corners get a tiny size because united would drop an empty rectangle.
    out = out == Rect{} ? Rect{p.x, p.y, 1e-9, 1e-9} : united(out, {p.x, p.y, 1e-9, 1e-9});
  }
  return out;
}

Rect textPlace(const Element& e, const Rect& own) {
  const auto& block = const_cast<Element&>(e).kept<KeptText>().block;
  if (!block) return own;
  // Negative when the block is wider than its place: 50 of room for a block of 70 gives -20, so a
  // centred text starts 10 before the place and ends 10 after it.
  const double rest = own.w - block->size.w;
  return {own.x + (e.style->align == Center     ? rest / 2
                   : e.style->align == Trailing ? rest
                                                : 0),
          own.y, block->size.w, block->size.h};
}

// In the coordinates that the parent places it in; `upTo`: only what lies within that attribute.
static Rect reach(const Element& e);
static Rect reach(const Element& e, size_t upTo) {
  if (e.skipped) return {};
  const Rect own{0, 0, e.place.w, e.place.h};
  Rect all = e.kind() == Kind::text ? united(own, textPlace(e, own)) : own;
  // What a scroll contains is cut at its own edges, so its children cannot widen the result.
  if (!isScroll(e))
    for (const auto& child : e.children) {
      Rect r = reach(*child);
      r.x -= e.scrolled.x, r.y -= e.scrolled.y;
      all = united(all, r);
    }
  if (const auto* shape = e.find<ShapeAttribute>(); shape && shape->stroke)
    all = united(all, grown(own, shape->stroke->width));
  // From the innermost outwards, since order counts: a clip cuts what has gathered so far, but not
  // a shadow that a later attribute adds. The margins for shadow, border and blur must cover at
  // least what within draws, or changed pixels would be left out.
  for (size_t i = 0; i < upTo; ++i) {
    const Attribute& a = e.node->attributes[i];
    if (const auto* shadow = as<ShadowAttribute>(a)) {
      Rect soft = grown(own, shadow->shadow.radius * 1.5 + 2);
      soft.x += shadow->shadow.x, soft.y += shadow->shadow.y;
      all = united(all, soft);
    } else if (const auto* border = as<BorderAttribute>(a)) {
      all = united(all, grown(own, border->outset + 1));
    } else if (const auto* blur = as<BlurAttribute>(a)) {
      all = grown(all, blur->radius * 1.5 + 1);
    } else if (as<ClipAttribute>(a)) {
      all = common(all, own);
    } else if (const auto move = moveOf(e, i)) {
      all = moved(all, *move, anchorOf(own, move->anchor));
    }
  }
  // Room for the ring is reserved on whatever may take the focus, not only while it is shown, so
  // the place stays the same when the focus comes or goes.
  if (e.find<PressAttribute>() || e.find<FocusAttribute>() || e.find<AdjustAttribute>() || hasLiveRuns(e) ||
      e.tree.input().focused() == &e)
    all = united(all, grown(own, ring_gap + ring_width));
  all.x += e.place.x, all.y += e.place.y;
  return all;
}

// With all attributes, and moved by what the view passes through as it comes or goes.
static Rect reach(const Element& e) {
  const Rect all = reach(e, e.node->attributes.size());
  const auto passing = all.empty() ? std::nullopt : e.tree.animator().passing(e);
  if (!passing) return all;
  // The result is already in the parent's coordinates, so the anchor is the centre of e.place and
  // not of a rectangle at (0, 0).
  return moved(all, {.x = passing->x, .y = passing->y, .factor = passing->scale}, anchorOf(e.place, Center));
}

// From the coordinates that the parent places an element in to the canvas, cut on the way.
static Rect onCanvas(const Element& e, Rect r) {
  for (const Element* x = above(e); x && !r.empty(); x = above(*x)) {
    r.x -= x->scrolled.x, r.y -= x->scrolled.y;
    const Rect own{0, 0, x->place.w, x->place.h};
    // A scroll cuts its children before its own attributes apply, as these lie around it. Clips
    // further out then cut what has been moved so far.
    if (isScroll(*x)) r = common(r, own);
    for (size_t i = 0; i < x->node->attributes.size(); ++i)
      if (as<ClipAttribute>(x->node->attributes[i]))
        r = common(r, own);
      else if (const auto move = moveOf(*x, i))
        r = moved(r, *move, anchorOf(own, move->anchor));
    r.x += x->place.x, r.y += x->place.y;
  }
  return r;
}

Rect paintedPlace(const Element& e) {
  // Skipping an element hides all below it, so the ancestors are asked too; reach looks only at
  // the element and downwards.
  for (const Element* x = &e; x; x = above(*x))
    if (x->skipped) return {};
  return onCanvas(e, reach(e));
}

// --- Painting

struct Painting {
  Canvas& canvas;
  Rect dirty;                      // in the coordinates of the moment
  const Element* after = nullptr;  // from here on `passed` is true
  // Written only when contents comes to `after`, so the two must be set together. With both null,
  // as in paint, it is never touched.
  bool* passed = nullptr;

  template <class F>
  void saved(const F& f) {
    // Transforms and clips change what `dirty` means, so it has to go back together with the
    // canvas state. Otherwise the next sibling would be tested against the wrong area.
    const Rect before = dirty;
    canvas.save();
    f();
    canvas.restore();
    dirty = before;
  }

  void element(Element& e, Point origin) {
    if (e.skipped) return;
    const Rect own{origin.x + e.place.x, origin.y + e.place.y, e.place.w, e.place.h};
    const auto passing = e.tree.animator().passing(e);
    if (!passing) return attributes(e, own);
    saved([&] {
      canvas.move(passing->x, passing->y);
      if (passing->scale != 1) canvas.scale(passing->scale, anchorOf(own, Center));
      dirty = canvas.dirty();
      // Fading goes through a layer so that the view fades as a whole; parts that overlap would
      // otherwise show through each other. The layer has to hold all that sticks out, hence reach
      // and not `own`.
      if (passing->opacity < 1) {
        Rect all = reach(e, e.node->attributes.size());
        all.x += origin.x, all.y += origin.y;
        canvas.beginLayer(all, passing->opacity, 0, nullptr);
        dirty = canvas.dirty();
      }
      attributes(e, own);
      if (passing->opacity < 1) canvas.endLayer();
    });
  }

  void attributes(Element& e, const Rect& own) {
    // within takes `own` by value and closes every clip and layer it opens, so the ring is drawn
    // after it, on top and untouched by the element's own clips or opacity.
    within(e, e.node->attributes.size(), own);
    if (const Input& input = e.tree.input(); input.focused() == &e && input.showsFocus())
      ring(e, own, input.focusedRun());
  }

  void ring(Element& e, const Rect& own, int run) {  // around the focus: an element, or a link within a text
    if (e.kind() == Kind::field || e.kind() == Kind::native) return;
    if (e.kind() == Kind::scroll) return;  // a list shows it on one of its rows
    Shape shape = shapeOf(e, e.node->attributes.size());
    if (shape.kind == Shape::rectangle) shape = rounded(4);
    // With room, the line covers 2 to 4 outside the edge; without, a gap of -2 puts it 0 to 2
    // inside.
    const double gap = hasRoomAround(e) ? ring_gap : -ring_width;
    if (shape.kind == Shape::rounded) shape.radius += std::max(0.0, gap);
    const auto draw = [&](const Rect& r) {
      canvas.stroke(shape, grown(r, gap + ring_width / 2), e.style->tint, {.width = ring_width});
    };
    const auto block = e.kind() == Kind::text ? e.kept<KeptText>().block : nullptr;
    if (!block || run < 0) return draw(own);
    const auto [from, to] = e.tree.input().runs().runBytes(e, size_t(run));
    const Rect at = textPlace(e, own);
    // A link that wraps gets a ring on each line it touches, as one box around all would enclose
    // other words.
    for (const Rect& line : block->areas(from, to)) draw({at.x + line.x, at.y + line.y, line.w, line.h});
  }

  // Attributes from the outermost inwards, then the contents.
  void within(Element& e, size_t i, Rect own) {
    // An attribute that only paints or offsets lets the loop go on. One that has to wrap what lies
    // inside calls within again for the attributes below `i` and returns, so the contents are
    // painted once.
    while (i-- > 0) {
      const Attribute& a = e.node->attributes[i];
      if (!(a.type->effect & Paints) || a.type == &attributeType<StyleAttribute>) continue;
      if (const auto* background = as<BackgroundAttribute>(a)) {
        if (own.touches(dirty)) canvas.fill(background->shape, own, background->fill);
      } else if (const auto* shadow = as<ShadowAttribute>(a)) {
        const Shadow& s = shadow->shadow;
        if (e.kind() != Kind::text &&
            grown(own, s.radius * 1.5 + 2 + std::max(std::abs(s.x), std::abs(s.y))).touches(dirty))
          canvas.shadow(shapeOf(e, i), own, s);
      } else if (const auto* glass = as<GlassAttribute>(a)) {
        if (own.touches(dirty)) canvas.glass(glass->shape, own);
      } else if (const auto* border = as<BorderAttribute>(a)) {
        // The contents come first, so that the border lies over them.
        within(e, i, own);
        if (!grown(own, border->outset + 1).touches(dirty)) return;
        Shape shape = border->shape;
        // A stroke is centred on its path. Width 2 and outset 0 give an inset of 1, so the path
        // shrinks by 1 and a radius of 8 becomes 7, and the outer side of the line meets the edge
        // of the place.
        const double inset = border->stroke.width / 2 - border->outset;
        if (shape.kind == Shape::rounded) shape.radius = std::max(0.0, shape.radius - inset);
        canvas.stroke(shape, grown(own, -inset), border->fill, border->stroke);
        return;
      } else if (as<ClipAttribute>(a)) {
        if (!own.touches(dirty)) return;
        saved([&] {
          canvas.clip(as<ClipAttribute>(a)->shape, own);
          dirty = canvas.dirty();
          within(e, i, own);
        });
        return;
      } else if (as<InkAttribute>(a)) {
        saved([&] {
          canvas.ink();
          within(e, i, own);
        });
        return;
      } else if (const auto* opacity = as<OpacityAttribute>(a)) {
        const double now = e.tree.animator().opacity(e, *opacity, countBefore<OpacityAttribute>(*e.node, i));
        // At full opacity the loop simply goes on, which saves a layer.
        if (now < 1) return layer(e, i, own, now, 0, nullptr);
      } else if (const auto* blur = as<BlurAttribute>(a)) {
        if (blur->radius > 0) return layer(e, i, own, 1, blur->radius, nullptr);
      } else if (const auto* mask = as<MaskAttribute>(a)) {
        return layer(e, i, own, 1, 0, &mask->gradient);
      } else if (const auto move = moveOf(e, i)) {
        // An offset only shifts the rectangle and needs no canvas state. Scales and turns change
        // the canvas itself, about an anchor on the place as shifted so far.
        own.x += move->x, own.y += move->y;
        if (move->factor == 1 && move->degrees == 0) continue;
        saved([&] {
          const Point about = anchorOf(own, move->anchor);
          if (move->factor != 1) canvas.scale(move->factor, about);
          if (move->degrees != 0) canvas.rotate(move->degrees, about);
          dirty = canvas.dirty();
          within(e, i, own);
        });
        return;
      }
    }
    contents(e, own);
  }

  void layer(Element& e, size_t i, const Rect& own, double opacity, double blur, const Gradient* mask) {
    // Nothing inside is visited either when it is fully transparent.
    if (opacity <= 0) return;
    Rect all = own;
    // A mask's layer is the element's place, so that the gradient spans just that. Other layers
    // take all that lies within the attribute; reach starts from e.place, so the difference to
    // `own` is added: place 10, own 110 and reach 6 give 106.
    if (!mask) {
      all = reach(e, i);
      all.x += own.x - e.place.x, all.y += own.y - e.place.y;
    }
    if (!grown(all, blur * 1.5).touches(dirty)) return;
    // Not through saved, so `dirty` is put back by hand; inside the layer it follows the layer's
    // own canvas state.
    const Rect before = dirty;
    canvas.beginLayer(all, opacity, blur, mask);
    dirty = canvas.dirty();
    within(e, i, own);
    canvas.endLayer();
    dirty = before;
  }

  void contents(Element& e, const Rect& own) {
    // Set before the tests against `dirty`, so it also happens when the element itself has nothing
    // to draw.
    if (&e == after) *passed = true;
    if ((e.kind() == Kind::text ? textPlace(e, own) : own).touches(dirty)) leaf(e, own);
    if (isScroll(e)) {
      // Only a scroll may leave out its children here, because it cuts them. Elsewhere a child may
      // stick out of a parent that lies outside `dirty`.
      if (!own.touches(dirty)) return;
      saved([&] {
        canvas.clip({}, own);
        dirty = canvas.dirty();
        children(e, own);
        // After the children but within the clip, so the bars lie over the content. The thumb is
        // drawn 3 narrower on each side: a width of 12 shows as 6.
        for (const Axis axis : {Axis::horizontal, Axis::vertical}) {
          const ScrollBar bar = scrollBar(e, axis);
          if (bar.track.empty() || !e.tree.input().showsBars(e)) continue;
          const Rect& t = bar.thumb;
          canvas.fill(capsule(), {own.x + t.x + 3, own.y + t.y + 3, t.w - 6, t.h - 6},
                      Color(ColorRole::inkTertiary).opacity(0.5));
        }
      });
    } else {
      children(e, own);
    }
  }

  void children(Element& e, const Rect& own) {
    const Point origin{own.x - e.scrolled.x, own.y - e.scrolled.y};
    if (e.kind() == Kind::background) {  // the second child lies below the host
      for (auto child = e.children.rbegin(); child != e.children.rend(); ++child) element(**child, origin);
    } else {
      for (auto& child : e.children) element(*child, origin);
    }
    // Views on their way out are no longer among the children but are painted until the animator
    // lets them go, above the others.
    for (Element* leaving : e.tree.animator().leaving(e)) element(*leaving, origin);
  }

  void leaf(Element& e, const Rect& own) {
    static constexpr Color veil = Color(ColorRole::inkTertiary).opacity(0.25);
    switch (e.kind()) {
      case Kind::text: {
        const auto& block = e.kept<KeptText>().block;
        if (!block) return;
        const Rect at = textPlace(e, own);
        // The selection is filled before the text, so the letters stay on top of it.
        if (const auto selected = e.tree.input().selection(e))
          for (const Rect& line : block->areas(selected->first, selected->second))
            canvas.fill({}, {at.x + line.x, at.y + line.y, line.w, line.h}, e.style->tint.opacity(0.25));
        if (!e.style->redacted) return canvas.text(*block, {at.x, at.y});
        // With a 64-bit size_t the end is 2^31 - 1, which stands for the whole text. Each line
        // becomes a bar over its middle: at a height of 20 it runs from 4 to 16.
        for (const Rect& line : block->areas(0, size_t(-1) >> 33))
          canvas.fill(rounded(3), {at.x + line.x, at.y + line.y + line.h * 0.2, line.w, line.h * 0.6}, veil);
        return;
      }
      case Kind::icon: return canvas.icon(e.find<IconAttribute>()->symbol, own, e.style->color);
      case Kind::image: {
        const auto& picture = e.find<ImageAttribute>()->picture;
        return canvas.fill({}, own, e.style->redacted ? Fill(veil) : Fill(picture));
      }
      case Kind::shape: {
        const auto& shape = *e.find<ShapeAttribute>();
        return shape.stroke ? canvas.stroke(shape.shape, own, shape.fill, *shape.stroke)
                            : canvas.fill(shape.shape, own, shape.fill);
      }
      case Kind::divider: return canvas.fill({}, own, ColorRole::rule);
      default: return;
    }
  }
};

void paint(Tree& tree, Canvas& canvas) {
  Painting painting{canvas, canvas.dirty()};
  // The finger comes after the whole tree and so lies on top of it.
  painting.element(tree.root(), {});
  tree.input().finger().paint(canvas);
}

// --- Moving pixels

// Follows what is painted in an area, up to an element and after it.
struct Surroundings {
  static constexpr double widest_edge = 16;
  const Element& middle;
  Rect area;
  bool moves = true;    // or only hides what should lie above it
  bool uniform = true;  // one colour behind it
  // `reached` splits the walk: before it, things lie behind the middle and count for `uniform`;
  // after it, they lie above and are collected. `possible` never becomes true again once it is
  // false.
  bool reached = false, possible = true;
  std::vector<Rect> above{};

  void fill(const Shape& shape, const Rect& r, const Fill& fill) {
    const bool clear = !fill.gradient && !fill.picture && fill.color.alpha == 0;
    if (clear || !r.touches(area)) return;
    const bool plain = !fill.gradient && !fill.picture, cornered = shape.kind <= Shape::rounded;
    // Only a plain colour over the whole area keeps it uniform; a fill that covers part of it
    // leaves an edge that would show when pixels move.
    if (common(r, area) != area || !plain || !cornered) {
      uniform = false;
      return;
    }
    // Behind rounded corners something else shows, so these squares are painted again. A radius of
    // 12 on 200 by 100 at (0, 0) gives squares of 12 at (0, 0), (188, 0), (0, 88) and (188, 88).
    if (shape.kind == Shape::rounded)
      for (const Point p : {Point{r.x, r.y},
                            {r.right() - shape.radius, r.y},
                            {r.x, r.bottom() - shape.radius},
                            {r.right() - shape.radius, r.bottom() - shape.radius}})
        stands({p.x, p.y, shape.radius, shape.radius});
    // An opaque fill over all hides what was behind, so earlier findings no longer matter. A
    // translucent one leaves the answer as it was.
    if (theme().resolve(fill.color).alpha >= 1) uniform = true;
  }

  // What is really painted: a toast in the corner of a layer that fills the window.
  void collect(Element& e) {
    if (e.skipped) return;
    const auto clear = [](const Fill& f) { return !f.gradient && !f.picture && f.color.alpha <= 0; };
    // Containers and spacers show nothing by themselves; a shape counts only if its fill is not
    // clear.
    bool paints =
        e.children.empty() && e.kind() != Kind::spacer && e.kind() != Kind::composed && e.kind() != Kind::group;
    if (const auto* shape = e.find<ShapeAttribute>()) paints = !clear(shape->fill);
    for (const Attribute& a : e.node->attributes) {
      if (const auto* background = as<BackgroundAttribute>(a)) paints |= !clear(background->fill);
      paints |= as<BorderAttribute>(a) || as<ShadowAttribute>(a) || as<GlassAttribute>(a) || as<BlurAttribute>(a);
    }
    // paintedPlace includes the children, so there is no need to go on below something that
    // paints. Only containers without a look are searched further.
    if (paints) return stands(paintedPlace(e));
    for (auto& child : e.children) collect(*child);
  }

  void stands(const Rect& r) {
    if (r.touches(area)) above.push_back(common(r, area));
  }

  // `origin`: where the element is placed from, on the canvas.
  void visit(Element& e, Point origin) {
    if (e.skipped) return;
    // True for the middle and its ancestors. These must be walked through even where their place
    // says little, while whatever lies beside them may be left out or collected whole.
    const bool around = holds(e);
    if (!around) {
      if (!paintedPlace(e).touches(area)) return;
      if (reached) return collect(e);
    }
    Rect own{origin.x + e.place.x, origin.y + e.place.y, e.place.w, e.place.h};
    double edge = 0;
    // In the order of within, so that `own` is shifted as in painting and later fills cover
    // earlier ones.
    for (size_t i = e.node->attributes.size(); i-- > 0;) {
      const Attribute& a = e.node->attributes[i];
      if (const auto* background = as<BackgroundAttribute>(a)) {
        fill(background->shape, own, background->fill);
      } else if (as<ShadowAttribute>(a) || as<GlassAttribute>(a)) {
        if (common(own, area) != area) uniform = false;
      } else if (const auto* border = as<BorderAttribute>(a)) {
        // When pixels move, a border makes the whole broad strip stand still, which also takes in
        // rounded corners. For covers only the width of the line counts.
        edge = std::max(edge, moves ? widest_edge : border->stroke.width);
      } else if (const auto* clip = as<ClipAttribute>(a)) {
        if (moves && clip->shape.kind != Shape::rectangle) edge = widest_edge;
      } else if (as<BlurAttribute>(a) || as<MaskAttribute>(a)) {
        possible = false;
      } else if (const auto* opacity = as<OpacityAttribute>(a)) {
        // Opacity on an ancestor blends the area with what lies behind it, so pixels cannot be
        // moved at all. Beside the path to the middle it only spoils the single colour.
        possible &= !around || e.tree.animator().opacity(e, *opacity, countBefore<OpacityAttribute>(*e.node, i)) >= 1;
        uniform &= around;
      } else if (const auto move = moveOf(e, i)) {
        own.x += move->x, own.y += move->y;
        if (move->factor != 1 || move->degrees != 0) possible &= !around, uniform = false;
      }
    }
    // The middle's children are not visited, as they are the content that moves. Its scroll bars
    // stand still above it, so their tracks are added.
    if (&e == &middle) {
      reached = true;
      for (const Axis axis : {Axis::horizontal, Axis::vertical})
        if (const Rect bar = isScroll(e) ? scrollBar(e, axis).track : Rect{}; !bar.empty())
          stands({own.x + bar.x, own.y + bar.y, bar.w, bar.h});
    } else {
      if (e.kind() == Kind::shape && !e.find<ShapeAttribute>()->stroke)
        fill(e.find<ShapeAttribute>()->shape, own, e.find<ShapeAttribute>()->fill);
      else if (e.children.empty() && e.kind() != Kind::spacer && !around)
        uniform = false;
      const Point inside{own.x - e.scrolled.x, own.y - e.scrolled.y};
      if (e.kind() == Kind::background)
        for (auto child = e.children.rbegin(); child != e.children.rend(); ++child) visit(**child, inside);
      else
        for (auto& child : e.children) visit(*child, inside);
      for (Element* leaving : e.tree.animator().leaving(e)) visit(*leaving, inside);
    }
    if (around && edge > 0) {  // corners and borders stand still
      // For a place of 300 by 200 and an edge of 16 these are two strips of 300 by 16 and two of
      // 16 by 200. They overlap in the corners, which only means that those are listed twice.
      for (const Rect& r : {Rect{own.x, own.y, own.w, edge},
                            {own.x, own.bottom() - edge, own.w, edge},
                            {own.x, own.y, edge, own.h},
                            {own.right() - edge, own.y, edge, own.h}})
        stands(r);
    }
  }

  bool holds(const Element& e) const {
    // The namespace is needed because the member `above` hides the function of that name.
    for (const Element* x = &middle; x; x = view::above(*x))
      if (x == &e) return true;
    return false;
  }
};

static Element* scrollAt(Element& e, const Rect& area) {
  if (e.skipped) return nullptr;
  // The area must equal the visible place exactly. Where an outer and an inner scroll share it,
  // the outer one is found first.
  if (isScroll(e) && e.tree.input().seenPlace(e) == area) return &e;
  for (auto& child : e.children)
    if (Element* found = scrollAt(*child, area)) return found;
  return nullptr;
}

std::optional<std::vector<Rect>> standsAbove(Tree& tree, const Rect& area) {
  const Element* scroll = scrollAt(tree.root(), area);
  if (!scroll) return {};
  Surroundings around{*scroll, area};
  around.visit(tree.root(), {});
  // No value forbids moving the pixels; an empty list allows it with nothing to paint again, so
  // callers must tell the two apart.
  if (!around.possible || !around.uniform || !around.reached) return {};
  return std::move(around.above);
}

// --- Above native widgets

std::vector<Rect> coversOf(const Element& native) {
  // With `moves` false, and without asking `uniform` or `possible`: covers are wanted whatever
  // lies behind. A native widget that is not visible has none.
  Surroundings around{native, native.tree.input().seenPlace(native), false};
  if (!around.area.empty()) around.visit(native.tree.root(), {});
  return std::move(around.above);
}

// Lets nothing through until it is opened.
class LateCanvas final : public Canvas {
 public:
  explicit LateCanvas(Canvas& canvas) : to_(canvas) {}
  bool open = false;

  // State calls pass even while closed. The transforms, clips and layers around the native element
  // are thus in place once it opens, and each save still meets its restore; only calls that draw
  // are held back.
  Rect dirty() const override { return to_.dirty(); }
  void save() override { to_.save(); }
  void restore() override { to_.restore(); }
  void move(double x, double y) override { to_.move(x, y); }
  void scale(double factor, Point about) override { to_.scale(factor, about); }
  void rotate(double degrees, Point about) override { to_.rotate(degrees, about); }
  void clip(const Shape& s, const Rect& r) override { to_.clip(s, r); }
  void ink() override { to_.ink(); }
  void beginLayer(const Rect& r, double opacity, double blur, const Gradient* mask) override {
    to_.beginLayer(r, opacity, blur, mask);
  }
  void endLayer() override { to_.endLayer(); }
  void fill(const Shape& s, const Rect& r, const Fill& f) override {
    if (open) to_.fill(s, r, f);
  }
  void stroke(const Shape& s, const Rect& r, const Fill& f, const Stroke& stroke) override {
    if (open) to_.stroke(s, r, f, stroke);
  }
  void shadow(const Shape& s, const Rect& r, const Shadow& shadow) override {
    if (open) to_.shadow(s, r, shadow);
  }
  void glass(const Shape& s, const Rect& r) override {
    if (open) to_.glass(s, r);
  }
  void text(const TextBlock& block, Point at) override {
    if (open) to_.text(block, at);
  }
  void icon(const std::string& symbol, const Rect& r, Color color) override {
    if (open) to_.icon(symbol, r, color);
  }

 private:
  Canvas& to_;
};

void paintAbove(const Element& native, Canvas& canvas) {
  LateCanvas late(canvas);
  // The walk covers the whole tree, and `late.open` is set through the pointer when contents
  // reaches the native element. Whatever is drawn after that in painting order lies above it.
  Painting painting{late, canvas.dirty(), &native, &late.open};
  painting.element(native.tree.root(), {});
}

}  // namespace view
