#pragma once
// Buttons, menus, toggles, pickers, fields and what else people press and type into. Included by view.h.
// A label is any view; a text in quotes will do.

#include "view/view.h"

namespace view {

enum class ControlSize : uint8_t { mini, small, regular, large };

// --- Buttons

struct ButtonState {
  View label;
  ButtonRole role = ButtonRole::normal;
  bool pressed = false, hovered = false, enabled = true;
  bool menu = false;  // opens a menu and is no mere icon: the look may add a small arrow
};
// Draws a button around its label. A plain function, so that looks can be compared.
struct ButtonLook {
  View (*draw)(const ButtonState&) = nullptr;
  bool operator==(const ButtonLook&) const = default;
};
extern const ButtonLook PlainButton;       // only the label
extern const ButtonLook BorderedButton;    // as delivered
extern const ButtonLook ProminentButton;   // filled with the tint
extern const ButtonLook BorderlessButton;  // the label in the tint
extern const ButtonLook ToolbarButton;     // the label, with a ground under the mouse; as delivered in toolbars

View Button(View label, Action, ButtonRole = ButtonRole::normal);  // its whole rectangle is clickable
View Link(View label, std::string address);
View ShareButton(View label, std::function<std::vector<Drag>()> things);  // copies or saves what is shared

// The items are Buttons, Toggles, Pickers, Dividers, Menus and Groups of them, built when the menu opens and again
// while it is open. `Label(text, symbol, second line)` gives an item its icon and second line. The first item of
// Section("Title", ...) is its title.
View Menu(View label, View items);
View Menu(View label, Views items);

// --- Choices

enum class ToggleLook : uint8_t { automatic, checkbox, onOff, button };
View Toggle(View label, Binding<bool>, ToggleLook = ToggleLook::automatic);

enum class PickerLook : uint8_t { menu, lines, segments };
View PickerOf(View label, Binding<int> index, std::vector<View> choices, PickerLook);  // -1: none chosen

template <class T>
struct Choice {
  T value;
  View label;
};
template <class T>
View Picker(View label, Binding<T> chosen, std::vector<Choice<T>> choices, PickerLook look = PickerLook::menu) {
  std::vector<View> labels;
  auto values = std::make_shared<std::vector<T>>();
  for (auto& choice : choices) labels.push_back(choice.label), values->push_back(choice.value);
  return PickerOf(std::move(label),
                  {[chosen, values] {
                     const T now = chosen.get();
                     for (size_t i = 0; i < values->size(); ++i)
                       if ((*values)[i] == now) return int(i);
                     return -1;
                   },
                   [chosen, values](int i) { chosen.set((*values)[size_t(i)]); }},
                  std::move(labels), look);
}

// --- Typing

struct TextRange {
  int from = 0, to = 0;  // in code points
  bool operator==(const TextRange&) const = default;
};
struct FieldOptions {
  std::string hint{};
  int from = 1, to = 1;  // lines: grows from one to the other, then scrolls
  bool secure = false;   // with a button that reveals
  bool search = false;   // with a magnifying glass and a button that clears
  bool plain = false;    // without frame or line of its own
  bool code = false;     // in letters of one width
  Action submit{};       // Return; Ctrl+Return in a field of several lines
  Binding<TextRange> selection{};
  std::function<bool(const std::string&)> accepts{};  // what else would become the text is not typed; for one line
};
View Field(Binding<std::string> text, FieldOptions = {});

// Around a plain Field and what stands beside its text. A click anywhere in it puts the cursor into the field, and its
// edge shows that it is there.
View FieldFrame(View content, Fill ground, Shape, Color edge = Clear);

struct NumberOptions {
  std::string hint{};
  double least = -1e15, most = 1e15;
  int decimals = 0;
  size_t digits = 1;  // at least, as the minutes of a time have two
  Action submit{};
};
View NumberField(Binding<std::optional<double>>, NumberOptions = {});  // an absent number is an empty field

View Stepper(View label, Binding<double>, double least, double most, double step = 1);
View Slider(View label, Binding<double>, double least, double most, double step = 0, Action released = {});

// Moments are milliseconds since 1970 UTC.
struct DateOptions {
  bool time = false;   // hours and minutes too
  std::string zone{};  // "Europe/Berlin"; empty: this computer's
  std::optional<int64_t> earliest{}, latest{};
};
View DateField(View label, Binding<int64_t> moment, DateOptions = {});

// --- State of things
View Spinner();
View ProgressBar(double part);  // 0 to 1

// --- Larger pieces
View Disclosure(View label, Binding<bool> open, View content);
View EmptyState(std::string symbol, std::string title, std::string message = {}, View actions = {});
View Form(Views sections);  // label left, control right, in grouped cards
View FormRow(View label, View control);
View FormField(View caption, View control);                  // below its caption, as wide as the form
View Section(View header, Views content, View footer = {});  // in a Form, List or Menu

}  // namespace view
