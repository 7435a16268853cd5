/*
 * Builds zip files in memory for tests, including ones with false sizes, checksums, flags or
 * methods. crafted_zip writes the entries and collects their directory records alongside, then
 * appends the directory and the end record; put writes the numbers and deflated packs the data.
 */
#pragma once
#include <libdeflate.h>

#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

// Archives as no sound program writes them: every field that a test sets is written as it is.
struct CraftedEntry {
  std::string name, bytes;
  std::uint16_t method = 0, flags = 0;
  // A negative value stands for the true size. Only the written number changes, not the data.
  std::int64_t declared_size = -1;
  std::uint32_t crc_change = 0;
};

inline void put(std::string& to, std::uint64_t value, int bytes) {
  // Writes the lowest byte first and drops what doesn't fit. Shifting a 64-bit value by 64 or more
  // is undefined, hence the zeros from the ninth byte on, which let put(to, 0, 22) fill a gap.
  for (int i = 0; i < bytes; ++i) to += static_cast<char>(i < 8 ? value >> 8 * i : 0);
}

inline std::string deflated(std::string_view bytes) {
  auto* compressor = libdeflate_alloc_compressor(6);
  std::string packed(libdeflate_deflate_compress_bound(compressor, bytes.size()), '\0');
  packed.resize(libdeflate_deflate_compress(compressor, bytes.data(), bytes.size(), packed.data(), packed.size()));
  libdeflate_free_compressor(compressor);
  return packed;
}

inline std::string crafted_zip(const std::vector<CraftedEntry>& entries, std::string_view comment = {}) {
  std::string file, directory;
  for (const auto& entry : entries) {
    const std::string packed = entry.method == 8 ? deflated(entry.bytes) : entry.bytes;
    const std::uint64_t size = entry.declared_size < 0 ? entry.bytes.size() : entry.declared_size, header = file.size();
    // These 26 bytes are the same in the local header and the directory record.
    const auto common = [&](std::string& to) {
      put(to, 20, 2), put(to, entry.flags, 2), put(to, entry.method, 2), put(to, 0, 4);
      put(to, libdeflate_crc32(0, entry.bytes.data(), entry.bytes.size()) + entry.crc_change, 4);
      put(to, packed.size(), 4), put(to, size, 4), put(to, entry.name.size(), 2), put(to, 0, 2);
    };
    file += "PK\3\4";
    common(file);
    file += entry.name + packed;
    directory += "PK\1\2";
    put(directory, 20, 2);
    common(directory);
    put(directory, 0, 10), put(directory, header, 4);
    directory += entry.name;
  }
  const std::uint64_t start = file.size();
  file += directory + "PK\5\6";
  put(file, 0, 4), put(file, entries.size(), 2), put(file, entries.size(), 2);
  put(file, directory.size(), 4), put(file, start, 4), put(file, comment.size(), 2);
  return file += comment;
}
