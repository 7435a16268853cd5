/*
 * Places the toasts in the window or, while a sheet is up, in that sheet. Both reach one count
 * through the library: sheets change it, and the window passes on whether it is zero.
 */
#include "app/ui/library/window_toasts.h"

#include "app/ui/design/toast_view.h"
#include "app/ui/library/places.h"

namespace app {
namespace {

struct SheetsWithToasts final : AccountModel {
  explicit SheetsWithToasts(LibraryModel&) {}
  Prop<int> count{0};
};

}  // namespace

View WindowToasts::body() const {
  return ToastHost{library.toasts, edge,
                   ForEach(library.navigation.places, [](const auto& place) { return place->toast(); }),
                   library.get<SheetsWithToasts>().count == 0};
}

View SheetToasts::body() const {
  Prop<int>& sheets = library.get<SheetsWithToasts>().count;
  // A count and not a flag: when one of two stacked sheets goes, 1 remains.
  return View(ToastHost{library.toasts, edge}).task([&sheets] {
    sheets = sheets.peek() + 1;
    return [&sheets] { sheets = sheets.peek() - 1; };
  });
}

View ToastsOverPages::body() const {
  return dynamic_cast<const ShowsToasts*>(library.navigation.top()) ? View() : WindowToasts{library};
}

}  // namespace app
