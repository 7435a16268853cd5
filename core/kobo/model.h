#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

#include "core/model/devices/device.h"

// Which Kobo this is, and whether its database is one that we dare to change.
namespace kobo {

struct Firmware {
  std::uint32_t major = 0, minor = 0, build = 0;

  bool is_known() const { return *this != Firmware{}; }
  auto operator<=>(const Firmware&) const = default;
};

struct Version {
  Firmware firmware;
  std::optional<std::uint32_t> model_id;
};
Version parse_version(std::string_view text);  // of ".kobo/version"

struct Model {
  std::string_view name;
  std::uint32_t id = 0;  // 0: not in our table
  std::uint16_t product_id = 0;
  std::uint32_t width = 0, height = 0;  // of its screen, upright

  bool is_tolino() const { return id >= 600 && id <= 699; }
};
Model resolve(std::uint16_t product_id, std::optional<std::uint32_t> model_id);

model::DeviceMode gate(std::uint32_t db_version, Firmware firmware, bool is_intact);

}  // namespace kobo
