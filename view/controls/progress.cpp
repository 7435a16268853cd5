#include <algorithm>

#include "view/node.h"

namespace view {

View Spinner() {
  return Stroked(arc(0, 0.75), ColorRole::inkSecondary, {.width = 2, .round = true})
      .frame(16, 16)
      .label("Loading")
      .role(Role::progress);
}

View ProgressBar(double part) {
  part = std::clamp(part, 0.0, 1.0);
  const View bar = Geometry([part](Size size) {
    return Filled(capsule(), ColorRole::accent)
        .frame(size.w * part, size.h)
        .limit({.max_w = Unbounded, .align = Leading});
  });
  return bar.frame(Ideal, 4)
      .background(ColorRole::rule, capsule())
      .value(std::to_string(int(part * 100 + 0.5)) + "%")
      .role(Role::progress);
}

}  // namespace view
