#pragma once
// What moves: opacity, offset, scale, turn, fixed sizes; views that come and go.

#include "view/tree.h"

namespace view {

class Animator {
 public:
  explicit Animator(Tree& tree) : tree_(tree) {}

  // The tree has given an element another description.
  void changed(Element&, const Node& before);
  void frame();  // Surface::nextFrame has come

  // An element has left. With a transition that is to be seen, it is taken over here, painted until it is over, and
  // takes no part in anything else.
  bool keep(std::unique_ptr<Element>&);
  std::vector<Element*> leaving(const Element& parent) const;

  // Asked by painting, input and layout: an attribute's value at this moment. `i` counts attributes of one type.
  double opacity(const Element&, const OpacityAttribute&, size_t i) const;
  OffsetAttribute offset(const Element&, const OffsetAttribute&, size_t i) const;
  double scale(const Element&, const ScaleAttribute&, size_t i) const;
  double degrees(const Element&, const RotationAttribute&, size_t i) const;

 private:
  [[maybe_unused]] Tree& tree_;
};

}  // namespace view
