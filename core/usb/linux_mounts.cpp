/*
 * Turns the kernel's mount table into a map from device number to mount, line by line, with paths
 * unescaped by the function that also serves udev's notation.
 */
#include "core/usb/linux_mounts.h"

#include <algorithm>
#include <cstdint>
#include <sstream>
#include <vector>

#include "core/base/ascii.h"

namespace usb {

std::map<std::string, Mount> read_mounts(std::string_view mountinfo) {
  std::map<std::string, Mount> mounts;
  std::istringstream lines{std::string(mountinfo)};
  for (std::string line; std::getline(lines, line);) {
    // 36 35 8:17 / /media/KOBO rw,nosuid shared:1 - vfat /dev/sdb1 rw,fmask=0022
    std::vector<std::string> fields;
    std::istringstream words(line);
    for (std::string word; std::getline(words, word, ' ');) fields.push_back(word);
    const auto dash = std::ranges::find(fields, "-");
    // The number of fields before the dash varies, so type and options are counted from the dash;
    // a line without one fails the second test.
    if (dash - fields.begin() < 6 || fields.end() - dash < 4 || fields[3] != "/") continue;
    const auto says_read_only = [](const std::string& options) {
      return options == "ro" || options.starts_with("ro,");
    };
    // try_emplace keeps the earlier entry of a device. Either the mount's options or the file
    // system's can say read-only.
    mounts.try_emplace(fields[2], unescaped(fields[4]), dash[1], says_read_only(fields[5]) || says_read_only(dash[3]));
  }
  return mounts;
}

std::string unescaped(std::string_view text) {
  std::string plain;
  while (!text.empty()) {
    std::optional<std::uint8_t> byte;
    // "\040" is octal, 4 * 8 = 32, a space. A backslash that begins no number is copied as it is.
    if (text[0] == '\\' && text.size() >= 4)
      byte = text[1] == 'x' ? core::read_number<std::uint8_t>(text.substr(2, 2), 16)
                            : core::read_number<std::uint8_t>(text.substr(1, 3), 8);
    plain += byte ? static_cast<char>(*byte) : text[0];
    text.remove_prefix(byte ? 4 : 1);
  }
  return plain;
}

}  // namespace usb
