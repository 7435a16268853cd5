#pragma once
#include <string>

#include "app/ui/library/model.h"

namespace app {

class ExploreModel;

inline constexpr char exploreKind[] = "explore";  // of its SidebarItem

bool canSearchAllBooks(const LibraryModel&);                       // for the words of the library's search
void searchAllBooks(LibraryModel&, const std::string& text = {});  // without one, what was typed there stays

View CatalogResults(Navigation&, ExploreModel&);  // while it is searching

}  // namespace app
