/*
 * Keeps listings in an ordinary map in memory, under device and path together, so that they go
 * when the object does. It has no lock of its own: calls from several threads must not overlap.
 */
#pragma once
#include <map>

#include "core/devices/device.h"

namespace support {

class MemoryListingCache final : public devices::ListingCache {
 public:
  std::optional<std::string> get(const std::string& device, const std::string& path) override {
    const auto entry = entries.find({device, path});
    return entry == entries.end() ? std::nullopt : std::optional(entry->second);
  }
  void put(const std::string& device, const std::string& path, const std::string& meta) override {
    // A second put under the same pair replaces the first.
    entries[{device, path}] = meta;
  }
  void remove(const std::string& device, const std::string& path) override { entries.erase({device, path}); }

  std::map<std::pair<std::string, std::string>, std::string> entries;
};

}  // namespace support
