/*
 * Changes the reader's database by way of a copy on this computer. The constructor copies the main
 * file with its recovery files, stores a backup and checks that the copy is sound; commit()
 * applies the edits there in one transaction, folds the result into a single file and has
 * write_back() put it in place by a rename. The stat in copied_ links these steps: it is taken
 * before copying and compared again before the rename, so that changes made on the reader in the
 * meantime aren't overwritten.
 */
#include "core/kobo/database.h"

#include <algorithm>
#include <cerrno>
#include <limits>
#include <vector>

#include "core/base/ascii.h"
#include "core/base/files.h"
#include "core/base/log.h"
#include "core/base/system_text.h"
#include "core/base/time.h"

namespace kobo {
namespace {

namespace fs = std::filesystem;
using core::Database, core::Stop;
using devices::attempt, devices::DeviceError, devices::VolumeFiles;

constexpr std::string_view log_target = "qvl_kobo::db";

const std::string main_file = ".kobo/KoboReader.sqlite", temporary = ".kobo/.KoboReader.sqlite.kvzpart",
                  parked_shm = ".kobo/.KoboReader.sqlite-shm.kvzpart";
// The -shm isn't fetched from the reader: it is only an index of the -wal, and SQLite rebuilds it.
constexpr const char* recovery_suffixes[] = {"-wal", "-journal"};
constexpr const char* all_suffixes[] = {"", "-wal", "-shm", "-journal"};

constexpr std::uint64_t max_db_bytes = 1 << 30, snapshot_headroom_bytes = 256 << 20, backup_budget_bytes = 2ull << 30;
constexpr std::size_t backups_kept = 10;

fs::path with_suffix(fs::path path, const char* suffix) { return path += suffix; }

void remove_local(const fs::path& database) {
  std::error_code ignored;
  for (const char* suffix : all_suffixes) fs::remove(with_suffix(database, suffix), ignored);
}

std::uint64_t footprint(const fs::path& database) {
  std::uint64_t total = 0;
  for (const char* suffix : all_suffixes) {
    std::error_code error;
    if (const auto size = fs::file_size(with_suffix(database, suffix), error); !error) total += size;
  }
  return total;
}

devices::FileStat stat_main(VolumeFiles& files) {
  const auto stat = files.stat(main_file);
  if (!stat) throw DeviceError::from_io(ENOENT);
  return *stat;
}

std::uint64_t checked_size(std::uint64_t size) {
  if (size <= max_db_bytes) return size;
  throw DeviceError::io("the reader's database is " + std::to_string(size) + " bytes, more than the " +
                        std::to_string(max_db_bytes) + " Quarrendel copies; it isn't a Kobo database we can use");
}

// Room for the working copy and the backup, plus headroom: files of 100,000,000 bytes need 468 MB.
// If the free space can't be read, copying goes ahead, and a full disk shows up only then.
void check_room(const fs::path& scratch, std::uint64_t total) {
  std::error_code error;
  const std::uint64_t available = fs::space(scratch, error).available, needed = 2 * total + snapshot_headroom_bytes;
  if (error) {
    core::log(core::Level::debug, log_target, "couldn't read the host's free space",
              {{"error", core::system_text(error.value())}});
  } else if (available < needed) {
    throw DeviceError::io("not enough free space on this computer to copy the reader's database safely (" +
                              std::to_string(needed / 1'000'000) + " MB needed)",
                          core::Cause::disk_full);
  }
}

void copy_from_device(VolumeFiles& files, const std::string& path, const fs::path& destination, const Stop& stop) {
  const auto stat = files.stat(path);
  if (!stat) throw DeviceError::from_io(ENOENT);
  const std::uint64_t size = checked_size(stat->size);
  core::NewFile copy(destination);
  std::uint64_t copied = 0;
  while (copied < size) {
    core::check(stop);
    const std::string chunk = files.read(path, copied, devices::BookSource::chunk_size);
    if (chunk.empty()) break;
    copy.write(chunk);
    copied += chunk.size();
  }
  // Catches a file that shrank, where an empty chunk ended the loop early, and one that grew,
  // where the last chunk reached past the expected size.
  if (copied != size)
    throw DeviceError::io("short DB snapshot: " + std::to_string(copied) + " of " + std::to_string(size) + " bytes");
  copy.commit();
}

void prune_backups(const fs::path& folder, const fs::path& newest) {
  std::vector<fs::path> stored;
  std::uint64_t total = footprint(newest);
  for (const auto& entry : fs::directory_iterator(folder)) {
    // The newest stays also where its name sorts first, as it does after the clock was set back.
    if (entry.path().extension() != ".sqlite" || entry.path() == newest) continue;
    stored.push_back(entry.path());
    total += footprint(entry.path());
  }
  std::ranges::sort(stored, std::greater());
  // `stored` leaves out the newest, so nine older ones may stay beside it. They are sorted by
  // name, latest time first, so the oldest go first. The newest counts towards the budget but
  // isn't removed: if it alone exceeds the budget, all the others go.
  for (; !stored.empty() && (stored.size() >= backups_kept || total > backup_budget_bytes); stored.pop_back()) {
    total -= std::min(total, footprint(stored.back()));
    remove_local(stored.back());
  }
}

void backup(const fs::path& copy, const fs::path& folder, const core::Clock& clock, const Stop& stop) {
  core::make_private_folder(folder);
  std::string name = "KoboReader-" + core::utc_text(clock.unix_ms() / 1000);
  // Windows allows no colon in a file name.
  std::ranges::replace(name, ':', '-');
  fs::path stored = folder / (name + ".sqlite");
  for (int counter = 1; fs::exists(stored); ++counter)
    stored = folder / (name + "-" + std::to_string(counter) + ".sqlite");
  // A main file without its -wal could lack the latest changes, so a backup that fails halfway is
  // removed as a whole.
  try {
    for (const char* suffix : all_suffixes) {
      if (!fs::exists(with_suffix(copy, suffix))) continue;
      core::NewFile file(with_suffix(stored, suffix));
      core::copy_file(with_suffix(copy, suffix), file, stop);
      file.commit();
    }
  } catch (...) {
    remove_local(stored);
    throw;
  }
  prune_backups(folder, stored);
}

std::string answer(Database& database, std::string_view sql) {
  auto row = database.query(sql);
  return std::string(row.next() ? row.text(0) : "");
}

// No Kobo has views in place of these tables, and to read one may never end.
bool is_sound(Database& database) {
  // Stays false unless both queries run to their end.
  bool is_sound = false;
  attempt([&] {
    is_sound =
        answer(database, "PRAGMA quick_check") == "ok" &&
        answer(database, "SELECT 1 FROM sqlite_master WHERE type = 'view' AND lower(name) IN ('content', 'dbversion')")
            .empty();
  });
  return is_sound;
}

// SQLite columns can hold a value of any type, hence the typeof. A missing row, another type or a
// number that doesn't fit gives 0.
std::uint32_t db_version(Database& database) {
  auto row = database.query("SELECT version, typeof(version) FROM DbVersion");
  return row.next() && row.text(1) == "integer" ? core::read_number<std::uint32_t>(row.text(0)).value_or(0) : 0;
}

}  // namespace

DeviceError db_error(const core::DatabaseError& error) {
  return DeviceError::io("device database: " + error.error().message, error.error().cause);
}

// Runs also when the constructor of WorkingCopy throws later on, so a failed opening leaves no
// copy in the scratch folder.
WorkingCopy::LocalFiles::~LocalFiles() { remove_local(path); }

WorkingCopy::WorkingCopy(VolumeFiles& files, const Folders& folders, const core::Clock& clock, devices::Stall& stall,
                         const Stop& stop)
    : files_(files) {
  std::string id = core::Id::at(clock.unix_ms()).text();
  std::erase(id, '-');
  local_.path = folders.scratch / ("KoboReader-" + id + ".sqlite");

  if (files.try_stat(temporary)) {
    core::log(core::Level::warn, log_target,
              "leftover .KoboReader.sqlite.kvzpart from an interrupted write-back; deleting it");
    attempt([&] { files.remove_file(temporary); });
  }
  // Left by a write-back that ended between parking and cleaning up. It isn't put back, since
  // SQLite can do without it.
  if (files.try_stat(parked_shm)) attempt([&] { files.remove_file(parked_shm); });

  try {
    copy_from_reader(stop);
    const devices::Stall::Patience patience(stall);  // a large database takes a while, with no step on the reader
    // Opened first, so that the backup's journal is harmless too. No lock is held before the first statement.
    database_ = std::make_unique<Database>(local_.path, Database::Access::foreign);
    // Taken before the first query, which may play the log into the copy and so change it. The
    // backup thus holds what the reader had, even if the check below finds it damaged.
    backup(local_.path, folders.backups, clock, stop);
    stall.progress();
    database_->stop_with(stop);
    if (!is_sound(*database_)) throw DeviceError(DeviceError::Kind::device_db_corrupt);
  } catch (const core::FileError& error) {  // of this computer, as the next
    throw DeviceError::io(error.error().message, error.error().cause);
  } catch (const fs::filesystem_error& error) {
    throw DeviceError::io(core::system_text(error.code().value()), core::cause_of(error.code().value()));
  } catch (const core::DatabaseError&) { throw DeviceError(DeviceError::Kind::device_db_corrupt); }
  attempt([&] { version_ = db_version(*database_); });
  attempt([&] { schema_ = Schema(*database_); });
}

void WorkingCopy::copy_from_reader(const Stop& stop) {
  core::make_private_folder(local_.path.parent_path());
  // Taken before the first byte is read and compared after the last, to notice a reader that
  // writes in between.
  copied_ = stat_main(files_);
  std::uint64_t total = checked_size(copied_.size);
  for (const char* suffix : recovery_suffixes)
    if (const auto stat = files_.try_stat(main_file + suffix)) total += checked_size(stat->size);
  check_room(local_.path.parent_path(), total);

  copy_from_device(files_, main_file, local_.path, stop);
  for (const char* suffix : recovery_suffixes) {
    const auto stat = files_.try_stat(main_file + suffix);
    // Its stat is kept so that check_unchanged can tell this file from an empty one that is
    // created later.
    if (stat && stat->size == 0) empty_recovery_[suffix] = *stat;  // so there is nothing to recover
    if (!stat || stat->size == 0) continue;
    // SQLite finds the log by the name of the database, so the copy must carry the same suffix.
    copy_from_device(files_, main_file + suffix, with_suffix(local_.path, suffix), stop);
    is_unclean_ = true;
  }
  if (stat_main(files_) != copied_) throw DeviceError(DeviceError::Kind::device_db_changed);
}

// Nothing reaches the reader before write_back, so a failure in the edits or in the checks after
// them leaves its file as it was.
void WorkingCopy::commit(std::span<const Edit> edits, bool is_tolino, const std::string& now, const Stop& stop,
                         const std::function<void()>& then) {
  try {
    core::Transaction transaction(database(stop));
    const Editor editor{*database_, schema_, version_, is_tolino, now};
    for (const Edit& edit : edits) editor.apply(edit);
    transaction.commit();
    // After these two the main file alone holds the database.
    answer(*database_, "PRAGMA wal_checkpoint(TRUNCATE)");
    if (!core::is_same_ascii(answer(*database_, "PRAGMA journal_mode=DELETE"), "delete") || !is_sound(*database_) ||
        db_version(*database_) != version_) {
      throw DeviceError(DeviceError::Kind::device_db_corrupt);
    }
  } catch (const core::DatabaseError& error) { throw db_error(error); }
  write_back(stop, then);
}

// A -wal or -journal that already held data at the opening isn't in empty_recovery_, so it counts
// as a change: while it lies there, nothing is written back. An empty one that has vanished since
// then does no harm.
void WorkingCopy::check_unchanged() {
  const auto has_come = [&](const char* suffix) {  // a new one, though empty, says that somebody works with it
    const auto stat = files_.stat(main_file + suffix);
    const auto known = empty_recovery_.find(suffix);
    return stat && (known == empty_recovery_.end() || *stat != known->second);
  };
  if (stat_main(files_) != copied_ || std::ranges::any_of(recovery_suffixes, has_come))
    throw DeviceError(DeviceError::Kind::device_db_changed);
}

void WorkingCopy::write_back(const Stop& stop, const std::function<void()>& then) {
  check_unchanged();
  const auto source = devices::file_source(local_.path);
  attempt([&] { files_.remove_file(temporary); });
  bool has_parked = false;
  try {
    VolumeFiles::Output output(files_, temporary);
    for (std::string_view chunk; !(chunk = source->read(stop)).empty();) output.write(chunk);
    output.finish();
    const auto written = files_.stat(temporary);
    if (!written || written->size != source->size()) throw DeviceError::io("short write of the new DB");
    // Sending the file can take long, so the check from the start is repeated just before the old
    // database is touched.
    check_unchanged();
    // The index of the old database's log must never lie beside the new one.
    if (files_.stat(main_file + "-shm")) {
      attempt([&] { files_.remove_file(parked_shm); });
      files_.rename(main_file + "-shm", parked_shm);
      // Puts the parking on the storage before the rename, so that an unplugged reader can't end
      // up with the new database beside the old -shm.
      files_.sync_folder(".kobo");
      has_parked = true;
    }
    // The last point at which a stop takes effect; after the rename the work is carried to its
    // end.
    core::check(stop);
    files_.rename(temporary, main_file);
  } catch (...) {
    attempt([&] { files_.remove_file(temporary); });
    throw;
  }
  // From here on an exception no longer means that the reader has its old database. The call comes
  // before the steps that can still fail, so the caller learns of the replacement in any case.
  if (then) then();
  files_.sync_folder(".kobo");
  if (has_parked) attempt([&] { files_.remove_file(parked_shm); });
  // The new file is now the one to compare with; otherwise a second commit would take our own
  // write for a change by the reader.
  copied_ = stat_main(files_);
}

}  // namespace kobo
