#pragma once
// What is selected in a painted text, and the runs of a text that can be clicked.

#include "view/tree.h"

namespace view {

class TextSelection {
 public:
  explicit TextSelection(Tree& tree) : tree_(tree) {}

  bool isLive(const Element& text, size_t run) const;     // a link, an action, or still masked
  int runAt(const Element& text, Point on_canvas) const;  // the live one at a place; -1: none
  Rect runPlace(const Element& text, size_t run) const;   // on the canvas
  std::pair<size_t, size_t> runBytes(const Element& text, size_t run) const;
  bool press(Element& text, size_t run);
  bool uncovered(const Element& text, size_t run) const;

  void begin(Element& text, Point, int clicks, bool extend);  // two clicks take a word, three all
  void to(Point);
  void clear() { set(nullptr, 0, 0); }
  void all();
  bool copy();  // false: nothing is selected
  Element* text() const { return text_; }
  bool selects() const { return anchor_ != head_; }
  std::pair<size_t, size_t> range() const { return {std::min(anchor_, head_), std::max(anchor_, head_)}; }
  void described(const Element&);  // another text is not selected

 private:
  size_t byteAt(const Element& text, Point) const;
  void set(Element* text, size_t anchor, size_t head);

  Tree& tree_;
  Handle text_;
  size_t anchor_ = 0, head_ = 0;
  std::string words_;  // of the whole text
};

}  // namespace view
