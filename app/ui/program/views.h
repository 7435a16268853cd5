#pragma once
// The program's windows.

#include "app/ui/account/settings.h"
#include "app/ui/program/app_model.h"

namespace app {

// window.cpp: all of the main window, whoever is signed in, with its alerts and sheets
struct LibraryWindow {
  AppModel& root;
  View body() const;
};

// settings.cpp
struct SettingsWindow {
  AppModel& root;
  std::optional<LogFiles> log{};
  View updates{}, widgets{};  // sections that only the shell knows
  State<std::string> pane{"general"};
  View general() const;
  View body() const;
};

}  // namespace app
