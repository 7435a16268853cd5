#pragma once
#include <gtest/gtest.h>

#include <algorithm>
#include <functional>
#include <random>
#include <set>
#include <span>
#include <string>
#include <vector>

#include "core/cache/cache.h"
#include "core/sync/op.h"
#include "tests/support/clock.h"
#include "tests/support/folder.h"

namespace support {

// What most tests of this folder change, and when.
inline const std::string id = "0190a0b1-0000-7000-8000-000000000001";
inline constexpr std::uint64_t now = 1'700'000'000'000;

// An operation as another device made it.
inline model::SyncOp remote(model::SyncOp op, std::uint64_t ms, std::string replica = "other",
                            std::uint32_t counter = 0) {
  op.op_id = core::Id::random();
  op.hlc = model::Hlc{ms, counter, std::move(replica)}.text();
  return op;
}

inline std::string text_of_rows(core::Database& database, std::string_view sql) {
  std::string text;
  for (core::Statement rows = database.query(sql); rows.next();) (text += rows.text(0)) += '\n';
  return text;
}

inline std::vector<std::string> tables(core::Database& database) {
  std::vector<std::string> names;
  for (core::Statement row = database.query(
           "SELECT name FROM sqlite_schema WHERE type = 'table' AND name NOT LIKE 'sqlite%' AND sql NOT LIKE "
           "'CREATE VIRTUAL%' AND (name NOT LIKE '%\\_fts\\_%' ESCAPE '\\' OR name LIKE "
           "'%\\_content' ESCAPE '\\') ORDER BY name");
       row.next();)
    names.emplace_back(row.text(0));
  return names;
}

// Every row of every table, without the tables and columns that are named.
inline std::string contents(core::Database& database, const std::set<std::string>& without = {}) {
  std::string text;
  for (const std::string& table : tables(database)) {
    if (without.contains(table)) continue;
    std::string columns;
    for (core::Statement row = database.query("SELECT name FROM pragma_table_info(?)", table); row.next();) {
      const std::string name(row.text(0));
      // The numbers of full-text rows tell only in which order they came.
      if (without.contains(name) || (table.ends_with("_content") && name == "id")) continue;
      columns += (columns.empty() ? "" : " || '|' || ") + ("quote(" + name + ")");
    }
    text += "-- " + table + "\n" + text_of_rows(database, "SELECT " + columns + " FROM " + table + " ORDER BY 1");
  }
  return text;
}

// A library in a folder of its own, and a second connection to look at its rows.
struct Library {
  explicit Library(std::uint64_t unix_ms = 1'700'000'000'000) : clock(unix_ms) {}

  const Folder folder;
  ManualClock clock;
  cache::Cache cache{folder.path, clock};
  core::Database file{folder / "library.sqlite3"};

  std::string rows(std::string_view sql) { return text_of_rows(file, sql); }

  // As the service sends them: in pieces, of which some come again.
  void apply_in_pieces(std::span<const model::SyncOp> ops, std::mt19937& random) {
    for (std::size_t at = 0; at < ops.size();) {
      const std::size_t size = std::min<std::size_t>(1 + random() % 50, ops.size() - at);
      cache.apply_remote(ops.subspan(at, size), "c");
      at += size - (random() % 4 == 0 ? size / 2 : 0);
    }
  }

  std::string contents(const std::set<std::string>& without = {}) { return support::contents(file, without); }

  // Runs `write` again and again and makes its first change of a row fail, its second, and so on until it runs through.
  // What failed must have left nothing behind.
  void fail_at_each_change(const std::function<void()>& write) {
    const std::vector<std::string> all = tables(file);
    file.script("CREATE TABLE changes_left(n INTEGER); INSERT INTO changes_left VALUES (0)");
    for (const std::string& table : all) {
      for (const std::string event : {"INSERT", "UPDATE", "DELETE"})
        file.script("CREATE TRIGGER fail_" + table + event + " AFTER " + event + " ON " + table +
                    " BEGIN UPDATE changes_left SET n = n - 1; "
                    "SELECT RAISE(ABORT, 'disk full') WHERE (SELECT n FROM changes_left) < 0; END");
    }
    int failures = 0;
    for (bool has_failed = true; has_failed; ++failures) {
      file.run("UPDATE changes_left SET n = ?", failures);
      const std::string before = contents();
      try {
        write();
        has_failed = false;
      } catch (const core::DatabaseError& error) {
        const std::string reason = error.what();  // full-text tables do not tell it
        ASSERT_TRUE(reason == "sqlite: disk full" || reason == "sqlite: constraint failed") << reason;
        ASSERT_EQ(contents(), before) << "after change " << failures;
      }
    }
    EXPECT_GT(failures, 3);
    for (const std::string& table : all) {
      for (const std::string event : {"INSERT", "UPDATE", "DELETE"}) file.script("DROP TRIGGER fail_" + table + event);
    }
    file.script("DROP TABLE changes_left");
  }
};

}  // namespace support
