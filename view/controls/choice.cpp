// Toggles and pickers. In a menu they are items with a mark, in a form the label stands left and the control right.
#include "view/controls/parts.h"
#include "view/touch.h"

namespace view {

static View checkbox(bool on, Color tint) {
  // The mark is given on a grid of 16 by 16, and `part` is one unit of it. If scaled(16) gives 24,
  // a unit is 1.5 and the point (4, 8.4) lands on (6, 12.6), so corner, stroke and mark grow
  // together.
  const double side = scaled(16), part = side / 16;
  const Shape shape = rounded(4.5 * part);
  if (!on) return Filled(shape, ColorRole::surface).frame(side, side).border(ColorRole::inkTertiary, 1.25, shape);
  const auto at = [part](double x, double y) { return Point{x * part, y * part}; };
  const Path mark{{PathStep::move, at(4, 8.4)}, {PathStep::line, at(7, 11.4)}, {PathStep::line, at(12.2, 5)}};
  return Stroked(path(mark), ColorRole::onAccent, {.width = 2 * part, .round = true})
      .frame(side, side)
      .background(tint, shape);
}

static View radio(bool on, Color tint) {
  const double side = scaled(16);
  // The inner frame is the dot and the outer one the whole button: a side of 16 leaves a dot of 6.
  if (on)
    return Filled(circle(), ColorRole::onAccent)
        .frame(side * 0.375, side * 0.375)
        .frame(side, side)
        .background(tint, circle());
  return Filled(circle(), ColorRole::surface).frame(side, side).border(ColorRole::inkTertiary, 1.25, circle());
}

static View onOff(bool on, Color tint) {
  // The knob moves by 0.45 of its side from the middle, and half the track is 0.95 of it plus 2.
  // With a side of 18 the knob reaches 17.1 and the track ends at 19.1, so a margin of 2 stays at
  // the end, the same as above and below. Changing one of these factors means changing the other.
  const double side = scaled(18);
  return Filled(circle(), White)
      .frame(side, side)
      .shadow({.color = Black.opacity(0.2), .radius = 3, .y = 1})
      .offset(on ? side * 0.45 : -side * 0.45, 0)
      .frame(side * 1.9 + 4, side + 4)
      .background(on ? tint : shade(0.2), capsule())
      .animate(spring(0.25, 0.9), on);
}

View beside(const View& label, const View& control) {
  const std::string name = words(label);
  // A text without words counts as no label, but an icon without words is still shown.
  if (!label || (name.empty() && label.node()->kind == Kind::text)) return control;
  // A label with words is silenced because the controls used with it here carry the same words
  // themselves; otherwise they would be read twice.
  const View shown = name.empty() ? label : label.silent();
  return insideForm ? HStack({shown, Spacer(12), control}) : HStack({shown, control});
}

View besideOrBelow(const View& label, const View& control) {
  // Below is only worth trying in a form, with touch or names of several lines, and only if there
  // are words to put there. Otherwise the two stay side by side even when it is tight.
  if (!insideForm || !(touchMode || nameLines() > 1) || words(label).empty()) return beside(label, control);
  return FirstThatFits(Axis::horizontal, {beside(label, control), FormField(label, control)});
}

// Only the control is pale while it is disabled: the label may say why.
static View legible(const ButtonState& s) { return s.label.opacity(s.pressed ? 0.6 : 1); }

struct ToggleView {
  View label;
  Binding<bool> on;
  ToggleLook look;
  View body() const {
    const bool now = on.get();
    // Reads the value at the press and not from `now`, so two presses before the next drawing turn
    // it over and back.
    const Action flip = [on = on] { on.set(!on.get()); };
    SpeakAttribute speak{.role = Role::toggle, .checked = now};
    if (insideMenu) return Pressable(label, flip, speak);
    if (look == ToggleLook::button)
      return Pressable(label, flip, speak).buttonLook(now ? ProminentButton : BorderedButton);
    const Color tint = nearestTint;
    // The automatic look slides in a form and is a checkbox elsewhere.
    const bool slides = look == ToggleLook::onOff || (look == ToggleLook::automatic && insideForm);
    const View control = (slides ? onOff(now, tint) : checkbox(now, tint)).opacity(enabled ? 1 : 0.4);
    // Only the sliding form goes through `beside`, which silences the label, so only there must
    // the name move to the control. The label of a checkbox still speaks for itself.
    if (const std::string name = words(label); slides && !name.empty()) speak.label = name;
    const View both = slides ? beside(label, control) : HStack({control, label});
    // The label is part of what is pressed, so a hit on it flips the value too.
    return Pressable(both.limit({.min_h = scaled(28)}).fixed(false, true), flip, speak).buttonLook({legible});
  }
};
View Toggle(View label, Binding<bool> on, ToggleLook look) { return ToggleView{std::move(label), std::move(on), look}; }

// --- One of several

struct PickerView {
  View label;
  // Negative while nothing is chosen. From 0 on it is used directly as a place in `choices`, so it
  // must stay below their number.
  Binding<int> index;
  std::vector<View> choices;
  PickerLook look;

  View choice(int i, int now, const View& drawn) const {
    // Keeps the binding and the number by value, so the action does not depend on this view.
    return Pressable(drawn, [index = index, i] { index.set(i); }, {.role = Role::radio, .checked = i == now});
  }
  // The arrow keys go from one to the next; Tab passes on to the next control.
  View together(const View& all, int now, int forth) const {
    // The goal is worked out at drawing and held inside the list: of three choices with 2 chosen,
    // a step on stays at 2. From -1 a step on arrives at 0.
    const auto by = [this, now](int step) {
      return [index = index, next = std::clamp(now + step, 0, int(choices.size()) - 1)] { index.set(next); };
    };
    const std::string name = words(label);
    // `forth` is the direction of the first of the two actions. The group takes the label's words
    // as its name, as the segments do not show the label outside a form.
    return add(all.fixed(false, true), AdjustAttribute{by(forth), by(-forth)}).label(name).role(Role::group);
  }

  View segments(int now) const {
    std::vector<View> all;
    for (int i = 0; i < int(choices.size()); ++i) {
      // Both weight and colour depend on the choice, and the minimum size keeps a short segment
      // wide enough to hit.
      const View drawn = choices[size_t(i)]
                             .font(Body, i == now ? Weight::medium : Weight::regular)
                             .color(i == now ? ColorRole::ink : ColorRole::inkSecondary)
                             .lines(1)
                             .textAlign(Center)
                             .padding(Horizontal, 14)
                             .padding(Vertical, 3)
                             .limit({.min_w = 28, .min_h = scaled(24)});
      const View shown = i == now ? drawn.background(ColorRole::raised, rounded(12))
                                        .shadow({.color = Black.opacity(0.16), .radius = 3, .y = 1})
                                  : drawn;
      all.push_back(choice(i, now, shown).buttonLook(PlainButton));
    }
    return together(HStack({.gap = 2, .equal = true}, all).padding(2).background(shade(0.07), rounded(14)), now, 1);
  }

  View lines(int now) const {
    const Color tint = nearestTint;
    const bool form = insideForm;
    std::vector<View> all;
    for (int i = 0; i < int(choices.size()); ++i) {
      // The mark only shows the state; the press belongs to the whole line, which is stretched to
      // the full width for that.
      const View mark = radio(i == now, tint);
      const View line = HStack({mark, choices[size_t(i)]})
                            .limit({.max_w = Unbounded, .min_h = scaled(form ? 44 : 28), .align = Leading});
      all.push_back(choice(i, now, line).buttonLook(PlainButton));
    }
    // Here the first action goes back by one, to the line above: with 1 chosen of three it picks
    // 0, and the second picks 2.
    return together(VStack({.gap = 0, .align = Leading}, all), now, -1);
  }

  View body() const {
    const int now = index.get();
    if (insideMenu) {
      std::vector<View> all;
      for (int i = 0; i < int(choices.size()); ++i) all.push_back(choice(i, now, choices[size_t(i)]));
      // As a menu the choices go into a submenu under the label; the other looks put them straight
      // among the surrounding items, without the label.
      return look == PickerLook::menu ? Menu(label, all) : Group(all);
    }
    if (look == PickerLook::segments) return insideForm ? besideOrBelow(label, segments(now)) : segments(now);
    if (look == PickerLook::lines) return lines(now);
    std::vector<View> items;
    for (int i = 0; i < int(choices.size()); ++i) items.push_back(choice(i, now, choices[size_t(i)]));
    const View chosen = now < 0 ? Text("None") : choices[size_t(now)];
    SpeakAttribute speak{.role = Role::menu};
    // With a named label the name is the label and the chosen text the value. Without one nothing
    // is set here, and the words are left to the chosen view itself.
    if (const std::string name = words(label); !name.empty()) speak.label = name, speak.value = words(chosen);
    // The action is empty because the press has nothing to do but open the menu, which comes along
    // as the extra attribute.
    const View menu =
        Pressable(chosen, {}, std::move(speak), ButtonRole::normal, attribute(MenuAttribute{Group(items), false}));
    return besideOrBelow(label, menu);
  }
};
View PickerOf(View label, Binding<int> index, std::vector<View> choices, PickerLook look) {
  return PickerView{std::move(label), std::move(index), std::move(choices), look};
}

}  // namespace view
