#pragma once
#include <filesystem>
#include <map>
#include <string>
#include <string_view>

namespace usb {

struct Mount {
  std::filesystem::path path;
  std::string type;  // "vfat"
  bool is_read_only = false;
  bool operator==(const Mount&) const = default;
};

// From the text of /proc/self/mountinfo, by device number ("8:17"): the first place where all of a file system shows.
std::map<std::string, Mount> read_mounts(std::string_view mountinfo);

// The kernel writes odd bytes as "\040", udev as "\x20".
std::string unescaped(std::string_view text);

}  // namespace usb
