#pragma once
#include <atomic>
#include <cstdint>
#include <filesystem>
#include <memory>
#include <optional>

#include "core/base/clock.h"
#include "core/base/guarded.h"
#include "core/base/ids.h"
#include "core/cache/cache.h"

namespace service {

// One signed-in reader, or nobody. An operation takes it once, at its start, and goes on with it: what it stores then
// lands with the reader for whom it began.
struct Account {
  std::filesystem::path folder;
  std::optional<core::Id> id;
  std::uint64_t generation = 0;
  std::unique_ptr<cache::Cache> cache;  // with the replica id and the clock of its stamps
};

// The account in use. It is replaced whole; whoever still works with the old one keeps it.
class Accounts {
 public:
  explicit Accounts(const core::Clock& clock) : clock_(clock) {}

  void open(const std::filesystem::path& folder, std::optional<core::Id> id);  // when that fails, nothing changes
  std::shared_ptr<Account> current() const;                                    // after the first `open`
  void check(const Account& account) const;  // throws when it is no longer the current one

  // Rises whenever there may be something new to show: another account, or changes from the service.
  std::uint64_t changes() const { return changes_; }
  void note_change() { ++changes_; }

 private:
  const core::Clock& clock_;
  mutable core::Guarded<std::shared_ptr<Account>> current_;
  std::atomic<std::uint64_t> changes_ = 0;
};

}  // namespace service
