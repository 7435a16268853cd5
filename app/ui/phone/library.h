#pragma once
// What the screens of the Library tab share.

#include "app/ui/design/covers.h"
#include "app/ui/phone/screens.h"
#include "core/model/reading/board.h"

namespace app {

// library.cpp. All tabs have one selection and one search text: they are this screen's while it is in sight.
View showingBooksOf(LibraryModel&, const SidebarItem&, const View& screen);

// library_clubs.cpp: the reader's first clubs, and the row that leads to all
View LibraryClubs(LibraryModel&);

// facets.cpp
const Prop<Browse::Facets>& facetsOf(const Browse&, PhoneFacetKind);

// book_menu.cpp: `book` with its menu. `scope` is what it is listed under.
View withBookMenu(LibraryModel&, const model::BookSummary&, const SidebarItem& scope, const View& book);
View MenuPreview(BookCover, const View& below);

// reading_shelf.cpp
View ShelfCardRow(const model::BoardCard&);

}  // namespace app
