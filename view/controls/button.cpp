/*
 * Makes a label and an action into something that can be pressed, and finds the words that a label
 * stands for. Button and Link both go through Pressable, which wraps them in a ButtonView. Its
 * body takes the nearest look from the environment, lets it draw the label for the present state,
 * and then adds the press, hover and speech attributes to what was drawn. The looks are plain
 * functions from a ButtonState to a View, so they hold no state themselves.
 */
#include "view/controls/parts.h"
#include "view/desktop.h"

namespace view {

// --- What a label says

static void gather(const View& view, std::string& out) {
  // Adds the words of one subtree to `out`, with ", " between parts: a stack of the texts "Save"
  // and "now" gives "Save, now". A node with words of its own ends the descent, so a label given
  // to a stack replaces what its children say.
  if (!view) return;
  const Node& node = *view.node();
  std::string own;
  bool silent = false;
  // The first label that is not empty wins, but a single silent attribute is enough to drop the
  // node with its children.
  node.each<SpeakAttribute>([&](const SpeakAttribute& a) {
    if (own.empty() && a.label) own = *a.label;
    silent |= a.silent;
  });
  if (silent) return;
  const auto* label = node.find<LabelAttribute>();
  if (own.empty() && label) own = label->text;
  // Text is the last resort, after a spoken label and a LabelAttribute. Its runs are joined
  // without a separator because they are pieces of one text.
  if (const auto* text = node.find<TextAttribute>(); own.empty() && text)
    for (const Run& run : text->runs) own += run.text;
  if (!own.empty()) {
    out += (out.empty() ? "" : ", ") + own;
    return;
  }
  for (const View& child : node.children) gather(child, out);
}
std::string words(const View& view) {
  std::string out;
  gather(view, out);
  return out;
}

bool isPlain(const View& view) {
  // An empty view has nothing to react to, so it counts as plain.
  if (!view) return true;
  const Node& node = *view.node();
  // The last comparison relies on the order of Kind: whatever is declared from `scroll` on is not
  // plain. A new kind must be put on the right side of it.
  if (node.kind == Kind::composed || node.kind == Kind::field || node.kind == Kind::native || node.kind >= Kind::scroll)
    return false;
  for (const Attribute& a : node.attributes)
    for (const AttributeType* type : {&attributeType<PressAttribute>, &attributeType<TapAttribute>,
                                      &attributeType<ActionAttribute>, &attributeType<AdjustAttribute>})
      if (a.type == type) return false;
  return std::all_of(node.children.begin(), node.children.end(), isPlain);
}

// --- Looks

struct Measures {
  // `least` is the smallest width and also the smallest height, padding included.
  double x, y, least;
  TextStyle text;
};
static Measures measures() {
  // The regular size leaves the switch and shares the return below it.
  switch (nearestControlSize) {
    case ControlSize::mini: return {8, 2, 18, Caption};
    case ControlSize::small: return {10, 4, 22, Subheadline};
    case ControlSize::large: return {18, 9, 36, Body};
    case ControlSize::regular: break;
  }
  return {14, 6, 28, Body};
}

static bool isIcon(const View& label) { return label && label.node()->kind == Kind::icon; }

// Its own height, however little room there is; pale while it is disabled.
static View drawn(const View& ground, bool on) {
  const View whole = ground.fixed(false, true);
  return on ? whole : whole.opacity(0.4);
}

static View plain(const ButtonState& s) {
  // A lone icon is too small to be hit.
  const View label = isIcon(s.label) ? s.label.limit({.min_w = 28, .min_h = 28}) : s.label;
  // Pressing shows only on an enabled button; a disabled one stays at 0.4 either way.
  return label.opacity(s.enabled ? s.pressed ? 0.6 : 1 : 0.4);
}

// What opens a menu shows it.
static View withArrow(const ButtonState& s) {
  if (!s.menu) return s.label;
  return HStack({.gap = 6}, {s.label, Icon("chevron.down", IconSize::small).font(Caption).silent()});
}

static View filled(const ButtonState& s, Color ink, Color fill) {
  const Measures m = measures();
  const bool icon = isIcon(s.label);
  // An icon gets the vertical padding on its sides too, so at regular size it has 6 all round
  // where a text has 14 at the sides. The limit comes after the padding, so the minimum of 28 is
  // that of the whole button, and the background after both, so it fills them.
  return drawn(withArrow(s)
                   .font(m.text, Weight::medium)
                   .color(ink)
                   .lines(nameLines())
                   .padding(Horizontal, icon ? m.y : m.x)
                   .padding(Vertical, m.y)
                   .limit({.min_w = m.least, .min_h = m.least})
                   .background(fill, capsule()),
               s.enabled);
}

static View prominent(const ButtonState& s) {
  // Pressed is asked before hovered, since both can be true at once.
  const Color fill = s.role == ButtonRole::destructive ? Danger : Color(nearestTint);
  return filled(s, ColorRole::onAccent, fill.opacity(s.pressed ? 0.75 : s.hovered ? 0.9 : 1));
}
static View bordered(const ButtonState& s) {
  // The standard button stands out even where the bordered look is in force, so an alert needs no
  // look of its own.
  if (s.role == ButtonRole::standard) return prominent(s);
  return filled(s, s.role == ButtonRole::destructive ? Danger : Color(ColorRole::ink),
                shade(s.pressed   ? 0.16
                      : s.hovered ? 0.11
                                  : 0.07));
}
static View borderless(const ButtonState& s) {
  return plain(s).color(s.role == ButtonRole::destructive ? Danger : Color(nearestTint));
}
static View toolbar(const ButtonState& s) {
  const bool icon = isIcon(s.label);
  return drawn(withArrow(s)
                   .padding(Horizontal, icon ? 6 : 10)
                   .limit({.min_w = 32, .min_h = 32})
                   .background(s.pressed   ? shade(0.12)
                               : s.hovered ? shade(0.07)
                                           : Clear,
                               rounded(8)),
               s.enabled);
}

const ButtonLook PlainButton{plain}, BorderedButton{bordered}, ProminentButton{prominent}, BorderlessButton{borderless},
    ToolbarButton{toolbar};
// These hold wherever no view further out has set another value.
const Environment<ButtonLook> nearestButtonLook{ButtonLook{bordered}};
const Environment<ControlSize> nearestControlSize{ControlSize::regular};
const Environment<Color> nearestTint{ColorRole::accent};

// --- Buttons

struct ButtonView {
  View label;
  Action action;
  ButtonRole role;
  SpeakAttribute speak;
  std::optional<Attribute> more;
  // Written through the bindings that body hands out, and read when the look draws.
  State<bool> pressed{false}, hovered{false};

  View body() const {
    const ButtonLook look = nearestButtonLook;
    // In a menu the bare label is passed on and no look is applied. A lone icon that opens a menu
    // is drawn without the arrow.
    const View shown = insideMenu
                           ? label
                           : look.draw({.label = label,
                                        .role = role,
                                        .pressed = pressed,
                                        .hovered = hovered,
                                        .enabled = enabled,
                                        .menu = more && more->type == &attributeType<MenuAttribute> && !isIcon(label)});
    View button = add(shown, PressAttribute{action, role, pressed.bind()}).onHover(hovered.bind());
    // Carries what else the button can do, such as the menu of a picker or the steps of a date
    // field.
    if (more) button = add(button, *more);
    // A default `speak` is left off, so the button gets no empty speech attribute.
    return speak == SpeakAttribute{} ? button : add(button, speak);
  }
};

View Pressable(View label, Action action, SpeakAttribute speak, ButtonRole role, std::optional<Attribute> more) {
  return ButtonView{std::move(label), std::move(action), role, std::move(speak), std::move(more)};
}
View Button(View label, Action action, ButtonRole role) {
  return Pressable(std::move(label), std::move(action), {}, role);
}

View Link(View label, std::string address) {
  const auto open = [address] {
    // Without a desktop the link does nothing. It is looked up at the press, not when the link is
    // made.
    if (Desktop* outside = desktop) outside->openAddress(address);
  };
  return Pressable(std::move(label), open, {.role = Role::link}).buttonLook(BorderlessButton);
}

}  // namespace view
