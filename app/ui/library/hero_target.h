#pragma once
// Modifiers that tell the phone's HeroRegistry where a view is. Elsewhere they do nothing.

#include "view/view.h"

namespace app {

struct HeroTarget {  // what a pushed page grows into:  cover.with(HeroTarget{3})
  double radius = 0;
  view::View operator()(const view::View&) const;
};
struct HeroContent {  // the part of a source that grows
  view::View operator()(const view::View&) const;
};

}  // namespace app
