#pragma once
// Shared by the controls: measures and colours of their looks, and what a label says.

#include "view/node.h"

namespace view {

// Below an open menu controls are plain items; in a Form the label stands left and the control right.
extern const Environment<bool> insideMenu, insideForm;
extern const Environment<bool> labelled;  // by the row of the form: a field need not show its hint as its label

// The way back from the page that a bar stands on. The uppermost bar of the page shows the button.
struct Back {
  Action go;
  Binding<bool> shown;  // some bar has taken it
};
extern const Environment<std::shared_ptr<const Back>> nearestBack;

inline constexpr double title_bar = 52;  // its height, above a line

// A stack of which only the last is laid out and in sight. They differ by their ids.
View topOnly(std::vector<View>);

// What opens above a page begins anew: none of the page's looks and surroundings hold in it.
View begunAnew(const View&);

inline constexpr Color Danger = Color::pair(0xB3261E, 0xF2B8B5);
constexpr Color shade(double part) { return Color(ColorRole::ink).opacity(part); }  // for what can be pressed

// Marks, knobs and rows grow with the reader's text size, and do not shrink with it.
inline double scaled(double size) { return size * std::max(1.0, textScale.get()); }

// In the largest letters, names take a second line before they lose their end.
inline int nameLines() { return textScale > 1.6 ? 2 : 1; }

// All that a description says; nothing of what a struct would make.
std::string words(const View&);
// Only texts, icons and shapes: can be read out as one thing.
bool isPlain(const View&);

// A control and its label, which stand at both ends of a row in a form. The control says the label itself.
View beside(const View& label, const View& control);
// On a phone and in the largest letters, the label stands above a control that would be cut beside it.
View besideOrBelow(const View& label, const View& control);

// A button that speaks as something else: a toggle, a choice, a link. With a MenuAttribute it opens that menu, with an
// AdjustAttribute it takes the arrow keys.
View Pressable(View label, Action, SpeakAttribute, ButtonRole = ButtonRole::normal, std::optional<Attribute> more = {});

}  // namespace view
