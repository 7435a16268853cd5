#include "app/ui/reader/window.h"

namespace app {

View ReaderWindow::body() const { return {}; }

}  // namespace app
