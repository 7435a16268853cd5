#pragma once
#include <cstdint>
#include <deque>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/formats/bytes.h"
#include "core/formats/error.h"
#include "core/formats/names.h"

namespace formats {

struct ZipEntry {
  std::string_view name;  // UTF-8; names that are none were read as code page 437
  std::uint64_t size = 0, packed_size = 0, header = 0;
  std::uint32_t crc = 0;
  std::uint16_t method = 0, flags = 0;
};

// A ZIP archive over bytes that the caller keeps alive. Opening reads its directory, and nothing else until it is asked
// for. An archive with a name that could lead outside a folder is refused as a whole.
class ZipArchive {
 public:
  static constexpr Limit entry_count{"zip entry count", 50'000};
  static constexpr std::uint16_t stored = 0, deflated = 8;

  explicit ZipArchive(ByteView file);
  ZipArchive(ZipArchive&&) = default;

  const std::vector<ZipEntry>& entries() const { return entries_; }  // in directory order
  std::optional<std::size_t> find(std::string_view name) const { return names_.find(name); }

  // The entry unpacked and checked. `budget` bounds it before and while memory is taken.
  std::string read(std::size_t index, const Limit& budget) const;
  // The entry as it is packed, for a copy into another archive.
  ByteView packed(std::size_t index) const;

 private:
  struct Directory {
    std::uint64_t start = 0, count = 0;
    std::uint64_t shift = 0;  // of all offsets, when something stands before the archive
  };
  Directory find_directory() const;
  std::optional<Directory> directory_at(std::uint64_t end_record) const;
  void read_entry(std::uint64_t& at, std::uint64_t shift);
  void leave_folder();
  std::string_view decoded(std::string_view name);

  ByteView file_;
  std::vector<ZipEntry> entries_;
  Names names_;
  std::deque<std::string> decoded_names_;
};

// The entry of that name as XML text, at most 8 MiB; `label` names it when it is missing.
std::string read_xml_entry(const ZipArchive& archive, std::string_view name, std::string_view label);

}  // namespace formats
