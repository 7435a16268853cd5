/*
 * Reads, hashes and writes files through plain system calls, and turns their failures into
 * FileError. Reading opens the file, checks by its descriptor that it is a regular one, and then
 * loops until a read gives nothing. Writing goes through NewFile: bytes collect in a temporary
 * file beside the target, and committing flushes it, renames it and flushes the folder, in that
 * order. Changes of names are followed by a flush of the folder where they must outlast a crash.
 */
#include "core/base/files.h"

#include <fcntl.h>
#include <sys/stat.h>
#include <unistd.h>

#include <cerrno>
#include <utility>

#include "core/base/system_text.h"

namespace core {
namespace fs = std::filesystem;
namespace {

constexpr std::size_t piece = 256 << 10;  // by 64 KiB, the hash of a large file takes a tenth longer

class File {
 public:
  // O_CLOEXEC keeps the descriptor out of programs that this process starts.
  File(const fs::path& path, int flags, mode_t mode = 0) : number(::open(path.c_str(), flags | O_CLOEXEC, mode)) {
    if (number < 0) throw FileError(errno, path);
  }
  File(const File&) = delete;
  ~File() { ::close(number); }
  const int number;
};

// A pipe or a device would never end.
File open_for_reading(const fs::path& path) { return {path, O_RDONLY | O_NONBLOCK}; }

// Asks the open descriptor and not the path, so the answer is about the very file that is read
// next, even if the name is given to another meanwhile.
std::uint64_t regular_size(const File& file, const fs::path& path) {
  struct stat info{};
  if (::fstat(file.number, &info) != 0) throw FileError(errno, path);
  if (!S_ISREG(info.st_mode)) throw FileError(S_ISDIR(info.st_mode) ? EISDIR : EINVAL, path);
  return static_cast<std::uint64_t>(info.st_size);
}

// Fills as much of `buffer` as the file still gives.
std::size_t read_some(const File& file, const fs::path& path, char* buffer, std::size_t size) {
  for (;;) {
    const ssize_t count = ::read(file.number, buffer, size);
    if (count >= 0) return static_cast<std::size_t>(count);
    // A signal may interrupt a read before it has any bytes; that is tried again.
    if (errno != EINTR) throw FileError(errno, path);
  }
}

void flush(int file, const fs::path& path) {
  if (::fsync(file) != 0 && errno != EINVAL) throw FileError(errno, path);  // EINVAL: cannot be flushed there
}

// A bare file name such as "a.txt" has an empty parent path, which stands for the current folder.
void flush_folder(const fs::path& folder) {
  flush(File(folder.empty() ? "." : folder, O_RDONLY | O_DIRECTORY).number, folder);
}

// Hands each piece to `take` right after hashing it, so a copy and its digest come from the same
// single read of the source. The size counts the bytes that were read, not what the file system
// reported.
template <class Take>
FileDigest pass_through(const fs::path& path, const Stop& stop, const Take& take) {
  const File file = open_for_reading(path);
  // Called for its check alone; the size is not needed here.
  regular_size(file, path);
  Blake3 hash;
  FileDigest result;
  std::string buffer(piece, '\0');
  while (const std::size_t count = read_some(file, path, buffer.data(), buffer.size())) {
    check(stop);
    const std::string_view bytes(buffer.data(), count);
    hash.add(bytes);
    take(bytes);
    result.size += count;
  }
  result.hash = BlobHash(hash.digest());
  return result;
}

}  // namespace

FileError::FileError(int code, const fs::path& path)
    : Failure({ErrorCategory::internal, system_text(code), {}, cause_of(code)},
              std::string(system_text(code)) + ": " + path.string()),
      code(code) {}

// An existing pipe or device is opened directly and `temporary_` stays empty, which tells the
// other methods that there is nothing to rename or remove.
NewFile::NewFile(fs::path path) : path_(std::move(path)) {
  struct stat there{};
  if (::stat(path_.c_str(), &there) == 0 && !S_ISREG(there.st_mode) && !S_ISDIR(there.st_mode)) {
    file_ = ::open(path_.c_str(), O_WRONLY | O_NOCTTY | O_CLOEXEC);
    if (file_ < 0) throw FileError(errno, path_);
    return;
  }
  const std::string random = random_bytes(8);
  // In the target's own folder, because a rename can't cross file systems.
  temporary_ = path_.parent_path() /
               (std::string(prefix) + hex({reinterpret_cast<const std::uint8_t*>(random.data()), random.size()}));
  // O_EXCL fails if the name is taken, so another writer's temporary file is never opened.
  file_ = ::open(temporary_.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600);
  if (file_ < 0) throw FileError(errno, path_);
}

// After a successful commit both conditions are false and nothing happens here.
NewFile::~NewFile() {
  if (file_ >= 0) ::close(file_);
  if (!temporary_.empty()) ::unlink(temporary_.c_str());
}

// The system may take fewer bytes than offered, so the rest is offered again until none is left.
void NewFile::write(std::string_view bytes) {
  while (!bytes.empty()) {
    const ssize_t count = ::write(file_, bytes.data(), bytes.size());
    if (count < 0 && errno == EINTR) continue;
    if (count < 0) throw FileError(errno, path_);
    bytes.remove_prefix(static_cast<std::size_t>(count));
  }
}

void NewFile::commit() { commit_as(path_); }

void NewFile::commit_as(const fs::path& path) {
  // The content must be on disk before the rename, or a crash could leave the new name with an
  // incomplete file.
  flush(file_, path);
  // The number is given up before the result is known: closing it again in the destructor could
  // hit a file that another thread has opened since.
  if (::close(std::exchange(file_, -1)) != 0) throw FileError(errno, path);
  if (temporary_.empty()) return;
  if (::rename(temporary_.c_str(), path.c_str()) != 0) throw FileError(errno, path);
  // From here the file belongs to its final name. Should the flush of the folder throw, the
  // destructor has nothing to remove.
  temporary_.clear();
  flush_folder(path.parent_path());
}

void write_file(const fs::path& path, std::string_view bytes) {
  NewFile file(path);
  file.write(bytes);
  file.commit();
}

std::string read_file(const fs::path& path, std::uint64_t limit) {
  const File file = open_for_reading(path);
  const std::uint64_t size = regular_size(file, path);
  if (size > limit) throw FileError(EFBIG, path);
  // One byte more than expected shows the end. The kernel's own files have no true size, and others may still grow.
  std::string bytes(size + 1, '\0');
  std::size_t end = 0;
  while (const std::size_t count = read_some(file, path, bytes.data() + end, bytes.size() - end)) {
    end += count;
    if (end > limit) throw FileError(EFBIG, path);
    // A file of 10 bytes gets a buffer of 11: the first read gives 10, the second 0, and the loop
    // ends. One that claims size 0 but has content fills its single byte and then grows by a piece
    // at a time.
    if (end == bytes.size()) bytes.resize(bytes.size() + piece);
  }
  bytes.resize(end);
  return bytes;
}

// Once `most` bytes are there, the next read asks for 0 and gets 0, which ends the loop. A shorter
// file gives what it has.
std::string read_start(const fs::path& path, std::size_t most) {
  const File file = open_for_reading(path);
  regular_size(file, path);
  std::string bytes(most, '\0');
  std::size_t end = 0;
  while (const std::size_t count = read_some(file, path, bytes.data() + end, most - end)) end += count;
  bytes.resize(end);
  return bytes;
}

std::optional<std::string> read_file_if_there(const fs::path& path, std::uint64_t limit) try {
  return read_file(path, limit);
} catch (const FileError& error) {
  if (error.code == ENOENT) return {};
  throw;
}

FileDigest hash_file(const fs::path& path, const Stop& stop) {
  return pass_through(path, stop, [](std::string_view) {});
}

FileDigest copy_file(const fs::path& from, NewFile& to, const Stop& stop) {
  return pass_through(from, stop, [&](std::string_view bytes) { to.write(bytes); });
}

// Missing parents are made first, by recursion, and become private too; parents that exist keep
// their mode.
void make_private_folder(const fs::path& path) {
  std::error_code unknown;
  const fs::path parent = path.parent_path();
  if (!parent.empty() && !fs::exists(parent, unknown)) make_private_folder(parent);
  if (::mkdir(path.c_str(), 0700) != 0 && errno != EEXIST) throw FileError(errno, path);
  // Fails if the existing thing is not a folder, which EEXIST above lets through.
  const File folder(path, O_RDONLY | O_DIRECTORY);
  if (::fchmod(folder.number, 0700) != 0) throw FileError(errno, path);
}

fs::path set_aside(const fs::path& path) {
  for (int number = 1;; ++number) {
    fs::path free = path;
    free += number == 1 ? ".damaged" : ".damaged-" + std::to_string(number);
    // Looks at the name itself without following it, so a link to nowhere also counts as taken and
    // isn't replaced by the rename.
    if (fs::exists(fs::symlink_status(free))) continue;
    if (::rename(path.c_str(), free.c_str()) != 0) throw FileError(errno, path);
    flush_folder(path.parent_path());
    return free;
  }
}

}  // namespace core
