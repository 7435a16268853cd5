#pragma once
// Mouse, keys, focus, drag and drop. A backend hands its events in here, in canvas coordinates.

#include "view/tree.h"

namespace view {

class Input {
 public:
  explicit Input(Tree& tree) : tree_(tree) {}

  // From the backend. True: something took it.
  bool pointer(const PointerEvent&);
  bool wheel(Point, double dx, double dy);
  bool key(const KeyPress&);              // also offered for keys inside native widgets, before the widget
  bool drop(const Drop&, bool released);  // while it moves, and at the end; at = canvas place
  void dropLeft();
  bool contextMenu(Point);  // from the menu key: the focused element's

  // From native fields.
  void typed(Element& field, std::string text);
  void submitted(Element& field);
  void fieldFocused(Element& field, bool);
  void fieldSelected(Element& field, TextRange);

  // For screen readers and Probe: exactly what a click or Return does.
  bool press(Element&);
  Element* focused() const { return focused_; }
  void focus(Element*);
  bool focusNext(bool backwards);
  bool showsFocus() const { return keys_used_; }
  // The uppermost element at a place that takes the mouse; null: none.
  Element* hit(Point);
  bool isEnabled(const Element&) const;

  // From the tree.
  void described(Element&);
  void gone(Element&);
  Rect seenPlace(const Element&) const;  // on the canvas, cut by what clips it

 private:
  Tree& tree_;
  Element* focused_ = nullptr;
  bool keys_used_ = false;
};

}  // namespace view
