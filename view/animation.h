#pragma once
// What moves: opacity, offset, scale, turn, fixed sizes; views that come and go.

#include "view/tree.h"

namespace view {

class Animator {
 public:
  explicit Animator(Tree&);
  ~Animator();

  // The tree has given an element another description.
  void changed(Element&, const Node& before);
  void appeared(Element&);
  void gone(Element&);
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
  Size size(const Element& frame) const;

  // How a view that comes, goes or travels looks at this moment, beside its attributes.
  struct Passing {
    double opacity = 1, x = 0, y = 0, scale = 1;
  };
  std::optional<Passing> passing(const Element&) const;

 private:
  enum class What : uint8_t { opacity, offset, scale, turn, size, presence, travel };
  struct Value {
    double a = 0, b = 0;
    bool operator==(const Value&) const = default;
  };
  struct Track;
  void start(Element&, What, size_t i, Value from, Value to, const Motion&);
  const Track* find(const Element&, What, size_t i) const;
  const Motion* covering(const Element&) const;
  bool still(const Element&) const;
  void travel(Element&, const Rect& from);
  void repaint(Track&);

  Tree& tree_;
  std::vector<std::unique_ptr<Track>> tracks_;
  std::vector<std::pair<const Element*, Motion>> moving_;  // whose `animate` value has changed in this turn
  std::vector<std::unique_ptr<Element>> leaving_;
  std::vector<Element*> heroes_;
};

}  // namespace view
