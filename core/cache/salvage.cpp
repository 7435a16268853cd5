#include "core/cache/salvage.h"

#include <algorithm>
#include <fstream>
#include <vector>

#include "core/base/files.h"
#include "core/base/log.h"
#include "core/cache/apply.h"
#include "core/cache/meta.h"
#include "core/cache/schema.h"

namespace cache {
namespace fs = std::filesystem;
namespace {

constexpr int longest_gap = 10'000;  // row numbers that are tried to get past damaged pages
constexpr std::size_t page_size = 4096;

// The note is the folder into which the damaged files move. It gets its lasting name last, so after a stop at any
// moment the next start goes on.
fs::path note_in(const fs::path& folder) { return folder / "library"; }

void move_database(const fs::path& folder, const fs::path& to) {
  const bool was_moved = fs::exists(database_in(to));  // then what lies here is a new one, half made
  for (const char* ending : {"-wal", "-shm", ""}) {
    const fs::path file = database_in(folder) += ending;
    if (was_moved)
      fs::remove(file);
    else if (fs::exists(file))
      fs::rename(file, to / file.filename());
  }
}

void copy_rows(core::Database& from, core::Database& to, const std::string& table, const std::string& columns) {
  const int count = static_cast<int>(std::ranges::count(columns, ',')) + 1;
  std::string insert = "INSERT OR IGNORE INTO " + table + "(" + columns + ") VALUES (?";
  for (int i = 1; i < count; ++i) insert += ", ?";
  insert += ")";
  const std::string select = "SELECT " + columns + ", rowid FROM " + table + " WHERE rowid >= ? ORDER BY rowid";

  std::vector<std::vector<std::optional<std::string>>> rows;
  std::int64_t last = 0;
  // False when it came to a damaged page.
  const auto read = [&](const std::string& sql, std::int64_t first) {
    try {
      for (core::Statement row = from.query(sql, first); row.next();) {
        last = std::max(last, row.integer(count));
        rows.emplace_back();
        for (int i = 0; i < count; ++i) rows.back().push_back(row.optional_text(i));
      }
    } catch (const core::DatabaseError& error) {
      if (error.is_damaged()) return false;
      if (!std::string_view(error.what()).contains("no such")) throw;  // an older library, without this table
    }
    return true;
  };
  bool is_whole = read(select, 1);
  for (int gap = 1; !is_whole && gap < longest_gap; ++gap) {
    const std::int64_t before = last;
    is_whole = read(select, last + 1 + gap);
    if (last != before) gap = 0;
  }
  // Where many edits had gone out, the numbers leap. What lies behind is read from the end.
  if (!is_whole) read(select + " DESC", last + 1);
  for (const auto& row : rows) to.start(insert, std::vector<core::SqlValue>(row.begin(), row.end())).next();
}

bool has_schema(const fs::path& file) try {
  core::Database(file, core::Database::Access::read).query("SELECT count(*) FROM sqlite_schema").next();
  return true;
} catch (const core::DatabaseError& error) {
  if (!error.is_damaged()) throw;
  return false;
}

// Beside an empty file SQLite drops the log, and with it all edits since the last checkpoint.
void keep_log(const fs::path& file) {
  const fs::path log = fs::path(file) += "-wal";
  if (fs::exists(file) && fs::is_empty(file) && fs::exists(log) && !fs::is_empty(log))
    fs::resize_file(file, 2 * page_size);
}

// Whatever place they had.
void add_pages(const fs::path& file, const fs::path& log) {
  constexpr std::size_t log_header = 32, frame_header = 24;
  fs::resize_file(file, fs::file_size(file) / page_size * page_size);
  std::ofstream pages(file, std::ios::binary | std::ios::app);
  std::ifstream frames(log, std::ios::binary);
  frames.seekg(log_header);
  for (std::string frame(frame_header + page_size, 0); frames.read(frame.data(), frame.size());)
    pages.write(frame.data() + frame_header, page_size);
}

// Without its schema a database has pages, but no tables. So in a copy with a schema of its own, each page that may
// have waiting edits is read as if it were their table.
std::vector<model::SyncOp> edits_without_schema(const fs::path& file) {
  constexpr std::size_t last_of_size_check = 95;
  constexpr char table_leaf = 13;
  if (fs::file_size(file) < 2 * page_size) return {};
  const fs::path copy = fs::path(file) += ".pages";
  const char* const endings[] = {"", "-wal", "-shm"};
  for (const char* ending : endings) fs::remove(fs::path(copy) += ending);  // of a start that was stopped
  core::Database(copy).script("CREATE TABLE pending_ops(op_id, hlc, entity_id, body)");
  std::string page = core::read_start(copy, page_size);
  ++page[last_of_size_check];  // the number of pages is that of the file
  for (const char* ending : {"", "-wal"})
    if (const fs::path from = fs::path(file) += ending; fs::exists(from))
      fs::copy_file(from, fs::path(copy) += ending, fs::copy_options::overwrite_existing);
  std::fstream(copy, std::ios::in | std::ios::out | std::ios::binary).write(page.data(), page_size);
  try {
    core::Database(copy).query("PRAGMA wal_checkpoint").next();
  } catch (const core::DatabaseError& error) {  // the file is so short that SQLite doesn't take the log for its own
    if (!error.is_damaged()) throw;
    add_pages(copy, fs::path(file) += "-wal");
    for (const char* ending : {"-wal", "-shm"}) fs::remove(fs::path(copy) += ending);
  }

  std::vector<int> leaves;
  std::ifstream pages(copy, std::ios::binary);
  for (int number = 1; pages.read(page.data(), page_size); ++number)
    if (page[0] == table_leaf && page.contains("\"op_id\"")) leaves.push_back(number);
  pages.close();

  std::vector<model::SyncOp> edits;
  {
    core::Database database(copy, core::Database::Access::write, "PRAGMA synchronous = OFF");
    for (const int leaf : leaves) try {
        database.run("PRAGMA writable_schema = ON");
        database.run("UPDATE sqlite_schema SET rootpage = ?", leaf);
        database.run("PRAGMA writable_schema = RESET");
        json::Error other;
        for (core::Statement row = database.query("SELECT body FROM pending_ops"); row.next();)
          if (model::SyncOp op; json::decode(row.text(0), op, other)) edits.push_back(std::move(op));
      } catch (const core::DatabaseError& error) {
        if (!error.is_damaged()) throw;
      }
  }
  for (const char* ending : endings) fs::remove(fs::path(copy) += ending);
  return edits;
}

void carry_over(const fs::path& file, core::Database& to) {
  core::Transaction transaction(to);
  if (has_schema(file)) {
    core::Database from(file, core::Database::Access::read);
    copy_rows(from, to, "meta", "key, value");
    copy_rows(from, to, "smart_shelves", "id, name, query, sort, position");
    copy_rows(from, to, "blobs", "hash, kind, size, book_id, pinned, pending_upload, last_access");
    copy_rows(from, to, "owed", "kind, about, details");
    copy_rows(from, to, "pending_ops", "op_id, hlc, entity_id, body, attempts, last_error, parked");
  } else {
    for (const model::SyncOp& edit : edits_without_schema(file))
      to.run("INSERT OR IGNORE INTO pending_ops(op_id, hlc, entity_id, body) VALUES (?, ?, ?, ?)", edit.op_id.text(),
             edit.hlc, edit.entity_id, json::encode(edit));
  }
  to.run("DELETE FROM meta WHERE key IN (?, ?)", meta::cursor, meta::replica_file);

  std::vector<model::SyncOp> edits;
  for (core::Statement row = to.query("SELECT body FROM pending_ops ORDER BY hlc"); row.next();) {
    json::Error unread;
    if (model::SyncOp op; json::decode(row.text(0), op, unread)) edits.push_back(std::move(op));
  }
  apply(to, edits, Malformed::is_skipped);
  // The service takes edits only from the replica that stamped them.
  if (!edits.empty() && !read_meta(to, meta::replica_id))
    if (const auto stamp = model::Hlc::parse(edits.back().hlc)) write_meta(to, meta::replica_id, stamp->replica);
  transaction.commit();
  core::log(core::Level::info, "qvl_cache", "waiting edits carried over", {{"edits", edits.size()}});
}

}  // namespace

fs::path database_in(const fs::path& folder) { return folder / "library.sqlite3"; }

bool note_damage(const fs::path& folder) {
  std::error_code failure;
  return fs::create_directory(note_in(folder), folder, failure);  // with the rights of the folder
}

std::optional<fs::path> salvage(const fs::path& folder) {
  keep_log(database_in(folder));
  const fs::path aside = note_in(folder);
  if (!fs::exists(aside)) return {};
  move_database(folder, aside);
  if (fs::exists(database_in(aside))) {
    core::Database fresh(database_in(folder));
    migrate(fresh);
    carry_over(database_in(aside), fresh);
  }
  return core::set_aside(aside);
}

}  // namespace cache
