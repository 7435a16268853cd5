// The screen of each route.
#include "app/ui/account/reading_profile.h"
#include "app/ui/clubs/list_model.h"
#include "app/ui/devices/views.h"
#include "app/ui/highlights/model.h"
#include "app/ui/phone/rows.h"
#include "app/ui/phone/screens.h"
#include "app/ui/reading/year.h"

namespace app {
namespace {

// What the desktop shows for a row of its sidebar.
View placeScreen(LibraryModel& library, const SidebarItem& item) {
  // placeOf() can answer with a place of another kind. Its content would be wrong under this
  // route, so the result is empty and PhoneRouteView shows a blank page.
  Place& place = library.navigation.placeOf(item);
  if (place.kind != item.kind) return {};
  const View search =
      If(place.search(), [](const Place::Search& search) { return PhoneSearchField(search.text, search.hint); });
  return VStack({.gap = 0}, {search, place.content({}).fill().refresh([&place] { place.refresh({}); })})
      .title(place.title({}))
      .toolbar(place.tools({}));
}

// Keeps the year's model as state, since the route carries only the number of the year and a model
// is made for it on the way in.
struct YearScreen {
  State<std::shared_ptr<ReadingYearModel>> model;
  View body() const { return PhoneYearView{model}; }
};

// Nothing where the feature is left out.
struct ScreenOf {
  LibraryModel& library;
  // Must stay below `library`: members are initialized in the order of declaration, and this one
  // reads the other.
  const interface::Clients& clients = library.clients;

  View operator()(const route::Page& shown) const {
    // The refresh action copies the shared pointer, so the page lives on while a refresh can still
    // be asked for.
    const std::shared_ptr<Page>& page = shown.page;
    return page->view().refresh([page] { page->refresh(); }).title(page->title()).toolbar(page->tools());
  }
  View operator()(const route::Books& books) const { return PhoneBookList(library, books.item); }
  View operator()(const route::Facets& facets) const { return PhoneFacetList(library, facets.kind); }
  View operator()(const route::ReadingShelf& shelf) const {
    return clients.reading ? PhoneReadingShelf(library, shelf.status) : View();
  }
  View operator()(const route::Highlights& list) const {
    // The scope of all highlights has a home of its own; a narrower one, such as a single book's,
    // goes to the list for that scope.
    if (!clients.highlights) return {};
    return list.scope.kind == HighlightScope::all ? PhoneHighlightsHome(library)
                                                  : PhoneHighlightsScope(library, list.scope);
  }
  View operator()(const route::Highlight& one) const {
    return clients.highlights ? PhoneHighlightScreen(library, one.id) : View();
  }
  View operator()(const route::Year& year) const {
    return clients.reading_year ? YearScreen{std::make_shared<ReadingYearModel>(library, year.year)} : View();
  }
  View operator()(route::Single single) const {
    // A case that meets its condition returns from inside the switch. "account" without the social
    // and community clients falls out of it and ends at the empty view below.
    switch (single) {
      case route::highlightBooks: return clients.highlights ? PhoneHighlightBooks(library) : View();
      case route::dailyReview: return placeScreen(library, dailyReviewItem());
      case route::notifications: return placeScreen(library, {"notifications"});
      case route::lists: return placeScreen(library, {"lists"});
      case route::clubs: return placeScreen(library, {clubsKind});
      case route::lore: return placeScreen(library, {"lore"});
      case route::delivery: return DevicesPlaceholder("").title("Devices & Delivery");
      case route::account:
        if (clients.social && clients.community) return View(ReadingProfileSettings{library}).title("Reading Profile");
    }
    return {};
  }
};

}  // namespace

View PhoneRouteView(LibraryModel& library, const PhoneRoute& route) {
  // The type of the route picks the overload, so a new type in PhoneRoute needs one above or this
  // line does not compile.
  const View screen = std::visit(ScreenOf{library}, route);
  // An empty view becomes a Spacer, so a route whose feature is left out still fills the page with
  // the paper color.
  return (screen ? screen : Spacer()).fill().background(QvlColor::paper);
}

}  // namespace app
