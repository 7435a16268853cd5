// Views that stay while others cover them, and learn when they are seen again.
#include "view/controls/parts.h"
#include "view/input.h"
#include "view/layout.h"
#include "view/touch.h"

namespace view {

// Holds where no stack says otherwise, so a view outside topOnly() counts as seen.
const Environment<bool> inSight{true};

struct Sighted {
  View content;
  Action came, left;
  View body() const {
    const bool seen = inSight;
    // With `seen` false the task hands back an empty Action, so a view that starts out covered has
    // no leaving to tell.
    return content.task(seen, [seen, came = came, left = left] {
      if (seen && came) came();
      return seen ? left : Action();
    });
  }
};
View onSight(const View& content, Action came, Action left) {
  return Sighted{content, std::move(came), std::move(left)};
}

View onPlace(const View& content, std::function<void(const Rect&)> f) {
  return add(content, PlaceAttribute{std::move(f)});
}

View cursor(const View& content, std::function<Cursor(Point)> f) { return add(content, CursorAttribute{std::move(f)}); }

View inked(const View& content) { return add(content, InkAttribute{}); }

View topOnly(std::vector<View> all) {
  const bool seen = inSight;
  // Only the last view can inherit `seen`; if this stack is itself covered, even that one gets
  // false.
  for (View& one : all) one = one.environment(inSight, seen && &one == &all.back());
  // Read before `all` is moved from below. The list must hold at least one view.
  const std::string top = all.back().node()->id;
  return add(ZStack(std::move(all)), TopOnlyAttribute{}).onChange(top, [] {
    Element& stack = *Tree::running();
    stack.tree.input().coveredAnew(stack);
  });
}

struct OneOfView {
  size_t shown;
  Views views;
  View body() const {
    std::vector<View> all;
    for (size_t i = 0; i < views.size(); ++i) all.push_back(ZStack({views[i]}).fill().id(std::to_string(i)));
    // Brings the shown view to the end, which is the top: with three views and `shown` 1 the order
    // becomes 0, 2, 1. The ids were given before, so they stay with their views.
    std::rotate(all.begin() + long(shown), all.begin() + long(shown) + 1, all.end());
    return topOnly(std::move(all));
  }
};
View OneOf(size_t shown, Views views) { return shown < views.size() ? OneOfView{shown, std::move(views)} : View(); }

}  // namespace view
