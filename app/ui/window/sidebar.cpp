/*
 * Builds the list of places beside the content, with import and sync bars pinned below it. Places
 * come from Navigation in order, and sections() groups their rows under headings. Selection and
 * menus travel as row ids, which are turned back into a SidebarItem before Navigation acts on
 * them.
 */
#include "app/ui/library/calibre_import.h"
#include "app/ui/social/import.h"
#include "app/ui/window/views.h"

namespace app {

// A section without rows has no heading either.
static Views sections(const std::vector<std::unique_ptr<Place>>& places) {
  Views all, rows;
  for (auto place = places.begin(); place != places.end(); ++place) {
    const std::string& section = (*place)->section;
    if (const View own = (*place)->rows()) rows.push_back(own);
    // Places of one section must be neighbours, since a group is closed as soon as the next name
    // differs. For A, A, B the first place just collects its rows and the second closes group A.
    if (place + 1 != places.end() && place[1]->section == section) continue;
    all.push_back(rows.empty() ? View() : section.empty() ? Group(rows) : Section(section, rows));
    rows.clear();
  }
  return all;
}

View Sidebar::body() const {
  Navigation& navigation = library.navigation;
  const Binding<std::string> selected{[&navigation] { return navigation.selection->id(); },
                                      [&navigation](const std::string& id) {
                                        // An id that names no item leaves the selection as it was.
                                        if (const auto item = SidebarItem::of(id)) navigation.goTo(*item);
                                      }};
  const auto menu = [&navigation](const Ids& rows) {
    const auto item = rows.empty() ? std::nullopt : SidebarItem::of(*rows.begin());
    return item ? navigation.placeOf(*item).menu(item->name) : View();
  };
  const View import = If(library.clients.social && library.clients.community,
                         [this] { return ReadingImportBar{library.get<ImportModel>()}; });
  const View calibre =
      If(library.clients.calibre, [this] { return CalibreImportBar{library.get<CalibreImportModel>()}; });
  return List(selected, sections(navigation.places), {.menu = menu, .sidebar = true})
      .label("Sidebar")
      .pinned(Bottom, VStack({.gap = 0}, {Divider(), calibre, import, library.hooks.notice, SyncStatusBar{library}}))
      .background(QvlColor::well);
}

}  // namespace app
