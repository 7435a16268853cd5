/*
 * Builds the context menu for one or more selected books. The function at the end only wraps the
 * ids; the view's body looks up the book, the selected place and the available clients when the
 * menu opens. Opening, authors, reading status and sharing are offered for a single book, while
 * shelves, the inspector and deletion take the whole selection.
 */
#include <algorithm>

#include "app/ui/design/texts.h"
#include "app/ui/devices/views.h"
#include "app/ui/library/cells.h"
#include "app/ui/reading/views.h"
#include "core/interface/reading.h"
#include "core/model/library/texts.h"

namespace app {

struct BookItems {  // made when the menu opens
  LibraryModel& library;
  Ids ids;

  View body() const {
    // Without ids there is no menu, and `books.front()` below relies on this return.
    if (ids.empty()) return {};
    std::vector<core::Id> books;
    for (const std::string& id : ids) books.push_back(core::Id::parse(id));
    const core::Id& first = books.front();
    const bool one = books.size() == 1;
    // May come back empty. The entries for authors and sharing then drop out, while opening stays
    // because it needs only the id.
    const auto book = library.clients.core->book(first);
    const SidebarItem& place = library.navigation.selection;
    // Removing needs a collection as the selected place, whose name is then the one to remove
    // from, and nothing from `top()`.
    const bool isOnShelf = place.kind == SidebarItem::collection && !library.navigation.top();
    return Group(
        {If(one,
            [&] {
              return Button(Label("Open Book", "book"),
                            [&library = library, first] { library.navigation.openBook(first); });
            }),
         If(one && book, [&] { return GoToAuthors(library, *book); }),
         Button("Show Inspector",
                [&library = library, ids = ids] {
                  // The selection becomes the menu's books before the inspector is switched on.
                  library.browse.selectedBooks = ids;
                  library.navigation.showInspector = true;
                }),
         If(library.clients.devices, [&] { return Group({Divider(), SendToDeviceItems(library, books), Divider()}); }),
         AddToShelfMenu(library, books),
         If(one && library.clients.reading, [&] { return ReadingStatusMenu(library, "Reading Status", first); }),
         If(one && book, [&] { return ShareBookButton(*book); }), Divider(),
         If(isOnShelf,
            [&] {
              return Button(
                  Label("Remove from “" + place.name + "”", "minus.circle"),
                  [&library = library, books, name = place.name] { library.edits.setCollection(name, books, false); });
            }),
         Button(
             Label(library.edits.deleteLabel(books.size()), "trash"),
             [&library = library, books] { library.edits.requestDelete(books); }, ButtonRole::destructive)});
  }
};

View BookMenu(LibraryModel& library, const Ids& books) { return BookItems{library, books}; }

}  // namespace app
