#pragma once
#include "app/shell/updates.h"
#include "app/ui/program/app_model.h"

namespace shell {

// The menus of the main window. What belongs to a library is there while somebody is signed in.
struct MenuBar {
  app::AppModel& root;
  Updates& updates;
  app::Action settings, quit;
  app::View body() const;
};

}  // namespace shell
