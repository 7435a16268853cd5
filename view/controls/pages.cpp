// The bar above a page, with its title and tools; stacks of pages; tabs.
#include "view/controls/parts.h"
#include "view/tree.h"

namespace view {

// Null where there is no way back. PageView sets it for its page, and a bar clears it for its
// content.
const Environment<std::shared_ptr<const Back>> nearestBack{nullptr};

static View backButton(const Action& go) {
  return Button(Icon("chevron.left"), go).buttonLook(ToolbarButton).label("Back").tooltip("Back (Alt+Left)");
}

struct Titled {
  View content;
  std::string title;
  View tools;
  View body() const {
    // The bar that finds a way back shows the button and hides it from everything in its content,
    // so a second bar further inside shows none. Once it appears it sets `shown`, which is how
    // PageView learns that it need not add a bar.
    const auto back = nearestBack.get();
    const View bar =
        HStack({.gap = 8}, {If(back, [&] { return backButton(back->go).offset(-6, 0); }),
                            Text(title).font(Title3, Weight::semibold).lines(1).heading(), Spacer(), tools})
            .buttonLook(ToolbarButton)
            .padding(Horizontal, 16)
            .frame(Ideal, title_bar);
    const View page = VStack({.gap = 0}, {bar, Divider(), content.fill().environment(nearestBack, nullptr)});
    return back ? page.onAppear([back] { back->shown.set(true); }) : page;
  }
};

// `.title()` and `.toolbar()` of one page share one bar: the second changes the first one's.
static View titled(const View& page, const std::function<void(Titled&)>& change) {
  if (!page) return {};
  const Node& node = *page.node();
  // A page that already is a Titled is copied and changed, not wrapped again. In
  // page.title("A").toolbar(t) the second call finds the bar with the title "A" and only adds t.
  // An empty page stays empty.
  const bool has_bar = node.type == &detail::TypeOf<Titled>::table;
  Titled bar = has_bar ? *static_cast<const Titled*>(node.view.get()) : Titled{page, {}, {}};
  change(bar);
  const View fresh = std::move(bar);
  if (!has_bar) return fresh;
  // The fresh node knows only the bar, so the attributes and the id which the page had been given
  // must be carried over. Nodes are shared as const, hence the change is made on a copy before it
  // is handed out.
  auto with_attributes = std::make_shared<Node>(*fresh.node());
  with_attributes->attributes = node.attributes;
  with_attributes->id = node.id;
  return View(std::shared_ptr<const Node>(std::move(with_attributes)));
}
View View::title(std::string title) const {
  return titled(*this, [&](Titled& bar) { bar.title = std::move(title); });
}
View View::toolbar(View tools) const {
  return titled(*this, [&](Titled& bar) { bar.tools = std::move(tools); });
}

// --- A stack of pages

// One that has no bar of its own gets one for the way back.
struct PageView {
  View content;
  Action back;
  // Starts as true, so the page is first built without a bar of its own and none flashes up above
  // a page that has one. After that it takes the value of `found`.
  State<bool> titled{true};
  State<bool> found{false};

  View body() const {
    // The page reads `found` when it appears, which works only if a bar inside has set it by then.
    // If none has, `titled` turns false and the bar with the back button is added.
    const View page = content.fill()
                          .environment(nearestBack, std::make_shared<const Back>(Back{back, found.bind()}))
                          .onAppear([this] { titled = found; });
    // The empty view stands where the bar would be, so the page is the second child either way and
    // stays the same element when the bar comes.
    if (titled) return VStack({.gap = 0}, {View(), page});
    return VStack({.gap = 0}, {HStack({backButton(back), Spacer()}).padding(Horizontal, 10).frame(Ideal, 44), page});
  }
};

struct PagesView {
  View root;
  PagesOf pages;
  View body() const {
    // The root and all pages stay in the stack, and topOnly() shows the last. With a depth of 2
    // these are root, page 0 and page 1, and going back cuts the depth to 1.
    std::vector<View> all{root.fill()};
    const size_t depth = pages.depth();
    // The depth is asked for when the reader goes back and not taken from this body, so pressing
    // twice quickly goes by the true depth. At 0 nothing is cut.
    const Action back = [cut = pages.cut, depth = pages.depth] {
      if (const size_t n = depth()) cut(n - 1);
    };
    for (size_t i = 0; i < depth; ++i) all.push_back(View(PageView{pages.make(i), back}).id(pages.id(i)));
    const View stack = topOnly(std::move(all));
    // The shortcut is there only while there is a page to leave.
    return depth ? stack.shortcut("Alt+Left", back) : stack;
  }
};
View Pages(View root, PagesOf pages) { return PagesView{std::move(root), std::move(pages)}; }

// --- Tabs

struct TabsView {
  Binding<std::string> selected;
  std::vector<Tab> tabs;

  View head(const Tab& tab, bool on) const {
    const Color tint = nearestTint;
    const View label =
        VStack({.gap = 2}, {If(!tab.symbol.empty(), [&] { return Icon(tab.symbol, IconSize::large).silent(); }),
                            Text(tab.title).font(Subheadline, on ? Weight::semibold : Weight::regular)});
    return Pressable(label.padding(Horizontal, 12)
                         .padding(Vertical, 6)
                         .limit({.min_w = 64})
                         .color(on ? tint : Color(ColorRole::inkSecondary))
                         .background(on ? shade(0.07) : Clear, rounded(8)),
                     [selected = selected, id = tab.id] { selected.set(id); }, {.role = Role::tab, .selected = on})
        .buttonLook(PlainButton);
  }
  View body() const {
    const std::string now = selected.get();
    std::vector<View> heads;
    View content;
    // Stays 0 if no tab has the selected id. Then no head is marked and the content is empty,
    // while the arrow keys count from the first tab.
    size_t at = 0;
    for (size_t i = 0; i < tabs.size(); ++i) {
      heads.push_back(head(tabs[i], tabs[i].id == now));
      // Only the selected tab's content is put in, wrapped in Later. It carries the tab's id, so
      // another tab gives another element and does not take over the state of the last.
      if (tabs[i].id == now) at = i, content = View(Later{tabs[i].content}).id(now);
    }
    const auto by = [this, at](size_t step) {
      // The target is worked out now, the step back being size_t(-1). With three tabs and at = 0
      // the sum is 0 + 3 - 1 = 2, the last tab. Without tabs.size() it would wrap to a huge
      // number, and the remainder could be wrong.
      return [selected = selected, id = tabs[(at + tabs.size() + step) % tabs.size()].id] { selected.set(id); };
    };
    const View bar =
        tabs.empty()
            ? View()
            : add(HStack({.gap = 4}, heads).padding(8), AdjustAttribute{by(1), by(size_t(-1))}).role(Role::group);
    return VStack({.gap = 0}, {bar, Divider(), content.fill()});
  }
};
View Tabs(Binding<std::string> selected, std::vector<Tab> tabs) {
  return TabsView{std::move(selected), std::move(tabs)};
}

}  // namespace view
