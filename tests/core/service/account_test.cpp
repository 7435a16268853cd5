/*
 * Pins down that an account taken from current() keeps its own cache: a failed open leaves it
 * current, and after a successful open check() refuses it.
 */
#include "core/service/account.h"

#include <gtest/gtest.h>

#include "core/base/error.h"
#include "core/base/files.h"
#include "tests/support/clock.h"
#include "tests/support/folder.h"

TEST(Accounts, WorkBegunForOneReaderStaysWithThem) {
  const support::Folder folder;
  const support::ManualClock clock;
  service::Accounts accounts(clock);
  accounts.open(folder / "one", core::Id::random());
  const auto one = accounts.current();
  accounts.check(*one);

  core::write_file(folder / "file", "");
  EXPECT_ANY_THROW(accounts.open(folder / "file", {}));
  EXPECT_EQ(accounts.current(), one);

  accounts.open(folder / "two", {});
  EXPECT_THROW(accounts.check(*one), core::Failure);
  // A late write lands in the first reader's cache, not the second's.
  one->cache->set_meta("late", "1");
  EXPECT_EQ(accounts.current()->cache->get_meta("late"), std::nullopt);
}
