#pragma once
#include <map>
#include <optional>
#include <string>

#include "core/devices/volume/files.h"
#include "core/model/devices/book.h"

namespace kindle {

// How far the books of one Kindle were read, from their sidecar folders. No file is read again while it is unchanged.
class SidecarCache {
 public:
  model::RawProgress progress(devices::ReaderFiles& storage, const model::DeviceBook& book, const core::Stop& stop);

  struct SidecarFile {
    std::string path;
    devices::FileStat facts;
    bool operator==(const SidecarFile&) const = default;
  };

 private:
  struct Cached {
    model::RawProgress progress;
    SidecarFile reader;
    std::optional<SidecarFile> metrics;
    std::optional<std::uint64_t> book_size;  // nothing while its head is still to be read
  };
  std::map<std::string, Cached> by_key_;
};

}  // namespace kindle
