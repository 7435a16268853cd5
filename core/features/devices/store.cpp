/*
 * Keeps what is remembered of e-readers in one SQLite database: links to library books, operations
 * waiting for a reader, cached listing entries and a few named values. The database is opened,
 * checked and brought up to the current tables before the store exists, and after that the methods
 * reach it through `with_database`, which holds the lock and turns database errors into
 * DeviceError. Links and cache entries are conveniences, so failures there are logged or read as
 * nothing found. Pending operations and named values let the error through to the caller. An
 * operation goes in with `enqueue`, is read by `take_for` and stays stored until `ack` deletes it.
 */
#include "core/features/devices/store.h"

#include "core/base/ascii.h"
#include "core/base/files.h"
#include "core/features/devices/devices.h"
#include "core/json/codec.h"

namespace features {
namespace {

using devices::DeviceError;
using devices::only_log;

// Run at each opening, so every statement has to be harmless on a database that already has its
// tables. A column added to a table here would not reach existing databases; that is what
// `add_columns` is for.
constexpr const char* schema = R"(
CREATE TABLE IF NOT EXISTS meta (key TEXT PRIMARY KEY, value TEXT NOT NULL);
CREATE TABLE IF NOT EXISTS pending_device_ops (
  seq INTEGER PRIMARY KEY AUTOINCREMENT, op_id TEXT NOT NULL UNIQUE, device TEXT NOT NULL, device_key TEXT NOT NULL,
  op TEXT NOT NULL);
CREATE INDEX IF NOT EXISTS pending_device_ops_device ON pending_device_ops (device, seq);
CREATE TABLE IF NOT EXISTS status_snapshot (
  device TEXT NOT NULL, device_key TEXT NOT NULL, state TEXT NOT NULL, PRIMARY KEY (device, device_key));
CREATE TABLE IF NOT EXISTS device_links (
  device TEXT NOT NULL, device_key TEXT NOT NULL, book_id TEXT NOT NULL, sent TEXT, PRIMARY KEY (device, device_key));
CREATE TABLE IF NOT EXISTS device_book_meta (
  device TEXT NOT NULL, path TEXT NOT NULL, meta TEXT NOT NULL, PRIMARY KEY (device, path));
)";

DeviceError store_error(const core::Failure& failure) {
  return DeviceError::io("device state: " + failure.error().message, failure.error().cause);
}

// Works on new and old databases alike, since each column is added only if the table lacks it.
// Rows from before get NULL there, which `links` and `complete_links` take to mean "not noted
// yet".
void add_columns(core::Database& database) {
  core::Transaction all(database);
  for (const std::string column : {"size INTEGER", "title TEXT", "sign INTEGER", "as_listed INTEGER"}) {
    // The name is what stands before the first space: "size INTEGER" gives "size".
    const std::string name = column.substr(0, column.find(' '));
    if (!database.query("SELECT 1 FROM pragma_table_info('device_links') WHERE name = ?1", name).next())
      database.script(("ALTER TABLE device_links ADD COLUMN " + column).c_str());
  }
  all.commit();
}

// Null means damaged, found either by the check or by an error while opening or preparing the
// tables. Other errors, such as a lack of access, are thrown on, because they are no reason to
// give up the data. On null the connection is already closed, so the caller can move the file.
std::unique_ptr<core::Database> open_if_sound(const std::filesystem::path& path) {
  try {
    auto database = std::make_unique<core::Database>(path);
    if (auto verdict = database->query("PRAGMA quick_check(1)"); !verdict.next() || verdict.text(0) != "ok") return {};
    database->script(schema);
    add_columns(*database);
    return database;
  } catch (const core::DatabaseError& error) {
    if (!error.is_damaged()) throw;
    return {};
  }
}

std::unique_ptr<core::Database> open(const std::filesystem::path& path) try {
  if (auto database = open_if_sound(path)) return database;
  const std::string kept = core::set_aside(path);
  // SQLite's side files belong to the old database and have to go with it: a log left behind would
  // lie next to the new file under the name SQLite looks for. Often there are none, so a failed
  // rename is passed over.
  for (const char* ending : {"-wal", "-shm"}) {
    std::error_code not_there;
    std::filesystem::rename(path.string() + ending, kept + ending, not_there);
  }
  core::log(core::Level::error, devices_log, "the device database is damaged; starting it afresh", {{"kept_as", kept}});
  auto database = std::make_unique<core::Database>(path);
  database->script(schema);
  add_columns(*database);
  return database;
} catch (const core::Failure& failure) { throw store_error(failure); }

// Absent text and text that doesn't decode both come back as nullopt; a caller who has to tell
// them apart must look at the text first.
template <class T>
std::optional<T> decoded(const std::optional<std::string>& text) {
  T value;
  json::Error error;
  return text && json::decode(*text, value, error) ? std::optional(std::move(value)) : std::nullopt;
}

// Takes exactly two hex digits for each byte, high digit first, so "0a" becomes 10. Another length
// or a pair that is no number gives nothing rather than a partly filled digest.
std::optional<core::Digest> digest_of(std::string_view hex) {
  core::Digest digest;
  if (hex.size() != 2 * digest.size()) return {};
  for (std::size_t i = 0; i < digest.size(); ++i) {
    const auto byte = core::read_number<std::uint8_t>(hex.substr(2 * i, 2), 16);
    if (!byte) return {};
    digest[i] = *byte;
  }
  return digest;
}

}  // namespace

// The clock is kept by reference and must outlive the store. If even a fresh database can't be
// opened, the constructor throws DeviceError.
DeviceStore::DeviceStore(const std::filesystem::path& path, const core::Clock& clock)
    : clock_(clock), database_(open(path)) {}

// The lock is held until `use` returns, so the statements of one call don't mix with those of
// another thread. Results have to leave `use` as values of their own, not as rows, which need the
// database.
template <class Use>
auto DeviceStore::with_database(const Use& use) {
  try {
    return use(**database_.lock());
  } catch (const core::DatabaseError& failure) { throw store_error(failure); }
}

std::optional<std::string> DeviceStore::get_meta(std::string_view key) {
  return with_database([&](core::Database& database) {
    auto row = database.query("SELECT value FROM meta WHERE key = ?1", key);
    return row.next() ? row.optional_text(0) : std::nullopt;
  });
}

void DeviceStore::set_meta(std::string_view key, std::string_view value) {
  with_database([&](core::Database& database) {
    database.run("INSERT INTO meta (key, value) VALUES (?1, ?2) ON CONFLICT (key) DO UPDATE SET value = excluded.value",
                 key, value);
  });
}

core::Digest DeviceStore::id_key() {
  if (const auto stored = digest_of(get_meta("id_key").value_or(""))) return *stored;
  const core::Digest key = core::blake3(core::random_bytes(32));
  // Stored before it is handed out: if the write fails, this throws, and no id is made with a key
  // that the next start wouldn't know.
  set_meta("id_key", core::hex(key));
  return key;
}

// A list that was never set, or can't be decoded, counts as empty.
std::vector<std::string> DeviceStore::deny_list() {
  return decoded<std::vector<std::string>>(get_meta("deny")).value_or(std::vector<std::string>());
}

void DeviceStore::set_deny_list(const std::vector<std::string>& keys) { set_meta("deny", json::encode(keys)); }

// After a failure the map is empty, just as for a reader without links, and rows read up to then
// are dropped.
DeviceLinks DeviceStore::links(const std::string& device) {
  try {
    return with_database([&](core::Database& database) {
      DeviceLinks links;
      auto rows = database.query(
          "SELECT device_key, book_id, sent, size, title, sign, as_listed FROM device_links WHERE device = ?1", device);
      while (rows.next()) {
        DeviceLink& link = links[std::string(rows.text(0))];
        link.book_id = core::Id::parse(rows.text(1));
        link.sent = decoded<model::BookMetadata>(rows.optional_text(2));
        // Without a size the link fits whatever book has its key, see `DeviceLink::is_of`, until
        // `complete_links` fills it in.
        if (!rows.is_null(3)) link.size = rows.integer(3);
        link.title = rows.text(4);
        // A row without a sign is taken for the weaker likeness, not for `Match::file`, the
        // default of a new link.
        link.sign = rows.is_null(5) ? Match::likeness : static_cast<Match::Sign>(rows.integer(5));
        link.is_as_listed = rows.is_null(6) || rows.integer(6);  // older versions didn't tell
      }
      return links;
    });
  } catch (const DeviceError& error) {
    core::log(core::Level::warn, devices_log, "device links unavailable", {{"error", error}});
    return {};
  }
}

// Fills in what links lack, from the books just listed. The order matters: the deletion picks rows
// by their missing sign, so it must come before the last update, which gives the rest one. Say a
// row has neither size nor sign and `notes_ours` is false: if `sent` is NULL or equals the listed
// metadata, it goes; if `sent` differs, it stays, gets size and title, and then `Match::file`.
// Links of books that aren't listed stay incomplete for a later call.
void DeviceStore::complete_links(const std::string& device, const std::vector<model::DeviceBook>& listed,
                                 bool notes_ours) {
  only_log(devices_log, "device links not completed", [&] {
    with_database([&](core::Database& database) {
      core::Transaction all(database);
      const char* const incomplete = "SELECT 1 FROM device_links WHERE device = ?1 AND (size IS NULL OR sign IS NULL)";
      if (!database.query(incomplete, device).next()) return;
      for (const model::DeviceBook& book : listed) {
        // Older versions noted no signs, and guesses too, in the words of the listing. The next look tells anew.
        database.run(
            "DELETE FROM device_links WHERE device = ?1 AND device_key = ?2 AND sign IS NULL "
            "AND (?3 OR sent IS NULL OR sent = ?4)",
            device, book.device_key, notes_ours, json::encode(book.metadata));
        database.run(
            "UPDATE device_links SET size = ?3, title = ?4 WHERE device = ?1 AND device_key = ?2 AND size IS NULL",
            device, book.device_key, book.size, book.metadata.title);
        database.run("UPDATE device_links SET sign = ?3 WHERE device = ?1 AND device_key = ?2 AND sign IS NULL", device,
                     book.device_key, static_cast<int>(Match::file));
      }
      all.commit();
    });
  });
}

// Each row is replaced whole, so a link must be passed with all its fields, not just the changed
// ones. A link without a size is stored with NULL, and the next listing that has the book
// completes it. The sign is always written, which keeps these rows from the deletion in
// `complete_links`. All links are saved or none.
void DeviceStore::save_links(const std::string& device, const DeviceLinks& links) {
  if (links.empty()) return;
  only_log(devices_log, "device links not saved", [&] {
    with_database([&](core::Database& database) {
      core::Transaction all(database);
      for (const auto& [device_key, link] : links) {
        const auto sent = link.sent ? std::optional(json::encode(*link.sent)) : std::nullopt;
        database.run(
            "INSERT OR REPLACE INTO device_links (device, device_key, book_id, sent, size, title, sign, as_listed) "
            "VALUES (?1, ?2, ?3, ?4, ?5, ?6, ?7, ?8)",
            device, device_key, link.book_id.text(), sent, link.size, link.title, static_cast<int>(link.sign),
            link.is_as_listed);
      }
      all.commit();
    });
  });
}

void DeviceStore::remove_link(const std::string& device, const std::string& device_key) {
  only_log(devices_log, "device link not removed", [&] {
    with_database([&](core::Database& database) {
      database.run("DELETE FROM device_links WHERE device = ?1 AND device_key = ?2", device, device_key);
    });
  });
}

// Throws if the operation can't be stored, so an id that is returned stands for a stored row.
core::Id DeviceStore::enqueue(const std::string& device, const std::string& device_key, const model::PendingOp& op) {
  const core::Id id = core::Id::at(clock_.unix_ms());
  const std::string text = json::encode(op);
  with_database([&](core::Database& database) {
    database.run("INSERT INTO pending_device_ops (op_id, device, device_key, op) VALUES (?1, ?2, ?3, ?4)", id.text(),
                 device, device_key, text);
  });
  return id;
}

// Only reads: until `ack`, the same operations come again at the next call. They are ordered by
// `seq`, the order of insertion, which holds even if the clock behind the ids was set back. An
// unreadable one is skipped but stays in the table.
std::vector<devices::PendingEntry> DeviceStore::take_for(const std::string& device) {
  return with_database([&](core::Database& database) {
    std::vector<devices::PendingEntry> entries;
    auto rows =
        database.query("SELECT op_id, device_key, op FROM pending_device_ops WHERE device = ?1 ORDER BY seq", device);
    while (rows.next()) {
      const core::Id id = core::Id::parse(rows.text(0));
      if (const auto op = decoded<model::PendingOp>(rows.optional_text(2)); id && op)
        entries.push_back({id, std::string(rows.text(1)), *op});
      else
        core::log(core::Level::warn, devices_log, "skipping an unreadable pending device op",
                  {{"op_id", rows.text(0)}});
    }
    return entries;
  });
}

// Ids that are unknown, or belong to another device, delete nothing, so acknowledging twice does
// no harm.
void DeviceStore::ack(const std::string& device, std::span<const core::Id> op_ids) {
  with_database([&](core::Database& database) {
    core::Transaction all(database);
    for (const core::Id& id : op_ids)
      database.run("DELETE FROM pending_device_ops WHERE device = ?1 AND op_id = ?2", device, id.text());
    all.commit();
  });
}

// A failure looks like an entry that isn't cached.
std::optional<std::string> DeviceStore::get(const std::string& device, const std::string& path) {
  try {
    return with_database([&](core::Database& database) {
      auto row = database.query("SELECT meta FROM device_book_meta WHERE device = ?1 AND path = ?2", device, path);
      return row.next() ? row.optional_text(0) : std::nullopt;
    });
  } catch (const DeviceError&) { return {}; }
}

void DeviceStore::put(const std::string& device, const std::string& path, const std::string& meta) {
  only_log(devices_log, "device listing cache not saved", [&] {
    with_database([&](core::Database& database) {
      database.run(
          "INSERT INTO device_book_meta (device, path, meta) VALUES (?1, ?2, ?3) "
          "ON CONFLICT (device, path) DO UPDATE SET meta = excluded.meta",
          device, path, meta);
    });
  });
}

void DeviceStore::remove(const std::string& device, const std::string& path) {
  devices::attempt([&] {
    with_database([&](core::Database& database) {
      database.run("DELETE FROM device_book_meta WHERE device = ?1 AND path = ?2", device, path);
    });
  });
}

}  // namespace features
