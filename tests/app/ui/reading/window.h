#pragma once
#include "app/ui/reading/views.h"
#include "tests/app/ui/library/screen.h"

namespace app {

// The whole window, wide enough for all columns of the board.
struct Window : Screen {
  Probe window{LibraryWindow{root}, {1700, 1400}};
  const core::CoreError full{core::ErrorCategory::internal, "The disk is busy."};

  Window() { rest(); }
  void rest() { settle(window), settle(window); }
  void go(SidebarItem item) { library.navigation.goTo(std::move(item)), rest(); }
  void changed() { library.browse.reload(), rest(); }
};

}  // namespace app
