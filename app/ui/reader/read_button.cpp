/*
 * The body is an empty View, whatever the button holds.
 */
#include "app/ui/reader/read_button.h"

namespace app {

View ReadButton::body() const { return {}; }

}  // namespace app
