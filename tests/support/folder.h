#pragma once
#include <cstdlib>
#include <filesystem>
#include <stdexcept>
#include <string>

namespace support {

// An empty folder of a test's own, gone at its end with all that was put beside it.
class Folder {
 public:
  Folder() {
    std::string name = std::filesystem::temp_directory_path() / "quarrendel-test-XXXXXX";
    if (!::mkdtemp(name.data())) throw std::runtime_error("no temporary folder");
    around_ = name;
    path = around_ / "own";
    std::filesystem::create_directory(path);
  }
  Folder(const Folder&) = delete;
  ~Folder() {
    std::error_code ignored;
    std::filesystem::remove_all(around_, ignored);
  }
  std::filesystem::path operator/(const std::filesystem::path& name) const { return path / name; }

  std::filesystem::path path;

 private:
  std::filesystem::path around_;
};

}  // namespace support
