#include "core/base/sqlite.h"

#include <fcntl.h>
#include <sqlite3.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>
#include <mutex>
#include <type_traits>
#include <utility>
#include <vector>

#include "core/base/damage_watch.h"
#include "core/base/files.h"
#include "core/base/folded.h"
#include "core/base/text.h"

namespace core {
namespace {

constexpr int lock_wait_ms = 5'000;
constexpr std::size_t most_kept = 256;  // statements; searches bring ever new texts
constexpr int steps_between_looks = 1'000;

// What one step of a statement may cost where a foreign schema has written it.
constexpr std::pair<int, int> foreign_limits[] = {
    {SQLITE_LIMIT_LENGTH, 16 << 20}, {SQLITE_LIMIT_VDBE_OP, 250'000}, {SQLITE_LIMIT_LIKE_PATTERN_LENGTH, 1'000}};

constexpr std::uint64_t most_foreign_text = 2ull << 30;

std::mutex watches_mutex;  // held while one is told, so that it cannot go meanwhile
std::vector<const DamageWatch*> watches;

[[noreturn]] void fail(sqlite3* database) {
  const int last = errno;
  if (sqlite3_errcode(database) == SQLITE_INTERRUPT) throw Cancelled();
  const int code = sqlite3_extended_errcode(database);
  std::string text = sqlite3_errmsg(database);
  Cause cause = (code & 0xFF) == SQLITE_FULL ? Cause::disk_full : Cause::in_message;
  if (const int kind = code & 0xFF; kind == SQLITE_IOERR || kind == SQLITE_CANTOPEN) {
    const int known = sqlite3_system_errno(database), reason = known ? known : last;  // of a commit it keeps none
    text += ": " + std::system_category().message(reason);
    cause = cause_of(reason);
  }
  DatabaseError error(code, text, cause);
  if (const char* file = error.is_damaged() ? sqlite3_db_filename(database, "main") : nullptr) {
    const std::lock_guard lock(watches_mutex);
    std::error_code gone;
    for (const DamageWatch* watch : watches)
      if (std::filesystem::equivalent(watch->database, file, gone))
        static_cast<Failure&>(error) = Failure({ErrorCategory::internal, watch->found()}, error.what());
  }
  throw DatabaseError(error);
}

// The end of a journal may name a file that ties it to those of other databases. SQLite deletes that file when it has
// taken the changes back, wherever it lies. With one byte more behind it, it finds no name.
void forget_other_files(const char* journal) {
  const int file = ::open(journal, O_WRONLY | O_APPEND | O_NOFOLLOW | O_NONBLOCK | O_CLOEXEC);
  if (file < 0 && errno == ENOENT) return;
  const int error = file >= 0 && ::write(file, "", 1) == 1 ? 0 : errno;
  if (file >= 0) ::close(file);
  if (error != 0) throw FileError(error, journal);
}

}  // namespace

DamageWatch::DamageWatch(const std::filesystem::path& database, std::function<std::string()> found)
    : database(database), found(std::move(found)) {
  const std::lock_guard lock(watches_mutex);
  watches.push_back(this);
}

DamageWatch::~DamageWatch() {
  const std::lock_guard lock(watches_mutex);
  std::erase(watches, this);
}

DatabaseError::DatabaseError(int code, const std::string& text, Cause cause)
    : Failure({ErrorCategory::internal, "sqlite: " + text, {}, cause}), code(code) {}

bool DatabaseError::is_damaged() const { return (code & 0xFF) == SQLITE_CORRUPT || (code & 0xFF) == SQLITE_NOTADB; }

Statement::Statement(Statement&& other) noexcept : kept_(std::exchange(other.kept_, nullptr)) {}

Statement::~Statement() {
  if (!kept_) return;
  sqlite3_reset(kept_->compiled);
  sqlite3_clear_bindings(kept_->compiled);
  kept_->is_free = true;
}

bool Statement::next() {
  const int result = sqlite3_step(kept_->compiled);
  if (result != SQLITE_ROW && result != SQLITE_DONE) fail(sqlite3_db_handle(kept_->compiled));
  return result == SQLITE_ROW;
}

std::string_view Statement::text(int column) const {
  const auto* text = reinterpret_cast<const char*>(sqlite3_column_text(kept_->compiled, column));
  const auto size = static_cast<std::size_t>(sqlite3_column_bytes(kept_->compiled, column));
  const std::size_t taken = size + sizeof(std::string);  // millions of empty ones fill the memory, too
  if (*kept_->text_left < taken) throw DatabaseError(SQLITE_TOOBIG, "it holds too much text");
  *kept_->text_left -= taken;
  return {text, size};
}

std::int64_t Statement::integer(int column) const { return sqlite3_column_int64(kept_->compiled, column); }
double Statement::real(int column) const { return sqlite3_column_double(kept_->compiled, column); }
bool Statement::is_null(int column) const { return sqlite3_column_type(kept_->compiled, column) == SQLITE_NULL; }

std::optional<std::string> Statement::optional_text(int column) const {
  return is_null(column) ? std::nullopt : std::optional<std::string>(text(column));
}

// Few readers type the apostrophe of "Ender's Game", and some "Catch 22".
static std::string_view without_signs(std::string_view text, std::string& room) {
  if (!text.contains('\'') && !text.contains('"') && !text.contains('-')) return text;
  room = text;
  std::erase_if(room, [](char c) { return c == '\'' || c == '"'; });
  std::ranges::replace(room, '-', ' ');
  return core::trim(room).empty() ? text : room;
}

// folded and author_to_sort_by are those of folded.h. holds(text, part) tells whether the folded text has a folded
// part, whatever their quotes and hyphens. Texts to fold are in lower case already, so that most need no work.
static void add_functions(sqlite3* database) {
  static constexpr auto read = [](sqlite3_value* value) {
    const auto* text = reinterpret_cast<const char*>(sqlite3_value_text(value));
    return std::string_view(text ? text : "", text ? static_cast<std::size_t>(sqlite3_value_bytes(value)) : 0);
  };
  static constexpr auto is_ascii = [](std::string_view text) {
    return std::ranges::all_of(text, [](char c) { return static_cast<unsigned char>(c) < 0x80; });
  };
  const auto fold = [](sqlite3_context* context, int, sqlite3_value** values) {
    const std::string_view text = read(values[0]);
    if (is_ascii(text)) return sqlite3_result_value(context, values[0]);  // also null
    const std::string folded = core::folded(text);
    sqlite3_result_text(context, folded.data(), static_cast<int>(folded.size()), SQLITE_TRANSIENT);
  };
  const auto holds = [](sqlite3_context* context, int, sqlite3_value** values) {
    if (sqlite3_value_type(values[0]) == SQLITE_NULL) return;  // the result is null, too
    const std::string_view text = read(values[0]);
    const std::string folded = is_ascii(text) ? std::string() : core::folded(text);
    std::string own, sought;
    const std::string_view part = without_signs(read(values[1]), sought);
    sqlite3_result_int(context, without_signs(folded.empty() ? text : folded, own).contains(part));
  };
  const auto sorted = [](sqlite3_context* context, int, sqlite3_value** values) {
    const std::string name = author_to_sort_by(read(values[0]));
    sqlite3_result_text(context, name.data(), static_cast<int>(name.size()), SQLITE_TRANSIENT);
  };
  constexpr int kind = SQLITE_UTF8 | SQLITE_DETERMINISTIC | SQLITE_DIRECTONLY;
  sqlite3_create_function(database, "folded", 1, kind, nullptr, fold, nullptr, nullptr);
  sqlite3_create_function(database, "author_to_sort_by", 1, kind, nullptr, sorted, nullptr, nullptr);
  sqlite3_create_function(database, "holds", 2, kind, nullptr, holds, nullptr, nullptr);
}

Database::Database(const std::filesystem::path& path, Access access, std::string first)
    : first_(std::move(first)), text_left_(access == Access::foreign ? most_foreign_text : UINT64_MAX) {
  // Nobody asks how much memory SQLite has; counting it, all connections would wait for each other at each allocation.
  [[maybe_unused]] static const int uncounted = sqlite3_config(SQLITE_CONFIG_MEMSTATUS, 0);
  const bool writing = access == Access::write;
  // SQLite gives the files beside the database the rights that the database has. One that is there must not be opened
  // here: closing it would give up the locks that this process holds through other connections.
  if (writing) {
    const int file = ::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
    if (file < 0 && errno != EEXIST) throw FileError(errno, path);
    if (file >= 0) ::close(file);
  }
  const int flags = (access == Access::read ? SQLITE_OPEN_READONLY : SQLITE_OPEN_READWRITE) | SQLITE_OPEN_NOMUTEX |
                    SQLITE_OPEN_EXRESCODE;
  try {
    if (sqlite3_open_v2(path.c_str(), &database_, flags, nullptr) != SQLITE_OK) fail(database_);
    sqlite3_busy_timeout(database_, lock_wait_ms);
    add_functions(database_);
    if (writing) script("PRAGMA journal_mode = WAL; PRAGMA foreign_keys = ON");
    if (access == Access::foreign) {
      forget_other_files(sqlite3_filename_journal(sqlite3_db_filename(database_, "main")));
      for (const auto& [kind, most] : foreign_limits) sqlite3_limit(database_, kind, most);
      sqlite3_db_config(database_, SQLITE_DBCONFIG_DEFENSIVE, 1, nullptr);
      sqlite3_db_config(database_, SQLITE_DBCONFIG_TRUSTED_SCHEMA, 0, nullptr);
    }
  } catch (...) {
    sqlite3_close(database_);
    throw;
  }
}

Database::~Database() {
  for (auto& [sql, kept] : kept_) sqlite3_finalize(kept.compiled);
  sqlite3_close(database_);
}

Statement Database::start(std::string_view sql, std::span<const SqlValue> values) {
  if (!first_.empty()) script(std::exchange(first_, {}));
  auto [found, end] = kept_.equal_range(sql);
  while (found != end && !found->second.is_free) ++found;
  if (found == end) {
    if (kept_.size() >= most_kept) {
      std::erase_if(kept_, [](const auto& entry) {
        if (entry.second.is_free) sqlite3_finalize(entry.second.compiled);
        return entry.second.is_free;
      });
    }
    sqlite3_stmt* compiled = nullptr;
    if (sqlite3_prepare_v3(database_, sql.data(), static_cast<int>(sql.size()), SQLITE_PREPARE_PERSISTENT, &compiled,
                           nullptr) != SQLITE_OK) {
      fail(database_);
    }
    found = kept_.emplace(sql, Statement::Kept{compiled, &text_left_});
  }

  Statement statement(found->second);
  sqlite3_stmt* const compiled = found->second.compiled;
  int place = 0;
  for (const SqlValue& value : values) {
    ++place;
    const int result = std::visit(
        [&]<class T>(const T& bound) {
          if constexpr (std::is_same_v<T, std::monostate>)
            return sqlite3_bind_null(compiled, place);
          else if constexpr (std::is_same_v<T, std::int64_t>)
            return sqlite3_bind_int64(compiled, place, bound);
          else if constexpr (std::is_same_v<T, double>)
            return sqlite3_bind_double(compiled, place, bound);
          else if constexpr (std::is_same_v<T, std::string_view>)
            // An empty view may have no address, which would bind null.
            return sqlite3_bind_text64(compiled, place, bound.empty() ? "" : bound.data(), bound.size(),
                                       SQLITE_TRANSIENT, SQLITE_UTF8);
          else
            return sqlite3_bind_blob64(compiled, place, bound.empty() ? "" : static_cast<const void*>(bound.data()),
                                       bound.size(), SQLITE_TRANSIENT);
        },
        value.value_);
    if (result != SQLITE_OK) fail(database_);
  }
  return statement;
}

std::int64_t Database::finish(Statement statement) {
  const std::int64_t before = sqlite3_total_changes64(database_);
  while (statement.next()) {}
  return sqlite3_total_changes64(database_) - before;
}

void Database::script(const std::string& sql) {
  if (sqlite3_exec(database_, sql.c_str(), nullptr, nullptr, nullptr) != SQLITE_OK) fail(database_);
}

void Database::stop_with(Stop stop) {
  stop_ = std::move(stop);
  text_left_ = std::max(text_left_, most_foreign_text);  // of an own one there is always more left
  const auto is_asked = [](void* stop) -> int { return static_cast<const Stop*>(stop)->stop_requested(); };
  sqlite3_progress_handler(database_, steps_between_looks, is_asked, &stop_);
}

std::int64_t Database::last_row_id() const { return sqlite3_last_insert_rowid(database_); }

Transaction::Transaction(Database& database) : database_(&database) { database.run("BEGIN IMMEDIATE"); }

Transaction::~Transaction() {
  // Fails when SQLite has already rolled back by itself, as it does after some errors.
  if (database_) sqlite3_exec(database_->database_, "ROLLBACK", nullptr, nullptr, nullptr);
}

void Transaction::commit() {
  database_->run("COMMIT");
  database_ = nullptr;
}

}  // namespace core
