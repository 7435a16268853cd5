#pragma once
// Tells a tap from a drag and a long press. Nothing is pressed until that is known.

#include "view/touch.h"
#include "view/tree.h"

namespace view {

// On a row that can be swiped.
struct SwipeAttribute {
  static constexpr unsigned effect = NoEffect;
  std::function<void(double dx)> move;
  std::function<void(double width)> lift;
  Action close;  // none while it is closed
};
// On the buttons that a swipe has uncovered.
struct UncoveredAttribute {
  static constexpr unsigned effect = NoEffect;
};
// Beside a context menu: shown before a long press opens it, and until it closes.
struct PreviewAttribute {
  static constexpr unsigned effect = NoEffect;
  Binding<bool> shown;
};

class Finger {
 public:
  static constexpr double long_press = 0.5;  // seconds

  explicit Finger(Tree& tree) : tree_(tree) {}

  bool isDown() const { return phase_ != Phase::up; }
  Gesture gesture() const {
    return phase_ != Phase::resting ? Gesture::none : dragged_ ? Gesture::swipe : Gesture::tap;
  }
  bool take(const PointerEvent&);
  void paint(Canvas&) const;  // how far a page is pulled

 private:
  enum class Phase : uint8_t {
    up,
    resting,  // may still become anything
    scrolling,
    swiping,
    as_mouse,  // moves a slider, selects text or drags a row
    spent,
  };
  void down(const PointerEvent&);
  void move(const PointerEvent&);
  void lift(const PointerEvent&);
  void end();
  void beginDrag(Point);
  void rested();
  void openMenu();
  Element* scroll(Point by);  // what has moved
  void pull(double to);
  void lower(double to);
  void glide();
  void closeRow();
  void after(double seconds, void (Finger::*)());  // unless another touch begins

  Tree& tree_;
  Phase phase_ = Phase::up;
  PointerEvent first_, tap_;  // the second: where it counts if it is a tap
  Point last_, speed_;        // points a second
  double moved_at_ = 0;
  bool dragged_ = false, sideways_ = false, reorders_ = false, scrolled_ = false;
  bool only_stops_ = false;  // this touch has caught what glides or closed a row, and is no tap
  Handle scroll_, glides_;
  Handle row_;        // is swiped, or was last
  Handle refreshed_;  // by a pull
  double pulled_ = 0;
  double lowered_ = 0;  // the sheet that this tree stands on
  Rect pulled_in_;
  std::shared_ptr<Finger*> touch_;  // for timers
};

}  // namespace view
