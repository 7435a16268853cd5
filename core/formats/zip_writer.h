#pragma once
#include <cstdint>
#include <string>
#include <string_view>

#include "core/base/stop.h"

namespace formats {

// An entry's bytes as they stand in an archive.
struct PackedEntry {
  std::string bytes;
  std::uint16_t method = 0;
  std::uint32_t crc = 0;
  std::uint64_t size = 0;  // unpacked
};
// Compressed when that makes it smaller. Stops soon even in a large entry.
PackedEntry pack(std::string_view bytes, const core::Stop& stop = {});

// Writes a ZIP archive in memory. The same entries always give the same bytes: their time is 1980-01-01.
class ZipWriter {
 public:
  void store(std::string_view name, std::string_view bytes);  // as it is, as the first entry of an EPUB must be
  void deflate(std::string_view name, std::string_view bytes, const core::Stop& stop = {}) {
    add(name, pack(bytes, stop));
  }
  void add(std::string_view name, const PackedEntry& entry) {
    add(name, entry.bytes, entry.method, entry.crc, entry.size);
  }
  void add(std::string_view name, std::string_view packed, std::uint16_t method, std::uint32_t crc, std::uint64_t size);

  void reserve(std::uint64_t size) { archive_.reserve(size); }  // saves copies when the archive grows large
  std::uint64_t size() const { return archive_.size(); }        // so far, without the directory
  std::string finish();

 private:
  std::string archive_, directory_;
  std::uint16_t count_ = 0;
};

}  // namespace formats
