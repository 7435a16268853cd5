#pragma once
#include <optional>
#include <string>

#include "app/ui/devices/model.h"

// What the window says of e-readers.
namespace app {

std::string kindName(model::DeviceKind);  // "Kindle (USB drive)"
const char* symbolOf(const model::ConnectedDevice&);
const char* symbolOf(model::DevicePresenceState);
std::string statusText(const model::ConnectedDevice&);  // "Opening…"
std::string busyText(const model::ConnectedDevice&);    // why a second operation is refused
std::optional<std::string> modeBanner(const model::ConnectedDevice&);
std::optional<std::string> queueBanner(const model::ConnectedDevice&);

std::string activityText(const DevicesModel::Activity&);
std::optional<double> partDone(const DevicesModel::Activity&);  // where its total is known

}  // namespace app
