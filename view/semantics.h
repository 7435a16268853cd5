#pragma once
// One tree of what there is to say and do, for screen readers, tests, menus and shortcuts.

#include "view/tree.h"

namespace view {

struct SpokenAction {
  std::string name;
  Action run;
};

struct Spoken {
  Element* element = nullptr;
  Role role = Role::group;
  std::string label, value, hint, tag;
  bool enabled = true, selected = false, heading = false, focused = false, live = false;
  std::optional<bool> checked, expanded;
  bool pressable = false;  // with Input::press
  int run = -1;            // of a text: a link that can be pressed
  Action raise, lower;
  std::vector<SpokenAction> actions;  // named ones
  Rect place;                         // on the canvas
  std::vector<Spoken> children;
};

Spoken semantics(Element& from);
Spoken speakOf(Element&);             // one element; without a role when it has nothing to say
std::string wordsOf(const Spoken&);   // its label, or what stands in it but for buttons
std::string describe(const Spoken&);  // one indented line an element, for messages of failed tests
std::vector<MenuItem> menuItems(Element& loose);

}  // namespace view
