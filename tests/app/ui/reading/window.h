#pragma once
#include "app/ui/library/leave_question.h"
#include "app/ui/reading/views.h"
#include "tests/app/ui/screen.h"

namespace app {

// The whole window, wide enough for all columns of the board.
struct Window : Screen {
  Probe window{LibraryWindow{root}, {1700, 1400}};
  const core::CoreError full{core::ErrorCategory::internal, "The disk is busy."};

  Window() { rest(); }
  void rest() { settle(window), settle(window); }
  void go(SidebarItem item) { library.navigation.goTo(std::move(item)), rest(); }
  void changed() { library.reload(), rest(); }

  // As before a sign-out or a quit; a reader who is asked `discards` or stays.
  enum class Leaving : std::uint8_t { unasked, discarded, stays };
  Leaving leave(bool discards) {
    std::optional<bool> may;
    library.save([&](bool answer) { may = answer; });
    loop.run_steps();
    if (may) return *may ? Leaving::unasked : Leaving::stays;
    library.get<LeaveQuestion>().answer(discards);
    EXPECT_EQ(may, discards);
    return discards ? Leaving::discarded : Leaving::stays;
  }
};

}  // namespace app
