/*
 * Builds the menu for one or several books out of their ids. Items about a single book need
 * exactly one id, and the others act on the whole list. The actions run after body has returned,
 * so they capture the ids by value and only the library by reference.
 */
#include <algorithm>

#include "app/ui/design/texts.h"
#include "app/ui/devices/views.h"
#include "app/ui/library/cells.h"
#include "app/ui/reading/views.h"
#include "app/ui/window/views.h"
#include "core/interface/reading.h"
#include "core/model/library/texts.h"

namespace app {

struct BookItems {  // made when the menu opens
  LibraryModel& library;
  Ids ids;

  View body() const {
    // Has to come before front(), which is undefined for an empty list.
    if (ids.empty()) return {};
    std::vector<core::Id> books;
    for (const std::string& id : ids) books.push_back(core::Id::parse(id));
    const core::Id& first = books.front();
    const bool one = books.size() == 1;
    // Stays null for several books, which leaves out the items that need a summary. Opening the
    // book and its reading status go by the id alone and do not wait for one.
    const model::BookSummary* book = one ? library.browse.find(first) : nullptr;
    const SidebarItem& place = library.navigation.selection;
    return Group(
        {If(one,
            [&] {
              return Button(Label("Open Book", "book"),
                            [&library = library, first] { library.navigation.openBook(first); });
            }),
         If(book, [&] { return GoToAuthors(library, *book); }),
         Button("Show Inspector",
                [&library = library, ids = ids] {
                  // Set to true, not toggled, so choosing this again leaves the inspector open.
                  library.browse.selectedBooks = ids;
                  library.navigation.showInspector = true;
                }),
         If(library.clients.devices, [&] { return Group({Divider(), SendToDeviceItems(library, books), Divider()}); }),
         AddToShelfMenu(library, books),
         If(one && library.clients.reading, [&] { return ReadingStatusMenu(library, "Reading Status", first); }),
         If(book, ShareBookButton), Divider(),
         If(place.kind == SidebarItem::collection,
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
