#pragma once
#include <string>
#include <vector>

#include "core/devices/volume/files.h"
#include "core/model/library/format.h"

namespace devices {

struct ScanParams {
  std::vector<std::string> roots;  // none: the whole storage
  std::vector<model::BookFormat> formats;
  std::vector<std::string> skip_suffixes;  // of folders that are not entered
  bool descend = true;
};

struct ScannedFile {
  std::string path;
  model::BookFormat format;
  FileStat stat;
};

// A folder that is there, as the reader spells it.
std::optional<std::string> find_folder(ReaderFiles& files, std::string_view folder, const core::Stop& stop);

// The book files of a storage, by folder and then by name. What cannot be looked at is left out.
std::vector<ScannedFile> scan(ReaderFiles& files, const ScanParams& params, const core::Stop& stop);

}  // namespace devices
