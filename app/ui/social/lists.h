#pragma once
// Book lists on screen. All but the first need a community client.

#include <memory>
#include <string>

#include "app/ui/library/navigation.h"
#include "core/model/social/reviews.h"

namespace app {

// lists.cpp
View BookListRow(const model::BookList&);
View BookListLink(LibraryModel&, const model::BookList&);  // the row as a button that opens it, with its menu
std::shared_ptr<Page> listsPage(LibraryModel&, const std::string& handle);
void reportList(LibraryModel&, const model::BookList&);

// list_page.cpp
std::shared_ptr<Page> listPage(LibraryModel&, const core::Id& list);

// list_sheets.cpp: adding to a list, the editor and a note, above a window's content.
View ListSheets(LibraryModel&, const View& content);

}  // namespace app
