#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/devices/device.h"
#include "core/model/devices/pending_ops.h"
#include "core/model/library/book.h"

// Books on an e-reader, and what it knows of them.
namespace model {

// Formats by the endings of files. One that we do not know has its ending, in lower case, for a name.
BookFormat format_of_extension(std::string_view extension);            // "KEPUB", ".prc"
std::optional<BookFormat> format_of_file_name(std::string_view name);  // nothing without an ending
std::string file_extension(const BookFormat& format);                  // "kepub.epub", "azw1"

// Of a reader with a database: `unindexed` is a file that has no row yet, `missing` a row whose file is gone.
enum class DeviceBookState { present, unindexed, missing };

struct DeviceBook {
  std::string device_key;  // links to library books and waiting edits hang on it
  StorageId storage{};
  std::string path;  // from the root of the storage, with "/"
  BookFormat format;
  std::uint64_t size = 0;
  BookMetadata metadata;
  DeviceBookState state{};
  std::optional<ReadingStateUpdate> reading;  // where the listing tells it
  // Of a file that Quarrendel has put there, on whatever computer: as our notes on the reader or the file itself say.
  std::optional<std::string> library_book_id;
  bool operator==(const DeviceBook&) const = default;
};

struct SentBook {
  std::string device_key, path;
  bool already_present = false;  // nothing was written
  bool is_coming = false;        // it is there once the reader has settled
  bool operator==(const SentBook&) const = default;
};

// A collection of a Kindle, a shelf of a Kobo.
struct DeviceCollection {
  std::string name;
  std::vector<std::string> device_keys;
  bool operator==(const DeviceCollection&) const = default;
};

struct DeviceReadingState : ReadingStateUpdate {
  std::string device_key;
  bool operator==(const DeviceReadingState&) const = default;
};

enum class AnnotationKind { highlight, note, bookmark, other };  // a Kobo's dogear is a bookmark

struct DeviceAnnotation {
  AnnotationKind kind{};
  std::string other_kind;  // the reader's word for `other`
  std::optional<std::string> id, device_key;
  std::optional<std::string> title;  // of the book, as `authors`
  std::vector<std::string> authors;
  std::string location;  // in the reader's own terms
  std::optional<std::string> chapter, text, note, colour, created, modified;
  bool operator==(const DeviceAnnotation&) const = default;
};

enum class PositionUnit { text_offset, opaque, location, page };  // `opaque` has no total; pages count from 0

struct DevicePosition {
  std::optional<std::uint64_t> value;
  std::string text;
  std::optional<std::string> time;
  bool operator==(const DevicePosition&) const = default;
};

// How far a book was read, as the reader has noted it.
struct RawProgress {
  std::string device_key;
  std::optional<DevicePosition> last, furthest;
  std::optional<PositionUnit> unit;
  std::optional<std::uint64_t> length, end;
  std::optional<std::uint32_t> page_count;
  std::optional<double> fraction;
  std::optional<std::string> identity, file_time;
  bool opened = false, stale = false;
  bool operator==(const RawProgress&) const = default;
};

}  // namespace model
