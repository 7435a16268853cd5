// What is moved within its frame, and what shares a window: scrolls with their edge buttons, panes with their edges.
#include <algorithm>

#include "view/controls/parts.h"
#include "view/layout.h"
#include "view/touch.h"

namespace view {

static View scroll(Axis axis, View content, ScrollOptions options) {
  return make(Kind::scroll, {attribute(ScrollAttribute{axis, std::move(options)})}, {std::move(content)});
}

// A sideways rail with buttons over its edges, where there is more to see. A finger needs none, and would hit them.
struct Rail {
  View content;
  ScrollOptions options;
  State<ScrollPlace> place{};
  State<int> pages{0};  // forth and back

  View edge(bool shown, const char* symbol, const char* name, int step) const {
    if (!shown || touchMode) return {};
    return Button(
               Icon(symbol).frame(32, 32).background(ColorRole::surface, circle()).border(ColorRole::edge, 1, circle()),
               [this, step] { pages = pages + step; })
        .buttonLook(PlainButton)
        .label(name)
        .padding(Horizontal, 4);
  }
  // What goes on beyond an edge fades there, as a cover cut in two would look broken. What lies behind shows through.
  View faded(const View& rail, bool before, bool after) const {
    if (!before && !after) return rail;
    const double reach = std::min(64 / place->seen, 0.5);
    return rail.mask(
        {.stops = {{before ? Clear : Black, 0}, {Black, reach}, {Black, 1 - reach}, {after ? Clear : Black, 1}},
         .to = {1, 0}});
  }
  View body() const {
    const bool before = place->offset > 0.5, after = place->left() > 0.5;
    ScrollOptions own = options;
    own.bars = false;
    own.moved = [this](const ScrollPlace& now) {
      place = now;
      if (options.moved) options.moved(now);
    };
    const View rail = add(scroll(Axis::horizontal, content, std::move(own)), ScrollPagesAttribute{pages.bind()});
    return faded(rail, before, after)
        .overlay(edge(before, "chevron.left", "Scroll back", -1), Leading)
        .overlay(edge(after, "chevron.right", "Scroll on", 1), Trailing);
  }
};

View Scroll(Axis axis, View content, ScrollOptions options) {
  if (options.edgeButtons) return Rail{std::move(content), std::move(options)};
  return scroll(axis, std::move(content), std::move(options));
}
View Scroll(View content) { return Scroll(Axis::vertical, std::move(content)); }

struct SplitView {
  static constexpr double least_detail = 320;
  View sidebar, detail, inspector;
  SplitOptions options;
  State<double> sidebar_width{0}, inspector_width{0};  // as dragged
  State<double> grabbed{0};

  // A broader area around the line between two panes, which can be dragged. It lies over both.
  View grip(const State<double>& width, double now, double least, double most, int direction) const {
    const View handle = Filled({}, Clear).frame(9, Ideal).onPointer([=, this, &width](const PointerEvent& event) {
      if (event.kind == PointerEvent::press) grabbed = event.at.x;
      if (event.kind == PointerEvent::move) width = std::clamp(now + direction * (event.at.x - grabbed), least, most);
      return event.kind <= PointerEvent::release;
    });
    return handle.padding(direction > 0 ? Leading : Trailing, now - 4);
  }
  View panes(double width) const {
    SplitOptions o = options;
    // Large letters need broader panes, as far as there is room.
    const double letters = std::clamp(textScale.get(), 1.0, width >= 900 ? 1.4 : 1.2);
    for (double* side : {&o.sidebar_least, &o.sidebar_ideal, &o.sidebar_most, &o.inspector_least, &o.inspector_ideal,
                         &o.inspector_most})
      *side *= letters;
    o.sidebar_most = std::clamp(width - least_detail * letters, o.sidebar_least, o.sidebar_most);
    const bool left = sidebar && (!o.sidebar_shown.bound() || o.sidebar_shown.get());
    const bool right = inspector && (!o.inspector_shown.bound() || o.inspector_shown.get());
    const double left_width =
        sidebar_width > 0 ? std::clamp(sidebar_width.get(), o.sidebar_least, o.sidebar_most) : o.sidebar_ideal;
    double room = width - (left ? left_width + 1 : 0);
    const double free = room - least_detail * letters - 1;
    const double right_width = inspector_width > 0               ? inspector_width.get()
                               : free >= options.inspector_ideal ? std::min(free, o.inspector_ideal)
                                                                 : o.inspector_ideal;
    const bool beside = right && right_width <= free;  // else the inspector lies over the detail
    if (beside) room -= right_width + 1;
    const View panel = If(right, [&] {
      const View pane =
          HStack({.gap = 0}, {Divider(), inspector.fill(Top).frame(right_width)})
              .overlay(grip(inspector_width, right_width, o.inspector_least, o.inspector_most, -1), Trailing)
              .background(beside ? Clear : Color(ColorRole::paper))
              .padding(Top, beside ? 0 : title_bar + 1);  // the tools there stay in reach
      if (beside || !options.inspector_shown.bound()) return pane;
      return pane.shortcut("Escape", [this] { options.inspector_shown.set(false); });
    });
    return HStack({.gap = 0},
                  {
                      If(left, [&] { return sidebar.fill(Top).frame(left_width); }),
                      If(left, [] { return Divider(); }),
                      detail.fill()
                          .environment(wideLayout, room >= 900)
                          .padding(Trailing, beside ? right_width + 1 : 0)
                          .overlay(panel, Trailing),
                  })
        .overlay(If(left, [&] { return grip(sidebar_width, left_width, o.sidebar_least, o.sidebar_most, 1); }),
                 Leading);
  }
  View body() const {
    return Geometry([this](Size size) { return panes(size.w); });
  }
};

View Split(View sidebar, View detail, View inspector, SplitOptions options) {
  return SplitView{std::move(sidebar), std::move(detail), std::move(inspector), std::move(options)};
}

}  // namespace view
