/*
 * Gives the inspector an empty view, whatever is selected.
 */
#include "app/ui/library/views.h"

namespace app {

View Inspector::body() const { return {}; }

}  // namespace app
