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
  void changed();  // reads the tree again soon, and tells what is different
  void announce(const std::string&);

  void update();
  SurfaceWidget& surface;
  std::vector<Thing*> top;
  std::string announced;

 private:
  Thing* sync(const Spoken&, Thing* parent);
  std::map<std::pair<const Element*, int>, Thing*> things_;  // a link is a run of its text
  unsigned round_ = 0;
  bool due_ = false, stale_ = true;
};

}  // namespace view
