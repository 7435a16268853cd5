/*
 * Shows work in progress as an arc that turns without end, or as a bar filled to a given share;
 * both report the progress role.
 */
#include <algorithm>
#include <cmath>

#include "view/controls/parts.h"
#include "view/theme.h"

namespace view {

struct SpinnerView {
  // Begins false so that appearing changes it, which gives the repeating animation its way from 0
  // to 360 degrees.
  State<bool> turns{false};
  View body() const {
    const ControlSize size = nearestControlSize;
    const double side = size == ControlSize::mini    ? 10
                        : size == ControlSize::small ? 14
                        : size == ControlSize::large ? 28
                                                     : 18;
    const double width = side > 20 ? 3 : 2;
    // The frame is smaller by one stroke width and the padding gives it back: 18 becomes 16 plus 1
    // on either side.
    return Stroked(arc(0, 0.72), ColorRole::inkSecondary, {.width = width, .round = true})
        .frame(side - width, side - width)
        .rotation(turns ? 360 : 0)
        .animate({.kind = Motion::easeInOut, .seconds = 0.9, .repeats = true}, turns.get())
        .padding(width / 2)
        .onAppear([this] { turns = true; })
        .label("Loading")
        .role(Role::progress);
  }
};
View Spinner() { return SpinnerView{}; }

const Environment<Color> trackInk{ColorRole::ink};

View ProgressBar(double part) {
  // NaN and both infinities count as 0, since clamp would let NaN through to the int conversion
  // below.
  part = std::isfinite(part) ? std::clamp(part, 0.0, 1.0) : 0;
  struct Bar {
    double part;
    View body() const {
      const Color tint = nearestTint, ink = trackInk;
      return Geometry([part = part, tint](Size size) { return Filled(capsule(), tint).frame(size.w * part, size.h); })
          .background(ink.opacity(0.12), capsule());
    }
    bool operator==(const Bar&) const = default;
  };
  // Adding 0.5 rounds to the nearest percent: 0.126 gives 13.1, cut to 13%.
  return View(Bar{part})
      .frame(Ideal, 4)
      .limit({.min_w = 20, .ideal_w = 160, .max_w = Unbounded})
      .value(std::to_string(int(part * 100 + 0.5)) + "%")
      .role(Role::progress);
}

}  // namespace view
