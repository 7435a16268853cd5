#pragma once
#include <cstdint>
#include <filesystem>
#include <functional>
#include <memory>
#include <span>
#include <string>
#include <string_view>

#include "core/base/stop.h"

namespace devices {

constexpr std::uint64_t largest_in_memory = 512 << 20;  // bytes of a book that may be held whole

// A book on its way to a reader or from it, in chunks, so that a large one is never held whole. Throws DeviceError.
class BookSource {
 public:
  static constexpr std::size_t chunk_size = 1 << 20;  // at most

  virtual ~BookSource() = default;
  virtual std::uint64_t size() const = 0;
  virtual std::string_view read(
      const core::Stop& stop) = 0;  // the next chunk, good until the next call; empty at the end
  virtual void rewind() = 0;
};

std::unique_ptr<BookSource> bytes_source(std::string bytes);
std::unique_ptr<BookSource> file_source(const std::filesystem::path& path);  // a file of this computer

// Over whatever can fill a buffer from an offset and says how many bytes it gave. Data that ends elsewhere than at
// `size` is an error.
using ReadAt = std::function<std::size_t(std::uint64_t offset, std::span<char> buffer, const core::Stop&)>;
std::unique_ptr<BookSource> reader_source(std::uint64_t size, ReadAt read_at);

std::string read_all(BookSource& source, const core::Stop& stop);  // of one that may be held whole

}  // namespace devices
