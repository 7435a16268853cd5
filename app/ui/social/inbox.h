#pragma once
#include "app/ui/design/tokens.h"

namespace app {

class LibraryModel;

View NotificationSettingsSection(LibraryModel&);  // for a Form

}  // namespace app
