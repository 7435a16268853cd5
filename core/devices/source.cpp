/*
 * Supplies a book's bytes in chunks from memory, from a file or from a caller's callback. Both
 * kinds of source keep an offset that read moves on and rewind sets back to zero, and a file is
 * simply a callback over its open descriptor. read_all drains a source from wherever it stands.
 */
#include "core/devices/source.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <algorithm>
#include <cerrno>

#include "core/devices/error.h"

namespace devices {
namespace {

class BytesSource final : public BookSource {
 public:
  explicit BytesSource(std::string bytes) : bytes_(std::move(bytes)) {}

  std::uint64_t size() const override { return bytes_.size(); }
  std::string_view read(const core::Stop& stop) override {
    core::check(stop);
    // At the end at_ equals the size, for which substr gives an empty view and does not throw.
    const std::string_view chunk = std::string_view(bytes_).substr(at_, chunk_size);
    at_ += chunk.size();
    return chunk;
  }
  void rewind() override { at_ = 0; }

 private:
  const std::string bytes_;
  std::size_t at_ = 0;
};

class ReaderSource final : public BookSource {
 public:
  // A book of 10,000 bytes gets a buffer of just that, an empty one still 4096, so that a read has
  // room to notice data past the end.
  ReaderSource(std::uint64_t size, ReadAt read_at)
      : size_(size), read_at_(std::move(read_at)), buffer_(std::clamp<std::uint64_t>(size, 4096, chunk_size), '\0') {}

  std::uint64_t size() const override { return size_; }
  std::string_view read(const core::Stop& stop) override {
    core::check(stop);
    const std::size_t count = read_at_(at_, buffer_, stop);
    at_ += count;
    if (count == 0 ? at_ != size_ : at_ > size_)
      throw DeviceError::io("short read: " + std::to_string(at_) + " of " + std::to_string(size_) + " bytes");
    return {buffer_.data(), count};
  }
  void rewind() override { at_ = 0; }

 private:
  const std::uint64_t size_;
  const ReadAt read_at_;
  std::string buffer_;
  std::uint64_t at_ = 0;
};

}  // namespace

std::unique_ptr<BookSource> bytes_source(std::string bytes) { return std::make_unique<BytesSource>(std::move(bytes)); }

std::unique_ptr<BookSource> reader_source(std::uint64_t size, ReadAt read_at) {
  return std::make_unique<ReaderSource>(size, std::move(read_at));
}

std::unique_ptr<BookSource> file_source(const std::filesystem::path& path) {
  const int opened = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (opened < 0) throw DeviceError::from_io(errno);
  // The deleter runs although the pointer is null: the descriptor closes with the last copy of the
  // callback, or here if fstat fails.
  const std::shared_ptr<void> closer(nullptr, [opened](void*) { ::close(opened); });
  struct stat facts{};
  if (::fstat(opened, &facts) != 0) throw DeviceError::from_io(errno);
  return reader_source(facts.st_size, [opened, closer](std::uint64_t offset, std::span<char> to, const core::Stop&) {
    // pread takes its offset along, so rewind need not touch the descriptor.
    const ssize_t count = TEMP_FAILURE_RETRY(::pread(opened, to.data(), to.size(), static_cast<off_t>(offset)));
    if (count < 0) throw DeviceError::from_io(errno);
    return static_cast<std::size_t>(count);
  });
}

std::string read_all(BookSource& source, const core::Stop& stop) {
  std::string bytes;
  bytes.reserve(source.size());
  // Each chunk is copied before the next read may overwrite it.
  for (std::string_view chunk; !(chunk = source.read(stop)).empty();) bytes += chunk;
  return bytes;
}

}  // namespace devices
