/*
 * Draws nothing: the body of BookTable is an empty View.
 */
#include "app/ui/library/views.h"

namespace app {

View BookTable::body() const { return {}; }

}  // namespace app
