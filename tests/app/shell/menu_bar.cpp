/*
 * Drives the menu bar through a probe, by the titles of its items and by their keys, and reads the
 * effect from the models of the library, from the desktop and from counters. The bar takes two
 * callbacks, for the settings and for quitting, which here do no more than count. What the menus
 * hold depends on the phase of the root model, so a test sets that before it makes the bar.
 */
#include "app/shell/menu_bar.h"

#include "app/ui/window/new_shelf.h"
#include "tests/app/ui/screen.h"

namespace shell {
namespace {

using namespace app;

struct MenuBarTest : Screen {
  Updates updates{root.surroundings};
  int settings = 0, quits = 0;
  Probe bar() {
    return Probe(MenuBar{root, updates, [this] { ++settings; }, [this] { ++quits; }});
  }
};

TEST_F(MenuBarTest, LeadsToAllPlacesByMouseAndKey) {
  Probe page = bar();
  page.menu("Go").press("Suggestions");
  EXPECT_EQ(library.navigation.selection.peek().kind, SidebarItem::suggestions);
  // While the suggestions are selected the key leaves showInspector false; once the library is
  // selected, the same key sets it.
  page.key("Ctrl+Alt+I");  // which has none
  EXPECT_FALSE(library.navigation.showInspector);
  page.key("Ctrl+1");
  EXPECT_EQ(library.navigation.selection.peek().kind, SidebarItem::library);
  page.key("Ctrl+Alt+2").key("Ctrl+Alt+S").key("Ctrl+Alt+I").key("Ctrl+Shift+N");
  EXPECT_EQ(library.browse.layout, Browse::Layout::table);
  EXPECT_TRUE(page.menu("View").item("Table").checked);
  EXPECT_FALSE(library.navigation.showSidebar);
  EXPECT_TRUE(library.navigation.showInspector);
  EXPECT_TRUE(library.get<NewShelf>().form);
  EXPECT_EQ(page.menu("File").titles(),
            (std::vector<std::string>{"Add Books…", "Sync Now", "New Smart Shelf…", "-", "Import from calibre…", "-",
                                      "Settings…", "-", "Quit"}));
  page.menu("File").press("Import from calibre…");
  EXPECT_TRUE(computer.desktop.asked.back().contains("your calibre library"));
  page.key("Ctrl+,").menu("File").press("Quit");
  // The settings key adds one to the first counter and Quit one to the second: 1 + 1 = 2.
  EXPECT_EQ(settings + quits, 2);
}

TEST_F(MenuBarTest, UndoTakesBackADeletionWhileNoTextHasTheFocus) {
  Probe page = bar();
  EXPECT_FALSE(page.menu("Edit").item("Undo").enabled);
  EXPECT_FALSE(page.menu("Edit").item("Paste").enabled);
  int undone = 0;
  // Undo runs the action that came with the toast. A second toast follows for the key, so the menu
  // and the key make one call each.
  library.toasts.info("Deleted", "1", "Undo", [&] { ++undone; });
  page.menu("Edit").press("Undo");
  library.toasts.info("Deleted", "2", "Undo", [&] { ++undone; });
  page.key("Ctrl+Z");
  EXPECT_EQ(undone, 2);
}

TEST_F(MenuBarTest, WithoutAReaderOnlyTheProgramItselfHasMenus) {
  root.phase = AppModel::Phase::signedOut;
  Probe page = bar();
  EXPECT_EQ(page.menu("File").titles(), (std::vector<std::string>{"Settings…", "-", "Quit"}));
  EXPECT_FALSE(page.menu("Edit").has("Find"));
  EXPECT_FALSE(page.has("Go"));
}

}  // namespace
}  // namespace shell
