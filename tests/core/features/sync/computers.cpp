// Computers of one reader, who edits on all of them and lets them sync now and then.
#include <memory>
#include <random>

#include "local/service.h"
#include "tests/core/cache/library.h"
#include "tests/core/cache/random_edits.h"
#include "tests/core/features/sync/pass.h"
#include "tests/support/seed.h"

using support::Computer;

namespace {

constexpr std::uint64_t now = 1'700'000'000'000, minute = 60'000, year = 365 * 86'400'000ull;

struct Device {
  support::Folder folder;
  std::uint64_t clock = now;  // as it goes here
  std::unique_ptr<Computer> computer;
};

}  // namespace

TEST(Computers, EndWithTheSameLibrary) {
  support::RandomEdits reader(support::seed());
  const support::Folder folder;
  const support::ManualClock clock(now);
  local::LocalService service(folder / "service", clock);
  service.accept_token("token");
  Device devices[4];
  devices[0].clock -= 10 * minute;
  devices[1].clock += 4 * minute;
  const auto start = [&](Device& device, std::uint64_t ahead = 0) {
    device.computer.reset();
    device.computer = std::make_unique<Computer>(service.url(), device.clock + ahead, device.folder.path);
  };
  for (Device& device : devices) start(device);

  for (int step = 0; step < 120; ++step) {
    Device& device = devices[reader.pick(3)];  // the last one is new at the end
    Computer& computer = *device.computer;
    const bool is_ahead = computer.clock.unix_ms() > now + year / 2;
    if (reader.pick(8) == 0) {
      start(device, !is_ahead && reader.pick(3) == 0 ? year : 0);
    } else if (reader.pick(6) == 0) {
      const std::string failure = computer.failure();
      EXPECT_TRUE(is_ahead || failure.empty()) << failure;
    } else {
      for (int edits = 4; edits-- > 0;)
        computer.cache().record(reader.next(computer.cache(), computer.clock.unix_ms()));
    }
  }
  for (Device& device : devices) start(device);
  for (int round = 0; round < 4; ++round) {  // a pass may link highlights again, which the next one sends
    for (Device& device : devices) EXPECT_EQ(device.computer->failure(), "");
  }
  for (Device& device : devices) EXPECT_EQ(device.computer->cache().pending_summary(), model::PendingSummary());

  // What a first load from a snapshot does not bring.
  const std::set<std::string> without{"meta", "applied_ops", "highlight_reviews", "created_hlc"};
  std::string expected;
  for (Device& device : devices) {
    core::Database library(device.folder / "library.sqlite3", core::Database::Access::read);
    const std::string contents = support::contents(library, without);
    if (expected.empty()) expected = contents;
    EXPECT_EQ(contents, expected);
  }
}
