/*
 * Packs data with deflate where that saves space, and builds a ZIP archive from such entries in
 * memory. Each added entry goes straight into the archive, while its directory record gathers in a
 * second string. Finishing appends that directory and the end record, then moves the result out,
 * so it must be the last call on a writer.
 */
#include "core/formats/zip_writer.h"

#include <libdeflate.h>
#include <zlib.h>

#include <algorithm>
#include <memory>
#include <new>
#include <utility>

#include "core/base/error.h"

namespace formats {
namespace {

constexpr std::uint16_t stored = 0, deflated = 8;
constexpr int best = 9;  // compression
constexpr std::size_t large = 1 << 20, step = 1 << 18;
constexpr std::uint16_t version = 20;        // of the format: deflate
constexpr std::uint16_t utf8_name = 0x0800;  // flag
constexpr std::uint16_t on_unix = 3 << 8;    // made there: elsewhere, "unzip" doesn't heed that flag
constexpr std::uint16_t file_mode = 0100644;
constexpr std::uint16_t midnight = 0, january_1980 = 1 << 5 | 1;
constexpr std::size_t largest = 0xFFFF'FFFE;  // sizes and places; all bits set mean ZIP64
constexpr std::uint16_t most_entries = 0xFFFE;

// Lowest byte first, as ZIP wants: 0x04034b50 in 4 bytes becomes 50 4b 03 04. Higher bits that
// don't fit are dropped silently, so sizes are checked beforehand.
void put(std::string& bytes, std::uint64_t number, int size) {
  for (; size > 0; --size, number >>= 8) bytes += static_cast<char>(number & 0xFF);
}

void check_size(std::uint64_t size) {
  if (size > largest) throw core::Failure(core::ErrorCategory::internal, "archive too large");
}

// Both give the compressed size, or 0 when there is no room for it.
std::size_t compress(std::string_view bytes, char* to, std::size_t room) {
  const std::unique_ptr<libdeflate_compressor, decltype(&libdeflate_free_compressor)> compressor(
      libdeflate_alloc_compressor(best), libdeflate_free_compressor);
  if (!compressor) throw std::bad_alloc();
  return libdeflate_deflate_compress(compressor.get(), bytes.data(), bytes.size(), to, room);
}

std::size_t compress_in_steps(std::string_view bytes, char* to, std::size_t room, const core::Stop& stop) {
  z_stream stream{};
  // Negative bits: no zlib header around the data.
  if (deflateInit2(&stream, best, Z_DEFLATED, -MAX_WBITS, 8, Z_DEFAULT_STRATEGY) != Z_OK) throw std::bad_alloc();
  // Frees the stream's memory on every way out, also when the check for a stop throws.
  const std::unique_ptr<z_stream, decltype(&deflateEnd)> end(&stream, deflateEnd);
  stream.next_out = reinterpret_cast<Bytef*>(to);
  stream.avail_out = static_cast<uInt>(std::min(room, largest));
  int result = Z_OK;
  // Output space left after a call means that deflate took the whole step, so its input can be
  // replaced by the next one.
  for (std::size_t at = 0; result == Z_OK && stream.avail_out > 0; at += step) {
    core::check(stop);
    const std::string_view next = bytes.substr(at, step);
    stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(next.data()));
    stream.avail_in = static_cast<uInt>(next.size());
    // Only the last step finishes the stream. With 1,048,577 bytes the fifth step holds a single
    // byte and gets Z_FINISH.
    result = deflate(&stream, at + step < bytes.size() ? Z_NO_FLUSH : Z_FINISH);
  }
  return result == Z_STREAM_END ? stream.total_out : 0;
}

}  // namespace

PackedEntry pack(std::string_view bytes, const core::Stop& stop) {
  PackedEntry entry{{}, stored, libdeflate_crc32(0, bytes.data(), bytes.size()), bytes.size()};
  // No larger than the input: a result that doesn't fit would save nothing, and the entry is then
  // stored. Empty input ends up stored too.
  const auto room = std::make_unique_for_overwrite<char[]>(bytes.size());
  const std::size_t size = bytes.size() > large ? compress_in_steps(bytes, room.get(), bytes.size(), stop)
                                                : compress(bytes, room.get(), bytes.size());
  if (size > 0 && size < bytes.size()) {
    entry.bytes.assign(room.get(), size);
    entry.method = deflated;
  } else {
    entry.bytes = bytes;
  }
  return entry;
}

void ZipWriter::store(std::string_view name, std::string_view bytes) {
  add(name, bytes, stored, libdeflate_crc32(0, bytes.data(), bytes.size()), bytes.size());
}

// `crc` and `size` describe the unpacked bytes and are written as given. All checks come before
// the first write, so a refused entry leaves the archive as it was.
void ZipWriter::add(std::string_view name, std::string_view packed, std::uint16_t method, std::uint32_t crc,
                    std::uint64_t size) {
  check_size(size);
  check_size(archive_.size() + packed.size());
  // Turns a condition into a size: 0 passes, and `largest + 1` throws.
  check_size(count_ < most_entries && name.size() <= 0xFFFF ? 0 : largest + 1);

  const bool is_ascii = std::ranges::all_of(name, [](char c) { return static_cast<unsigned char>(c) < 0x80; });
  std::string entry;  // what the entry's own header and the directory both say
  put(entry, version, 2);
  put(entry, is_ascii ? 0 : utf8_name, 2);
  put(entry, method, 2);
  put(entry, midnight, 2);
  put(entry, january_1980, 2);
  put(entry, crc, 4);
  put(entry, packed.size(), 4);
  put(entry, size, 4);
  put(entry, name.size(), 2);
  put(entry, 0, 2);  // extra field

  put(directory_, 0x02014b50, 4);
  put(directory_, is_ascii ? version : on_unix | version, 2);
  directory_ += entry;
  put(directory_, 0, 2 + 2 + 2 + 2);  // comment, disk, attributes
  // The upper half of the external attributes, where Unix keeps the file mode.
  put(directory_, is_ascii ? 0 : file_mode, 2);
  // Where the entry's own header will start, so this must run before anything is appended to
  // `archive_`.
  put(directory_, archive_.size(), 4);
  directory_ += name;

  put(archive_, 0x04034b50, 4);
  archive_ += entry;
  archive_ += name;
  archive_ += packed;
  ++count_;
}

std::string ZipWriter::finish() {
  const std::uint64_t start = archive_.size();
  check_size(start + directory_.size());
  archive_ += directory_;
  put(archive_, 0x06054b50, 4);
  put(archive_, 0, 2 + 2);  // disks
  // Entries on this disk, then in all; with one disk they are equal.
  put(archive_, count_, 2);
  put(archive_, count_, 2);
  put(archive_, directory_.size(), 4);
  put(archive_, start, 4);
  put(archive_, 0, 2);  // comment
  return std::move(archive_);
}

}  // namespace formats
