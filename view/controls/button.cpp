#include "view/desktop.h"
#include "view/node.h"

namespace view {

static View plain(const ButtonState& s) { return s.label.opacity(s.enabled ? s.pressed ? 0.6 : 1 : 0.4); }
static View bordered(const ButtonState& s) {
  return plain(s)
      .padding(Horizontal, 12)
      .padding(Vertical, 5)
      .background(s.hovered ? ColorRole::rule : ColorRole::well, rounded(6));
}
static View prominent(const ButtonState& s) {
  return plain(s)
      .color(ColorRole::onAccent)
      .padding(Horizontal, 12)
      .padding(Vertical, 5)
      .background(ColorRole::accent, rounded(6));
}
static View borderless(const ButtonState& s) { return plain(s).color(ColorRole::accent); }

const ButtonLook PlainButton{plain}, BorderedButton{bordered}, ProminentButton{prominent}, BorderlessButton{borderless};
const Environment<ButtonLook> nearestButtonLook{ButtonLook{bordered}};
const Environment<ControlSize> nearestControlSize{ControlSize::regular};

struct ButtonView {
  View label;
  Action action;
  ButtonRole role;
  State<bool> pressed{false}, hovered{false};

  View body() const {
    const ButtonLook look = nearestButtonLook;
    return add(look.draw({.label = label, .role = role, .pressed = pressed, .hovered = hovered, .enabled = enabled}),
               PressAttribute{action, role, pressed.bind()})
        .onHover(hovered.bind());
  }
};

View Link(View label, std::string address) {
  return Button(std::move(label),
                [address] {
                  if (Desktop* outside = desktop) outside->openAddress(address);
                })
      .buttonLook(BorderlessButton)
      .role(Role::link);
}

View Button(View label, Action action, ButtonRole role) {
  return ButtonView{std::move(label), std::move(action), role};
}

}  // namespace view
