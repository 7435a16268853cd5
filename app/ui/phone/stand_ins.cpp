// Empty screens, until the real ones take their places.
#include "app/ui/phone/screens.h"

namespace app {

// Weak, so that at link time an ordinary definition with the same signature takes its place
// without a clash. Until then the screen shows nothing but its title.
[[gnu::weak]] View PhoneLibraryView(LibraryModel&) { return Spacer().title("Library"); }
[[gnu::weak]] View PhoneProfileView(LibraryModel&) { return Spacer().title("Profile"); }
[[gnu::weak]] View PhoneExploreView(LibraryModel&) { return Spacer().title("Explore"); }
[[gnu::weak]] View PhoneBookList(LibraryModel&, const SidebarItem&) { return {}; }
[[gnu::weak]] View PhoneReadingShelf(LibraryModel&, const std::optional<std::string>&) { return {}; }
[[gnu::weak]] View PhoneFacetList(LibraryModel&, PhoneFacetKind) { return {}; }

}  // namespace app
