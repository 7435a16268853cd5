/*
 * Checks that a Gate lets one thread in at a time and that waiters who are stopped do not block
 * those queued with them. Patient and impatient workers line up in turn while the test itself
 * holds the gate.
 */
#include "core/base/gate.h"

#include <gtest/gtest.h>

#include "core/base/workers.h"

namespace core {
namespace {

TEST(Gate, WhoGivesUpWaitingLeavesTheQueueToTheOthers) {
  Gate gate;
  int inside = 0, entered = 0;  // guarded by the gate alone
  Guarded<int> gave_up;
  Workers workers;
  std::vector<Work<void>> patient;
  std::stop_source impatient;
  {
    // Held until the end of this block, so no worker can get in before the impatient ones are
    // stopped.
    const auto pass = gate.enter({});
    for (int i = 0; i < 20; ++i) {
      patient.push_back(workers.start([&](const Stop& stop) {
        for (int round = 0; round < 50; ++round) {
          const auto pass = gate.enter(stop);
          EXPECT_EQ(++inside, 1);
          ++entered;
          --inside;
        }
      }));
      workers.run(impatient, [&](const Stop& stop) {
        try {
          const auto pass = gate.enter(stop);
          ADD_FAILURE() << "entered a gate that was never free before the stop";
        } catch (const Cancelled&) { ++*gave_up.lock(); }
      });
    }
    impatient.request_stop();
    auto lock = gave_up.lock();
    // All 20 must give up while the gate is still closed. Only then does the block end and let the
    // patient ones through.
    lock.wait({}, [&] { return *lock == 20; });
  }
  for (const auto& work : patient) work.wait({});
  // The plain counters add up to 1000 only if no two workers were inside at once.
  EXPECT_EQ(entered, 20 * 50);
}

}  // namespace
}  // namespace core
