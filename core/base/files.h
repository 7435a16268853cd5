#pragma once
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/ids.h"
#include "core/base/stop.h"

namespace core {

// Its message is the system's text ("No such file or directory"); the log also gets the path.
class FileError : public Failure {
 public:
  FileError(int code, const std::filesystem::path& path);
  const int code;  // errno
};

// A file that appears whole under its name or not at all, whatever happens meanwhile. Readable by its owner only.
// Where a pipe or a device has the name, the bytes go into that as they come.
class NewFile {
 public:
  static constexpr std::string_view prefix = ".new-";  // of names that only a killed program leaves behind

  explicit NewFile(std::filesystem::path path);  // its folder must be there
  NewFile(const NewFile&) = delete;
  ~NewFile();  // without commit nothing is left

  void write(std::string_view bytes);
  void commit();  // on disk under its name when this returns; replaces an older file
  void commit_as(const std::filesystem::path& path);  // under another name in the same file system

 private:
  std::filesystem::path path_, temporary_;
  int file_ = -1;
};

void write_file(const std::filesystem::path& path, std::string_view bytes);     // as NewFile
std::string read_file(const std::filesystem::path& path, std::uint64_t limit);  // a larger file is an error
std::string read_start(const std::filesystem::path& path, std::size_t most);    // the first bytes of a larger one
std::optional<std::string> read_file_if_there(const std::filesystem::path& path, std::uint64_t limit);

struct FileDigest {
  BlobHash hash;
  std::uint64_t size = 0;
};
FileDigest hash_file(const std::filesystem::path& path, const Stop& stop);
FileDigest copy_file(const std::filesystem::path& from, NewFile& to, const Stop& stop);  // one pass; not committed

void make_private_folder(const std::filesystem::path& path);  // with missing parents; 0700, also when it was there

// Keeps a damaged file for later: "name.damaged", "name.damaged-2", ... Gives the free name that it found.
std::filesystem::path set_aside(const std::filesystem::path& path);

}  // namespace core
