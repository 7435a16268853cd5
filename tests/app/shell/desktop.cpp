/*
 * Checks what the desktop's events do to the live line: which calls reach it at once, and which
 * follow after the pause for an inactive window. The cases run in order on one library, so each
 * begins where the last one left the line.
 */
#include "app/shell/desktop.h"

#include "tests/app/ui/screen.h"

namespace shell {
namespace {

using Event = view::Desktop::Event;
using fakes::LiveLifecycle;

struct DesktopEvents : app::Screen {};

TEST_F(DesktopEvents, TheLineToTheServiceRestsWhileNobodyIsThere) {
  const struct {
    Event event;
    bool is_active;
    std::vector<LiveLifecycle> at_once, later;
  } cases[] = {
      {Event::sleep, true, {LiveLifecycle::pause}, {}},
      {Event::wake, true, {LiveLifecycle::resume}, {}},
      {Event::inactive, false, {}, {LiveLifecycle::pause}},
      {Event::active, true, {LiveLifecycle::resume}, {}},
      {Event::wake, false, {LiveLifecycle::resume}, {LiveLifecycle::pause}},
  };
  for (const auto& now : cases) {
    SCOPED_TRACE(static_cast<int>(now.event));
    fakes.live.lifecycle.clear();
    happened(now.event, now.is_active, library.sync);
    if (fakes.live.lifecycle == std::vector{LiveLifecycle::resume}) fakes.live.set(model::LiveState::live);
    // Taking the record out empties it, so the check after the wait sees only what came during it.
    // Waking while inactive, for example, resumes at once and pauses later.
    EXPECT_EQ(std::exchange(fakes.live.lifecycle, {}), now.at_once);
    computer.wait(app::SyncRuns::inactivePause);
    EXPECT_EQ(fakes.live.lifecycle, now.later);
  }
}

}  // namespace
}  // namespace shell
