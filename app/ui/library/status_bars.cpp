/*
 * Draws nothing: the body of SyncStatusBar is an empty View.
 */
#include "app/ui/library/views.h"

namespace app {

View SyncStatusBar::body() const { return {}; }

}  // namespace app
