#pragma once
// What a page needs in order to grow out of the view that was tapped: where both are, and the arithmetic between them.

#include <map>
#include <set>

#include "app/ui/library/hero_target.h"
#include "app/ui/library/phone_navigator.h"

namespace app {

struct ZoomSourceID {
  PhoneRoute route;  // that it opens
  int depth = 0;     // of the screen on which it stands
  bool operator==(const ZoomSourceID&) const = default;
};

// All frames are in the window's coordinates.
struct HeroSourceFrame {
  Rect container;
  std::optional<Rect> content{};  // the part that grows, such as the cover in a row
  double radius = 0;
  Rect element() const { return content.value_or(container); }
  bool operator==(const HeroSourceFrame&) const = default;
};
struct HeroTargetFrame {
  Rect frame;
  double radius = 0;
  bool operator==(const HeroTargetFrame&) const = default;
};
using HeroSources = std::map<core::Id, HeroSourceFrame>;  // by instance: a book may stand in two rows
using HeroSource = std::pair<core::Id, HeroSourceFrame>;

enum class HeroStyle : std::uint8_t { hero, crossFade, standard };
HeroStyle chooseHeroStyle(bool hasSource, bool reduceMotion, bool screenReader);

namespace HeroGeometry {

struct Alignment {  // scales about `target`, and moves that to `anchor`; as made, the identity
  double scale = 1;
  Point anchor{}, target{};
  Point map(Point) const;
  Rect map(const Rect&) const;
  Rect unmap(const Rect&) const;
  bool operator==(const Alignment&) const = default;
};

Alignment align(Rect target, const Rect& onto);  // as large as fits, in the middle
Rect fallbackTarget(const Rect& source, const Rect& bounds, double top);

bool isUsable(const Rect& frame, const Rect& bounds);  // at least half of it is in sight
// The one that was touched, else the one of which most is in sight.
std::optional<HeroSource> pick(const HeroSources&, std::optional<Point> touch, const Rect& bounds);

}  // namespace HeroGeometry

// One for each stack of screens. Only `hidden` is observed: frames come with every layout.
struct HeroRegistry {
  Prop<std::optional<core::Id>> hidden;
  std::vector<std::pair<ZoomSourceID, HeroSources>> sources;
  std::map<int, HeroTargetFrame> targets;  // by depth
  std::set<core::Id> onScreen;
  std::optional<Point> lastTouch;

  void updateSource(const ZoomSourceID&, const core::Id& instance, const Rect& container, double radius);
  void updateContent(const ZoomSourceID&, const core::Id& instance, const Rect& frame);  // of a known source only
  void appeared(const core::Id& instance) { onScreen.insert(instance); }
  void disappeared(const core::Id& instance) { onScreen.erase(instance); }
  void updateTarget(int depth, const Rect& frame, double radius) { targets[depth] = {frame, radius}; }
  void hide(std::optional<core::Id> instance) { hidden = std::move(instance); }
  void prune(int depthCount);  // forgets all from this depth on

  std::optional<HeroSourceFrame> source(const ZoomSourceID&, const core::Id& instance) const;  // while on screen
  std::optional<HeroSource> source(const ZoomSourceID&, const Rect& bounds) const;             // to start from

 private:
  HeroSources shown(const ZoomSourceID&) const;
};

struct ZoomContext {
  std::shared_ptr<HeroRegistry> hero;
  PhoneNavigator* nav = nullptr;
  PhoneTab tab = PhoneTab::home;
  int depth = 0;  // 0: the tab's root
  bool operator==(const ZoomContext&) const = default;
};
extern const Environment<std::optional<ZoomContext>> qvlZoom;  // set by the stacks of the phone's tabs

// The source that a HeroContent belongs to.
extern const Environment<std::optional<core::Id>> qvlHeroInstance;
extern const Environment<std::optional<PhoneRoute>> qvlHeroSourceRoute;

}  // namespace app
