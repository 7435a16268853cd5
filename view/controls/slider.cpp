/*
 * Draws two controls that edit a bound number, one by buttons and one by a knob on a track. Each
 * body reads the binding for what it draws, while the actions read it again as they run, so that
 * repeated steps add up. Both clamp what they write to `least` and `most`, which must therefore be
 * in order. The slider also snaps to steps and calls `released` once a change is complete.
 */
#include <algorithm>
#include <charconv>
#include <cmath>

#include "view/controls/parts.h"
#include "view/input.h"
#include "view/theme.h"

namespace view {

static std::string text(double value) {
  char out[400];
  const double rounded = std::round(value * 100) / 100;
  // Rounding -0.001 gives a negative zero, which is replaced here so that "0" is written and not
  // "-0". Without a precision the shortest digits are used: 2.499 becomes "2.5".
  return {out, std::to_chars(out, out + sizeof out, rounded == 0 ? 0 : rounded, std::chars_format::fixed).ptr};
}

struct StepperView {
  View label;
  Binding<double> value;
  double least, most, step;

  View button(const char* symbol, const char* name, Action f, bool can) const {
    return Pressable(Icon(symbol, IconSize::small), std::move(f), {}, ButtonRole::normal, attribute(RepeatAttribute{}))
        .buttonLook(ToolbarButton)
        .label(name)
        .disabled(!can)
        .frame(scaled(30), scaled(26));
  }
  View body() const {
    const double now = value.get();
    const auto by = [this](double change) {
      // Captures copies, not the view, and adds to the value found at the time of the press.
      return [value = value, least = least, most = most, change] {
        value.set(std::clamp(value.get() + change, least, most));
      };
    };
    const View buttons = HStack({.gap = 0}, {button("minus", "Less", by(-step), now > least), Divider().frame(1, 14),
                                             button("plus", "More", by(step), now < most)})
                             .background(shade(0.07), rounded(8));
    const std::string name = words(label);
    return add(beside(label, buttons), AdjustAttribute{by(step), by(-step)})
        .label(name)
        .value(text(now))
        .role(Role::stepper);
  }
};
View Stepper(View label, Binding<double> value, double least, double most, double step) {
  return StepperView{std::move(label), std::move(value), least, most, step};
}

struct SliderView {
  View label;
  Binding<double> value;
  double least, most, step;
  Action released;
  State<bool> held{false};

  double kept(double x) const {
    // Steps count from `least`, not from zero: with least 1 and step 2, 4.2 becomes 5. The clamp
    // afterwards keeps the end in reach when steps miss it: from 0 to 10 by 4, 10 rounds to 12 and
    // returns to 10.
    if (step > 0) x = least + std::round((x - least) / step) * step;
    return std::clamp(x, least, most);
  }

  View body() const {
    // An empty range counts as 1 long, so that the division below never meets zero.
    const double now = value.get(), length = most > least ? most - least : 1;
    // Without a step, keys move by a tenth of the range.
    const double part = std::clamp((now - least) / length, 0.0, 1.0), by = step > 0 ? step : length / 10;
    const auto move = [this](double change) {
      return [this, change] {
        value.set(kept(value.get() + change));
        if (released) released();
      };
    };
    const Color tint = nearestTint, ink = trackInk;
    constexpr double knob = 18;
    const View track = Geometry([this, part, tint, ink](Size size) {
      // The knob's centre travels the width less one knob. At 218 wide there is room for 200; half
      // way, the knob is offset by 100 and the tint ends under its centre at 109.
      const double room = std::max(1.0, size.w - knob);
      return ZStack(Leading, {Filled(capsule(), ink.opacity(0.14)).frame(size.w, 4),
                              Filled(capsule(), tint).frame(knob / 2 + room * part, 4),
                              Filled(circle(), White)
                                  .frame(knob, knob)
                                  .border(shade(0.12), 0.5, circle())
                                  .shadow({.color = Black.opacity(0.22), .radius = 4, .y = 1})
                                  .offset(room * part, 0)})
          .frame(size.w, size.h, Leading)
          .onPointer([this, room](const PointerEvent& event) {
            if (event.kind == PointerEvent::hover || event.kind == PointerEvent::leave || event.button != 1)
              return false;
            // Release writes no value: the last press or move has already done so.
            if (event.kind == PointerEvent::release) {
              if (released) released();
            } else {
              // Undoes the drawing's sum: at 59 on a track 218 wide, from 0 to 100, (59 - 9) / 200
              // gives 25. Points beyond the ends are clamped by kept().
              value.set(kept(least + (most - least) * (event.at.x - knob / 2) / room));
            }
            return true;
          });
    });
    const std::string name = words(label);
    return add(beside(label, track.frame(Ideal, 22).limit(
                                 {.min_w = 60, .ideal_w = 180, .max_w = insideForm ? 240.0 : Unbounded})),
               AdjustAttribute{move(by), move(-by)})
        .opacity(enabled ? 1 : 0.4)
        .label(name)
        .value(text(now))
        .role(Role::slider);
  }
};
View Slider(View label, Binding<double> value, double least, double most, double step, Action released) {
  return SliderView{std::move(label), std::move(value), least, most, step, std::move(released)};
}

}  // namespace view
