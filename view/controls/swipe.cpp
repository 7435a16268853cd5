// Rows that a finger moves aside, and the preview above a context menu.
#include <cmath>

#include "view/controls/parts.h"
#include "view/finger.h"
#include "view/touch.h"

namespace view {

const Environment<bool> touchMode{false}, keyboardShown{false};

static constexpr double button_width = 84, full_swipe = 0.55;  // the latter of the row's width

struct SwipeView {
  View row;
  SwipeActions actions;
  // Above zero the row lies to the right and bares the leading buttons, below zero the trailing
  // ones.
  State<double> shift{0};
  State<Side> side{Center};  // whose buttons lie behind, also while they are covered again
  // Counts up at each rest but not while the finger moves, so that the animation tied to it
  // belongs to coming to rest.
  State<int> rests{0};

  const std::vector<SwipeAction>& at(Side edge) const { return edge == Leading ? actions.leading : actions.trailing; }
  double room(Side edge) const { return button_width * double(at(edge).size()); }

  void moveTo(double x) const {
    // An edge without actions does not give way. At zero `side` is left as it was, so the buttons
    // remain behind a row that slides back.
    shift = at(x > 0 ? Leading : Trailing).empty() ? 0 : x;
    if (shift != 0) side = shift > 0 ? Leading : Trailing;
  }
  void restAt(double x) const {
    moveTo(x);
    rests = rests + 1;
  }
  void open(Side edge) const { restAt(edge == Leading ? room(edge) : -room(edge)); }
  void run(const Action action) const {
    // Closes first, so the action already finds the row at rest.
    restAt(0);
    if (action) action();
  }
  void lift(double width) const {
    const double far = std::abs(shift);
    if (far < button_width / 2 || at(side).empty()) return restAt(0);
    // With two buttons on a row 400 wide: below 42 it closes, below 220 it opens, and from there
    // the first action runs. Many buttons push that limit out, to a quarter button beyond the open
    // place, so that opening stays possible.
    if (far < std::max(full_swipe * width, room(side) + button_width / 4)) return open(side);
    run(at(side).front().action);
  }
  bool key(const KeyPress& press) const {
    if (press.modifiers != Ctrl || (press.key != "Left" && press.key != "Right")) return false;
    // Either key closes an open row. An edge without actions has no room, so opening it leaves the
    // row in place.
    shift != 0 ? restAt(0) : open(press.key == "Left" ? Trailing : Leading);
    return true;
  }

  View button(const SwipeAction& one) const {
    const Color plain = Color::hex(one.role == ButtonRole::destructive ? 0xB3261E : 0x6B6B70);
    const View label = VStack({.gap = 2}, {If(!one.symbol.empty(), [&] { return Icon(one.symbol).silent(); }),
                                           Text(one.title).lines(2).textAlign(Center).shrink(0.6)});
    return Button(label.font(Caption, Weight::semibold)
                      .color(one.tint ? Color(ColorRole::paper) : White)
                      .frame(button_width - 8)
                      .limit({.min_w = 0, .max_w = Unbounded, .max_h = Unbounded})
                      .background(one.tint.value_or(plain))
                      .clip(),
                  [this, action = one.action] { run(action); })
        .buttonLook(PlainButton);
  }
  View buttons() const {
    if (side == Center) return {};
    Views all;
    // Puts the first action at the outer edge on both sides, the one that a full swipe runs.
    for (const SwipeAction& one : at(side)) all.insert(side == Leading ? all.end() : all.begin(), button(one));
    const View strip = HStack({.gap = 0}, std::move(all)).frame(std::abs(shift)).clip();
    // Buttons that are covered again are still there, but can be neither pressed nor heard.
    return add(strip, UncoveredAttribute{}).disabled(shift == 0).silent(shift == 0);
  }

  View body() const {
    // The same actions are also given to the row by name, so they do not depend on a swipe.
    View named = row;
    for (const Side edge : {Leading, Trailing})
      for (const SwipeAction& one : at(edge)) named = named.action(one.title, one.action);
    const View whole = named.offset(shift, 0).background(buttons(), side).animate(easeOut(0.2), *rests);
    // The row is clipped, and has an action for closing it, only while it is moved aside.
    return add(shift != 0 ? whole.clip() : whole,
               SwipeAttribute{[this](double dx) { moveTo(shift + dx); }, [this](double width) { lift(width); },
                              shift != 0 ? [this] { restAt(0); } : Action()})
        .onKey([this](const KeyPress& press) { return key(press); });
  }
};

View swipeable(const View& row, SwipeActions actions) {
  if (!row || (actions.leading.empty() && actions.trailing.empty())) return row;
  return SwipeView{row, std::move(actions)};
}

struct Previewed {
  View content, items, preview;
  State<bool> shown{false};
  View body() const {
    // One state serves both the menu's attribute and the popover, so the two agree on whether the
    // preview is shown.
    return add(content.contextMenu(items), PreviewAttribute{shown.bind()}).popover(shown.bind(), [preview = preview] {
      return preview;
    });
  }
};
View menuWithPreview(const View& content, View items, View preview) {
  return Previewed{content, std::move(items), std::move(preview)};
}

}  // namespace view
