#include "app/ui/account/settings.h"

namespace app {

View SettingsWindow::body() const { return {}; }

}  // namespace app
