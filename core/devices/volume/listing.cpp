/*
 * Turns the files of a storage into its list of books. list_storage scans, then takes the metadata
 * of each file from the first source that has it: the calibre list on the reader, the file itself
 * through embedded_metadata, or its name. embedded_metadata keeps its findings in the listing
 * cache under listing_key, and forget_listed must build the same key to drop them.
 */
#include <unordered_map>

#include "core/base/text.h"
#include "core/devices/volume/calibre.h"
#include "core/devices/volume/engine.h"
#include "core/formats/book_file.h"
#include "core/json/codec.h"

namespace devices {

// What a file said about itself when it had this size and time; also that it said nothing.
struct ListedFile {
  std::uint64_t size = 0;
  std::int64_t modified = 0;
  std::optional<model::BookMetadata> metadata;
};
JSON_DECLARE(ListedFile);
JSON_RECORD(ListedFile, F(size), F(modified), F(metadata))

namespace {

std::string listing_key(model::StorageId id, std::string_view path) { return join_path(storage_name(id), path); }

}  // namespace

std::optional<model::BookMetadata> Engine::embedded_metadata(Storage& storage, const ScannedFile& file) {
  if (!params_.read_metadata || file.stat.size > ReaderFiles::small_limit) return {};
  // Without a modified time, a file replaced by another of the same size would look unchanged, so
  // such files bypass the cache.
  ListingCache* const cache = file.stat.modified ? context_.listing_cache : nullptr;
  const std::string key = listing_key(storage.id, file.path);
  ListedFile now{file.stat.size, cache ? file.stat.modified->count() : 0};
  if (const auto text = cache ? cache->get(info_.stable_id, key) : std::nullopt) {
    ListedFile known;
    json::Error error;
    // The match may hold no metadata: that nothing was found is remembered too and spares another
    // read. An entry that does not decode, or differs in size or time, is read anew and
    // overwritten below.
    if (json::decode(*text, known, error) && known.size == now.size && known.modified == now.modified)
      return known.metadata;
  }

  const auto bytes = storage.files.read_small(file.path);
  if (!bytes) return {};  // not remembered: it may be readable next time
  attempt([&] { now.metadata = formats::read_metadata(*bytes).metadata; });
  // A blank title counts as no metadata, so that list_storage infers one from the name. This comes
  // before the put, so that the cache gives the same answer.
  if (now.metadata && core::trim(now.metadata->title).empty()) now.metadata.reset();
  if (cache) cache->put(info_.stable_id, key, json::encode(now));
  return now.metadata;
}

void Engine::forget_listed(model::StorageId id, std::string_view path) const {
  if (context_.listing_cache) context_.listing_cache->remove(info_.stable_id, listing_key(id, path));
}

std::string Engine::key_of(model::StorageId id, std::string_view path) {
  if (id == model::StorageId::main) return std::string(path);
  return std::string(storage_name(id)).append(":").append(path);  // no path on FAT has a ":"
}

std::vector<model::DeviceBook> Engine::list_storage(model::StorageId id, const Report& report, const core::Stop& stop) {
  Storage& storage = present(id);
  const StorageLayout& layout = storage.layout;
  const std::vector<ScannedFile> files =
      scan(storage.files,
           {layout.scan == ScanScope::upload ? layout.upload : std::vector<std::string>(), params_.formats,
            params_.skip_suffixes, layout.subdirs != Subdirs::no},
           stop);
  const auto calibre = parse_calibre_cache(storage.files.read_small(calibre_file("metadata")).value_or(""));

  // Keyed by path_key, so that other capitals or another Unicode form do not hide a match. The
  // pointers lead into storage.placed.books, which must not change during the loop.
  std::unordered_map<std::string, const CachedBook*> placed;
  for (const CachedBook& book : storage.placed.books) placed.emplace(path_key(book.rel_path), &book);

  std::vector<model::DeviceBook> books;
  books.reserve(files.size());
  for (const ScannedFile& file : files) {
    if (report) report(books.size(), files.size());
    core::check(stop);
    stall_.progress();
    const auto entry = calibre.find(file.path);
    // An entry with another size describes an earlier file at this path, so the file itself is
    // asked instead.
    auto metadata = entry != calibre.end() && entry->second.size == file.stat.size ? entry->second.metadata
                                                                                   : embedded_metadata(storage, file);
    const std::string_view name = name_of(file.path);
    if (!metadata) metadata = infer_from_filename(book_stem(name), params_.naming.pattern);
    books.push_back({key_of(id, file.path), id, file.path, file.format, file.stat.size, std::move(*metadata)});
    // Here too the size must agree, or a different file copied to this path would pass for the
    // book from the library.
    if (const auto ours = placed.find(path_key(file.path));
        ours != placed.end() && ours->second->size == file.stat.size)
      books.back().library_book_id = ours->second->library_book_id;
  }
  present(id);  // of a reader that was pulled meanwhile, the rest was only skipped
  return books;
}

std::vector<model::DeviceBook> Engine::list_books(std::optional<model::StorageId> id, const Report& report,
                                                  const core::Stop& stop) {
  if (id) return list_storage(*id, report, stop);
  std::vector<model::DeviceBook> books;
  // Progress starts again at 0 for each storage, since list_storage reports against its own number
  // of files.
  for (const Storage& storage : storages_)
    std::ranges::move(list_storage(storage.id, report, stop), std::back_inserter(books));
  return books;
}

}  // namespace devices
