#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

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

// The two indexes of one storage, while books come and go. Each is one file for all of them, which is written when much
// of it has changed, and at the end.
class HeldIndexes {
 public:
  void save(devices::ReaderFiles& storage);  // never fails

 private:
  friend class IndexedFiles;
  struct File {
    std::string bytes;
    std::size_t changes = 0;  // that the storage lacks
  };
  std::map<std::string, File, std::less<>> files_;
};

// A storage on which the indexes are as they are held.
class IndexedFiles final : public devices::ReaderFiles {
 public:
  IndexedFiles(devices::ReaderFiles& storage, HeldIndexes& held) : storage_(storage), held_(held.files_) {}

  std::vector<devices::FolderEntry> list(std::string_view folder, const core::Stop& stop) override {
    return storage_.list(folder, stop);
  }
  std::optional<devices::FileStat> stat(std::string_view path, const core::Stop& stop) override;
  std::string read(std::string_view path, std::uint64_t offset, std::size_t at_most, const core::Stop& stop) override;
  void put(std::string_view path, std::string_view bytes, const core::Stop& stop) override;
  void remove(std::string_view path, const core::Stop& stop) override { storage_.remove(path, stop); }

 private:
  devices::ReaderFiles& storage_;
  std::map<std::string, HeldIndexes::File, std::less<>>& held_;
};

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
