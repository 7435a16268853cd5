#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>

#include "core/devices/volume/files.h"
#include "core/json/record.h"
#include "core/model/library/book.h"

// What we note about a Kindle. An index lies on the storage that it speaks of; one that cannot be read is empty.
namespace kindle {

// The page files that we wrote, each with the digest of its bytes. Only these may be overwritten.
struct ApnxIndex {
  std::map<std::string, std::string> files;

  static ApnxIndex load(devices::ReaderFiles& storage);
  void save(devices::ReaderFiles& storage) const;
};
JSON_DECLARE(ApnxIndex);

struct ThumbRecord {
  std::string name, blake3;
};
JSON_DECLARE(ThumbRecord);

// The thumbnails that we wrote over MTP, by the paths of their books.
struct ThumbIndex {
  std::map<std::string, ThumbRecord> files;

  static ThumbIndex load(devices::ReaderFiles& storage);
  void save(devices::ReaderFiles& storage) const;
};
JSON_DECLARE(ThumbIndex);

// The removal of a book that has begun and is not at its end.
struct Removal {
  std::string book;  // its path
  std::optional<std::string> thumbnail;

  static std::optional<Removal> load(devices::ReaderFiles& storage);
  void save(devices::ReaderFiles& storage) const;
  static void forget(devices::ReaderFiles& storage);
};
JSON_DECLARE(Removal);

enum class MetaSource { file, kfx_assets, file_name };
JSON_DECLARE(MetaSource);

// What a listing over MTP has learnt of a book when it had this size and time. Kept in the ListingCache.
struct ListedMeta {
  std::uint64_t size = 0;
  std::string modified;
  model::BookMetadata metadata;
  MetaSource source = MetaSource::file_name;
  bool drm = false;
  std::optional<std::string> thumb_key, cdetype;
};
JSON_DECLARE(ListedMeta);

// As ReaderFiles::read_small, but a file that is there and cannot be read is an error.
std::optional<std::string> read_whole(devices::ReaderFiles& storage, std::string_view path, std::uint64_t limit,
                                      const core::Stop& stop = {});

}  // namespace kindle
