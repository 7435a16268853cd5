#pragma once
#include <cstdint>
#include <filesystem>
#include <string>

#include "core/base/files.h"
#include "core/base/sqlite.h"

namespace support {

// Leaves a database as a program does that is killed amid a change: half of that is in the file, and the journal beside
// it can take it back. At its end the journal names `named`, as SQLite does when a change concerns several databases.
inline void leave_killed_change(const std::filesystem::path& database, const std::string& change,
                                const std::filesystem::path& named) {
  const std::filesystem::path journal = database.string() + "-journal";
  std::string half, way_back;
  {
    core::Database writer(database, core::Database::Access::foreign);
    // More than is kept in memory.
    writer.script("PRAGMA journal_mode = DELETE; PRAGMA cache_size = 1; BEGIN;" + change +
                  "; CREATE TABLE filling(text); WITH RECURSIVE n(i) AS (SELECT 1 UNION ALL SELECT i + 1 FROM n "
                  "WHERE i < 2000) INSERT INTO filling SELECT hex(zeroblob(500)) FROM n");
    half = core::read_file(database, 1 << 30);
    way_back = core::read_file(journal, 1 << 30);
  }
  // A page that is never there, the name, its length, the sum of its bytes, and a mark.
  const auto number = [](std::uint32_t value) {
    return std::string{char(value >> 24), char(value >> 16), char(value >> 8), char(value)};
  };
  std::uint32_t sum = 0;
  for (const char c : named.string()) sum += static_cast<std::uint32_t>(c);
  core::write_file(database, half);
  core::write_file(journal, way_back + number((1 << 30) / 4096 + 1) + named.string() +
                                number(static_cast<std::uint32_t>(named.string().size())) + number(sum) +
                                "\xD9\xD5\x05\xF9\x20\xA1\x63\xD7");
}

}  // namespace support
