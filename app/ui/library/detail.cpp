#include "app/ui/library/views.h"

namespace app {

View Detail::body() const { return {}; }

}  // namespace app
