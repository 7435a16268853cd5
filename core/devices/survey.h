#pragma once
#include <set>
#include <string>
#include <utility>
#include <vector>

#include "core/devices/tracker.h"

namespace devices {

// A back end says only that something has changed. This compares its lists with those of the last time.
class Survey {
 public:
  struct Changes {
    std::vector<Input> inputs;  // for the tracker, what has gone first
    // Some desktops mount nothing by themselves. Each volume once a plugging, and only of known readers.
    std::vector<usb::VolumeInfo> to_mount;
  };

  explicit Survey(const ProfileTable& profiles) : profiles_(profiles) {}
  Changes compare(std::vector<usb::UsbDeviceInfo> devices, std::vector<usb::VolumeInfo> volumes,
                  const DetectionPolicy& policy);

 private:
  const ProfileTable& profiles_;
  std::vector<usb::UsbDeviceInfo> devices_;
  std::vector<usb::VolumeInfo> mounted_;
  std::set<std::pair<std::string, std::string>> seen_;  // USB key and node: mounted before, or asked to be
};

}  // namespace devices
