/*
 * Records where views stand in the window and works out how a page can grow out of one of them.
 * The recorders pass frames to the HeroRegistry named by the ZoomContext in the environment. When
 * a source is asked for, the registry narrows its instances to those on screen and
 * HeroGeometry::pick chooses one; align then gives the scaling between two frames. A source's
 * container has to be recorded before its content, which is ignored until then.
 */
#include "app/ui/library/hero.h"

#include <algorithm>
#include <cmath>

#include "view/touch.h"

namespace app {

const Environment<std::optional<ZoomContext>> qvlZoom{std::nullopt};
const Environment<std::optional<core::Id>> qvlHeroInstance{std::nullopt};
const Environment<std::optional<PhoneRoute>> qvlHeroSourceRoute{std::nullopt};

HeroStyle chooseHeroStyle(bool hasSource, bool reduceMotion, bool screenReader) {
  if (screenReader || !hasSource) return HeroStyle::standard;
  return reduceMotion ? HeroStyle::crossFade : HeroStyle::hero;
}

namespace HeroGeometry {

static Point middle(const Rect& r) { return {r.x + r.w / 2, r.y + r.h / 2}; }

static double areaInSight(const Rect& r, const Rect& bounds) {
  // Needed before the product: for rectangles apart in both directions the two differences are
  // negative and would multiply to a positive area.
  if (!r.touches(bounds)) return 0;
  return (std::min(r.right(), bounds.right()) - std::max(r.x, bounds.x)) *
         (std::min(r.bottom(), bounds.bottom()) - std::max(r.y, bounds.y));
}

Point Alignment::map(Point p) const {
  // With scale 2, target (10, 10) and anchor (50, 50), the point (15, 10) goes to (60, 50).
  return {anchor.x + scale * (p.x - target.x), anchor.y + scale * (p.y - target.y)};
}

Rect Alignment::map(const Rect& r) const {
  const Point origin = map(Point{r.x, r.y});
  return {origin.x, origin.y, r.w * scale, r.h * scale};
}

// The inverse swaps the two points and takes the reciprocal scale, so (60, 50) in that example
// goes back to (15, 10). The scale must not be zero, which align ensures with its floor of 0.01.
Rect Alignment::unmap(const Rect& r) const { return Alignment{1 / scale, target, anchor}.map(r); }

Alignment align(Rect target, const Rect& onto) {
  if (target.empty()) return {1, middle(onto), middle(onto)};
  // The smaller ratio wins, so the whole target fits: 100 by 200 onto 50 by 50 gives 0.25, thus 25
  // by 50.
  return {std::max(0.01, std::min(onto.h / target.h, onto.w / target.w)), middle(onto), middle(target)};
}

Rect fallbackTarget(const Rect& source, const Rect& bounds, double top) {
  if (source.empty() || bounds.w <= 0) return {middle(bounds).x, top, 1, 1};
  const bool isWide = source.w / source.h > 1.6;
  // In bounds 400 wide, a source of 100 by 150 isn't wide and gets the lesser of 180 and 160, and
  // so a height of 240. One of 300 by 100 is wide and gets 368.
  const double width = isWide ? bounds.w - 32 : std::min(0.45 * bounds.w, 1.6 * source.w);
  return {middle(bounds).x - width / 2, top + (isWide ? 8 : 16), width, width * source.h / source.w};
}

bool isUsable(const Rect& frame, const Rect& bounds) {
  return frame.w >= 2 && frame.h >= 2 && std::isfinite(frame.x) && std::isfinite(frame.y) &&
         areaInSight(frame, bounds) >= frame.w * frame.h / 2;
}

std::optional<HeroSource> pick(const HeroSources& candidates, std::optional<Point> touch, const Rect& bounds) {
  std::optional<HeroSource> best;
  for (const auto& candidate : candidates) {  // by rising id, so the greater wins a tie
    const Rect& r = candidate.second.container;
    if (!isUsable(r, bounds)) continue;
    // A touch on a frame, or within 4 units of its edges, decides at once, but a frame too small
    // or mostly out of sight has been skipped before.
    if (touch && Rect{r.x - 4, r.y - 4, r.w + 8, r.h + 8}.contains(*touch)) return candidate;
    if (!best || areaInSight(r, bounds) >= areaInSight(best->second.container, bounds)) best = candidate;
  }
  return best;
}

}  // namespace HeroGeometry

// --- The registry

void HeroRegistry::updateSource(const ZoomSourceID& id, const core::Id& instance, const Rect& container,
                                double radius) {
  auto known = std::ranges::find_if(sources, [&](const auto& one) { return one.first == id; });
  if (known == sources.end()) known = sources.emplace(known, id, HeroSources());
  // Creates the entry if it is new; a known one keeps its content, as just the other two fields
  // are written.
  HeroSourceFrame& frame = known->second[instance];
  frame.container = container, frame.radius = radius;
}

void HeroRegistry::updateContent(const ZoomSourceID& id, const core::Id& instance, const Rect& frame) {
  for (auto& [key, instances] : sources)
    if (key == id && instances.contains(instance)) instances[instance].content = frame;
}

void HeroRegistry::prune(int depthCount) {
  std::erase_if(sources, [&](const auto& one) {
    if (one.first.depth < depthCount) return false;
    // The instances leave onScreen as well, or their ids would stay there after the sources are
    // gone.
    for (const auto& [instance, frame] : one.second) disappeared(instance);
    return true;
  });
  targets.erase(targets.lower_bound(depthCount), targets.end());
}

HeroSources HeroRegistry::shown(const ZoomSourceID& id) const {
  HeroSources found;
  for (const auto& [key, instances] : sources)
    if (key == id) found = instances;
  std::erase_if(found, [this](const auto& one) { return !onScreen.contains(one.first); });
  return found;
}

std::optional<HeroSourceFrame> HeroRegistry::source(const ZoomSourceID& id, const core::Id& instance) const {
  const HeroSources all = shown(id);
  return all.contains(instance) ? std::optional(all.at(instance)) : std::nullopt;
}

std::optional<HeroSource> HeroRegistry::source(const ZoomSourceID& id, const Rect& bounds) const {
  return HeroGeometry::pick(shown(id), lastTouch, bounds);
}

// --- The recorders

namespace {

struct RecordedTarget {
  View content;
  double radius;
  View body() const {
    const std::optional<ZoomContext>& zoom = qvlZoom;
    // Depth 0 is a tab's root, so no target is recorded for it.
    if (!zoom || zoom->depth == 0) return content;
    return onPlace(content, [zoom = *zoom, radius = radius](const Rect& frame) {
      zoom.hero->updateTarget(zoom.depth, frame, radius);
    });
  }
};

struct RecordedContent {
  View content;
  View body() const {
    if (!*qvlZoom || !*qvlHeroInstance || !*qvlHeroSourceRoute) return content;
    const ZoomContext& zoom = **qvlZoom;
    // Route and depth form the id of the source, so they must equal those given to updateSource or
    // the frame is dropped.
    return onPlace(content,
                   [hero = zoom.hero, id = ZoomSourceID{**qvlHeroSourceRoute, zoom.depth},
                    instance = **qvlHeroInstance](const Rect& frame) { hero->updateContent(id, instance, frame); });
  }
};

}  // namespace

View HeroTarget::operator()(const View& content) const { return RecordedTarget{content, radius}; }
View HeroContent::operator()(const View& content) const { return RecordedContent{content}; }

}  // namespace app
