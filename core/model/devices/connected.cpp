/*
 * Turns a reader's state and capabilities into the reason, if there is one, why it takes no books,
 * and its kind into a family name for texts.
 */
#include "core/model/devices/connected.h"

namespace model {

std::optional<std::string> why_not_sending(const ConnectedDevice& device) {
  if (device.state != DeviceState::ready || !device.capabilities) return device.name + " isn't ready.";
  // Only reached with capabilities set, so the dereference holds.
  if (!device.capabilities->send_books) return device.name + " is read-only right now.";
  if (device.capabilities->mode.is_until_reconnect)
    return device.name + " is in limited mode. Reconnect it to send books.";
  return {};
}

std::string family(std::optional<DeviceKind> kind, std::string_view name) {
  if (kind == DeviceKind::kindle_msc || kind == DeviceKind::kindle_mtp) return "Kindle";
  return kind == DeviceKind::kobo ? "Kobo" : std::string(name);
}

}  // namespace model
