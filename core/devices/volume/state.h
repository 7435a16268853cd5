#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/clock.h"
#include "core/devices/volume/files.h"
#include "core/json/record.h"

// Our own files on a storage. One that is damaged counts as not there.
namespace devices {

constexpr std::string_view state_folder = ".morvenhale";

template <class T>
std::optional<T> read_state(ReaderFiles& files, std::string_view name) {
  const auto text = files.read_small(join_path(state_folder, name));
  T state;
  json::Error error;
  return text && json::decode(*text, state, error) ? std::optional(std::move(state)) : std::nullopt;
}

template <class T>
void write_state(ReaderFiles& files, std::string_view name, const T& state) {
  files.put(join_path(state_folder, name), json::encode_pretty(state), {});
}

struct StorageState {
  std::uint32_t schema = 1;
  std::string storage_id;
  std::string location;
  std::string first_seen, last_connected;
  std::optional<std::string> calibre_store_uuid;

  static std::optional<StorageState> load(ReaderFiles& files);
  // Notes this connection on the storage, and gives it an id at the first.
  static StorageState connect(ReaderFiles& files, model::StorageId location,
                              std::optional<std::string> calibre_store_uuid, const core::Clock& clock);
};
JSON_DECLARE(StorageState);

struct CachedBook {
  std::string rel_path;
  std::uint64_t size = 0;
  std::int64_t mtime_utc = 0;
  std::string blake3;
  std::optional<std::string> library_book_id;
  std::string format, sent_at;
  std::optional<std::string> match_key;
};
JSON_DECLARE(CachedBook);

// The books that we have placed. Paths are compared by their `path_key`.
struct BooksCache {
  std::uint32_t schema = 1;
  std::string generated;
  std::vector<CachedBook> books;

  static BooksCache load(ReaderFiles& files);
  void save(ReaderFiles& files, const core::Clock& clock);

  const CachedBook* get(std::string_view path) const;
  void upsert(CachedBook book);
  void remove(std::string_view path);
};
JSON_DECLARE(BooksCache);

}  // namespace devices
