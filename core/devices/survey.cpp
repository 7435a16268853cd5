/*
 * Turns two full lists, of USB devices and of volumes, into the events that lead from the previous
 * lists to these. Volumes without a mount path serve only to pick those to be mounted; the events
 * speak of mounted ones alone. What left is told before what arrived, and devices before their
 * volumes. The new lists are then kept for the next comparison.
 */
#include "core/devices/survey.h"

#include <algorithm>

namespace devices {
namespace {

const usb::UsbDeviceInfo* find(const std::vector<usb::UsbDeviceInfo>& devices, const std::string& key) {
  const auto found = std::ranges::find(devices, key, &usb::UsbDeviceInfo::key);
  return found == devices.end() ? nullptr : &*found;
}

// An opened reader holds on to the folder, so a volume that is mounted elsewhere is another.
bool has(const std::vector<usb::VolumeInfo>& volumes, const usb::VolumeInfo& one) {
  return std::ranges::any_of(volumes, [&](const usb::VolumeInfo& other) {
    return other.node == one.node && other.usb_key == one.usb_key && other.mount_path == one.mount_path;
  });
}

}  // namespace

Survey::Changes Survey::compare(std::vector<usb::UsbDeviceInfo> devices, std::vector<usb::VolumeInfo> volumes,
                                const DetectionPolicy& policy) {
  Changes changes;
  // Forgetting an unplugged device lets its volumes be mounted again at the next plugging.
  std::erase_if(seen_, [&](const auto& volume) { return !find(devices, volume.first); });
  // The lists are not of one moment: a volume counts once its device does.
  std::erase_if(volumes, [&](const usb::VolumeInfo& volume) { return !find(devices, volume.usb_key); });
  for (const usb::VolumeInfo& volume : volumes) {
    const usb::UsbDeviceInfo& device = *find(devices, volume.usb_key);
    // Noted even if it is mounted already or not wanted, so a volume that the user unmounts later
    // is not mounted again behind their back.
    const bool is_new = seen_.emplace(volume.usb_key, volume.node).second;
    if (is_new && !volume.mount_path && profiles_.names(device) && !policy.denied(device))
      changes.to_mount.push_back(volume);
  }
  std::erase_if(volumes, [](const usb::VolumeInfo& volume) { return !volume.mount_path; });

  for (const usb::UsbDeviceInfo& device : devices_)
    if (!find(devices, device.key)) changes.inputs.push_back(input::UsbLeft{device.key});
  // A volume mounted at another path is in neither list as the same one, so it gives VolumeGone
  // here and VolumeAppeared below.
  for (const usb::VolumeInfo& volume : mounted_)
    if (!has(volumes, volume)) changes.inputs.push_back(input::VolumeGone{volume.node});
  for (const usb::UsbDeviceInfo& device : devices)
    if (!find(devices_, device.key)) changes.inputs.push_back(input::UsbArrived{device});
  for (const usb::VolumeInfo& volume : volumes)
    if (!has(mounted_, volume)) changes.inputs.push_back(input::VolumeAppeared{volume});
  devices_ = std::move(devices);
  mounted_ = std::move(volumes);
  return changes;
}

}  // namespace devices
