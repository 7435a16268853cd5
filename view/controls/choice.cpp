#include "view/node.h"

namespace view {

struct ToggleView {
  View label;
  Binding<bool> on;
  ToggleLook look;
  View body() const {
    const bool now = on.get();
    const View mark =
        look == ToggleLook::onOff
            ? Filled(circle(), ColorRole::paper)
                  .frame(14, 14)
                  .padding(2)
                  .frame(32, 18, now ? Trailing : Leading)
                  .background(now ? ColorRole::accent : ColorRole::inkTertiary, capsule())
            : Icon(now ? "checkmark.square.fill" : "square").color(now ? ColorRole::accent : ColorRole::inkSecondary);
    return add(add(HStack({mark.silent(), label}), PressAttribute{[on = on] { on.set(!on.get()); }}),
               SpeakAttribute{.role = Role::toggle, .checked = now});
  }
};
View Toggle(View label, Binding<bool> on, ToggleLook look) { return ToggleView{std::move(label), std::move(on), look}; }

struct PickerView {
  View label;
  Binding<int> index;
  std::vector<View> choices;
  PickerLook look;
  View body() const {
    const int now = index.get();
    std::vector<View> lines;
    for (int i = 0; i < int(choices.size()); ++i)
      lines.push_back(add(Button(choices[size_t(i)], [index = index, i] { index.set(i); }),
                          SpeakAttribute{.role = Role::radio, .checked = i == now}));
    if (look == PickerLook::lines) return VStack({.gap = 0, .align = Leading}, lines);
    if (look == PickerLook::segments) return HStack({.gap = 0}, lines);
    return HStack({label, Menu(now < 0 ? label : choices[size_t(now)], lines)});
  }
};
View PickerOf(View label, Binding<int> index, std::vector<View> choices, PickerLook look) {
  return PickerView{std::move(label), std::move(index), std::move(choices), look};
}

}  // namespace view
