#include "core/cache/cache.h"

#include <sys/stat.h>

#include "core/base/digest.h"
#include "core/base/files.h"
#include "core/base/log.h"
#include "core/cache/meta.h"
#include "core/cache/salvage.h"
#include "core/cache/schema.h"

namespace cache {
namespace {

constexpr const char* cache_size = "PRAGMA cache_size = -32000";  // KB, taken as they are needed; by itself 2,000
constexpr std::size_t most_kept = 2;                              // connections for lists, with what they have read

// Gives the replica id that stands in the database, or a new one. A copy of the folder, as on a new computer or from a
// backup, is a library of its own: under one name, neither would hear of the other's places and notes.
std::string prepare(core::Database& database, const std::filesystem::path& path) {
  migrate(database);
  struct stat info{};
  ::stat(path.c_str(), &info);
  const std::string here = std::to_string(info.st_ino);
  const auto known = read_meta(database, meta::replica_id), file = read_meta(database, meta::replica_file);
  if (known && !file) write_meta(database, meta::replica_file, here);  // of an older version
  if (known && file.value_or(here) == here) return *known;

  const std::string bytes = core::random_bytes(16);
  const std::string id = "c" + core::hex({reinterpret_cast<const std::uint8_t*>(bytes.data()), bytes.size()});
  core::Transaction transaction(database);
  write_meta(database, meta::replica_id, id);
  write_meta(database, meta::replica_file, here);
  if (known) {  // the service takes edits only from the replica that stamped them
    database.run(
        "UPDATE fields SET hlc = replace(hlc, ?1, ?2) "
        "WHERE (entity_id, op_id) IN (SELECT entity_id, op_id FROM pending_ops)",
        *known, id);
    database.run("UPDATE pending_ops SET hlc = replace(hlc, ?1, ?2), body = replace(body, hlc, replace(hlc, ?1, ?2))",
                 *known, id);
  }
  transaction.commit();
  return id;
}

// What is left of files that were being stored when the program was killed. Another program may be storing one now.
void remove_unfinished(const std::filesystem::path& folder, std::uint64_t now_ms) {
  constexpr std::chrono::hours old_age(24);
  std::error_code unread;
  for (const auto& entry : std::filesystem::directory_iterator(folder, unread)) {
    if (!entry.path().filename().native().starts_with(core::NewFile::prefix)) continue;
    const auto written = entry.last_write_time(unread);
    const std::chrono::sys_time<std::chrono::milliseconds> now{std::chrono::milliseconds(now_ms)};
    if (!unread && std::chrono::file_clock::to_sys(written) < now - old_age)
      std::filesystem::remove(entry.path(), unread);
  }
}

}  // namespace

std::optional<std::string> read_meta(core::Database& database, std::string_view key) {
  core::Statement row = database.query("SELECT value FROM meta WHERE key = ?", key);
  return row.next() ? row.optional_text(0) : std::nullopt;
}

void write_meta(core::Database& database, std::string_view key, std::string_view value) {
  database.run("INSERT INTO meta(key, value) VALUES (?, ?) ON CONFLICT(key) DO UPDATE SET value = excluded.value", key,
               value);
}

void raise_meta(core::Database& database, std::string_view key, std::string_view stamp) {
  database.run(
      "INSERT INTO meta(key, value) VALUES (?, ?) ON CONFLICT(key) DO UPDATE SET value = max(value, excluded.value)",
      key, stamp);
}

// 500 operations change some thousand pages all over the file, and a new version of the program may change all. By
// itself SQLite would keep too few of them in memory, and carry them from its log into the file after each commit.
// 10,000 new highlights take 50 MB. The log may have 80 MB.
constexpr const char* writer_sizes = "PRAGMA cache_size = -64000; PRAGMA wal_autocheckpoint = 20000";

Cache::Writer::Writer(const std::filesystem::path& path, const core::Clock& clock)
    : database(path, core::Database::Access::write, writer_sizes), stamps(prepare(database, path)) {
  const auto newest = model::Hlc::parse(read_meta(database, meta::newest_stamp).value_or(""));
  if (newest) stamps.observe(*newest, clock.unix_ms());
}

std::unique_ptr<core::Database, Cache::Lists::GiveBack> Cache::Lists::lock() {
  std::unique_ptr<core::Database> database;
  if (auto free = free_.lock(); !free->empty()) {
    database = std::move(free->back());
    free->pop_back();
  }
  if (!database) database = std::make_unique<core::Database>(path_, core::Database::Access::read, cache_size);
  return {database.release(), {this}};
}

void Cache::Lists::GiveBack::operator()(core::Database* used) const {
  std::unique_ptr<core::Database> database(used);  // closed once the lock is free
  if (auto free = to->free_.lock(); free->size() < most_kept) free->push_back(std::move(database));
}

Cache::Cache(const std::filesystem::path& folder, const core::Clock& clock)
    : path_(database_in(folder)),
      blobs_(folder / "blobs"),
      clock_(clock),
      writer_(path_, clock),
      lookups_(path_, core::Database::Access::read),
      lists_(path_),
      replica_id_(writer_.lock()->stamps.replica()) {
  remove_unfinished(blobs_, clock.unix_ms());
}

Cache::~Cache() {
  try {
    auto writer = writer_.lock();
    write_uses(writer->database);
  } catch (const std::exception& error) {
    core::log(core::Level::warn, "qvl_cache", "access times not kept", {{"error", error}});
  }
}

std::optional<std::string> Cache::get_meta(std::string_view key) const { return read_meta(*lookups_.lock(), key); }

std::map<std::string, std::string> Cache::all_meta(std::string_view start) const {
  std::map<std::string, std::string> notes;
  const auto database = lists_.lock();
  core::Statement row =
      database->query("SELECT key, value FROM meta WHERE key >= ?1 AND key < ?1 || char(0x10FFFF)", start);
  while (row.next()) notes.emplace(row.text(0), row.text(1));
  return notes;
}

void Cache::set_meta(std::string_view key, std::string_view value) { write_meta(writer_.lock()->database, key, value); }

void Cache::delete_meta(std::string_view key) { writer_.lock()->database.run("DELETE FROM meta WHERE key = ?", key); }

}  // namespace cache
