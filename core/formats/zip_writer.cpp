#include "core/formats/zip_writer.h"

#include <zlib.h>

#include <algorithm>
#include <new>
#include <utility>

#include "core/base/error.h"

namespace formats {
namespace {

constexpr std::uint16_t stored = 0, deflated = 8;
constexpr std::uint16_t version = 20;        // of the format: deflate
constexpr std::uint16_t utf8_name = 0x0800;  // flag
constexpr std::uint16_t midnight = 0, january_1980 = 1 << 5 | 1;
constexpr std::uint64_t largest = 0xFFFF'FFFE;  // sizes and places; all bits set mean ZIP64
constexpr std::uint16_t most_entries = 0xFFFE;

void put(std::string& bytes, std::uint64_t number, int size) {
  for (; size > 0; --size, number >>= 8) bytes += static_cast<char>(number & 0xFF);
}

void check_size(std::uint64_t size) {
  if (size > largest) throw core::Failure(core::ErrorCategory::internal, "archive too large");
}

std::string compress(std::string_view bytes) {
  z_stream stream{};
  // Negative bits: no zlib header around the data.
  if (deflateInit2(&stream, Z_DEFAULT_COMPRESSION, Z_DEFLATED, -MAX_WBITS, 8, Z_DEFAULT_STRATEGY) != Z_OK) {
    throw std::bad_alloc();
  }
  std::string packed(deflateBound(&stream, bytes.size()), '\0');
  stream.next_in = reinterpret_cast<Bytef*>(const_cast<char*>(bytes.data()));
  stream.avail_in = static_cast<uInt>(bytes.size());
  stream.next_out = reinterpret_cast<Bytef*>(packed.data());
  stream.avail_out = static_cast<uInt>(std::min<std::uint64_t>(packed.size(), 0xFFFF'FFFF));
  const int result = deflate(&stream, Z_FINISH);
  packed.resize(stream.total_out);
  deflateEnd(&stream);
  check_size(result == Z_STREAM_END ? packed.size() : largest + 1);
  return packed;
}

}  // namespace

void ZipWriter::store(std::string_view name, std::string_view bytes) { add(name, bytes, bytes, stored); }

void ZipWriter::deflate(std::string_view name, std::string_view bytes) {
  check_size(bytes.size());
  add(name, bytes, compress(bytes), deflated);
}

void ZipWriter::add(std::string_view name, std::string_view bytes, std::string_view packed, std::uint16_t method) {
  check_size(bytes.size());
  check_size(archive_.size() + packed.size());
  check_size(count_ < most_entries && name.size() <= 0xFFFF ? 0 : largest + 1);

  const bool is_ascii = std::ranges::all_of(name, [](char c) { return static_cast<unsigned char>(c) < 0x80; });
  std::string entry;  // what the entry's own header and the directory both say
  put(entry, version, 2);
  put(entry, is_ascii ? 0 : utf8_name, 2);
  put(entry, method, 2);
  put(entry, midnight, 2);
  put(entry, january_1980, 2);
  put(entry, crc32_z(0, reinterpret_cast<const Bytef*>(bytes.data()), bytes.size()), 4);
  put(entry, packed.size(), 4);
  put(entry, bytes.size(), 4);
  put(entry, name.size(), 2);
  put(entry, 0, 2);  // extra field

  put(directory_, 0x02014b50, 4);
  put(directory_, version, 2);
  directory_ += entry;
  put(directory_, 0, 2 + 2 + 2 + 4);  // comment, disk, attributes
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
  put(archive_, count_, 2);
  put(archive_, count_, 2);
  put(archive_, directory_.size(), 4);
  put(archive_, start, 4);
  put(archive_, 0, 2);  // comment
  return std::move(archive_);
}

}  // namespace formats
