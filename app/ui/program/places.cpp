#include "app/ui/library/places.h"

#include "app/ui/library/model.h"

namespace app {

// The list of all places, in the order of the sidebar. Each is a function in its feature's file, which gives null when
// the feature is left out.
#define PLACES(PLACE)      \
  PLACE(timelinePlace)     \
  PLACE(explorePlace)      \
  PLACE(inboxPlace)        \
  PLACE(booksPlace)        \
  PLACE(boardPlace)        \
  PLACE(listsPlace)        \
  PLACE(lorePlace)         \
  PLACE(suggestionsPlace)  \
  PLACE(collectionsPlace)  \
  PLACE(clubsPlace)        \
  PLACE(clubPlace)         \
  PLACE(devicesPlace)      \
  PLACE(highlightsPlace)   \
  PLACE(dailyReviewPlace)  \
  PLACE(smartShelvesPlace) \
  PLACE(seriesPlace)       \
  PLACE(authorsPlace)      \
  PLACE(genresPlace)       \
  PLACE(tagsPlace)

#define DECLARE(make) std::unique_ptr<Place> make(LibraryModel&);
PLACES(DECLARE)

std::vector<std::unique_ptr<Place>> makePlaces(LibraryModel& library) {
  std::vector<std::unique_ptr<Place>> places;
#define ADD(make) places.push_back(make(library));
  PLACES(ADD)
  std::erase(places, nullptr);
  return places;
}

void Place::refresh(const std::string&) { library.sync.syncNow(); }

std::string Place::rowId(const std::string& name) const { return SidebarItem{kind, name}.id(); }

}  // namespace app
