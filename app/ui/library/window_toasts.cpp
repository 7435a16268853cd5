#include "app/ui/library/window_toasts.h"

#include "app/ui/design/toast_view.h"
#include "app/ui/library/places.h"

namespace app {

View WindowToasts::body() const {
  return ToastHost{library.toasts, edge,
                   ForEach(library.navigation.places, [](const auto& place) { return place->toast(); })};
}

View ToastsOverPages::body() const {
  return dynamic_cast<const ShowsToasts*>(library.navigation.top()) ? View() : WindowToasts{library};
}

}  // namespace app
