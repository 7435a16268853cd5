#pragma once
#include <atomic>
#include <cstdint>
#include <exception>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string_view>

#include "core/api_client/credential.h"
#include "core/base/clock.h"
#include "core/base/damage_watch.h"
#include "core/base/feed.h"
#include "core/base/guarded.h"
#include "core/base/ids.h"
#include "core/cache/cache.h"
#include "core/service/reading_notices.h"
#include "core/service/recent_people.h"
#include "core/service/undo_ledger.h"

namespace service {

inline constexpr std::string_view draft_notes = "draft.";  // in the cache: what stands in forms, by their names
inline constexpr std::string_view earlier_draft = "\n";    // ends the name of one that waits until the newer has gone

struct ClubStore;  // club_store.h
std::shared_ptr<ClubStore> make_club_store(const std::filesystem::path& folder);

// One signed-in reader, or nobody. An operation takes it once, at its start, and goes on with it: what it stores then
// lands with the reader for whom it began.
struct Account {
  std::filesystem::path folder;
  std::optional<core::Id> id;
  std::uint64_t generation = 0;
  std::unique_ptr<cache::Cache> cache;  // with the replica id and the clock of its stamps
  RecentPeople recent_people{folder};
  std::shared_ptr<ClubStore> clubs = make_club_store(folder);
  core::Guarded<ReadingNotices> reading_notices;
  core::Guarded<UndoLedger> undo;
  std::optional<core::DamageWatch> damage_watch;
};

// Also when the program ends, what reading_notices ask stays asked until it is answered.
void keep_prompts(Account&);

// What was changed before the reader was known, or settings only, goes on in the reader's own library.
void carry_over(Account& from, Account& to, bool settings_only);

// Gives what an account's next request goes out with; Session::fresh_credential in the program. Asked anew before each
// request, since a token may live for a few minutes only.
using Credentials = std::function<api_client::Credential(const Account&, const core::Stop&)>;

// The account in use. It is replaced whole; whoever still works with the old one keeps it.
class Accounts {
 public:
  explicit Accounts(const core::Clock& clock) : clock_(clock) {}

  // Gives the account that was left, if any; see Core::leave. When it fails, nothing changes.
  std::shared_ptr<Account> open(const std::filesystem::path& folder, std::optional<core::Id> id);
  std::shared_ptr<Account> current() const;  // throws when the last one was closed and none could be opened
  void check(const Account& account) const;  // throws when it is no longer the current one

  // The two halves of `open`, for who has something to do in between. A folder that is still in use gives the account
  // that it had: two would stamp their edits without knowing of each other.
  std::shared_ptr<Account> prepare(const std::filesystem::path& folder, std::optional<core::Id> id);
  std::shared_ptr<Account> install(std::shared_ptr<Account> account);
  std::shared_ptr<Account> close(std::exception_ptr why);  // what `current` throws from now on

  // Rises whenever there may be something new to show: another account, or changes from the service.
  std::uint64_t changes() const { return changes_; }
  void note_change() { ++changes_; }

  // What the reader must know about a damaged library: that damage was met, and that a library was set aside for it.
  // What was said last is kept for who begins to listen later.
  core::Feed<std::string> damage;
  std::optional<std::string> last_damage() const { return *last_damage_.lock(); }

 private:
  struct Current {
    std::shared_ptr<Account> account;
    std::exception_ptr closed;
  };

  std::unique_ptr<cache::Cache> open_sound(const std::filesystem::path& folder, const std::optional<core::Id>& id);
  void tell_damage(const std::string& words);

  const core::Clock& clock_;
  mutable core::Guarded<Current> current_;
  core::Guarded<std::map<std::filesystem::path, std::weak_ptr<Account>>> open_;
  mutable core::Guarded<std::optional<std::string>> last_damage_;
  std::atomic<std::uint64_t> changes_ = 0, generation_ = 0;
};

}  // namespace service
