#include "app/shell/menu_bar.h"

namespace shell {

using namespace app;

static View menu(const char* title, Views items) {
  const ButtonLook look{[](const ButtonState& state) {
    ButtonState plain = state;
    plain.menu = false;  // a menu bar needs no arrows
    return ToolbarButton.draw(plain);
  }};
  return Menu(Text(title), std::move(items)).buttonLook(look);
}

static View item(const char* title, const char* keys, Action action) {
  return Button(title, std::move(action)).shortcut(keys);
}

View MenuBar::body() const {
  LibraryModel& model = library;
  const bool is_open = model.account.phase == Account::Phase::ready;
  const auto go = [&](const char* title, const char* keys, SidebarItem::Kind kind) {
    return item(title, keys, [&model, kind] { model.navigation.selection = SidebarItem{kind}; });
  };
  const View quitting = item("Quit", "Ctrl+Q", quit), choices = item("Settings…", "Ctrl+,", settings);
  const View check = Button("Check for Updates…", [this] { updates.check(); }).disabled(!updates.can_check);

  Views menus;
  if (is_open) {
    const auto& toast = model.toasts.current.get();
    const bool can_undo = toast && toast->actionTitle == "Undo";
    const bool is_grid = model.browse.layout == Browse::Layout::grid;
    const auto show = [&](const char* title, const char* keys, Browse::Layout layout) {
      return Toggle(title, {[is_grid, layout] { return is_grid == (layout == Browse::Layout::grid); },
                            [&model, layout](bool) { model.browse.layout = layout; }})
          .shortcut(keys);
    };
    menus = {
        menu("File", {item("Add Books…", "Ctrl+O", [&model] { model.imports.choose(); }),
                      item("New Smart Shelf…", "Ctrl+Shift+N", [&model] { model.edits.showNewShelf = true; }),
                      item("Sync Now", "Ctrl+Shift+R", [&model] { model.sync.start(); }), Divider(), choices, Divider(),
                      quitting}),
        menu("Edit",
             {item("Undo", "Ctrl+Z", [&model] { model.toasts.performAction(); }).disabled(!can_undo), Divider(),
              item("Find", "Ctrl+F", [&model] { model.navigation.searchFocusRequest.edit([](int& n) { ++n; }); })}),
        menu("View",
             {show("Covers", "Ctrl+Alt+1", Browse::Layout::grid), show("Table", "Ctrl+Alt+2", Browse::Layout::table),
              Divider(), Toggle("Inspector", model.navigation.showInspector.bind()).shortcut("Ctrl+Alt+I")}),
        menu("Go",
             {go("Library", "Ctrl+1", SidebarItem::library), go("Suggestions", "Ctrl+2", SidebarItem::suggestions)}),
    };
  } else {
    menus = {menu("File", {choices, Divider(), quitting})};
  }
  menus.push_back(menu("Help", {check}));
  return HStack({.gap = 2}, menus).padding(Horizontal, QvlSpace::xs).fillWidth(Leading).background(QvlColor::surface);
}

}  // namespace shell
