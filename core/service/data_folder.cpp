/*
 * Decides which folder holds whose library, and keeps two running programs out of the same data
 * folder. The constructor takes the lock first and only then moves an old library from the root to
 * accounts/legacy, where the first account without a folder of its own claims it. A subject gets a
 * folder under "unnamed", and use without an account gets one under "signed-out". `remember` and
 * `account_of` keep the link from subject to account in small files.
 */
#include "core/service/data_folder.h"

#include <fcntl.h>
#include <sys/file.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "core/base/digest.h"
#include "core/base/error.h"
#include "core/base/files.h"
#include "core/base/log.h"

namespace service {
namespace fs = std::filesystem;
namespace {

constexpr const char* slots_log = "qvl_core::slots";

void move(const fs::path& from, const fs::path& to) {
  std::error_code failure;
  fs::rename(from, to, failure);
  if (failure) throw core::FileError(failure.value(), from);
}

// A path that can't be examined counts as absent.
bool is_there(const fs::path& path) {
  std::error_code unknown;
  return fs::exists(path, unknown);
}

int lock(const fs::path& path) {
  // O_CLOEXEC matters for the lock: a child program that inherited the descriptor would hold it
  // after this one has ended.
  const int file = ::open(path.c_str(), O_RDWR | O_CREAT | O_CLOEXEC, 0600);
  if (file < 0) throw core::FileError(errno, path);
  if (::flock(file, LOCK_EX | LOCK_NB) == 0) return file;
  // Saved at once, since `close` may overwrite errno.
  const int failure = errno;
  ::close(file);
  // LOCK_NB makes flock fail at once with EWOULDBLOCK if another holds the lock; only that means
  // the program is already open.
  if (failure != EWOULDBLOCK) throw core::FileError(failure, path);
  throw core::Failure(core::ErrorCategory::conflict, "Quarrendel is already open.");
}

// A stop at any moment leaves every file either here or there, and the next start goes on.
void move_old_library(const fs::path& folder, const fs::path& unclaimed) {
  const fs::path moving = folder / "accounts" / "legacy.moving";
  // If this folder exists, an earlier start was stopped midway, and the checks below no longer
  // apply. Say library.sqlite3 was moved but its -wal was not: the root then seems to have no
  // library, yet the rest must follow.
  if (!is_there(moving)) {
    if (!is_there(folder / "library.sqlite3")) return;
    if (is_there(unclaimed)) {
      core::log(core::Level::warn, slots_log,
                "both a legacy library and accounts/legacy exist; leaving the root files alone");
      return;
    }
    core::make_private_folder(moving);
  }
  for (const char* name : {"library.sqlite3", "library.sqlite3-wal", "library.sqlite3-shm", "library.sqlite3-journal",
                           "blobs", "people-recent.json", "club-drafts.json", "club-queue.json", "club-marks.json"}) {
    if (is_there(folder / name)) move(folder / name, moving / name);
  }
  // Renamed as a whole at the end, so accounts/legacy never appears half filled.
  move(moving, unclaimed);
  core::log(core::Level::info, slots_log,
            "moved the library into the per-account layout (unclaimed until the next session binds)");
}

}  // namespace

DataFolder::DataFolder(fs::path path) : path(std::move(path)) {
  core::make_private_folder(this->path);
  lock_ = lock(this->path / "lock");
  // No destructor runs for an object whose constructor throws, so the lock has to be closed here.
  try {
    move_old_library(this->path, unclaimed());
  } catch (...) {
    ::close(lock_);
    throw;
  }
}

// Closing gives up the lock. The file stays, as its presence alone locks nothing.
DataFolder::~DataFolder() { ::close(lock_); }

fs::path DataFolder::unclaimed() const { return path / "accounts" / "legacy"; }

fs::path DataFolder::of_account(const core::Id& account) const {
  const fs::path folder = path / "accounts" / account.text();
  if (!is_there(folder) && is_there(unclaimed())) {
    core::log(core::Level::info, slots_log, "this account claims the library kept from before per-account directories");
    // After this rename the unclaimed folder is gone, so a second account can't claim the same
    // library.
    move(unclaimed(), folder);
  }
  return folder;
}

// Never the same folder twice, here and below: SQLite removes files by their names when a database is closed, and work
// that still has the last one open would take them from the new one.
fs::path DataFolder::of_subject(std::string_view subject) const {
  const fs::path all = path / "unnamed" / core::hex(core::sha256(subject));
  std::error_code none;
  const fs::directory_iterator last(all, none);
  // A folder that is missing or empty gives the end iterator, and with it a new random name.
  // Otherwise the library already there is used again. The path is only named here, not created.
  return last == fs::directory_iterator() ? all / core::Id::random().text() : last->path();
}

static fs::path reader_file(const fs::path& folder, std::string_view subject) {
  // The digest gives 64 hex digits, a valid file name whatever characters the subject has.
  return folder / "readers" / core::hex(core::sha256(subject));
}

std::optional<core::Id> DataFolder::account_of(std::string_view subject) const {
  const core::Id account = core::Id::parse(core::read_file_if_there(reader_file(path, subject), 100).value_or(""));
  return account ? std::optional(account) : std::nullopt;
}

void DataFolder::remember(std::string_view subject, const core::Id& account) const {
  // Writes only when the link is new or has changed.
  if (account_of(subject) == account) return;
  core::make_private_folder(path / "readers");
  core::write_file(reader_file(path, subject), account.text());
}

fs::path DataFolder::without_account() {
  const fs::path all = path / "signed-out";
  std::error_code failure;
  // Removes what earlier calls left; a folder that isn't there is no error. The rising number then
  // gives the next library another path than the one just removed.
  fs::remove_all(all, failure);
  if (failure) throw core::FileError(failure.value(), all);
  return all / std::to_string(++without_account_);
}

// Looks only at the parent folder, so it answers for a path that `without_account` gave even if
// nothing exists there.
bool DataFolder::is_nobodys(const fs::path& library) const { return library.parent_path() == path / "signed-out"; }

}  // namespace service
