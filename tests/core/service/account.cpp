#include "core/service/account.h"

#include <gtest/gtest.h>

#include "core/base/error.h"
#include "core/base/files.h"
#include "core/base/text.h"
#include "tests/support/clock.h"
#include "tests/support/folder.h"

namespace {

struct Accounts : testing::Test {
  const support::Folder folder;
  const support::ManualClock clock;
  service::Accounts accounts{clock};
};

TEST_F(Accounts, WorkBegunForOneReaderStaysWithThem) {
  accounts.open(folder / "one", core::Id::random());
  const auto one = accounts.current();
  accounts.check(*one);

  core::write_file(folder / "file", "");
  EXPECT_ANY_THROW(accounts.open(folder / "file", {}));
  EXPECT_EQ(accounts.current(), one);

  accounts.open(folder / "two", {});
  EXPECT_THROW(accounts.check(*one), core::Failure);
  one->cache->set_meta("late", "1");
  EXPECT_EQ(accounts.current()->cache->get_meta("late"), std::nullopt);

  accounts.open(folder / "one", one->id);  // two would stamp their edits without knowing of each other
  EXPECT_EQ(accounts.current(), one);
}

TEST_F(Accounts, WithoutALibraryEveryOperationSaysWhy) {
  accounts.open(folder / "one", {});
  const auto one = accounts.current();
  accounts.close(std::make_exception_ptr(core::Failure(core::ErrorCategory::internal, "No space left on device")));
  EXPECT_THROW(accounts.current(), core::Failure);
  EXPECT_THROW(accounts.check(*one), core::Failure);
}

TEST_F(Accounts, ADamagedLibraryIsSetAsideAndBegunAnew) {
  const core::Id one = core::Id::random();
  core::make_private_folder(folder / "library");
  const std::string damaged(5000, 'x');
  core::write_file(folder / "library" / "library.sqlite3", damaged);
  accounts.open(folder / "library", one);
  accounts.current()->cache->set_meta("edit", "1");
  ASSERT_TRUE(accounts.damaged_library());
  EXPECT_EQ(core::read_file(*accounts.damaged_library() / "library.sqlite3", 10'000), damaged);
}

TEST_F(Accounts, ALibraryOfSomebodyElseIsKeptBesideTheNewOne) {
  const core::Id one = core::Id::random(), two = core::Id::random();
  for (const bool is_upper_case : {true, false}) {
    accounts.open(folder / "library", one);
    auto& cache = *accounts.current()->cache;
    cache.set_meta("edit", "1");
    std::string owner = one.text();
    if (is_upper_case)
      for (char& letter : owner) letter = static_cast<char>(std::toupper(letter));
    cache.set_meta("account.id", owner);
    accounts.open(folder / "elsewhere", {});

    accounts.open(folder / "library", is_upper_case ? one : two);
    EXPECT_EQ(accounts.current()->cache->get_meta("edit").has_value(), is_upper_case);
    accounts.open(folder / "elsewhere", {});
  }
  accounts.open(folder / "library.damaged", one);
  EXPECT_EQ(accounts.current()->cache->get_meta("edit"), "1");
}

}  // namespace
