#include "core/model/devices/connected.h"

namespace model {

std::string family(std::optional<DeviceKind> kind, std::string_view name) {
  if (kind == DeviceKind::kindle_msc || kind == DeviceKind::kindle_mtp) return "Kindle";
  return kind == DeviceKind::kobo ? "Kobo" : std::string(name);
}

}  // namespace model
