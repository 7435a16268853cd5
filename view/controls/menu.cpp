// Menus: their items are views, mounted while the menu is open and read from the semantic tree.
#include "view/controls/parts.h"
#include "view/finger.h"
#include "view/input.h"
#include "view/menu_row.h"
#include "view/present.h"
#include "view/semantics.h"
#include "view/theme.h"

namespace view {

const Environment<bool> insideMenu{false};

// Below an open menu, a Menu shows its items as children: a submenu.
struct SubmenuAttribute {
  static constexpr unsigned effect = Speaks;
  bool operator==(const SubmenuAttribute&) const = default;
};

struct MenuView {
  View label, items;
  SpeakAttribute speak;
  View body() const {
    // The stack has exactly two children, the label and then one group of all items. addItems()
    // relies on this when it takes the front as the title and the back as the submenu. Outside a
    // menu the button has an empty action, and its MenuAttribute makes it open the menu.
    if (insideMenu) return add(VStack({label, Group({items})}), SubmenuAttribute{});
    return Pressable(label, {}, speak, ButtonRole::normal, attribute(MenuAttribute{items, false}));
  }
};

View Menu(View label, View items) { return MenuView{std::move(label), std::move(items), {.role = Role::menu}}; }
View Menu(View label, Views items) { return Menu(std::move(label), Group(std::move(items))); }

static const LabelAttribute* labelOf(const Element& e) {
  // Depth first, the element before its children, so the outermost label wins.
  if (const auto* label = e.find<LabelAttribute>()) return label;
  for (const auto& child : e.children)
    if (const auto* label = labelOf(*child)) return label;
  return nullptr;
}

static std::string read(const Element& e) {
  // All runs of the element's own text are joined. If that gives nothing, the first child with any
  // text decides, and the others are not added.
  std::string text;
  if (const auto* own = e.find<TextAttribute>())
    for (const Run& run : own->runs) text += run.text;
  for (const auto& child : e.children)
    if (text.empty()) text = read(*child);
  return text;
}

// What is said of an item, also from outside: `Button(Icon("trash"), ...).label("Delete").shortcut("Delete")`, and the
// colour of its symbol: `Button(Label("Green", "circle.fill"), ...).tint(green)`.
static void readAround(const Element& e, const Element& menu, MenuItem& item) {
  // Climbs from the item towards the root of the menu and stops before it. A parent counts only
  // while it has a single child: a tint on a stack of two buttons is said of the stack and reaches
  // neither. What is found first, nearest to the item, stays.
  for (const Element* x = &e; x != &menu && (x == &e || x->children.size() <= 1); x = x->above()) {
    x->node->each<SpeakAttribute>([&](const SpeakAttribute& a) {
      if (item.title.empty() && a.label) item.title = *a.label;
    });
    x->node->each<StyleAttribute>([&](const StyleAttribute& a) {
      if (!item.tint) item.tint = a.tint;
    });
    const auto* shortcut = x->find<ShortcutAttribute>();
    if (item.shortcut.empty() && shortcut) item.shortcut = shortcut->keys;
  }
}

static void addItems(Element& e, const Element& menu, std::vector<MenuItem>& items) {
  // Dividers become separators, and texts that can't be pressed become headers. Any other element
  // without a press or submenu is only a container: its children are added to the same list in
  // their order.
  if (e.kind() == Kind::divider) {
    items.push_back({.separator = true});
    return;
  }
  const bool press = e.find<PressAttribute>(), submenu = e.find<SubmenuAttribute>();
  if (!press && !submenu && e.kind() != Kind::text) {
    for (auto& child : e.children) addItems(*child, menu, items);
    return;
  }
  // The title is settled in steps: first the spoken label, for a submenu the text of its label
  // child, then the text of a LabelAttribute if there is one. readAround() comes last and fills
  // only what is still empty.
  const Spoken s = speakOf(e);
  MenuItem item{
      .title = s.label, .checked = s.checked.value_or(false), .checkable = s.checked.has_value(), .enabled = s.enabled};
  if (submenu) item.title = read(*e.children.front()), item.enabled = true;
  if (const auto* label = labelOf(submenu ? *e.children.front() : e))
    item.title = label->text, item.symbol = label->symbol, item.second_line = label->second_line;
  readAround(e, menu, item);
  // The items of a submenu are read by the same function into the item's own list, so menus can be
  // nested to any depth.
  if (submenu) addItems(*e.children.back(), menu, item.items);
  item.header = !press && !submenu;
  if (press) item.destructive = e.find<PressAttribute>()->role == ButtonRole::destructive;
  item.chosen = [held = Handle(&e)] {  // a click may still come when the menu has closed with its host
    if (held) held->tree.input().press(*held);
  };
  items.push_back(std::move(item));
}

std::vector<MenuItem> menuItems(Element& loose) {
  std::vector<MenuItem> items;
  // The root is also the limit for readAround(), so nothing said of the menu's host gets into its
  // items.
  addItems(loose, loose, items);
  return items;
}

static View itemsOf(const Element& host) {
  // Everything below is told that it is inside a menu, so that a Menu becomes a submenu and a
  // Section gives up its looks. A host that has lost its MenuAttribute gives an empty view.
  const auto* menu = host.find<MenuAttribute>();
  return menu ? Group({menu->items}).environment(insideMenu, true) : View();
}

// --- A row of menus

struct MenuRowAttribute {
  static constexpr unsigned effect = NoEffect;
};

View MenuRow(Views menus) {
  // F10 goes to the first menu of the row. An empty row is left as it is.
  if (!menus.empty()) menus.front() = menus.front().shortcut("F10");
  return add(HStack({.gap = 2}, std::move(menus)), MenuRowAttribute{});
}

static void addTitles(Element& e, std::vector<Element*>& titles) {
  // The search does not go on below a title it has taken. A disabled menu is passed over, so the
  // arrow keys skip it.
  if (e.find<MenuAttribute>() && e.tree.input().isEnabled(e)) return titles.push_back(&e);
  for (auto& child : e.children) addTitles(*child, titles);
}

// All titles of the row in which an open menu stands; none without a row.
static std::vector<Element*> titlesAround(const Element* menu) {
  std::vector<Element*> titles;
  // The row is looked for from the menu's host upwards. A host that has gone gives no titles.
  Element* row = menu && !menu->parent->hasGone() ? menu->parent : nullptr;
  while (row && !row->find<MenuRowAttribute>()) row = row->above();
  if (row) addTitles(*row, titles);
  return titles;
}

static void showOpen(const Element& menu, bool on) {
  // Only a title in a row of menus is shown as pressed while its menu is open; any other host is
  // left alone.
  if (titlesAround(&menu).empty()) return;
  if (const auto* title = menu.parent->find<PressAttribute>()) Tree::run(*menu.parent, title->pressed.set, on);
}

bool Presenter::menuKey(const KeyPress& key) {
  // Tells whether the key was used. Outside a row of menus it never is.
  const auto titles = titlesAround(menu_.get());
  if (titles.empty()) return false;
  if (key.modifiers == Alt) return tree_.input().key(key);
  if (key.key == "F10") {
    // An empty list of items tells the surface to close what it shows.
    tree_.surface.updateMenu({});
    return true;
  }
  if (key.key != "Left" && key.key != "Right") return false;
  // Steps to the neighbour, around the ends. With three titles, Left from 0 gives (0 + 2) % 3 = 2,
  // and Right from 2 gives (2 + 1) % 3 = 0. Adding size - 1 instead of taking 1 away keeps the
  // unsigned sum from going below zero.
  const size_t at = size_t(std::ranges::find(titles, menu_->parent) - titles.begin());
  return tree_.input().press(*titles[(at + (key.key == "Left" ? titles.size() - 1 : 1)) % titles.size()]);
}

bool Presenter::menuPointer(Point at) {
  // On the title of the open menu there is nothing to do, but the pointer counts as used. On
  // another title, the hover is reported first and then the title is pressed, which opens its menu
  // in place of this one.
  for (Element* title : titlesAround(menu_.get())) {
    if (!tree_.input().seenPlace(*title).contains(at)) continue;
    if (title == menu_->parent) return true;
    tree_.input().pointer({.kind = PointerEvent::hover, .at = at});
    return tree_.input().press(*title);
  }
  return false;
}

// --- Open menus

static void endPreview(const Element& host) {
  if (const auto* preview = host.find<PreviewAttribute>()) preview->shown.set(false);
}

void Presenter::endMenu() {
  // menu_ must be set. It goes last, because the preview and the title are both found through it.
  endPreview(*menu_->parent);
  showOpen(*menu_, false);
  tree_.leave(std::move(menu_));
}

void Presenter::openMenu(Element& host, Point at) {
  if (!host.find<MenuAttribute>()) return;
  // The old menu is ended before the new one is mounted, as menu_ holds only one. When the surface
  // reports the old one closed later, `mine` no longer matches and the new menu stays.
  if (menu_) endMenu();
  menu_ = tree_.mountLoose(host, itemsOf(host));
  std::vector<MenuItem> items = menuItems(*menu_);
  // The items have to be mounted before it is known whether there are any. With none, the preview
  // ends, the mounted element leaves again, and no menu opens.
  if (items.empty()) {
    endPreview(host);
    tree_.leave(std::move(menu_));
    return tree_.surface.updateMenu({});  // an earlier one may still be open
  }
  showOpen(*menu_, true);
  const Wearing colours(*menu_);
  const Tree::Scope scope(host);  // the backend asks for `touchMode`
  // The last menu may close after this one has opened.
  tree_.surface.openMenu(at, std::move(items), [this, mine = menu_.get()] {
    if (menu_.get() == mine) endMenu();
  });
}

// Called when the host is described again: the mounted items are replaced by those it has now. The
// surface learns of them in freshenMenu().
void Presenter::describeMenu() { tree_.setChildren(*menu_, {itemsOf(*menu_->parent)}); }

void Presenter::freshenMenu() {
  // Runs at the end of each turn. If the host has gone, the menu goes too and the surface is
  // emptied. Otherwise the items are read again, so that checks, titles and enabled states follow
  // while the menu is open.
  if (menu_ && menu_->parent->hasGone()) {
    tree_.leave(std::move(menu_));
    tree_.surface.updateMenu({});
  }
  if (menu_) tree_.surface.updateMenu(menuItems(*menu_));
}

}  // namespace view
