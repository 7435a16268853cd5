// Menus: their items are views, mounted while the menu is open and read from the semantic tree.
#include "view/input.h"
#include "view/present.h"
#include "view/semantics.h"

namespace view {

// Below an open menu, a Menu shows its items as children: a submenu.
static const Environment<bool> insideMenu{false};
struct SubmenuAttribute {
  static constexpr unsigned effect = Speaks;
  bool operator==(const SubmenuAttribute&) const = default;
};

struct MenuView {
  View label, items;
  View body() const {
    if (insideMenu) return add(VStack({label, Group({items})}), SubmenuAttribute{});
    const ButtonLook look = nearestButtonLook;
    const View button = look.draw({.label = label, .enabled = enabled, .menu = true});
    return add(add(button, PressAttribute{}), MenuAttribute{items, false}).role(Role::menu);
  }
};

View Menu(View label, View items) { return MenuView{std::move(label), std::move(items)}; }
View Menu(View label, Views items) { return Menu(std::move(label), Group(std::move(items))); }

static const LabelAttribute* labelOf(const Element& e) {
  if (const auto* label = e.find<LabelAttribute>()) return label;
  for (const auto& child : e.children)
    if (const auto* label = labelOf(*child)) return label;
  return nullptr;
}

static std::string read(const Element& e) {
  std::string text;
  if (const auto* own = e.find<TextAttribute>())
    for (const Run& run : own->runs) text += run.text;
  for (const auto& child : e.children)
    if (text.empty()) text = read(*child);
  return text;
}

static void addItems(Element& e, std::vector<MenuItem>& items) {
  if (e.kind() == Kind::divider) {
    items.push_back({.separator = true});
    return;
  }
  const bool press = e.find<PressAttribute>(), menu = e.find<SubmenuAttribute>();
  if (!press && !menu && e.kind() != Kind::text) {
    for (auto& child : e.children) addItems(*child, items);
    return;
  }
  const Spoken s = speakOf(e);
  MenuItem item{
      .title = s.label, .checked = s.checked.value_or(false), .checkable = s.checked.has_value(), .enabled = s.enabled};
  if (menu) item.title = read(*e.children.front()), item.enabled = true;
  if (const auto* label = labelOf(menu ? *e.children.front() : e))
    item.title = label->text, item.symbol = label->symbol, item.second_line = label->second_line;
  if (const auto* shortcut = e.find<ShortcutAttribute>()) item.shortcut = shortcut->keys;
  if (menu) addItems(*e.children.back(), item.items);
  item.header = !press && !menu;
  if (press) item.destructive = e.find<PressAttribute>()->role == ButtonRole::destructive;
  item.chosen = [&e] { e.tree.input().press(e); };
  items.push_back(std::move(item));
}

std::vector<MenuItem> menuItems(Element& loose) {
  std::vector<MenuItem> items;
  addItems(loose, items);
  return items;
}

void Presenter::openMenu(Element& host, Point at) {
  const auto* menu = host.find<MenuAttribute>();
  if (!menu) return;
  if (menu_) tree_.leave(std::move(menu_));
  menu_ = tree_.mountLoose(host, Group({menu->items}).environment(insideMenu, true));
  tree_.surface.openMenu(at, menuItems(*menu_), [this] {
    if (menu_) tree_.leave(std::move(menu_));
  });
}

void Presenter::freshenMenu() {
  if (menu_) tree_.surface.updateMenu(menuItems(*menu_));
}

}  // namespace view
