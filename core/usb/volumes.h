#pragma once
#include <compare>
#include <cstdint>
#include <filesystem>
#include <optional>
#include <string>
#include <string_view>

#include "core/base/error.h"

namespace usb {

enum class FsKind { fat, exfat, apfs, hfs, ext4, other };
FsKind fs_kind(std::string_view name);  // "vfat"

// A file system on a USB disk: a partition, or a whole disk that has none.
struct VolumeInfo {
  std::string node;     // the kernel's name: "sdb1"
  std::string name;     // its label; may be empty
  std::string usb_key;  // of the device that it sits on
  std::optional<std::filesystem::path> mount_path;
  std::optional<std::string> uuid;
  std::optional<std::string> vendor, model;  // as SCSI has them, trimmed
  std::optional<std::uint32_t> unit;         // the LUN
  bool writable = true, removable = true;
  FsKind fs = FsKind::other;
  bool operator==(const VolumeInfo&) const = default;
};

// Whole disks before partitions before any other name, each in the order in which the kernel has found them.
struct NodeSortKey {
  enum class Group { disk, partition, other } group = Group::other;
  std::uint32_t disk = 0, partition = 0;
  std::string text;  // of other names
  auto operator<=>(const NodeSortKey&) const = default;
};
NodeSortKey node_sort_key(std::string_view node);
std::optional<std::uint32_t> disk_number(std::string_view node);  // "sda1": 0, "sdaa": 26

class EjectError : public core::Failure {
 public:
  enum class Kind { in_use, no_such_disk, failed };
  explicit EjectError(Kind kind, std::string_view detail = {});
  Kind kind;
};

}  // namespace usb
