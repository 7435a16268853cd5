/*
 * Keeps one stack of screens for each tab and changes them for Navigation and the phone's views.
 * Additions go through `push`, which works on the selected tab, so `tab` has to be set before it.
 * Removals end in `cut`, which takes screens off from the top down to a depth. `screens_` counts
 * on across all tabs, so no two screens get the same number.
 */
#include "app/ui/library/phone_navigator.h"

#include <algorithm>

namespace app {

// `phoneFacet` uses the kind as the index, so the order here must be that of PhoneFacetKind.
const std::array<PhoneFacet, 5> phoneFacets{{
    {PhoneFacetKind::authors, "Authors", "person.2", SidebarItem::author},
    {PhoneFacetKind::series, "Series", "books.vertical.circle", SidebarItem::series},
    {PhoneFacetKind::collections, "Shelves", "books.vertical", SidebarItem::collection},
    {PhoneFacetKind::genres, "Genres", "theatermasks", SidebarItem::genre},
    {PhoneFacetKind::tags, "Tags", "tag", SidebarItem::tag},
}};

PhoneNavigator::PhoneNavigator(LibraryModel& library) : library_(library) {
  library.browse.shelves.react([this] {  // one may have been deleted on another device
    removeRoutes([this](const PhoneRoute& route) {
      const auto* const list = std::get_if<route::Books>(&route);
      return list && list->item.kind == SidebarItem::shelf &&
             !std::ranges::count(library_.browse.shelves.peek(), core::Id::parse(list->item.name),
                                 &model::SmartShelf::id);
    });
  });
}

// Points into the stack, so it doesn't outlast the next change to that stack.
const PhoneRoute* PhoneNavigator::top() const { return path(tab).empty() ? nullptr : &path(tab).back().route; }

Page* PhoneNavigator::topPage() const {
  // get_if takes a null pointer and returns null, which covers a tab at its root.
  const auto* const shown = std::get_if<route::Page>(top());
  return shown ? shown->page.get() : nullptr;
}

void PhoneNavigator::push(PhoneRoute route) {
  // Only the top is compared: A, B and A again make three screens, with three numbers.
  if (top() && *top() == route) return;
  paths_[std::size_t(tab.peek())].edit([&](Path& path) { path.push_back({std::move(route), ++screens_}); });
}

void PhoneNavigator::show(PhoneRoute route, PhoneTab in) {
  tab = in;
  push(std::move(route));
}

void PhoneNavigator::showRoot(PhoneTab shown) {
  tab = shown;
  cut(shown, 0);
}

void PhoneNavigator::select(PhoneTab chosen) {
  // Compared before `tab` is set; afterwards the two would always be equal and each tap would
  // empty the stack.
  if (tab.peek() == chosen) cut(chosen, 0);
  tab = chosen;
}

// Keeps the lowest `depth` screens: of four, a depth of 1 leaves the first. A depth at or beyond
// the size changes nothing.
void PhoneNavigator::cut(PhoneTab of, std::size_t depth) {
  Prop<Path>& path = paths_[std::size_t(of)];
  if (depth < path.peek().size()) path.edit([&](Path& all) { all.erase(all.begin() + long(depth), all.end()); });
}

void PhoneNavigator::removeRoutes(const std::function<bool(const PhoneRoute&)>& isGone) {
  for (std::size_t i = 0; i < paths_.size(); ++i) {
    const Path& path = paths_[i].peek();
    // If nothing matches, the distance is the size of the path, and `cut` leaves it alone.
    cut(PhoneTab(i), std::size_t(std::ranges::find_if(path, isGone, &Screen::route) - path.begin()));
  }
}

void PhoneNavigator::removeBooks(const SidebarItem& item) {
  removeRoutes([gone = PhoneRoute(route::Books{item})](const PhoneRoute& route) { return route == gone; });
}

void PhoneNavigator::renameBooks(const SidebarItem& from, const SidebarItem& to) {
  const PhoneRoute before = route::Books{from};
  for (Prop<Path>& path : paths_) {
    // Spares the stacks without this list an edit.
    if (!std::ranges::count(path.peek(), before, &Screen::route)) continue;
    path.edit([&](Path& screens) {
      // Replaced where it stands, so the screens above it stay. The new number makes it another
      // screen.
      for (Screen& screen : screens)
        if (screen.route == before) screen = {route::Books{to}, ++screens_};
    });
  }
}

void PhoneNavigator::goTo(const SidebarItem& item) { library_.navigation.placeOf(item).openOnPhone(*this, item); }

}  // namespace app
