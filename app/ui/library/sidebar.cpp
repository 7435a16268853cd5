#include "app/ui/library/views.h"

namespace app {

View Sidebar::body() const { return {}; }

}  // namespace app
