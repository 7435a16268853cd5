#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>
#include <variant>
#include <vector>

#include "core/json/record.h"
#include "core/model/devices/device.h"
#include "core/usb/devices.h"
#include "core/usb/volumes.h"

// Which families of readers there are, and how a plugged device is told to be one. The table itself is in
// profile_table.cpp.
namespace devices {

enum class CardSwap { none, always, hanlin, binatone, windows_only, user_option_default_on, user_option_default_off };
JSON_DECLARE(CardSwap);
enum class ScanScope { root, upload };
JSON_DECLARE(ScanScope);
enum class Subdirs { yes, no, scan_only };
JSON_DECLARE(Subdirs);
enum class MatchTransport { msc, mtp };
JSON_DECLARE(MatchTransport);

struct StorageLayout {
  std::vector<std::string> upload;  // folders for new books; none: the root
  ScanScope scan{};
  Subdirs subdirs{};
};
JSON_DECLARE(StorageLayout);

// What is absent puts no condition.
struct ProfileMatch {
  std::vector<std::uint16_t> vids;
  std::optional<std::vector<std::uint16_t>> pids, bcds;
  std::optional<MatchTransport> transport;
};
JSON_DECLARE(ProfileMatch);

struct UsbStrings {
  std::string manufacturer, product;
};
JSON_DECLARE(UsbStrings);

// Tells readers apart that share their USB ids.
struct ProfileConstraints {
  std::optional<std::string> usb_manufacturer;
  std::vector<std::string> usb_product;
  std::optional<UsbStrings> not_strings;
  std::vector<std::string> scsi_vendor, scsi_product;
};
JSON_DECLARE(ProfileConstraints);

struct DeviceProfile {
  std::string id, display_name;
  model::DeviceKind kind{};
  model::Vendor vendor{};
  std::vector<ProfileMatch> matchers;  // its own, and those of its group of fingerprints
  ProfileConstraints constraints;
  std::vector<std::string> formats;  // endings of files: "epub", "prc"; none: the driver's choice
  StorageLayout main;
  std::optional<StorageLayout> card;
  CardSwap swap{};
  std::uint16_t path_budget = 0;
  std::vector<std::string> sidecars;
  std::optional<std::string> fingerprints;  // the group, where it is not named as the profile
  std::optional<std::string> main_marker;   // a path that only the main storage has
  bool confirm = false;                     // never a sure match
};
JSON_DECLARE(DeviceProfile);

enum class IgnoreReason {
  usb_hub,
  apple_device,
  unset_ids,
  excluded_device,
  on_deny_list,
  already_ejected,
  no_reader_interface
};

// What the user must choose from; empty when no profile fits.
using Candidates = std::vector<const DeviceProfile*>;
using Detection = std::variant<const DeviceProfile*, Candidates, IgnoreReason>;  // the first is a sure match

// Profiles live as long as their table, the built-in ones to the program's end.
class ProfileTable {
 public:
  ProfileTable(std::string_view profiles_json, std::string_view fingerprints_json);  // throws Failure
  ProfileTable(const ProfileTable&) = delete;
  static const ProfileTable& builtin();

  std::span<const DeviceProfile> profiles() const { return profiles_; }
  const DeviceProfile* find(std::string_view id) const;

  Detection detect(const usb::UsbDeviceInfo& device, std::span<const usb::VolumeInfo> volumes) const;
  // Whether its vendor and product id both stand in a profile. The disks of other devices are not ours to mount.
  bool names(const usb::UsbDeviceInfo& device) const;

 private:
  std::vector<DeviceProfile> profiles_;
};

// The devices that the user has asked to ignore.
struct DetectionPolicy {
  std::vector<std::string> deny;

  static std::string key(const usb::UsbDeviceInfo& device);
  bool denied(const usb::UsbDeviceInfo& device) const;
};

}  // namespace devices
