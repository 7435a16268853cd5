/*
 * Draws nothing: the body of LibraryWindow is an empty View.
 */
#include "app/ui/library/views.h"

namespace app {

View LibraryWindow::body() const { return {}; }

}  // namespace app
