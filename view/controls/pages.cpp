// The bar above a page, with its title and tools; stacks of pages; tabs; panes.
#include "view/node.h"

namespace view {

struct Titled {
  View content;
  std::string title;
  View tools;
  View body() const {
    const View bar = HStack({Text(title).font(Title3, Weight::semibold).lines(1).heading(), Spacer(), tools})
                         .padding(Horizontal, 16)
                         .frame(Ideal, 52);
    return VStack({.gap = 0}, {bar, Divider(), content.fill()});
  }
};

// `.title()` and `.toolbar()` of one page share one bar: the second changes the first one's.
static View titled(const View& page, const std::function<void(Titled&)>& change) {
  if (!page) return {};
  const Node& node = *page.node();
  const bool has_bar = node.type == &detail::TypeOf<Titled>::table;
  Titled bar = has_bar ? *static_cast<const Titled*>(node.view.get()) : Titled{page, {}, {}};
  change(bar);
  const View fresh = std::move(bar);
  if (!has_bar) return fresh;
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

struct PagesView {
  View root;
  PagesOf pages;
  View body() const {
    std::vector<View> all{root};
    const size_t depth = pages.depth();
    for (size_t i = 0; i < depth; ++i) all.push_back(pages.make(i).id(pages.id(i)));
    return ZStack(all);
  }
};
View Pages(View root, PagesOf pages) { return PagesView{std::move(root), std::move(pages)}; }

struct TabsView {
  Binding<std::string> selected;
  std::vector<Tab> tabs;
  View body() const {
    const std::string now = selected.get();
    std::vector<View> heads;
    View content;
    for (const Tab& tab : tabs) {
      heads.push_back(Button(Label(tab.title, tab.symbol), [selected = selected, id = tab.id] { selected.set(id); })
                          .selected(tab.id == now)
                          .role(Role::tab));
      if (tab.id == now) content = tab.content().id(tab.id);
    }
    return VStack({.gap = 0}, {HStack(heads).padding(8), Divider(), content.fill()});
  }
};
View Tabs(Binding<std::string> selected, std::vector<Tab> tabs) {
  return TabsView{std::move(selected), std::move(tabs)};
}

View Split(View sidebar, View detail, View inspector, SplitOptions options) {
  return make(Kind::split, {attribute(SplitAttribute{std::move(options)})},
              {std::move(sidebar), std::move(detail), std::move(inspector)});
}

}  // namespace view
