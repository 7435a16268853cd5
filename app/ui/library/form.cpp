/*
 * Defines the body of MetadataForm, which is an empty view.
 */
#include "app/ui/library/views.h"

namespace app {

View MetadataForm::body() const { return {}; }

}  // namespace app
