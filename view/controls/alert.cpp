/*
 * Builds the panel of an alert from its title, message, optional text field and buttons. buttonsOf
 * first completes the list of buttons and puts it in order; AlertPanel then lays that one list out
 * both as a row and as a column and lets the room decide between them. A press runs the button's
 * own action and then `close`, at most once for a panel that has been built.
 */
#include "view/controls/alert.h"

#include "view/controls/parts.h"

namespace view {

// A question gets a way out; what only tells something gets "OK".
static std::vector<AlertButton> buttonsOf(const Alert& alert) {
  std::vector<AlertButton> all = alert.buttons;
  const auto has = [&](ButtonRole role) {
    return std::any_of(all.begin(), all.end(), [role](const AlertButton& b) { return b.role == role; });
  };
  // Asked before the list is completed: an empty list asks nothing, so it gets "OK" but no
  // "Cancel".
  const bool asks = std::any_of(all.begin(), all.end(), [](const AlertButton& b) { return bool(b.action); });
  if (all.empty()) all.push_back({"OK", {}, ButtonRole::standard});
  if (asks && !has(ButtonRole::cancel)) all.push_back({"Cancel", {}, ButtonRole::cancel});
  // Return does the first thing offered, unless something could be lost by it.
  if (!has(ButtonRole::standard) && !has(ButtonRole::destructive))
    for (AlertButton& b : all)
      if (b.role == ButtonRole::normal) {
        // Save and Discard, both normal, make Save the standard one; a destructive Delete beside a
        // normal Keep leaves both as they are.
        b.role = ButtonRole::standard;
        break;
      }
  std::vector<AlertButton> last;
  for (const AlertButton& b : all)
    if (b.role == ButtonRole::cancel) last.push_back(b);
  // Cancelling buttons move to the end in their own order. That is the bottom of the column and,
  // as the row is filled backwards, the place right after its spacer.
  std::erase_if(all, [](const AlertButton& b) { return b.role == ButtonRole::cancel; });
  all.insert(all.end(), last.begin(), last.end());
  return all;
}

Action cancels(const Alert& alert) {
  // Looks at the alert's own list, so where buttonsOf had to add a "Cancel" the result is an empty
  // action.
  for (const AlertButton& b : alert.buttons)
    if (b.role == ButtonRole::cancel) return b.action;
  return {};
}

View AlertPanel(const Alert& alert, Action close) {
  const std::vector<AlertButton> buttons = buttonsOf(alert);
  const auto answered = std::make_shared<bool>(false);  // it may stand until its window is next drawn
  const auto button = [&](const AlertButton& b, bool wide) {
    const View label = wide ? Text(b.title).textAlign(Center).fillWidth() : Text(b.title);
    return Button(
        label,
        [f = b.action, close, answered] {
          // Marked before the action runs, so a press that comes in during the action is ignored
          // too. Row and column share the flag.
          if (std::exchange(*answered, true)) return;
          if (f) f();
          close();
        },
        b.role);
  };
  std::vector<View> row{Spacer()}, column;
  for (auto b = buttons.rbegin(); b != buttons.rend(); ++b) row.push_back(button(*b, false));
  for (const AlertButton& b : buttons) column.push_back(button(b, true));
  const View text =
      VStack({.gap = 6, .align = Leading},
             {Text(alert.title).font(Title3, Weight::semibold).heading(),
              If(!alert.message.empty(), [&] { return Text(alert.message).color(ColorRole::inkSecondary); })});
  const View field = alert.field.bound() ? Field(alert.field, {.hint = alert.field_hint}).defaultFocus() : View();
  return VStack({.gap = 18, .align = Leading},
                {text.fixed(false, true), field,
                 buttons.size() > 3 ? VStack(column) : FirstThatFits(Axis::horizontal, {HStack(row), VStack(column)})})
      .padding(20)
      .label(alert.title)
      .role(Role::alert)
      .id(alert.message);  // the next question is another one, also for a double click
}

}  // namespace view
