// The mouse: what lies under it, clicks, hovering, tooltips, dragging and dropping, the wheel.
#include "view/input.h"

#include <algorithm>
#include <cmath>

#include "view/finger.h"
#include "view/layout.h"
#include "view/painting.h"
#include "view/present.h"
#include "view/semantics.h"
#include "view/theme.h"
#include "view/touch.h"

namespace view {

// Turns mouse, wheel and drop events into calls on the handlers of the elements under them. Most
// questions start at uppermost(), which searches the tree from front to back, and then climb with
// above() to an element that serves. A press fills held_; moves and the release are read against
// it until it is cleared, and ordinary hovering waits meanwhile. Handlers may change the tree, so
// shared state is usually updated before they run. After a layout, turned() brings places, focus
// and hovering up to date, and gone() removes what points to a vanished element.
static constexpr double drag_starts = 5, tooltip_after = 0.6, edge = 28, roll_every = 0.03;
// The first wait is the longer one, so a short click ends before anything repeats. A button held
// for 1 s is pressed at 0.4, 0.46 and so on, about 11 times.
static constexpr double repeats_after = 0.4, repeats_every = 0.06;

Input::Input(Tree& tree) : tree_(tree), finger_(std::make_unique<Finger>(tree)) {}
Input::~Input() = default;

// The Scope must stand before enabled is read: the answer is then the one that holds at e, not at
// the caller's place.
bool Input::isEnabled(const Element& e) const {
  Tree::Scope scope(e);
  return enabled;
}

// --- Where things are

Rect Input::canvasPlace(const Element& e) const {
  // All four corners are needed, since any of them can be outermost once an element is turned. 100
  // x 20 turned by a quarter gives an upright box of 20 x 100.
  const Point corners[] = {toCanvas(e, {}), toCanvas(e, {e.place.w, 0}), toCanvas(e, {0, e.place.h}),
                           toCanvas(e, {e.place.w, e.place.h})};
  const auto [left, right] = std::minmax({corners[0].x, corners[1].x, corners[2].x, corners[3].x});
  const auto [top, bottom] = std::minmax({corners[0].y, corners[1].y, corners[2].y, corners[3].y});
  // Where nothing scales or turns it, exactly its own size.
  const bool same = std::abs(right - left - e.place.w) + std::abs(bottom - top - e.place.h) < 1e-6;
  // Subtracting mapped corners can lose the last digits of a size, and tellPlaces() compares
  // rectangles exactly.
  return same ? Rect{left, top, e.place.w, e.place.h} : Rect{left, top, right - left, bottom - top};
}

static bool clips(const Element& e) { return e.kind() == Kind::scroll || e.find<ClipAttribute>(); }

// Cuts the element's box by the box of each clipping ancestor. A rounded clip counts with its full
// rectangle here, and one skipped element on the way up makes the result empty.
Rect Input::seenPlace(const Element& e) const {
  Rect seen = canvasPlace(e);
  for (const Element* x = &e; x; x = x->above()) {
    if (x->skipped) return {};
    if (x != &e && clips(*x)) seen = common(seen, canvasPlace(*x));
  }
  return seen;
}

// Measures from the centre of the nearest corner's arc. On 100 x 40 with radius 10, the point (2,
// 2) gives dx = dy = 8, a distance of 11.3 and so outside; (5, 5) gives 7.1 and is inside.
static bool contains(const Shape& shape, Size s, Point p) {
  if (!Rect{0, 0, s.w, s.h}.contains(p)) return false;
  const double least = std::min(s.w, s.h) / 2;
  if (shape.kind == Shape::circle) return std::hypot(p.x - s.w / 2, p.y - s.h / 2) <= least;
  if (shape.kind != Shape::rounded && shape.kind != Shape::capsule) return true;
  // A radius above half the shorter side would make the arcs overlap, so it is cut to that.
  const double r = shape.kind == Shape::capsule ? least : std::min(shape.radius, least);
  // The quarter in which p lies picks the corner to ask about; a corner that isn't rounded keeps
  // its full square.
  const bool round = shape.kind == Shape::capsule || (shape.corners & (p.y < s.h / 2 ? Top : Bottom) &&
                                                      shape.corners & (p.x < s.w / 2 ? Leading : Trailing));
  // Both are 0 away from the corner squares, so points along the straight sides pass.
  const double dx = std::max({r - p.x, p.x - (s.w - r), 0.0}), dy = std::max({r - p.y, p.y - (s.h - r), 0.0});
  return !round || std::hypot(dx, dy) <= r;
}

// A gradient or picture counts even when the plain colour is fully transparent.
static bool visible(const Fill& fill) { return fill.gradient || fill.picture || fill.color.alpha > 0; }

// Hides what lies behind from the mouse.
static bool solid(const Element& e, Point p) {
  const Size size{e.place.w, e.place.h};
  bool found = false;
  e.node->each<BackgroundAttribute>(
      [&](const BackgroundAttribute& a) { found |= visible(a.fill) && contains(a.shape, size, p); });
  e.node->each<GlassAttribute>([&](const GlassAttribute& a) { found |= contains(a.shape, size, p); });
  if (found) return true;
  // The first four kinds hide what is behind them over their whole box, painted or not. A shape
  // hides it only where it is filled, so an outline lets the mouse through, even on its line.
  switch (e.kind()) {
    case Kind::image:
    case Kind::field:
    case Kind::native:
    case Kind::scroll: return true;
    case Kind::shape: {
      const auto& shape = *e.find<ShapeAttribute>();
      return !shape.stroke && visible(shape.fill) && contains(shape.shape, size, p);
    }
    default: return false;
  }
}

bool hasLiveRuns(const Element& e) {
  const auto* text = e.find<TextAttribute>();
  return text && std::any_of(text->runs.begin(), text->runs.end(),
                             [](const Run& run) { return run.action || run.masked || !run.link.empty(); });
}
static bool canSelect(const Element& e) { return e.kind() == Kind::text && e.style->selectable; }

using Serves = bool (*)(const Element&);
// An element that may or may not be focusable counts only when it says yes; an unset value is
// taken as no.
static bool takesClicks(const Element& e) {
  const auto* focus = e.find<FocusAttribute>();
  return e.find<PressAttribute>() || e.find<TapAttribute>() || e.find<PointerAttribute>() || e.find<DragAttribute>() ||
         (focus && focus->focusable.value_or(false)) || canSelect(e) || hasLiveRuns(e);
}
// Pressable elements belong here even without a hover handler, because hover() gives a button
// without text its name as a tooltip.
static bool takesHovering(const Element& e) {
  return e.find<HoverAttribute>() || e.find<TooltipAttribute>() || e.find<PressAttribute>() ||
         e.find<PointerAttribute>() || e.find<CursorAttribute>() || hasLiveRuns(e);
}
static bool takesDrops(const Element& e) { return e.find<DropAttribute>(); }
// Selectable text counts without a menu of its own, as contextMenu() can offer Copy there.
static bool hasContextMenu(const Element& e) {
  bool found = canSelect(e);
  e.node->each<MenuAttribute>([&](const MenuAttribute& a) { found |= a.context; });
  return found;
}

// The uppermost element at a place that serves, or that hides what lies behind. Follows the way that painting takes.
static Element* uppermost(Element& e, Point p, Serves serves) {  // p where the parent places its children
  // Either condition takes out the whole branch, children included.
  if (e.skipped || e.find<MouseThroughAttribute>()) return nullptr;
  const Point own = inward(e, p);
  // Only remembered here and used at the end: children may reach beyond a parent that doesn't
  // clip, and must still be found there.
  const bool within = Rect{0, 0, e.place.w, e.place.h}.contains(own);
  if (clips(e)) {
    const auto* clip = e.find<ClipAttribute>();
    if (!contains(clip ? clip->shape : Shape{}, {e.place.w, e.place.h}, own)) return nullptr;
  }
  // Children are placed in scrolled content. With scrolled.y = 300, a point 20 below the top of
  // the scroll is 320 for its children.
  const Point inner{own.x + e.scrolled.x, own.y + e.scrolled.y};
  const auto look = [&](Element& child) -> Element* {
    // Child 0 is the host and child 1 the added layer, which can be closed to the mouse without
    // closing the host.
    const bool layer = (e.kind() == Kind::overlay || e.kind() == Kind::background) && child.index == 1;
    return layer && !e.find<LayerAttribute>()->mouse ? nullptr : uppermost(child, inner, serves);
  };
  if (e.kind() == Kind::background) {  // the second child lies below the host
    for (auto& child : e.children)
      if (Element* found = look(*child)) return found;
  } else {
    // Later children are painted over earlier ones, so the search runs backwards.
    for (auto child = e.children.rbegin(); child != e.children.rend(); ++child)
      if (Element* found = look(**child)) return found;
  }
  // The element comes after its children, being behind them. It is also returned when it merely
  // hides things, so callers can't assume that the result serves; they check it again and climb.
  return within && (serves(e) || solid(e, own)) ? &e : nullptr;
}

static Element* uppermost(Tree& tree, Point p, Serves serves) { return uppermost(tree.root(), p, serves); }

Element* Input::under(Point p, Serves serves) const { return uppermost(tree_, p, serves); }

// What a click at a place would press or tap.
Input::Stop Input::target(Point p) const {
  // The nearest match wins, even a disabled one, so a disabled button doesn't pass its click to
  // what surrounds it. A run of -1 means the element as a whole, and an empty Stop means that
  // nothing is there.
  for (Element* x = uppermost(tree_, p, takesClicks); x; x = x->above()) {
    if (x->kind() == Kind::text)
      if (const int run = selection_.runAt(*x, p); run >= 0) return {x, run};
    if (x->find<PressAttribute>() || x->find<TapAttribute>()) return {x, -1};
  }
  return {};
}

// Moves a finger's point into the nearest enabled control within reach, or returns it unchanged. A
// live run in a text is kept as it was met.
Point Input::besideTarget(Point p) const {
  constexpr double fingertip = 44;
  const auto isControl = [](const Element& e) { return e.find<PressAttribute>() || e.find<TapAttribute>(); };
  if (target(p).run >= 0) return p;
  // What the finger meets itself goes before its neighbours, and what lies above a page hides the page's controls.
  Element* met = uppermost(tree_, p, takesClicks);
  // Climbs to the control that was met, or to a container that is solid at this point. Only what
  // lies within it is searched, or the whole tree if nothing stops the climb.
  while (met && !isControl(*met) && !met->find<AdjustAttribute>() &&
         (met->children.empty() || !solid(*met, fromCanvas(*met, p))))
    met = met->above();
  double least = fingertip;
  Point found = p;
  const auto look = [&](const auto& self, const Element& e) -> void {
    if (e.skipped) return;
    if (&e != met && isControl(e)) {
      const Rect r = seenPlace(e);
      // Aims 1 inside the border, where contains() holds. The inner max keeps the bounds in order
      // for std::clamp when a control is narrower than 2: with x = 100 and w = 1 both become 101.
      const Point inside{std::clamp(p.x, r.x + 1, std::max(r.x + 1, r.right() - 1)),
                         std::clamp(p.y, r.y + 1, std::max(r.y + 1, r.bottom() - 1))};
      const double way = std::hypot(inside.x - p.x, inside.y - p.y);
      // A small control is treated as 44 wide and high around its centre. One of 20 x 20 centred
      // at (50, 50) is reached from 28 to 72 both ways.
      const bool touched = std::abs(r.x + r.w / 2 - p.x) <= std::max(r.w, fingertip) / 2 &&
                           std::abs(r.y + r.h / 2 - p.y) <= std::max(r.h, fingertip) / 2;
      // The last test asks target() again at the new point, so a control that is covered there is
      // passed over. On equal distances the first one found stays.
      if (!r.empty() && touched && way < least && isEnabled(e) && target(inside).element == &e)
        least = way, found = inside;
    }
    for (const auto& child : e.children) self(self, *child);
  };
  look(look, met ? *met : tree_.root());
  return found;
}

// Finds what would receive the press: the click target, an element with a pointer handler or a
// field, whichever is nearest on the way up.
Element* Input::hit(Point p) {
  const Element* const pressed = target(p).element;
  for (Element* x = uppermost(tree_, p, takesClicks); x; x = x->above())
    if (x == pressed || x->find<PointerAttribute>() || x->kind() == Kind::field) return x;
  return nullptr;
}

// --- Clicks

bool Input::press(Element& e, int run) {
  if (!isEnabled(e)) return false;
  // A run belongs to text and is handled by the selection, without any PressAttribute.
  if (run >= 0) return e.kind() == Kind::text && selection_.press(e, size_t(run));
  const auto node = e.node;  // lasts as long as its handler runs
  const auto* press = node->find<PressAttribute>();
  if (!press) return false;
  if (press->press) Tree::run(e, press->press);
  const auto* menu = node->find<MenuAttribute>();
  // A menu that isn't a context menu opens at the lower left corner, after the press handler if
  // there is one. An element may have the menu alone.
  if (menu && !menu->context) tree_.presenter().openMenu(e, toCanvas(e, {0, e.place.h}));
  return true;
}

// Of an element and the views that were wrapped around it alone, as by its modifiers.
static Element* withDoubleTap(Element& e) {
  for (Element* x = &e; x; x = x->above()) {
    bool found = false;
    x->node->each<TapAttribute>([&](const TapAttribute& a) { found |= a.clicks == 2; });
    if (found) return x;
    // A parent with several children is no mere wrapper: its double tap is not meant for this one
    // child.
    if (!x->above() || x->above()->children.size() > 1) return nullptr;
  }
  return nullptr;
}

static bool tap(Element& e, int clicks) {
  const auto node = e.node;
  bool found = false;
  node->each<TapAttribute>([&](const TapAttribute& a) {
    // The exchange lets only the first handler with this count run. It also marks a match whose
    // function is empty, which then still keeps click() from going on to press().
    if (a.clicks == clicks && !std::exchange(found, true) && a.tap) Tree::run(e, a.tap);
  });
  return found;
}

static std::string tooltipOf(const Element&);

// What a reader takes for the same button: also one made anew, and "Back" on the page before, but not the next row's.
static std::string identity(Element& e) {
  std::string words = wordsOf(speakOf(e)) + tooltipOf(e) + '\n', row;
  for (const Element* x = &e; x; x = x->above()) {
    // Within a scroll, the ids up to it tell rows with the same words apart. Without a scroll the
    // collected ids are dropped and the words alone count, so a rebuilt button still matches.
    if (x->kind() == Kind::scroll) return words + row;
    row += x->node->id + '\n';
  }
  return words;
}

void Input::click(Stop at, int clicks) {
  // Runs go straight to press(), and so do disabled elements, which press() turns down.
  if (at.run >= 0 || !isEnabled(*at.element)) {
    press(*at.element, at.run);
    return;
  }
  // Without a double tap nearby, the second click acts as another single one, so quick clicks on a
  // plain button each count. A tap handler goes before a press handler.
  Element* twice = clicks == 2 ? withDoubleTap(*at.element) : nullptr;
  if (twice ? tap(*twice, 2) : tap(*at.element, 1)) return;
  press(*at.element);
}

// Reads held_, so it must be called before that is cleared. Switching on needs an enabled element;
// switching off doesn't, or a button disabled while it is held would stay pressed.
void Input::showPressed(bool on) {
  Element* const e = held_ ? held_->target.element : nullptr;
  const auto* press = e ? e->find<PressAttribute>() : nullptr;
  if (press && press->pressed.bound() && press->pressed.get() != on && (!on || isEnabled(*e)))
    Tree::run(*e, press->pressed.set, on);
}

// Gets the event by value, as its position is rewritten into the element's own coordinates. The
// first handler that returns true ends the round.
static bool handled(Element& e, PointerEvent event) {
  event.at = fromCanvas(e, event.at);
  const auto node = e.node;
  bool taken = false;
  node->each<PointerAttribute>([&](const PointerAttribute& a) { taken = taken || Tree::run(e, a.f, event); });
  return taken;
}

// Offers the press from the front element upwards and returns the first enabled one that takes it,
// or null.
Element* Input::capture(const PointerEvent& press) {
  Element* x = uppermost(tree_, press.at, takesClicks);
  while (x && !(isEnabled(*x) && handled(*x, press))) x = x->above();
  return x;
}

void Input::letGo() {
  showPressed(false);
  held_.reset();
}

bool Input::touch(const PointerEvent& event) {
  if (event.kind == PointerEvent::press && event.clicks == 1) first_clicked_.clear();  // it may become a drag
  return finger_->take(event);
}

bool Input::pointer(const PointerEvent& event) {
  // While a finger is down it gets each event but a press. A leave is swallowed, so that the touch
  // goes on.
  if (finger_->isDown() && event.kind != PointerEvent::press) return event.kind == PointerEvent::leave || touch(event);
  if (event.kind == PointerEvent::press && event.button == 1) {
    // This test accepts everything, so it finds the foremost element at the point. touchMode is
    // read in that element's surroundings, so one part of the window can treat a left press as a
    // touch while another doesn't.
    const Element* const lowest = uppermost(tree_, event.at, [](const Element&) { return true; });
    if (Tree::run(lowest ? *lowest : tree_.root(), [] { return *touchMode; })) return touch(event);
  }
  switch (event.kind) {
    case PointerEvent::press: return pressed(event);
    case PointerEvent::release: return released(event);
    case PointerEvent::leave:
      // While something is held, leaving changes nothing: a drag may go beyond the window and come
      // back.
      if (!held_) hover({});
      return false;
    case PointerEvent::move:
    case PointerEvent::hover: break;
  }
  if (held_) return moved(event);
  // Allows turned() two more rounds of hovering after this real movement.
  follows_ = 2;
  hover(event.at);
  return !hovered_.empty();
}

// The keys stand in a list beside all pages, such as the sidebar, and one of these is pressed.
static bool goesToPage(const Element* focused, const Element* pressed) {
  while (pressed && !pressed->find<TopOnlyAttribute>()) pressed = pressed->above();
  // Holds only if the keys are on a scroll itself and the pressed place is inside a page. The
  // climb that follows then shows whether that scroll lies outside this page.
  if (!pressed || !focused || focused->kind() != Kind::scroll) return false;
  while (focused && focused != pressed) focused = focused->above();
  return !focused;
}

bool Input::pressed(const PointerEvent& event) {
  showFocus(false);
  // Passing the same element hides its tooltip and stops a waiting one, but keeps tip_, so hover()
  // doesn't start it again at the same place.
  rest(tip_);
  letGo();
  Held held{.from = event.at};
  if (event.button == 1) held.target = target(event.at);
  const std::string clicked = held.target.element ? identity(*held.target.element) : "";
  // The second click of a double one is only for what the first has pressed, not for what has come in its place.
  if (event.clicks > 1 && event.button == 1 && !first_clicked_.empty() && clicked != first_clicked_) return true;
  // Stored as words, since the first click may rebuild the element. A press that meets no target
  // stores an empty string, which switches the comparison off for the next click.
  if (event.clicks == 1) first_clicked_ = clicked;
  Element* const lowest = uppermost(tree_, event.at, takesClicks);
  Element* takes_focus = nullptr;
  bool within_target = held.target.element;
  for (Element* x = lowest; x && event.button == 1 && !finger_->isDown() && !held.scroll; x = x->above())
    if (x->kind() == Kind::scroll) grabBar(*x, event.at, held);
  if (held.scroll) {  // bars lie above what is scrolled, such as rows, which would be selected
    // Without a target the release can't click. The call to moved() makes a press on the track
    // jump at once, not only when the mouse moves.
    held.target = {};
    held_ = held;
    return moved(event);
  }
  for (Element* x = lowest; x && !held.captured; x = x->above()) {
    // With a target, only elements from the front one up to the target itself may capture; those
    // further out may not take a button's press. Without a target, all on the way up are asked.
    if ((within_target || !held.target.element) && isEnabled(*x) && handled(*x, event)) held.captured = x;
    within_target &= x != held.target.element;
    const auto* focus = x->find<FocusAttribute>();
    if (!takes_focus && (x->kind() == Kind::field || (focus && focus->focusable.value_or(false)))) takes_focus = x;
    if (!held.source && x->find<DragAttribute>()) held.source = x;
  }
  if (event.button != 1 && !held.captured) return false;
  // A captured press sends its moves and its release to that handler alone, so it must not end in
  // a click too.
  if (held.captured) held.target = {};
  // Must come before what follows, as showPressed() and repeat() read held_.
  held_ = held;
  if (!held.captured) {
    held_->text = lowest && canSelect(*lowest) ? lowest : nullptr;
    if (held_->text)
      selection_.begin(*lowest, event.at, event.clicks, event.modifiers & Shift);
    else
      selection_.clear();
    showPressed(true);
    if (held.target.element && held.target.element->find<RepeatAttribute>()) {
      // The flag is also a sign of life: once held_ lets go of it, the waiting callback finds it
      // expired and stops.
      held_->repeated = std::make_shared<bool>(false);
      repeat(repeats_after);
    }
  }
  // Nothing takes the keys from a field when a button beside it is pressed, so typing can go on. A
  // press on no target does take them from a field or native view.
  if (takes_focus && isEnabled(*takes_focus))
    focus(takes_focus);
  else if (goesToPage(focused_, lowest) ||
           (!held.target.element && focused_ && (focused_->kind() == Kind::field || focused_->kind() == Kind::native)))
    focus(nullptr);
  return lowest;
}

void Input::repeat(double after) {
  tree_.surface.after(after, [this, held = std::weak_ptr(held_->repeated)] {
    const auto repeated = held.lock();  // as long as the mouse holds it
    if (!repeated || !held_->target.element) return;
    // Off the button it presses nothing but goes on waiting, so coming back resumes the repeats.
    // The flag tells released() that the click has already been given.
    if (!mouse_ || target(*mouse_) == held_->target) press(*held_->target.element), *repeated = true;
    // The handler may have ended this press or started another, so the flag is compared before the
    // next round is planned.
    if (held_ && held_->repeated == repeated) repeat(repeats_every);
  });
}

// A press on the track jumps there, one on the thumb holds it where it was taken.
bool Input::grabBar(Element& scroll, Point at, Held& held) {
  const Point p = fromCanvas(scroll, at);
  for (const bool sideways : {false, true}) {
    const ScrollBar bar = scrollBar(scroll, sideways ? Axis::horizontal : Axis::vertical);
    if (bar.track.empty() || !bar.track.contains(p)) continue;
    held.scroll = &scroll, held.sideways = sideways;
    // The grip is the distance from the start of the thumb to the mouse. Half the thumb centres it
    // on a pressed track; a thumb at 100 taken at 110 keeps 10 and doesn't jump.
    held.grip = !bar.thumb.contains(p) ? (sideways ? bar.thumb.w : bar.thumb.h) / 2
                : sideways             ? p.x - bar.thumb.x
                                       : p.y - bar.thumb.y;
    return true;
  }
  return false;
}

void Input::dragBar(const Held& held, Point at) {
  const ScrollBar bar = scrollBar(*held.scroll, held.sideways ? Axis::horizontal : Axis::vertical);
  const ScrollPlace place = scrollPlace(*held.scroll);
  const Point p = fromCanvas(*held.scroll, at);
  const double room = held.sideways ? bar.track.w - bar.thumb.w : bar.track.h - bar.thumb.h;
  // A thumb as long as its track can't move, and the division below would have no room.
  if (room <= 0) return;
  const double there = (held.sideways ? p.x - bar.track.x : p.y - bar.track.y) - held.grip;
  const double now = held.sideways ? bar.thumb.x - bar.track.x : bar.thumb.y - bar.track.y;
  // Scales the thumb's way to the content's. With a track of 200, a thumb of 50, a length of 800
  // and 200 seen, 15 points of thumb scroll 15 / 150 * 600 = 60.
  const double by = (there - now) / room * (place.length - place.seen);
  scrollBy(*held.scroll, held.sideways ? by : 0, held.sideways ? 0 : by);
}

// Needs held_. The order decides what a movement means: a captured handler, a scroll bar,
// selecting text, dragging, and last the look of the pressed button.
bool Input::moved(const PointerEvent& event) {
  mouse_ = event.at;
  if (held_->captured) return handled(*held_->captured, event);
  if (held_->scroll) {
    dragBar(*held_, event.at);
    return true;
  }
  const bool away = std::hypot(event.at.x - held_->from.x, event.at.y - held_->from.y) > drag_starts;
  // Once selecting has begun it goes on even if the mouse returns to within 5 points of the start.
  if (held_->text && (away || held_->selecting)) {
    showPressed(false);
    held_->selecting = true;
    held_->target = {}, held_->source = nullptr;
    selection_.to(event.at);
    rollAtEdges();
    return true;
  }
  if (held_->source && away) {
    Element& source = *held_->source;
    // This clears held_, so the source is taken out of it first. The later release then finds
    // nothing held.
    letGo();
    const auto node = source.node;
    if (isEnabled(source))
      tree_.surface.startDrag(Tree::run(source, node->find<DragAttribute>()->f), seenPlace(source), event.at);
    return true;
  }
  // The button looks released while the mouse is off it and pressed again when it returns.
  showPressed(target(event.at) == held_->target);
  return held_->target.element;
}

bool Input::released(const PointerEvent& event) {
  if (!held_) return false;
  showPressed(false);
  // held_ is emptied before any handler runs, so a handler finds no press in progress; the copy
  // keeps what is still needed.
  const Held held = *std::exchange(held_, {});
  if (held.captured) return handled(*held.captured, event);
  if (held.scroll || (held.repeated && *held.repeated)) return true;
  // A click needs the release on the same element and run as the press, so moving away cancels it.
  if (!held.target.element || !(target(event.at) == held.target)) return false;
  click(held.target, event.clicks);
  return true;
}

// --- Hovering and tooltips

static bool showsText(const Element& e) {
  return e.kind() == Kind::text || std::ranges::any_of(e.children, [](const auto& child) { return showsText(*child); });
}

// A button that shows only an icon says its name.
static std::string tooltipOf(const Element& e) {
  if (const auto* tooltip = e.find<TooltipAttribute>()) return tooltip->text;
  std::string name;
  // Climbs only through wrappers with a single child, so a button doesn't take the name of a
  // group. The innermost label that isn't empty wins.
  for (const Element* x = &e; name.empty() && x && (x == &e || x->children.size() == 1); x = x->above())
    x->node->each<SpeakAttribute>([&](const SpeakAttribute& a) {
      if (name.empty()) name = a.label.value_or("");
    });
  return name;
}

// An empty p means that the mouse has gone: nothing is found, and all that was hovered is told so.
void Input::hover(std::optional<Point> p) {
  mouse_ = p;
  Element* const lowest = p ? uppermost(tree_, *p, takesHovering) : nullptr;
  std::vector<Element*> now;
  Element *pointed = nullptr, *tip = nullptr, *nameless = nullptr;
  std::optional<Cursor> cursor;
  for (Element* x = lowest; x; x = x->above()) {
    // Collects all on the way up, so nested elements are hovered together, while the pointer
    // handler and tooltip go to the nearest.
    if (x->find<HoverAttribute>()) now.push_back(x);
    if (!tip && x->find<TooltipAttribute>()) tip = x;
    if (!nameless && x->find<PressAttribute>() && !showsText(*x)) nameless = x;
    if (!pointed && x->find<PointerAttribute>()) pointed = x;
    const auto* speak = x->find<SpeakAttribute>();
    if (const auto* own = x->find<CursorAttribute>(); own && !cursor)
      cursor = Tree::run(*x, own->f, fromCanvas(*x, *p));
    // A link or live run shows the hand even over a cursor already chosen further in.
    if ((x->kind() == Kind::text && selection_.runAt(*x, *p) >= 0) || (speak && speak->role == Role::link))
      cursor = Cursor::hand;
  }
  const auto tell = [](Element& e, bool on) {
    const auto node = e.node;
    node->each<HoverAttribute>([&](const HoverAttribute& a) {
      if (a.hovering.set) Tree::run(e, a.hovering.set, on);
    });
  };
  showBars(p);
  // The new list is stored before anyone is told, and only differences are told: first those left,
  // then those entered.
  const auto before = std::exchange(hovered_, now);
  for (Element* e : before)
    if (std::find(now.begin(), now.end(), e) == now.end()) tell(*e, false);
  for (Element* e : now)
    if (std::find(before.begin(), before.end(), e) == before.end()) tell(*e, true);

  Element* const left = std::exchange(pointed_, pointed);
  // A leave without a position is sent from (-1, -1) on the canvas.
  if (left && left != pointed) handled(*left, {.kind = PointerEvent::leave, .at = p.value_or(Point{-1, -1})});
  if (pointed) handled(*pointed, {.kind = PointerEvent::hover, .at = *p});
  const Cursor shape = cursor.value_or(Cursor::arrow);
  if (std::exchange(cursor_, shape) != shape) tree_.surface.setCursor(shape);
  // A written tooltip, even one further out, goes before the name of a button without text.
  if (!tip) tip = nameless;
  if (tip != tip_) rest(tip);
}

// It may have leapt there from a button, whose tooltip would stay.
void Input::enteredNative(Point p) {
  if (mouse_ && !held_) hover(p);
}

// Scroll bars are there while the mouse is.
void Input::showBars(std::optional<Point> p) {
  std::vector<Handle> now;
  // Nothing serves here, so the search stops only at what hides things behind it. A scroll does,
  // so it is found even between its rows.
  for (Element* x = p ? uppermost(tree_, *p, [](const Element&) { return false; }) : nullptr; x; x = x->above())
    if (x->kind() == Kind::scroll) now.push_back(x);
  if (now == barred_) return;
  std::swap(now, barred_);
  // After the swap, now holds the earlier scrolls. Both lists are repainted, to remove the old
  // bars and draw the new ones.
  for (const auto* some : {&now, &barred_})
    for (const Element* scroll : *some)
      for (const Axis axis : {Axis::horizontal, Axis::vertical}) {
        // A scroll from the earlier list may have vanished, which leaves its Handle empty.
        if (!scroll) continue;
        const Rect place = canvasPlace(*scroll), track = scrollBar(*scroll, axis).track;
        if (!track.empty()) tree_.surface.repaint({place.x + track.x, place.y + track.y, track.w, track.h});
      }
}
bool Input::showsBars(const Element& scroll) const {
  return scroll.find<ScrollAttribute>()->options.board || std::count(barred_.begin(), barred_.end(), &scroll) > 0;
}

// Shows the tooltip of an element when the mouse stays there; hides the last one at once.
void Input::rest(Element* tip) {
  // A waiting callback compares this number with the one it took along, so each later call makes
  // it void.
  ++rests_;
  if (std::exchange(tooltip_, false)) tree_.surface.tooltip({}, {});
  const bool same = std::exchange(tip_, tip) == tip;
  if (!tip || same) return;  // after a click only another place has one
  tree_.surface.after(tooltip_after, [alive = std::weak_ptr(alive_), now = rests_] {
    const auto held = alive.lock();
    if (!held || (*held)->rests_ != now) return;
    Input& input = **held;
    // The text is made only now, when the tooltip is due, and tip_ may have vanished during the
    // wait.
    const std::string text = input.tip_ ? tooltipOf(*input.tip_) : "";
    if (text.empty() || !input.mouse_) return;
    input.tooltip_ = true;
    const Wearing colours(*input.tip_);
    input.tree_.surface.tooltip({input.mouse_->x, input.mouse_->y + 18}, text);
  });
}

void Input::tellPlaces() {
  // Vanished elements go first, as the loop below uses each handle without asking.
  std::erase_if(places_, [](const auto& known) { return !known.first; });
  for (auto& [e, told] : places_) {
    const auto* wants = e->find<PlaceAttribute>();
    // The new place is stored before the handler runs, so the handler is told of a place once and
    // not again until it changes.
    if (const Rect now = canvasPlace(*e); wants && std::exchange(told, now) != now) Tree::run(*e, wants->f, now);
  }
}

// Searches depth first, in reading order, among what is below in, not in itself. The result points
// into in, which must outlive it.
template <class F>
static const Spoken* first(const Spoken& in, const F& fits) {
  for (const Spoken& child : in.children) {
    if (fits(child)) return &child;
    if (const Spoken* const found = first(child, fits)) return found;
  }
  return nullptr;
}

// What has no heading, as a page of a book, only comes into sight.
void Input::goOnAt(Element& part) {
  // Must last to the end of the method, since heading points into it.
  const Spoken all = semantics(part);
  const Spoken* const heading = first(all, [](const Spoken& s) { return s.heading; });
  if (!heading || !keys_used_) return;
  focus(nullptr);
  std::vector<Stop> stops;
  stopsBelow(part, false, stops);
  // With nothing to stop at, the place of the part is remembered; otherwise the part itself is.
  if (stops.empty())
    lost_ = canvasPlace(part);  // Tab finds what comes below
  else
    entered_ = &part;
  tree_.surface.announce(heading->label);
}

// The same field or button in the arrangement that has taken the place of another. It may be named by what is around
// it.
static Element* alike(Element& left_out, const Element* focused) {
  // Both descriptions are compared by role and words, as the two arrangements hold different
  // elements. If the focused one isn't found in the old one, nothing matches and the result is
  // null.
  const Spoken before = semantics(left_out), now = semantics(*left_out.parent);
  const Spoken* const wanted = first(before, [&](const Spoken& s) { return s.element == focused; });
  const Spoken* const same =
      first(now, [&](const Spoken& s) { return wanted && s.role == wanted->role && wordsOf(s) == wordsOf(*wanted); });
  return same ? same->element : nullptr;
}

void Input::turned() {
  tellPlaces();
  // What is typed may change a toolbar, which then takes its narrow arrangement: the keys go on in that.
  Element* left_out = focused_;
  while (left_out && !left_out->skipped) left_out = left_out->above();
  if (left_out && left_out->above()->kind() == Kind::firstThatFits)
    if (Element* const same = alike(*left_out, focused_)) focus(same);
  if (mouse_ && !held_ && follows_ > 0) {
    --follows_;  // a view that moves away when it is hovered must not go on for ever
    hover(mouse_);
  }
}

// --- Scrolling

// Two fingers on a touchpad never go quite straight: the larger way counts, or a rail would hold up the page around it.
bool Input::wheel(Point p, double dx, double dy) {
  rest(tip_);
  const bool sideways = std::abs(dx) > std::abs(dy);
  const auto takesWheel = [](const Element& e) { return e.find<WheelAttribute>() != nullptr; };
  bool in_column = false;  // one that has come to its end doesn't move the board
  for (Element* x = uppermost(tree_, p, takesWheel); x; x = x->above()) {
    const auto* own = x->find<WheelAttribute>();
    // An element's own wheel handler goes before scrolling, and the search ends if it returns
    // true.
    if (own && Tree::run(*x, own->f, dx, dy)) return true;
    const auto* moves = x->find<ScrollAttribute>();
    if (!moves) continue;
    const bool freely = moves->axis == Axis::both, columns = moves->options.board && !sideways && !in_column;
    // A board turns an up-and-down wheel into sideways movement. Otherwise, dx = 3 with dy = 10
    // moves a vertical page by (0, 10) and one that scrolls both ways by (3, 10).
    if (!scrollBy(*x, columns ? dy : freely || sideways ? dx : 0, freely || !sideways ? dy : 0)) {
      const ScrollPlace column = scrollPlace(*x);
      // Only a column with more content than it shows holds the board still; the half point
      // absorbs rounding. Over a short column the board still moves.
      in_column |= moves->axis == Axis::vertical && column.length > column.seen + 0.5;
      continue;
    }
    // The content has moved under a resting mouse, so what is hovered is found anew.
    if (mouse_ && !held_) follows_ = 2, hover(p);
    return true;
  }
  return false;
}

// While something is dragged, or text selected, near the edge of a scroll or beyond.
void Input::rollAtEdges() {
  const bool selecting = held_ && held_->selecting && held_->text && mouse_;
  // rolling_ means that a round is already planned; a second one would double the speed.
  if (rolling_ || (!drop_at_ && !selecting)) return;
  const Point p = drop_at_ ? *drop_at_ : *mouse_;
  const auto past = [](double at, double from, double to) {
    // The zone is 28 deep, or a quarter of a small scroll. From 0 to 400, the position 390 gives
    // 18, 10 gives -18 and 420 gives 48, so it rolls faster further out.
    const double near = std::min(edge, (to - from) / 4);
    return at < from + near ? at - from - near : at > to - near ? at - to + near : 0;
  };
  Element* x = held_ ? held_->text : nullptr;
  if (drop_at_) x = uppermost(tree_, p, [](const Element&) { return false; });
  for (; x; x = x->above()) {
    if (x->kind() != Kind::scroll) continue;
    const Rect seen = seenPlace(*x);
    // The innermost scroll that can still move takes the step; one at its end leaves it to those
    // around it.
    if (scrollBy(*x, past(p.x, seen.x, seen.right()), past(p.y, seen.y, seen.bottom()))) break;
  }
  if (!x) return;
  // The text moves while the mouse rests, so the selection has to be extended to the same point
  // again.
  if (selecting) selection_.to(p);
  rolling_ = true;
  tree_.surface.after(roll_every, [alive = std::weak_ptr(alive_)] {
    const auto held = alive.lock();
    if (!held) return;
    (*held)->rolling_ = false;
    (*held)->rollAtEdges();
  });
}

// --- Drag and drop

static void showDrop(Element* e, bool on) {
  if (!e) return;
  const auto node = e->node;
  node->each<DropAttribute>([&](const DropAttribute& a) {
    // Written only on a change, as drop() calls this for every movement over the target.
    if (a.hovering.bound() && a.hovering.get() != on) Tree::run(*e, a.hovering.set, on);
  });
}

bool Input::drop(const Drop& what, bool released) {
  const auto takes = [&](const DropAttribute& a) {
    return std::find(a.types.begin(), a.types.end(), what.type) != a.types.end();
  };
  Element* target = uppermost(tree_, what.at, takesDrops);
  for (; target; target = target->above()) {
    bool found = false;
    target->node->each<DropAttribute>([&](const DropAttribute& a) { found |= takes(a); });
    // An element that doesn't take this type, or is disabled, passes the drop on to those around
    // it.
    if (found && isEnabled(*target)) break;
  }
  if (target != drop_target_) showDrop(std::exchange(drop_target_, target), false);
  if (!released) {
    showDrop(target, true);
    drop_at_ = what.at;
    rollAtEdges();
    return target;
  }
  // Ends the highlight and the rolling before the handlers run; target stays in the local
  // variable.
  dropLeft();
  if (!target) return false;
  Drop local = what;
  local.at = fromCanvas(*target, what.at);
  const auto node = target->node;
  bool taken = false;
  // Of several handlers, the first that fits the type and returns true ends the round.
  node->each<DropAttribute>(
      [&](const DropAttribute& a) { taken = taken || (takes(a) && Tree::run(*target, a.f, local)); });
  return taken;
}

void Input::dropLeft() {
  drop_at_.reset();
  showDrop(std::exchange(drop_target_, nullptr), false);
}

// --- Context menus

static bool opensMenu(const Element& e) {
  bool found = false;
  e.node->each<MenuAttribute>([&](const MenuAttribute& a) { found |= a.context; });
  return found && e.tree.input().isEnabled(e);
}

// Finds whose own menu would open at p. Selected text alone doesn't count, though contextMenu()
// offers Copy for it.
Element* Input::menuHost(Point p) const {
  Element* x = uppermost(tree_, p, hasContextMenu);
  while (x && !opensMenu(*x)) x = x->above();
  return x;
}

bool Input::contextMenu(std::optional<Point> p) {
  rest(tip_);
  // Without a point the menu was asked for by keyboard: it starts at the focused element and opens
  // at its lower left corner.
  Element* x = p ? uppermost(tree_, *p, hasContextMenu) : focused_;
  for (; x; x = x->above()) {
    // Selected text goes before any context menu, its own included. Without a selection the search
    // goes on upwards.
    if (canSelect(*x) && selection_.text() == x && selection_.selects()) {
      tree_.surface.openMenu(p.value_or(toCanvas(*x, {0, x->place.h})),
                             {{.title = "Copy", .shortcut = "Ctrl+C", .chosen = [this] { selection_.copy(); }},
                              {.title = "Select All", .chosen = [this] { selection_.all(); }}},
                             [] {});
      return true;
    }
    if (!opensMenu(*x)) continue;
    // A field would take the Ctrl+Z that is meant for what was chosen here.
    if (p && focused_ && focused_->kind() == Kind::field) focus(nullptr);
    tree_.presenter().openMenu(*x, p.value_or(toCanvas(*x, {0, x->place.h})));
    return true;
  }
  return false;
}

// --- From the tree

std::optional<std::pair<size_t, size_t>> Input::selection(const Element& text) const {
  // A run reached with the keys is shown like a selection, ahead of what the mouse has selected.
  if (focused_ == &text && focused_run_ >= 0 && keys_used_) return selection_.runBytes(text, size_t(focused_run_));
  if (selection_.text() != &text || !selection_.selects()) return {};
  return selection_.range();
}

// Other places only hold a Handle.
void Input::gone(Element& e) {
  // Must be called while e still has its parent and node, which this and the steps below use.
  if (entered_ == &e) entered_ = e.above();
  if (const auto at = std::find(hovered_.begin(), hovered_.end(), &e); at != hovered_.end()) {
    // Taken out before its handlers run, so a new round of hovering doesn't find it among those to
    // be told.
    hovered_.erase(at);
    e.node->each<HoverAttribute>([&](const HoverAttribute& a) {
      if (a.hovering.set) Tree::run(e, a.hovering.set, false);  // a model may hold it
    });
  }
  if (tip_ == &e) rest(nullptr);
  if (drop_target_ == &e) dropLeft();
  if (held_ && held_->target.element == &e) showPressed(false);
  if (focused_ == &e) {
    // Measured before the focus is given up; from it Tab can go on near where the element was.
    const Rect place = canvasPlace(e);
    focus(nullptr);
    lost_ = place;
  }
  const Element* all = &e;
  while (lost_ && all->above()) all = all->above();
  // If what goes is as wide as the root and more than half as high, the place says little, and the
  // keys go on from its parent. In a root of 800 x 600 that holds for 800 x 400, not for 300 x
  // 600.
  if (lost_ && e.place.w >= all->place.w && e.place.h > all->place.h / 2) {  // with all that was beside the focus
    lost_.reset();
    entered_ = e.above();
  }
}

}  // namespace view
