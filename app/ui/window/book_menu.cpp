#include <algorithm>

#include "app/ui/design/texts.h"
#include "app/ui/devices/views.h"
#include "app/ui/library/cells.h"
#include "app/ui/reading/views.h"
#include "app/ui/window/views.h"
#include "core/interface/reading.h"
#include "core/model/library/texts.h"

namespace app {

View GoToAuthors(LibraryModel& library, const model::BookSummary& book) {
  return GoToAuthors(library, model::author_names(book.metadata));
}

View GoToAuthors(LibraryModel& library, const std::vector<std::string>& authors, std::size_t most) {
  std::vector<std::string> names;
  for (const std::string& author : authors)
    if (names.size() < most && !std::ranges::count(names, author)) names.push_back(author);
  return ForEach(names, [&](const std::string& name) {
    return Button(Label("Go to " + name, "person"), [&library, name] { library.navigation.openAuthor(name, {}); });
  });
}

View ReadingStatusMenu(LibraryModel& library, const View& label, const core::Id& book) {
  const auto now = library.clients.reading->bookReading(book);
  const auto status = now ? now->status : std::nullopt;
  return Menu(label, {ForEach(model::reading_columns(), [&](const model::BoardColumn& column) {
                const std::string title(model::reading_title(column.status));
                const auto choose = [&library, book, to = column.status](bool) {
                  library.edits.setReadingStatus(book, to);
                };
                return Toggle(title, {[on = column.status == status] { return on; }, choose});
              })});
}

View ShareBookButton(const model::BookSummary& book) {
  const auto author = firstAuthor(book);
  return ShareButton(
      Label("Share", "square.and.arrow.up"),
      [text = displayTitle(book) + (author ? " by " + *author : "")] { return std::vector{Drag{.text = text}}; });
}

std::function<bool(const KeyPress&)> deleteKey(LibraryModel& library) {
  return [&library](const KeyPress& key) {
    if (key.key != "Delete" || key.modifiers) return false;
    Edits::Books books;
    for (const std::string& id : library.browse.selectedBooks.peek()) books.push_back(core::Id::parse(id));
    const SidebarItem& place = library.navigation.selection.peek();
    if (place.kind == SidebarItem::collection && !books.empty())
      library.edits.setCollection(place.name, books, false);  // who tidies a shelf keeps the books
    else
      library.edits.requestDelete(books);
    return true;
  };
}

struct BookItems {  // made when the menu opens
  LibraryModel& library;
  Ids ids;

  View body() const {
    if (ids.empty()) return {};
    std::vector<core::Id> books;
    for (const std::string& id : ids) books.push_back(core::Id::parse(id));
    const core::Id& first = books.front();
    const bool one = books.size() == 1;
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
