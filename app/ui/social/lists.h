#pragma once
// Book lists on screen. All but BookListRow and AddToListButton need a community client.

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

// list_sheets.cpp
View AddToListButton(LibraryModel&, model::WorkRef);
View ListSheets(LibraryModel&, const View& content);  // adding to a list, the editor and a note, above the content

}  // namespace app
