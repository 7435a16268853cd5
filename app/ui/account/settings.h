#pragma once
#include "app/ui/design/tokens.h"

namespace app {

class LibraryModel;

// Sections that the shell adds, such as updates and the log.
struct SettingsWindow {
  LibraryModel& library;
  std::function<View()> shellSections{};
  View body() const;
};

}  // namespace app
