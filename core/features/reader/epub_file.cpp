/*
 * Maps an EPUB into memory and reads its archive and publication from there. The members are made
 * in the order of their declaration and destroyed in reverse, so the bytes are there before the
 * archive and outlast it.
 */
#include "core/features/reader/epub_file.h"

#include <fcntl.h>
#include <sys/mman.h>
#include <unistd.h>

#include <cerrno>

#include "core/base/files.h"
#include "core/convert/open_check.h"
#include "core/features/reader/support.h"

namespace features {
namespace {

core::Failure unopenable(const core::Failure& why) {
  return {core::ErrorCategory::invalid_input, "This book can't be opened: " + why.error().message};
}

}  // namespace

EpubFile::Mapping::Mapping(const std::filesystem::path& path) {
  const int file = ::open(path.c_str(), O_RDONLY | O_CLOEXEC);
  const off_t size = file < 0 ? -1 : ::lseek(file, 0, SEEK_END);
  // An empty file can't be mapped and one that is too large shouldn't be; both are left to
  // `input_file.check` below.
  const bool fits = size > 0 && static_cast<std::uint64_t>(size) <= formats::input_file.most;
  void* const start = fits ? ::mmap(nullptr, size, PROT_READ, MAP_PRIVATE, file, 0) : nullptr;
  // Kept before `close`, which may change it. The mapping outlasts the descriptor.
  const int error = errno;
  if (file >= 0) ::close(file);
  if (size < 0 || start == MAP_FAILED) throw core::FileError(error, path);
  formats::input_file.check(size);
  if (start) bytes = {static_cast<const char*>(start), static_cast<std::size_t>(size)};
}

EpubFile::Mapping::~Mapping() {
  if (!bytes.empty()) ::munmap(const_cast<char*>(bytes.data()), bytes.size());
}

// The `try` encloses the members' construction, where these errors arise. A `FileError` of the
// mapping isn't caught by either clause.
EpubFile::EpubFile(const std::filesystem::path& path) try
    : file_(path), archive_(file_.bytes), publication_(convert::open_check(archive_)) {
} catch (const formats::FormatError& error) { throw unopenable(error); } catch (const convert::ConvertError& error) {
  if (error.kind == convert::ConvertError::Kind::is_protected) refuse({.verdict = model::ReaderSupport::protected_});
  throw unopenable(error);
}

}  // namespace features
