#include "app/ui/library/views.h"

namespace app {

View BookMenu(LibraryModel& /*library*/, const Ids& /*books*/) { return {}; }

}  // namespace app
