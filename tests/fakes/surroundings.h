#pragma once
#include <map>

#include "app/ui/design/surroundings.h"
#include "tests/support/clock.h"
#include "tests/support/loop.h"

namespace fakes {

// A computer on which time passes when the test says so.
//   support::TestLoop loop;
//   fakes::FakeSurroundings computer{loop};
//   app::LibraryModel library(fakes.clients(), computer.surroundings());
//   computer.wait(100ms);
struct FakeSurroundings {
  explicit FakeSurroundings(support::TestLoop& loop) : loop(loop) {}

  support::TestLoop& loop;
  support::ManualClock clock;
  view::FakeDesktop desktop;
  view::FakeDecoder decoder;
  std::string kept;  // of the preferences
  app::Preferences preferences{{}, [this](std::string text) { kept = std::move(text); }};

  app::Surroundings surroundings() {
    return {[this](std::chrono::milliseconds time, app::Action step) { steps_.emplace(clock.now() + time, step); },
            clock, desktop, decoder, preferences};
  }

  // Each step comes at its time, after what was posted before.
  void wait(std::chrono::milliseconds time) {
    const auto end = clock.now() + time;
    for (loop.run_steps(); !steps_.empty() && steps_.begin()->first <= end; loop.run_steps()) {
      const auto next = steps_.extract(steps_.begin());
      clock.advance(next.key() - clock.now());
      next.mapped()();
    }
    clock.advance(end - clock.now());
  }

 private:
  std::multimap<core::Clock::Time, app::Action> steps_;
};

}  // namespace fakes
