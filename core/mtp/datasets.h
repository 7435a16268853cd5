#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "core/mtp/codes.h"

// What a device tells of itself, its storages and its objects, as far as we use it. `parse` throws MtpError.
namespace mtp {

struct DeviceInfo {
  std::string vendor_extension_desc;
  std::vector<std::uint16_t> operations, device_properties, playback_formats;
  std::string manufacturer, model, device_version, serial_number;

  static DeviceInfo parse(std::string_view bytes);
  bool supports(Operation operation) const;
  bool is_android() const { return vendor_extension_desc.contains("android.com"); }
};

struct StorageInfo {
  std::uint16_t storage_type = 0, filesystem_type = 0, access_capability = 0;
  std::uint64_t max_capacity = 0, free_space_bytes = 0;
  std::uint32_t free_space_objects = not_given;
  std::string description, volume_identifier;

  static StorageInfo parse(std::string_view bytes);
};

struct ObjectInfo {
  StorageId storage_id = 0;
  std::uint16_t format = 0;
  std::uint32_t compressed_size = 0;  // `not_given` from 4 GiB on
  Handle parent = root;
  std::string filename, modification_date;

  static ObjectInfo parse(std::string_view bytes);
  std::string encode() const;
  bool operator==(const ObjectInfo&) const = default;
};

struct PropElement {
  Handle handle = 0;
  std::uint16_t property = 0;
  std::variant<std::monostate, std::uint64_t, std::string> value;  // nothing for arrays and what 64 bits do not hold
};
std::optional<std::vector<PropElement>> parse_prop_list(std::string_view bytes);  // nothing unless all can be read

std::uint16_t format_code_for(std::string_view name, std::span<const std::uint16_t> playback_formats);

}  // namespace mtp
