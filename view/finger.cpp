/*
 * Turns the pointer events of one finger into taps, long presses, scrolling, pulls, row swipes and
 * mouse-like drags. A press starts in the resting phase; moving beyond the slop or resting long
 * enough ends that, and the phase chosen then decides what later moves do and how lift() finishes.
 * A touch is wound up by end(), which lets go of the input and takes back a pull or a lowered
 * sheet. Two things outlast it: a glide, driven by timers, and an uncovered row, kept in row_
 * until a later touch closes it.
 */
#include "view/finger.h"

#include <cmath>

#include "view/input.h"
#include "view/layout.h"
#include "view/present.h"

namespace view {

static constexpr double slop = 8, full_pull = 90, disc = 32;
// Friction is applied once a frame, so a glide keeps about 0.96^60, or 9 percent, of its speed
// after a second.
static constexpr double frame = 1.0 / 60, friction = 0.96, least_speed = 60, most_speed = 6000, stale = 0.1;
static constexpr double fast = 600;  // closes a sheet after a short way

template <class T>
static bool has(const Element& e) {
  return e.find<T>();
}
template <class T>
static Element* around(Element* x) {
  while (x && !x->find<T>()) x = x->above();
  return x;
}
static Element* refreshWithin(Element& e) {
  if (e.skipped) return nullptr;
  if (e.find<RefreshAttribute>()) return &e;
  for (auto& child : e.children)
    if (Element* found = refreshWithin(*child)) return found;
  return nullptr;
}

Gesture gesture() {
  const Element* const asks = Tree::running();
  return asks ? asks->tree.input().finger().gesture() : Gesture::none;
}

bool Finger::take(const PointerEvent& event) {
  // Once end() has run, as when a menu opens under the finger, the remaining moves and the release
  // are refused here until the next press.
  if (event.kind != PointerEvent::press && !isDown()) return false;
  switch (event.kind) {
    case PointerEvent::press: down(event); break;
    case PointerEvent::move: move(event); break;
    case PointerEvent::release: lift(event); break;
    case PointerEvent::hover:
    case PointerEvent::leave:
      // A touch that ends without a release has no final width to settle a swiped row by, so the
      // row is closed.
      if (phase_ == Phase::swiping) closeRow();
      end();
  }
  return true;
}

void Finger::after(double seconds, void (Finger::*f)()) {
  // The weak pointer expires when down() makes a new touch_ or the Finger is gone. Lifting does
  // not expire it, since glide() must go on, so a callback that needs the finger down has to check
  // the phase itself.
  tree_.surface.after(seconds, [touch = std::weak_ptr(touch_), f] {
    if (const auto finger = touch.lock()) ((*finger)->*f)();
  });
}

void Finger::down(const PointerEvent& event) {
  Input& input = tree_.input();
  end();
  input.hover({});
  touch_ = std::make_shared<Finger*>(this);
  phase_ = Phase::resting;
  first_ = tap_ = event, last_ = event.at, speed_ = {}, moved_at_ = tree_.surface.now();
  // Only the tap is moved to a nearby target. Drags, long presses and menus go by first_, where
  // the finger really landed.
  tap_.at = input.besideTarget(event.at);
  dragged_ = sideways_ = reorders_ = scrolled_ = false;
  Element* caught = glides_ ? input.under(event.at, has<ScrollAttribute>) : nullptr;
  while (caught && caught != glides_) caught = caught->above();
  only_stops_ = caught;
  glides_ = nullptr;
  // With a row open, a touch anywhere but on its uncovered buttons is no tap. Outside the row it
  // closes it at once; on the row it waits, because the finger may swipe on, and lift() closes it
  // if nothing moved.
  if (row_ && row_->find<SwipeAttribute>()->close &&
      !around<UncoveredAttribute>(input.under(event.at, has<UncoveredAttribute>))) {
    only_stops_ = true;
    if (around<SwipeAttribute>(input.under(event.at, has<SwipeAttribute>)) != row_) closeRow();
  }
  if (only_stops_) return;
  input.held_ = Input::Held{.from = event.at, .target = input.target(tap_.at)};
  input.showPressed(true);
  after(long_press, &Finger::rested);
}

void Finger::move(const PointerEvent& given) {
  Input& input = tree_.input();
  PointerEvent event = given;
  event.at.y += lowered_;  // the sheet has moved away under the finger
  dragged_ |= std::hypot(event.at.x - first_.at.x, event.at.y - first_.at.y) > slop;
  // The way within the slop is not lost: last_ still holds the starting point, so the first real
  // step includes it.
  if (!dragged_) return;
  if (phase_ == Phase::resting) beginDrag(event.at);
  // Whole points, so that pixels can be moved.
  const Point by{std::round(event.at.x - last_.x), std::round(event.at.y - last_.y)};
  // Moving last_ by the rounded step keeps the remainder: at 0.4 nothing moves, at 0.8 the step is
  // 1 and last_ becomes 1, so the next step makes up the 0.2.
  last_ = {last_.x + by.x, last_.y + by.y};
  const double now = tree_.surface.now(), took = now - std::exchange(moved_at_, now);
  if (took > 0) {
    // An event 0.01 s after the last counts for a quarter of the new speed; one after 0.04 s or
    // more replaces it.
    const double part = std::min(1.0, took / 0.04);  // the speed of the last moments, however many events they had
    speed_ = {std::lerp(speed_.x, by.x / took, part), std::lerp(speed_.y, by.y / took, part)};
  }
  if (phase_ == Phase::swiping && row_) {
    Tree::run(*row_, row_->find<SwipeAttribute>()->move, by.x);
  } else if (phase_ == Phase::scrolling) {
    // While a page is pulled or a sheet lowered, moves go to that first. The content scrolls again
    // once both are back at 0.
    if (pulled_ == 0 && lowered_ == 0 && scroll(by)) return void(scrolled_ = true);
    if (refreshed_)
      pull(std::max(0.0, pulled_ + by.y));
    else if (!sideways_ && !scrolled_)  // who scrolls back to a sheet's beginning wants to stay
      lower(std::max(0.0, lowered_ + by.y));
  } else if (phase_ == Phase::as_mouse && input.held_) {
    input.showPressed(false);
    input.held_->target = {};
    input.moved(event);
  }
}

// The innermost view that moves this way has the finger until it lifts.
void Finger::beginDrag(Point to) {
  Input& input = tree_.input();
  input.letGo();
  const double dx = to.x - first_.at.x;
  sideways_ = std::abs(dx) > std::abs(to.y - first_.at.y);
  Element* const lowest =
      input.under(first_.at, [](const Element& e) { return has<SwipeAttribute>(e) || has<RefreshAttribute>(e); });
  scroll_ = refreshed_ = nullptr;
  for (Element* x = lowest; x && !scroll_; x = x->above()) {
    // A swipeable row wins over scroll views further out. Any other open row is closed first, so
    // that one row at most is open.
    if (sideways_ && x->find<SwipeAttribute>() && input.isEnabled(*x)) {
      if (x != row_) closeRow();
      row_ = x, phase_ = Phase::swiping;
      return;
    }
    if (const auto* moves = x->find<ScrollAttribute>())
      if (sideways_ ? moves->axis == Axis::horizontal || scrollBy(*x, dx > 0 ? -1 : 1, 0)
                    : moves->axis != Axis::horizontal)
        scroll_ = x;
  }
  closeRow();
  // A sideways drag that nothing scrolls by is offered to a view such as a slider. If none
  // captures it, the touch is spent and further moves do nothing.
  if (sideways_ && !scroll_) {
    Element* const taker = input.capture(first_);
    phase_ = taker ? Phase::as_mouse : Phase::spent;
    if (taker) input.held_ = Input::Held{.from = first_.at, .captured = taker};
    return;
  }
  phase_ = Phase::scrolling;
  if (sideways_) return;
  refreshed_ = around<RefreshAttribute>(lowest);
  if (!refreshed_ && scroll_) refreshed_ = refreshWithin(*scroll_);
  if (refreshed_ && !input.isEnabled(*refreshed_)) refreshed_ = nullptr;
  if (refreshed_) pulled_in_ = input.seenPlace(scroll_ ? *scroll_ : *refreshed_);
}

void Finger::lift(const PointerEvent& event) {
  Input& input = tree_.input();
  // Noted before released() is called, as the question of a menu afterwards depends on what was
  // held during the touch.
  const bool selected = input.held_ && input.held_->selecting, drew = input.held_ && input.held_->captured;
  if (phase_ == Phase::resting && only_stops_) {
    closeRow();
  } else if (phase_ == Phase::resting) {
    if (input.held_ && input.held_->target == input.target(tap_.at)) {  // else another view has come under it
      input.pressed(tap_);
      input.released({PointerEvent::release, tap_.at, 1, tap_.clicks, tap_.modifiers});
    }
  } else if (phase_ == Phase::as_mouse && reorders_ && !dragged_) {
    openMenu();
  } else if (phase_ == Phase::as_mouse) {
    input.released(event);
    // There was no menu when the finger rested: one that is there now is about what it has drawn over.
    if (selected || ((dragged_ || drew) && !sideways_ && !reorders_)) input.contextMenu(first_.at);
  } else if (phase_ == Phase::swiping && row_) {
    const auto node = row_->node;  // lasts as long as its handler runs
    Tree::run(*row_, node->find<SwipeAttribute>()->lift, row_->place.w);
  } else if (phase_ == Phase::scrolling && refreshed_ && pulled_ >= full_pull) {
    const auto node = refreshed_->node;
    if (const auto* refresh = node->find<RefreshAttribute>()) Tree::run(*refreshed_, refresh->f);
  } else if (phase_ == Phase::scrolling && lowered_ > 0) {
    // A finger that stopped for 0.1 s before lifting has not flicked. Without a flick the sheet
    // must be down 90 points or a third of the height, whichever is less: 80 for a height of 240.
    const bool flicked = speed_.y > fast && tree_.surface.now() - moved_at_ < stale;
    if ((flicked || lowered_ >= std::min(full_pull, tree_.size().h / 3)) && tree_.presenter().closeThis())
      lowered_ = 0;  // it goes from where it is
  } else if (phase_ == Phase::scrolling && pulled_ == 0 && tree_.surface.now() - moved_at_ < stale) {
    speed_ = {std::clamp(speed_.x, -most_speed, most_speed), std::clamp(speed_.y, -most_speed, most_speed)};
    glide();
  }
  end();
}

void Finger::end() {
  tree_.input().letGo();
  pull(0);
  lower(0);
  phase_ = Phase::up;
}

// --- Long presses

void Finger::rested() {
  // The timer also fires for touches that have moved or lifted in the meantime.
  if (phase_ != Phase::resting) return;
  Input& input = tree_.input();
  // A row that can be put in order waits: moving drags it, lifting opens its menu.
  Element* const source = around<DragAttribute>(input.under(first_.at, has<DragAttribute>));
  reorders_ = source && source->find<DropAttribute>();
  bool has_items = false;  // a page may have none until something is selected
  if (const Element* host = input.menuHost(first_.at))
    host->node->each<MenuAttribute>([&](const MenuAttribute& menu) { has_items |= menu.context && bool(menu.items); });
  if (!reorders_ && has_items) return openMenu();
  phase_ = Phase::as_mouse;
  input.pressed(first_);
}

void Finger::openMenu() {
  end();  // the menu gets what the finger does from here on
  Element* const host = tree_.input().menuHost(first_.at);
  if (!host) return;
  const auto open = [this, host, at = first_.at] { tree_.presenter().openMenu(*host, at); };
  const auto* preview = host->find<PreviewAttribute>();
  if (!preview) return open();
  preview->shown.set(true);
  tree_.afterwards(*host, [this, host, open] { tree_.afterwards(*host, open); });  // a turn later it stands
}

// --- Scrolling and pulling

Element* Finger::scroll(Point by) {
  for (Element* x = scroll_; x; x = x->above()) {
    const auto* moves = x->find<ScrollAttribute>();
    if (!moves) continue;
    const bool freely = moves->axis == Axis::both;
    // Content follows the finger, so the offset changes against it. A view at its end passes the
    // step on to the next one around it.
    if (scrollBy(*x, freely || sideways_ ? -by.x : 0, freely || !sideways_ ? -by.y : 0)) return x;
  }
  return nullptr;
}

void Finger::glide() {
  // At 600 points a second a frame moves 10 points, and the next one starts from 576. The glide
  // ends below the least speed or when nothing can scroll any further.
  glides_ = std::abs(sideways_ ? speed_.x : speed_.y) > least_speed
                ? scroll({std::round(speed_.x * frame), std::round(speed_.y * frame)})
                : nullptr;
  speed_ = {speed_.x * friction, speed_.y * friction};
  if (glides_) after(frame, &Finger::glide);
}

void Finger::pull(double to) {
  // The strip of 64 points covers the disc at its lowest, where it ends 49 points below the top.
  if (std::exchange(pulled_, to) != to) tree_.surface.repaint({pulled_in_.x, pulled_in_.y, pulled_in_.w, 2 * disc});
}

void Finger::lower(double to) {
  if (to != lowered_ && tree_.surface.lower(to)) lowered_ = to;
}

void Finger::paint(Canvas& canvas) const {
  if (pulled_ <= slop) return;
  const double part = std::min(1.0, pulled_ / full_pull);
  const Rect r{pulled_in_.x + (pulled_in_.w - disc) / 2, pulled_in_.y + 1 + part * disc / 2, disc, disc};
  canvas.fill(circle(), r, ColorRole::surface);
  canvas.stroke(circle(), r, ColorRole::edge, {});
  canvas.stroke(arc(0, part), {r.x + 8, r.y + 8, disc - 16, disc - 16},
                part < 1 ? ColorRole::inkTertiary : ColorRole::accent, {.width = 2, .round = true});
}

void Finger::closeRow() {
  // Forgotten before its handler runs, so that a closeRow() from within finds nothing left to
  // close.
  Element* const row = std::exchange(row_, nullptr);
  if (row && row->find<SwipeAttribute>()->close) Tree::run(*row, row->find<SwipeAttribute>()->close);
}

}  // namespace view
