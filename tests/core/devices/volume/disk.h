/*
 * Gives the device tests a folder that plays the part of a volume. Tests lay files into it and
 * look at them directly, so what the engine claims is checked against the disk itself.
 * device_error() runs an operation and returns the text of its DeviceError.
 */
#pragma once
#include <filesystem>
#include <fstream>
#include <map>
#include <string>

#include "core/base/files.h"
#include "core/devices/error.h"
#include "tests/core/formats/error_of.h"
#include "tests/support/folder.h"

// A folder that stands for a volume, seen past the code under test.
struct Disk : support::Folder {
  using Files = std::map<std::string, std::string>;

  // Creates missing folders and overwrites a file that is there, so it also serves to change one
  // behind the engine's back.
  void lay(const std::string& name, std::string_view bytes = "x") const {
    std::filesystem::create_directories((path / name).parent_path());
    std::ofstream(path / name, std::ios::binary) << bytes;
  }
  std::string bytes(const std::string& name) const { return core::read_file(path / name, 1 << 30); }
  bool has(const std::string& name) const { return std::filesystem::exists(path / name); }

  Files files() const {  // but for our own two
    Files all;
    for (const auto& entry : std::filesystem::recursive_directory_iterator(path)) {
      const std::string name = entry.path().lexically_relative(path);
      if (entry.is_regular_file() && name != ".morvenhale/books.json" && name != ".morvenhale/storage.json")
        all[name] = bytes(name);
    }
    return all;
  }
};

template <class F>
std::string device_error(F operation) {
  return error_of<devices::DeviceError>(operation);
}
