/*
 * Builds the main window's menus anew from the state of the models. `MenuBar` asks the root for
 * the library that is shown: with one there are File, Edit, View and Go, without one a short File
 * and Edit, and Help closes the row either way. The items act on the models directly, while those
 * of the Edit menu go to the focused text field.
 */
#include "app/shell/menu_bar.h"

#include "app/shell/focused_text.h"
#include "app/ui/devices/model.h"
#include "app/ui/library/calibre_import.h"
#include "app/ui/window/new_shelf.h"
#include "app/ui/window/palette.h"
#include "app/ui/window/views.h"
#include "view/menu_row.h"

namespace shell {

using namespace app;

// The first letter of the title becomes the key, as Alt+F for "File", so two menus of one bar must
// not begin with the same letter.
static View menu(const char* title, const Views& items) {
  const ButtonLook look{[](const ButtonState& state) {
    // The state comes as const, so the change is made in a copy, which the usual toolbar look then
    // draws.
    ButtonState plain = state;
    plain.menu = false;  // a menu bar needs no arrows
    return ToolbarButton.draw(plain);
  }};
  return Menu(Text(title), items).buttonLook(look).shortcut(std::string("Alt+") + title[0]);
}

static View item(const char* title, const char* keys, Action action) {
  return Button(title, std::move(action)).shortcut(keys);
}

// Made when the menu opens: a field does not tell what can be done with its text.
struct EditMenu {
  AppModel& root;

  static View text(const char* title, const char* keys, TextCommand command) {
    // Whether it can run is asked when the item is built; the command itself looks for the focused
    // field again when it is chosen.
    return item(title, keys, [command] { run(command); }).disabled(!can_run(command));
  }
  View body() const {
    // Null when no library is shown. What uses it below depends on that: `takes_back` needs a
    // toast, and there is none without a model.
    LibraryModel* const model = root.shownLibrary();
    const auto toast = model ? model->toasts.current.get() : std::nullopt;
    // The text field comes first: Ctrl+Z takes back what a toast offers only if the field has
    // nothing to undo. The toast is known by its button's title, so another wording there would
    // end this.
    const bool takes_back = !can_run(TextCommand::undo) && toast && toast->actionTitle == "Undo";
    return Group({takes_back ? item("Undo", "Ctrl+Z", [model] { model->toasts.performAction(); })
                             : text("Undo", "Ctrl+Z", TextCommand::undo),
                  text("Redo", "Ctrl+Shift+Z", TextCommand::redo), Divider(), text("Cut", "Ctrl+X", TextCommand::cut),
                  text("Copy", "Ctrl+C", TextCommand::copy), text("Paste", "Ctrl+V", TextCommand::paste),
                  text("Select All", "Ctrl+A", TextCommand::select_all), If(model, [&] {
                    return Group({Divider(), item("Find", "Ctrl+F", [model] { model->navigation.search(); })});
                  })});
  }
};

View MenuBar::body() const {
  const View quitting = item("Quit", "Ctrl+Q", quit), choices = item("Settings…", "Ctrl+,", settings);
  const View check =
      Button("Check for Updates…", [this] { updates.check(Updates::Asker::menu); }).disabled(!updates.canCheck());

  // The same for both sets of menus, as are `choices` and `quitting`: text can be edited without a
  // library too.
  const View edit = menu("Edit", {EditMenu{root}});
  Views menus;
  if (LibraryModel* const shown = root.shownLibrary()) {
    LibraryModel& model = *shown;
    // `model` refers to the library's model itself and not to a local pointer, so the actions may
    // use it after this function has returned, for as long as that model lives.
    const auto go = [&](const char* title, const char* keys, const char* kind) {
      return item(title, keys, [&model, kind] { model.navigation.goTo({kind}); });
    };
    const bool is_grid = model.browse.layout == Browse::Layout::grid;
    // Two toggles act as one choice. With the grid shown, "Covers" compares true with true and is
    // on, "Table" compares true with false and is off. The new value is ignored, so choosing the
    // one that is on changes nothing.
    const auto show = [&](const char* title, const char* keys, Browse::Layout layout) {
      return Toggle(title, {[is_grid, layout] { return is_grid == (layout == Browse::Layout::grid); },
                            [&model, layout](bool) { model.browse.layout = layout; }})
          .shortcut(keys);
    };
    // Made before the menus, since it stands in the middle of File; it brings its own divider
    // along.
    const View from_calibre = If(model.clients.calibre, [&] {
      CalibreImportModel& import = model.get<CalibreImportModel>();
      return Group({Divider(), Button("Import from calibre…", [&import] { import.importFromCalibre(); })});
    });
    menus = {
        menu("File", {item("Add Books…", "Ctrl+O", [&model] { model.imports.choose(); }),
                      item("Sync Now", "Ctrl+Shift+R", [&model] { model.sync.syncNow(); }),
                      item("New Smart Shelf…", "Ctrl+Shift+N", [&model] { model.get<NewShelf>().open(); }),
                      from_calibre, Divider(), choices, Divider(), quitting}),
        edit,
        menu("View",
             {show("Covers", "Ctrl+Alt+1", Browse::Layout::grid), show("Table", "Ctrl+Alt+2", Browse::Layout::table),
              Divider(), Toggle("Sidebar", model.navigation.showSidebar.bind()).shortcut("Ctrl+Alt+S"),
              Toggle("Inspector", model.navigation.showInspector.bind())
                  .shortcut("Ctrl+Alt+I")
                  .disabled(!hasInspector(model.navigation))}),
        menu("Go", {item("Command Palette…", "Ctrl+K", [&model] { model.get<Palette>().shown = true; }), Divider(),
                    go("Library", "Ctrl+1", SidebarItem::library),
                    go("Suggestions", "Ctrl+2", SidebarItem::suggestions), go("Devices", "Ctrl+3", devicesKind)}),
    };
  } else {
    menus = {menu("File", {choices, Divider(), quitting}), edit};
  }
  menus.push_back(menu("Help", {check}));
  // The same asker as in the Help item's `check`, which ties the answer to the question asked from
  // this menu.
  return updates.withAnswer(
      Updates::Asker::menu,
      MenuRow(menus).padding(Horizontal, QvlSpace::xs).fillWidth(Leading).background(QvlColor::surface));
}

}  // namespace shell
