#pragma once
// A window's semantic tree for screen readers.

#include <map>
#include <memory>

#include "view/semantics.h"

class QAccessibleInterface;

namespace view {

class SurfaceWidget;
class Thing;

class Speech {
 public:
  explicit Speech(SurfaceWidget&);
  ~Speech();
  void changed();    // reads the tree again soon, and tells what is different
  void focusCame();  // from elsewhere: what has it is told again
  void announce(const std::string&);

  // For what readers ask.
  void update();
  bool keeps(const Thing*);                                 // false: it has been destroyed
  Rect placeOf(const Thing&, bool in_sight = false) const;  // on the canvas
  SurfaceWidget& surface;
  std::vector<Thing*> top, notices;

 private:
  Thing* sync(const Spoken&, Thing* parent);
  bool opens() const;  // a sheet, of which readers say its first heading as its name
  std::map<std::pair<const Element*, int>, Thing*> things_;  // a link is a run of its text
  Thing* focused_ = nullptr;
  std::vector<Action> news_;  // of one update
  std::vector<std::string> announced_;
  std::pair<unsigned, std::string> title_;  // the first heading: since when it is there, and its words
  bool untitled_ = false;                   // the focus has gone, and nothing was said since
  unsigned round_ = 0;
  bool due_ = false, stale_ = true, focus_came_ = false;
};

}  // namespace view
