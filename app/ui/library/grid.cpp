#include "app/ui/library/views.h"

namespace app {

View CoverGrid::body() const { return {}; }

}  // namespace app
