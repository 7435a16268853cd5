/*
 * Keeps two JSON files in the state folder, one that identifies the storage and one that lists the
 * books placed on it. `connect` reads the first and writes it back at once. Changes to a
 * `BooksCache` stay in memory until `save` is called.
 */
#include "core/devices/volume/state.h"

#include <algorithm>

#include "core/base/ids.h"
#include "core/base/time.h"
#include "core/devices/volume/naming.h"
#include "core/json/codec.h"

namespace devices {

JSON_RECORD(StorageState, F(schema), F(storage_id), F(location), F(first_seen), F(last_connected),
            F(calibre_store_uuid))
JSON_DOCUMENT(CachedBook, F(rel_path), F(size), F(mtime_utc), F(blake3), F(library_book_id), F(format), F(sent_at),
              F(match_key))
JSON_DOCUMENT(BooksCache, F(schema), F(generated), F(books))

namespace {

constexpr std::string_view storage_file = "storage.json", books_file = "books.json";

auto has_path(std::string_view path) {
  // The key is computed once and owned by the returned test, which therefore does not depend on
  // `path` afterwards.
  return [key = path_key(path)](const CachedBook& book) { return path_key(book.rel_path) == key; };
}

}  // namespace

std::optional<StorageState> StorageState::load(ReaderFiles& files) {
  return read_state<StorageState>(files, storage_file);
}

StorageState StorageState::connect(ReaderFiles& files, model::StorageId location,
                                   std::optional<std::string> calibre_store_uuid, const core::Clock& clock) {
  // Indexed by the value of `StorageId`, so the order here must follow that of the enum.
  constexpr const char* locations[] = {"main", "card_a", "card_b"};
  const std::string now = core::utc_text(clock.unix_ms() / 1000);
  // Only a storage without readable state gets a new id and `first_seen`.
  StorageState state =
      load(files).value_or(StorageState{.storage_id = core::Id::at(clock.unix_ms()).text(), .first_seen = now});
  state.location = locations[static_cast<int>(location)];
  state.last_connected = now;
  // A uuid that is already noted is never replaced.
  if (!state.calibre_store_uuid) state.calibre_store_uuid = std::move(calibre_store_uuid);
  write_state(files, storage_file, state);
  return state;
}

BooksCache BooksCache::load(ReaderFiles& files) {
  return read_state<BooksCache>(files, books_file).value_or(BooksCache());
}

void BooksCache::save(ReaderFiles& files, const core::Clock& clock) {
  generated = core::utc_text(clock.unix_ms() / 1000);
  // Stable, so two notes of one path keep their order. It moves the elements, so a pointer from
  // `get` may show another book afterwards.
  std::ranges::stable_sort(books, {}, &CachedBook::rel_path);
  write_state(files, books_file, *this);
}

// The pointer goes into `books` and holds only until the list changes. Of two notes for one path,
// the first is given.
const CachedBook* BooksCache::get(std::string_view path) const {
  const auto book = std::ranges::find_if(books, has_path(path));
  return book == books.end() ? nullptr : &*book;
}

// Removes every note whose path has the same key, so the new one is the only one left for it.
void BooksCache::upsert(CachedBook book) {
  remove(book.rel_path);
  books.push_back(std::move(book));
}

void BooksCache::remove(std::string_view path) { std::erase_if(books, has_path(path)); }

}  // namespace devices
