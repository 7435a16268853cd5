#pragma once
#include <concepts>
#include <cstdint>
#include <filesystem>
#include <initializer_list>
#include <map>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>

#include "core/base/stop.h"

struct sqlite3;
struct sqlite3_stmt;

namespace core {

class DatabaseError : public Failure {  // "sqlite: " and SQLite's own text
 public:
  DatabaseError(int code, const std::string& text, Cause cause = Cause::in_message);
  const int code;  // SQLite's extended result code
  bool is_damaged() const;
};

// A value for a "?" in a statement. Texts are copied when they are bound.
class SqlValue {
 public:
  SqlValue(std::nullptr_t) {}
  SqlValue(std::integral auto number) : value_(static_cast<std::int64_t>(number)) {}
  SqlValue(std::floating_point auto number) : value_(static_cast<double>(number)) {}
  template <std::convertible_to<std::string_view> T>
  SqlValue(const T& text) : value_(std::string_view(text)) {}
  SqlValue(std::span<const std::uint8_t> bytes) : value_(bytes) {}
  template <class T>
  SqlValue(const std::optional<T>& value) {
    if (value) *this = SqlValue(*value);
  }

 private:
  friend class Database;
  std::variant<std::monostate, std::int64_t, double, std::string_view, std::span<const std::uint8_t>> value_;
};

// The rows of one query: `while (rows.next()) rows.text(0)`. Its views live until the next row.
class Statement {
 public:
  Statement(Statement&& other) noexcept;
  ~Statement();

  bool next();
  std::string_view text(int column) const;  // also a blob's bytes; empty for null. Counted: see `stop_with`
  std::int64_t integer(int column) const;
  double real(int column) const;
  bool is_null(int column) const;
  std::optional<std::string> optional_text(int column) const;

 private:
  friend class Database;
  struct Kept {
    sqlite3_stmt* compiled = nullptr;
    std::uint64_t* text_left = nullptr;  // the database's
    bool is_free = false;
  };
  explicit Statement(Kept& kept) : kept_(&kept) { kept.is_free = false; }
  Kept* kept_;
};

// One connection, for one thread at a time. Foreign text reaches SQL only as a value for a "?". Never open the file of
// an open database by other means: closing it gives up the locks of all connections in this process.
class Database {
 public:
  enum class Access { write, read, foreign };
  // Writing makes the file (0600) where there is none, and keeps a write-ahead log beside it. A foreign file is a copy
  // of another program's database: it can be changed, stays in its form, and neither its schema nor its journal is
  // trusted. Opening it makes the journal harmless, also to other programs.
  // `first` runs before the first statement, on the thread that needs it: the first look into a file takes longest.
  explicit Database(const std::filesystem::path& path, Access access = Access::write, std::string first = {});
  Database(const Database&) = delete;
  ~Database();  // its statements must be gone

  // Statements are compiled once and kept by their text.
  template <class... Values>
  Statement query(std::string_view sql, const Values&... values) {
    const std::initializer_list<SqlValue> list{SqlValue(values)...};
    return start(sql, {list.begin(), list.size()});
  }
  Statement start(std::string_view sql, std::span<const SqlValue> values);  // for values that are collected first

  // Runs to the end; gives the number of rows changed.
  template <class... Values>
  std::int64_t run(std::string_view sql, const Values&... values) {
    return finish(query(sql, values...));
  }
  void script(const std::string& sql);  // several statements without values, as for a schema
  // Ends all statements from now on: a foreign schema can make any run for ever. All that is read of a foreign database
  // until the next call may hold 2 GB of text; then reading fails, before it takes all memory.
  void stop_with(Stop stop);
  std::int64_t last_row_id() const;

 private:
  friend class Transaction;
  std::int64_t finish(Statement statement);
  sqlite3* database_ = nullptr;
  std::string first_;
  Stop stop_;
  std::uint64_t text_left_;
  std::multimap<std::string, Statement::Kept, std::less<>> kept_;
};

// Takes the database's write lock. Rolls back unless committed.
class Transaction {
 public:
  explicit Transaction(Database& database);
  Transaction(const Transaction&) = delete;
  ~Transaction();
  void commit();

 private:
  Database* database_;
};

}  // namespace core
