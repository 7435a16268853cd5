#include <algorithm>

#include "view/node.h"

namespace view {

View Stepper(View label, Binding<double> value, double least, double most, double step) {
  const auto by = [=](double change) { return [=] { value.set(std::clamp(value.get() + change, least, most)); }; };
  return HStack({std::move(label), Button(Icon("minus"), by(-step)).label("Less"),
                 Button(Icon("plus"), by(step)).label("More")})
      .adjust(by(step), by(-step))
      .role(Role::stepper);
}

struct SliderView {
  View label;
  Binding<double> value;
  double least, most, step;
  Action released;
  View body() const {
    const double now = value.get(), part = (now - least) / (most - least), by = step > 0 ? step : (most - least) / 10;
    const auto move = [this](double change) {
      return [value = value, released = released, least = least, most = most, change] {
        value.set(std::clamp(value.get() + change, least, most));
        if (released) released();
      };
    };
    return HStack({label, ProgressBar(part).silent()}).adjust(move(by), move(-by)).role(Role::slider);
  }
};
View Slider(View label, Binding<double> value, double least, double most, double step, Action released) {
  return SliderView{std::move(label), std::move(value), least, most, step, std::move(released)};
}

}  // namespace view
