/*
 * Moves opacity, offset, scale, rotation, size and the coming and going of views over time. When
 * an element's node is replaced, changed compares the attributes and starts a Track for each value
 * that an animate attribute covers in this turn. From then on frame steps the tracks, repaints,
 * and asks the surface for another frame while something moves. Layout and painting get the
 * present value from opacity, offset, scale, degrees, size and passing, which fall back on the
 * attributes when no track runs. A view on its way out is owned by leaving_ until its track ends.
 */
#include "view/animation.h"

#include <algorithm>
#include <cmath>
#include <numbers>

#include "view/painting.h"
#include "view/placing.h"

namespace view {

static constexpr Motion hero_motion = spring(0.35, 0.9);

// One value on its way, known by its element, its kind and the index among attributes of that
// kind. start keeps at most one for each such key. Kinds with a single number use only the first
// half of a Value.
struct Animator::Track {
  Element* element;
  What what;
  size_t i;
  Value from, to, now, speed{};  // of a spring, per second
  Motion motion;
  double begin;
  Rect painted{};
  Rect origin{};  // travel: on the canvas

  struct At {
    double part, speed;
  };

  // How far it has come `t` seconds after its start, from 0 to 1; of a spring also beyond.
  double part(double t) const {
    // A length of 0 counts as arrived, which also avoids dividing by it. Halfway in time, easeOut
    // has come 0.75 of the way and the other curve 0.5; after a quarter of the time they have come
    // 0.4375 and about 0.16.
    const double p = motion.seconds > 0 ? std::clamp(t / motion.seconds, 0.0, 1.0) : 1;
    return motion.kind == Motion::easeOut ? 1 - (1 - p) * (1 - p) : p * p * (3 - 2 * p);
  }

  // A spring with the speed it had when it was redirected.
  static std::pair<double, double> swing(double x, double v, double t, const Motion& m) {
    const double w = 2 * std::numbers::pi / std::max(0.01, m.seconds), d = std::min(1.0, m.damping);
    const double fade = std::exp(-d * w * t);
    // Near a damping of 1 the frequency wd goes to 0 and the formula below would divide by it, so
    // the critical case has its own.
    if (d > 0.999) return {(x + (v + w * x) * t) * fade, (v - w * (v + w * x) * t) * fade};
    const double wd = w * std::sqrt(1 - d * d), b = (v + d * w * x) / wd, c = std::cos(wd * t), s = std::sin(wd * t);
    return {(x * c + b * s) * fade, ((b * wd - d * w * x) * c - (x * wd + d * w * b) * s) * fade};
  }

  // Kept apart from speed, which each step overwrites, because swing starts from the beginning
  // every time.
  Value first_speed{};

  bool step(double time) {  // false: it has arrived
    const double t = time - begin - motion.delay;
    if (t < 0) return true;
    if (motion.repeats) {
      const double turns = (to.a - from.a) / 360, rounds = t / std::max(0.01, motion.seconds);
      double p = 0;
      // Whole turns start over at each round: from 0 to 360, after 1.25 rounds, it stands at 90
      // degrees, and the jump from 360 back to 0 cannot be seen. Everything else goes there and
      // back.
      if (what == What::turn && turns != 0 && turns == std::round(turns)) {
        p = rounds - std::floor(rounds);  // goes round and round
      } else {
        // Runs from 0 to 2, and its second half is the way back: 1.25 rounds give 0.75 of the way.
        const double there = rounds - 2 * std::floor(rounds / 2);
        p = part((there > 1 ? 2 - there : there) * motion.seconds);
      }
      now = {from.a + (to.a - from.a) * p, from.b + (to.b - from.b) * p};
      return true;
    }
    if (motion.kind == Motion::spring) {
      const auto [a, va] = swing(from.a - to.a, first_speed.a, t, motion);
      const auto [b, vb] = swing(from.b - to.b, first_speed.b, t, motion);
      now = {to.a + a, to.b + b}, speed = {va, vb};
      // Arrived when distance and speed are both small against the whole way: for an offset of
      // 100, within 0.2 and slower than 4 per second. The speed counts because a spring may rush
      // through its goal. The 0.01 keeps the limit above 0 when from equals to, and after 10
      // seconds it ends in any case.
      const double least = std::max({std::abs(from.a - to.a), std::abs(from.b - to.b), 0.01}) / 500;
      return t < 10 && std::max({std::abs(a), std::abs(b), std::abs(va) * 0.05, std::abs(vb) * 0.05}) > least;
    }
    const double p = part(t);
    now = {from.a + (to.a - from.a) * p, from.b + (to.b - from.b) * p};
    return t < motion.seconds;
  }
};

Animator::Animator(Tree& tree) : tree_(tree) {}
Animator::~Animator() = default;

const Animator::Track* Animator::find(const Element& e, What what, size_t i) const {
  for (const auto& track : tracks_)
    if (track->element == &e && track->what == what && track->i == i) return track.get();
  return nullptr;
}

// The nearest element upwards that was marked in this turn decides, beginning with e itself, so an
// inner animate attribute wins over an outer one.
const Motion* Animator::covering(const Element& e) const {
  if (moving_.empty()) return nullptr;
  for (const Element* x = &e; x; x = x->parent)
    for (const auto& [element, motion] : moving_)
      if (element == x) return &motion;
  return nullptr;
}

bool Animator::still(const Element& e) const {
  Tree::Scope scope(e);
  return reducedMotion;
}

// A running track with the same key is replaced, and the new one goes on from its value and speed.
// A fade to 0 that is turned back at 0.4 starts from 0.4 and does not jump.
void Animator::start(Element& e, What what, size_t i, Value from, Value to, const Motion& motion) {
  Track next{&e, what, i, from, to, from, {}, motion, tree_.surface.now()};
  next.painted = paintedPlace(e);
  if (const Track* before = find(e, what, i)) {
    next.from = next.now = before->now;
    next.first_speed = before->speed;
    next.painted = before->painted;
    // Frees what before points at, so everything needed from it has been copied by now.
    std::erase_if(tracks_, [&](const auto& t) { return t.get() == before; });
  }
  tracks_.push_back(std::make_unique<Track>(next));
  tree_.surface.nextFrame();
}

// --- Attributes

void Animator::changed(Element& e, const Node& before) {
  std::vector<const AnimateAttribute*> old;
  before.each<AnimateAttribute>([&](const AnimateAttribute& a) { old.push_back(&a); });
  size_t n = 0;
  e.node->each<AnimateAttribute>([&](const AnimateAttribute& a) {
    // Old and new attributes are paired by their position. One that has no predecessor starts
    // nothing.
    if (n < old.size() && !(old[n]->value == a.value)) {
      // Registered once per turn, with the first entry. After the turn nothing is covered any
      // more, while tracks already started run on.
      if (moving_.empty()) tree_.afterwards(tree_.root(), [this] { moving_.clear(); });
      moving_.emplace_back(&e, a.motion);
    }
    ++n;
  });
  // With no motion in this turn, tracks from earlier ones may still have to be dropped below, so
  // both must be empty.
  if (moving_.empty() && tracks_.empty()) return;

  const Motion* motion = covering(e);
  // With reduced motion whatever travels jumps to its goal, but opacity still fades.
  const bool jumps = !motion || still(e);
  // The last parameter is there only so that T can be deduced; its value is not used.
  const auto compare = [&]<class T>(What what, Value none, bool travels, const auto& value, const T*) {
    std::vector<Value> a, b;
    before.each<T>([&](const T& t) { a.push_back(value(t)); });
    e.node->each<T>([&](const T& t) { b.push_back(value(t)); });
    for (size_t i = 0; i < std::max(a.size(), b.size()); ++i) {
      // A missing attribute counts as none: an opacity of 0.5 that is newly added fades from 1.
      // One that was removed has no place left to show a motion, so its track is dropped below.
      const Value from = i < a.size() ? a[i] : none, to = i < b.size() ? b[i] : none;
      if (from == to) continue;
      if (motion && i < b.size() && !(travels && jumps) && motion->kind != Motion::none)
        start(e, what, i, from, to, *motion);
      else
        std::erase_if(tracks_, [&](const auto& t) { return t->element == &e && t->what == what && t->i == i; });
    }
  };
  compare(
      What::opacity, {1, 0}, false, [](const OpacityAttribute& a) { return Value{a.opacity, 0}; },
      static_cast<const OpacityAttribute*>(nullptr));
  compare(
      What::offset, {}, true, [](const OffsetAttribute& a) { return Value{a.x, a.y}; },
      static_cast<const OffsetAttribute*>(nullptr));
  compare(
      What::scale, {1, 0}, true, [](const ScaleAttribute& a) { return Value{a.factor, 0}; },
      static_cast<const ScaleAttribute*>(nullptr));
  compare(
      What::turn, {}, true, [](const RotationAttribute& a) { return Value{a.degrees, 0}; },
      static_cast<const RotationAttribute*>(nullptr));
  const auto *a = before.find<FrameAttribute>(), *b = e.node->find<FrameAttribute>();
  // Ideal is no length to count from or towards, so each side must be Ideal in both frames or in
  // neither.
  if (a && b && (a->size.w == Ideal) == (b->size.w == Ideal) && (a->size.h == Ideal) == (b->size.h == Ideal))
    compare(What::size, {}, true, [](const FrameAttribute& f) { return Value{f.size.w, f.size.h}; }, b);
}

double Animator::opacity(const Element& e, const OpacityAttribute& a, size_t i) const {
  const Track* track = tracks_.empty() ? nullptr : find(e, What::opacity, i);
  // A spring can go beyond its goal, and an opacity must not.
  return track ? std::clamp(track->now.a, 0.0, 1.0) : a.opacity;
}
OffsetAttribute Animator::offset(const Element& e, const OffsetAttribute& a, size_t i) const {
  const Track* track = tracks_.empty() ? nullptr : find(e, What::offset, i);
  return track ? OffsetAttribute{track->now.a, track->now.b} : a;
}
double Animator::scale(const Element& e, const ScaleAttribute& a, size_t i) const {
  const Track* track = tracks_.empty() ? nullptr : find(e, What::scale, i);
  return track ? track->now.a : a.factor;
}
double Animator::degrees(const Element& e, const RotationAttribute& a, size_t i) const {
  const Track* track = tracks_.empty() ? nullptr : find(e, What::turn, i);
  return track ? track->now.a : a.degrees;
}
// The element must have a FrameAttribute. An Ideal side stays Ideal, and a spring that swings
// below 0 is cut off there.
Size Animator::size(const Element& e) const {
  const Size own = e.find<FrameAttribute>()->size;
  const Track* track = tracks_.empty() ? nullptr : find(e, What::size, 0);
  if (!track) return own;
  return {own.w == Ideal ? Ideal : std::max(0.0, track->now.a), own.h == Ideal ? Ideal : std::max(0.0, track->now.b)};
}

// --- Views that come and go

static Rect onCanvas(const Element& e) {
  const Point a = toCanvas(e, {}), b = toCanvas(e, {e.place.w, e.place.h});
  return {a.x, a.y, b.x - a.x, b.y - a.y};
}

void Animator::travel(Element& e, const Rect& from) {
  if (from.empty() || still(e)) return;
  const Motion* motion = covering(e);
  // Runs from 0, at the old place, to 1, at its own. Heroes move even in a turn without an animate
  // attribute, by hero_motion.
  start(e, What::travel, 0, {0, 0}, {1, 0}, motion ? *motion : hero_motion);
  // start adds the new track at the end, so back() is the one just made.
  tracks_.back()->origin = from;
}

void Animator::appeared(Element& e) {
  if (e.find<TransitionAttribute>())
    if (const Motion* motion = covering(e)) start(e, What::presence, 0, {0, 0}, {1, 0}, *motion);
  if (const auto* hero = e.find<HeroAttribute>()) {
    // The search comes before e joins the list, or it would find itself.
    for (const Element* other : heroes_)
      if (other->find<HeroAttribute>() && other->find<HeroAttribute>()->id == hero->id) {
        travel(e, onCanvas(*other));
        break;
      }
    heroes_.push_back(&e);
  }
}

// Removes the pointers to e from the tracks, moving_ and heroes_. The element must still have its
// place, since a hero that stays may set out from there.
void Animator::gone(Element& e) {
  // Its children went before it, so those that still move are on their way out, and end with it.
  std::erase_if(tracks_, [&](const auto& t) { return t->element == &e || t->element->parent == &e; });
  std::erase_if(moving_, [&](const auto& m) { return m.first == &e; });
  for (auto& l : leaving_)
    if (l->parent == &e) tree_.gone_.push_back(std::move(l));  // a hook may still ask for it in this turn
  // Moving the pointers out has left empty ones behind.
  std::erase(leaving_, nullptr);
  if (std::erase(heroes_, &e) == 0 || !e.find<HeroAttribute>()) return;
  for (Element* other : heroes_)
    if (other->find<HeroAttribute>() && other->find<HeroAttribute>()->id == e.find<HeroAttribute>()->id) {
      // One that already travels found its origin when it appeared and keeps it.
      if (!find(*other, What::travel, 0)) travel(*other, onCanvas(e));
      break;
    }
}

// True means that the animator has taken the element and e is empty; with false it stays the
// caller's. If the view was still coming in, start turns it around from where it is.
bool Animator::keep(std::unique_ptr<Element>& e) {
  if (!e->find<TransitionAttribute>() || !e->parent || &e->parent->tree != &tree_) return false;
  const Motion* motion = covering(*e->parent);
  if (!motion || motion->kind == Motion::none) return false;
  start(*e, What::presence, 0, {1, 0}, {0, 0}, *motion);
  // Only the pointer moves. The element keeps its address, so the track just started stays valid.
  leaving_.push_back(std::move(e));
  return true;
}

std::vector<Element*> Animator::leaving(const Element& parent) const {
  std::vector<Element*> out;
  for (const auto& e : leaving_)
    if (e->parent == &parent) out.push_back(e.get());
  return out;
}

std::optional<Animator::Passing> Animator::passing(const Element& e) const {
  if (tracks_.empty()) return {};
  // A journey takes precedence over a transition. The shift is measured between the centres: from
  // 300 to 100, halfway there, it is 200 * 0.5 = 100. The scale follows the widths alone.
  if (const Track* track = find(e, What::travel, 0)) {
    const Rect own = onCanvas(e), &from = track->origin;
    const double rest = 1 - track->now.a;
    return Passing{.x = (from.x + from.w / 2 - own.x - own.w / 2) * rest,
                   .y = (from.y + from.h / 2 - own.y - own.h / 2) * rest,
                   .scale = own.w > 0 ? 1 + (from.w / own.w - 1) * rest : 1};
  }
  const Track* track = find(e, What::presence, 0);
  if (!track) return {};
  const auto* attribute = e.find<TransitionAttribute>();
  if (!attribute) return {};
  const Transition& t = attribute->transition;
  const double here = track->now.a;
  Passing out{.opacity = t.fade ? std::clamp(here, 0.0, 1.0) : 1};
  // With reduced motion only the fade is left.
  if (still(e)) return out;
  // Moves by the view's own size: 200 wide, from Leading and a quarter there, it stands at -150.
  // Leading wins if Trailing is set too.
  out.x = (t.from & Leading ? -e.place.w : t.from & Trailing ? e.place.w : 0) * (1 - here);
  out.y = (t.from & Top ? -e.place.h : t.from & Bottom ? e.place.h : 0) * (1 - here);
  out.scale = 1 + (t.scale - 1) * (1 - here);
  return out;
}

// --- Time

void Animator::repaint(Track& track) {
  const Rect now = paintedPlace(*track.element);
  if (!track.painted.empty() && track.painted != now) tree_.surface.repaint(track.painted);
  if (!now.empty()) tree_.surface.repaint(now);
  track.painted = now;
}

void Animator::frame() {
  const double time = tree_.surface.now();
  std::optional<double> rest;  // until the next one begins
  bool any_moves = false, any_passes = false;
  for (size_t i = 0; i < tracks_.size();) {
    Track& track = *tracks_[i];
    // Tracks that still wait are not stepped; only the shortest wait is remembered.
    if (const double wait = track.begin + track.motion.delay - time; wait > 0) {
      rest = std::min(wait, rest.value_or(wait));
      ++i;
      continue;
    }
    const bool moves = track.step(time);
    if (track.what == What::size) tree_.layoutChanged(*track.element);
    any_passes |= track.what == What::presence || track.what == What::travel;
    repaint(track);
    if (moves) {
      any_moves = true;
      ++i;
      continue;
    }
    // Taken off the list first, so that the last repaint no longer finds the track. The element
    // must live until after that repaint, so a view that leaves is destroyed only then.
    const auto done = std::move(tracks_[i]);
    tracks_.erase(tracks_.begin() + long(i));
    repaint(*done);  // as its attributes say
    std::erase_if(leaving_, [&](const auto& e) { return e.get() == done->element; });
  }
  // Once for the whole frame, after all tracks have their new values.
  if (any_passes && !tree_.root().kept<KeptNatives>().all.empty()) placeNatives(tree_);
  // While something moves, frames follow each other. If tracks only wait, one timer for the
  // earliest is enough. With neither, nothing is asked for until start does so.
  if (any_moves)
    tree_.surface.nextFrame();
  else if (rest)
    tree_.surface.after(*rest, [&surface = tree_.surface] { surface.nextFrame(); });
}

}  // namespace view
