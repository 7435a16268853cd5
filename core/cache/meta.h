#pragma once
#include <optional>
#include <string>
#include <string_view>

#include "core/base/sqlite.h"

// Notes by name in the database, for those who write them together with other rows.
namespace cache {

namespace meta {
inline constexpr std::string_view replica_id = "replica.id";
inline constexpr std::string_view replica_file = "replica.file";        // the number of the file that it was made for
inline constexpr std::string_view newest_stamp = "hlc.max";             // of all applied operations
inline constexpr std::string_view newest_from_service = "hlc.service";  // of those that came from the service
inline constexpr std::string_view newest_in_snapshot = "hlc.snapshot";
inline constexpr std::string_view newest_known = "hlc.known";  // the same, while the log is read from its start
inline constexpr std::string_view cursor = "sync.cursor";
inline constexpr std::string_view is_new = "sync.new";            // until all of the log was read once
inline constexpr std::string_view only_listens = "sync.listens";  // "0" once the reader has changed anything here
inline constexpr std::string_view speaks = "sync.speaks";  // one has, or a status, and what others said isn't settled
inline constexpr std::string_view push_generation = "sync.push_generation";
}  // namespace meta

std::optional<std::string> read_meta(core::Database& database, std::string_view key);
void write_meta(core::Database& database, std::string_view key, std::string_view value);
void raise_meta(core::Database& database, std::string_view key, std::string_view stamp);  // keeps the greater text

}  // namespace cache
