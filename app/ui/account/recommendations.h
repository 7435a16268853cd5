#pragma once
#include "app/ui/library/model.h"

namespace app {

View RecommendationSettingsSection(LibraryModel&);  // of a Form; nothing without its client

}  // namespace app
