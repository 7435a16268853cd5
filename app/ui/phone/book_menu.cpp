// What a long press on a book offers.
#include "app/ui/book/views.h"
#include "app/ui/design/texts.h"
#include "app/ui/library/cells.h"
#include "app/ui/phone/library.h"
#include "app/ui/reading/views.h"
#include "core/model/library/texts.h"
#include "view/touch.h"

namespace app {
namespace {

struct PhoneBookMenu {  // made when the menu opens
  LibraryModel& library;
  core::Id id;
  SidebarItem scope;

  View body() const {
    // The book is looked up by its id when the menu is built, so the menu shows its present
    // details. A book deleted in the meantime gives an empty menu.
    const auto book = library.clients.core->book(id);
    if (!book) return {};
    // The actions capture the library and copies of the id, not this struct, so they still work
    // when the menu's view is gone. Removal from a shelf is offered just when the list is a
    // collection, and it leaves the book in the library, unlike the deletion below it.
    return Group(
        {Button(Label("Open Book", "book"), [&library = library, id = id] { library.navigation.openBook(id); }),
         If(library.clients.reading,
            [&] { return ReadingStatusMenu(library, Label("Reading Status", "bookmark"), id); }),
         AddToShelfMenu(library, {id}), GoToAuthors(library, model::author_names(book->metadata), 2),
         Button(Label("Edit Details", "pencil"), [&library = library, id = id] { library.editing.editDetails(id); }),
         ShareBookButton(*book), Divider(),
         If(scope.kind == SidebarItem::collection,
            [&] {
              return Button(
                  Label("Remove from “" + scope.name + "”", "minus.circle"),
                  [&edits = library.edits, id = id, name = scope.name] { edits.setCollection(name, {id}, false); },
                  ButtonRole::destructive);
            }),
         DeleteBookItem(library, id)});
  }
};

}  // namespace

View MenuPreview(BookCover cover, const View& below) {
  // The cover is a copy, so its width can be set here without touching the caller's. With 16 of
  // padding on both sides, 180 makes the frame's 212.
  cover.width = 180;
  return VStack({.gap = 12, .align = Leading}, {View(cover).frame(cover.width).silent(),
                                                Text(cover.title).serif(Heading).color(QvlColor::ink).lines(2), below})
      .padding(16)
      .frame(212, Ideal, Leading)
      .background(QvlColor::paper);
}

View withBookMenu(LibraryModel& library, const model::BookSummary& book, const SidebarItem& scope, const View& shown) {
  // May be empty: the cover then gets no author, and the line below the title is left out.
  const auto author = firstAuthor(book);
  const View below =
      If(author, [](const std::string& name) { return Text(name).font(Subheadline).color(QvlColor::inkSecondary); });
  return menuWithPreview(shown, PhoneBookMenu{library, book.id, scope},
                         MenuPreview({.book = book.id, .title = displayTitle(book), .author = author}, below));
}

}  // namespace app
