#pragma once
// The screens of the phone layout. Each brings its own title and toolbar; the way back, the paper and the tab bar below
// it come from the root. A screen is only asked for when its feature is there.

#include "app/ui/library/phone_navigator.h"

namespace app {

View onPhone(const View& window);  // tells all in it, and makes the mouse a finger

// All tabs, with the toasts and the sheet "Edit Details", which stands while `Navigation::showInspector` is set.
View PhoneTabsView(LibraryModel&);
View PhoneRouteView(LibraryModel&, const PhoneRoute&);

// The roots of the tabs
View PhoneHomeView(LibraryModel&);
View PhoneLibraryView(LibraryModel&);
View PhoneProfileView(LibraryModel&);
View PhoneExploreView(LibraryModel&);

View PhoneBookList(LibraryModel&, const SidebarItem&);
View PhoneReadingShelf(LibraryModel&, std::optional<model::Shelf> status);
View PhoneFacetList(LibraryModel&, PhoneFacetKind);

View PhoneHighlightsHome(LibraryModel&);  // with its search field
View PhoneHighlightsScope(LibraryModel&, const HighlightScope&);
View PhoneHighlightScreen(LibraryModel&, const core::Id& highlight);
View PhoneHighlightBooks(LibraryModel&);

}  // namespace app
