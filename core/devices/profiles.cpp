/*
 * Reads the table of known readers from two JSON texts and finds the profile that suits a plugged
 * device. The constructor joins each profile with its group of USB ids, so detection has to look
 * at the profiles alone. detect grades every profile by how closely ids, release and strings agree
 * and keeps the best grade: one clear winner is returned as a profile, anything less as a list of
 * candidates. DetectionPolicy names a device by a key and looks it up in its deny list.
 */
#include "core/devices/profiles.h"

#include <algorithm>

#include "core/json/codec.h"

namespace devices {

JSON_ENUM(CardSwap, "none", "always", "hanlin", "binatone", "windows_only", "user_option_default_on",
          "user_option_default_off")
JSON_ENUM(ScanScope, "root", "upload")
JSON_ENUM(Subdirs, "yes", "no", "scan_only")
JSON_ENUM(MatchTransport, "msc", "mtp")
JSON_RECORD(StorageLayout, F(upload), F(scan), F(subdirs))
JSON_RECORD(ProfileMatch, F(vids), F(pids), F(bcds), F(transport))
JSON_TUPLE(UsbStrings, F(manufacturer), F(product))
JSON_RECORD(ProfileConstraints, F(usb_manufacturer), F(usb_product, dflt), F(not_strings), F(scsi_vendor, dflt),
            F(scsi_product, dflt))
JSON_RECORD(DeviceProfile, F(id), F(display_name), F(kind), F(vendor), F(matchers, dflt), F(constraints, dflt),
            F(formats), F(main), F(card), F(swap), F(path_budget), F(sidecars), F(fingerprints), F(main_marker),
            F(confirm, dflt))

struct ProfilesFile {
  std::uint32_t version = 0;
  std::vector<DeviceProfile> profiles;
};
JSON_RECORD(ProfilesFile, F(version), F(profiles))

struct FingerprintGroup {
  std::string id;
  std::vector<ProfileMatch> matchers;
};
JSON_RECORD(FingerprintGroup, F(id), F(matchers))

struct FingerprintsFile {
  std::uint32_t version = 0;
  std::vector<FingerprintGroup> profiles;
};
JSON_RECORD(FingerprintsFile, F(version), F(profiles))

namespace {

// A faulty table is reported as an internal error, since nothing the user entered is at fault.
[[noreturn]] void fail(const std::string& why) {
  throw core::Failure(core::ErrorCategory::internal, "device profiles: " + why);
}

template <class File>
File decoded(std::string_view text) {
  File file;
  if (json::Error error; !json::decode(text, file, error)) fail(error.message);
  return file;
}

// The value may be an optional: an empty one equals no text in the list, so a device that lacks a
// string fails a constraint on it.
bool has(const auto& list, const auto& value) { return std::ranges::find(list, value) != list.end(); }

// Devices fill their strings up to a fixed length.
std::optional<std::string> unpadded(std::optional<std::string> text) {
  // If the text is nothing but padding, the search gives npos, which plus one is 0, and the whole
  // text is erased. The length 2 makes the zero byte part of the set. Spaces within the text stay.
  if (text) text->erase(text->find_last_not_of(std::string_view(" \0", 2)) + 1);
  return text;
}

// How well a profile fits, the best last. A disk that is known by its vendor alone is only guessed at: opening writes
// to it, and some of these vendors also make ordinary disks.
enum class Fit { none, guess, guess_with_strings, ids, release, strings };

Fit fit_of(const ProfileMatch& match, const usb::UsbDeviceInfo& device, const usb::DeviceClassification& offers) {
  // A match bound to one transport does not count for the other. A device that offers both is
  // treated as a disk where the match allows it.
  const bool as_disk = offers.has_mass_storage && match.transport != MatchTransport::mtp;
  const bool over_mtp = offers.mtp_interface && match.transport != MatchTransport::msc;
  if (!(as_disk || over_mtp) || !has(match.vids, device.vendor_id)) return Fit::none;
  if (match.pids && !has(*match.pids, device.product_id)) return Fit::none;
  const bool is_other_release = match.bcds && !has(*match.bcds, device.release);  // as a new firmware may tell
  // Knowing just the vendor is too little for a disk but enough for MTP, where it still gives ids.
  // A release outside the list lowers the grade to a guess and does not rule the profile out.
  if (is_other_release || (!match.pids && as_disk)) return Fit::guess;
  return match.bcds ? Fit::release : Fit::ids;
}

bool passes(const ProfileConstraints& wanted, const usb::UsbDeviceInfo& device,
            std::span<const usb::VolumeInfo> volumes) {
  const auto manufacturer = unpadded(device.manufacturer), product = unpadded(device.product);
  const auto some_volume = [&](const std::vector<std::string>& texts, auto member) {
    // An empty list asks for nothing. Otherwise at least one volume must carry one of the texts,
    // so a device without volumes fails. Vendor and model may be found on different volumes.
    return texts.empty() ||
           std::ranges::any_of(volumes, [&](const auto& v) { return has(texts, unpadded(v.*member)); });
  };
  if (wanted.usb_manufacturer && manufacturer != wanted.usb_manufacturer) return false;
  if (!wanted.usb_product.empty() && !has(wanted.usb_product, product)) return false;
  // Excludes the device when both strings agree; one of them alone is not enough.
  if (const auto& other = wanted.not_strings; other && manufacturer == other->manufacturer && product == other->product)
    return false;
  return some_volume(wanted.scsi_vendor, &usb::VolumeInfo::vendor) &&
         some_volume(wanted.scsi_product, &usb::VolumeInfo::model);
}

Fit fit_of(const DeviceProfile& profile, const usb::UsbDeviceInfo& device, const usb::DeviceClassification& offers,
           std::span<const usb::VolumeInfo> volumes) {
  Fit best = Fit::none;
  for (const ProfileMatch& match : profile.matchers) best = std::max(best, fit_of(match, device, offers));
  if (best == Fit::none || profile.constraints == ProfileConstraints{}) return best;
  // Failed constraints rule the profile out, however well its ids fit. Passed ones lift it above
  // any profile without constraints that matches equally well, but a guess remains below ids.
  if (!passes(profile.constraints, device, volumes)) return Fit::none;
  return best == Fit::guess ? Fit::guess_with_strings : Fit::strings;
}

}  // namespace

ProfileTable::ProfileTable(std::string_view profiles_json, std::string_view fingerprints_json)
    : profiles_(decoded<ProfilesFile>(profiles_json).profiles) {
  std::map<std::string, std::vector<ProfileMatch>> groups;
  // If an id occurs twice, the later group replaces the earlier one.
  for (FingerprintGroup& group : decoded<FingerprintsFile>(fingerprints_json).profiles)
    groups[group.id] = std::move(group.matchers);
  for (DeviceProfile& profile : profiles_) {
    // Copied and not moved, because several profiles can name the same group. An unknown group
    // comes out empty, which the next line reports unless the profile has matchers of its own.
    std::ranges::copy(groups[profile.fingerprints.value_or(profile.id)], std::back_inserter(profile.matchers));
    if (profile.matchers.empty()) fail(profile.id + " has no matchers");
  }
}

const DeviceProfile* ProfileTable::find(std::string_view id) const {
  const auto found = std::ranges::find(profiles_, id, &DeviceProfile::id);
  // The pointer leads into the table, so it must not outlive it.
  return found == profiles_.end() ? nullptr : &*found;
}

Detection ProfileTable::detect(const usb::UsbDeviceInfo& device, std::span<const usb::VolumeInfo> volumes) const {
  // These devices are turned away before any profile is looked at, so no table entry can bring
  // them back.
  if (device.class_code == usb::hub_class) return IgnoreReason::usb_hub;
  if (device.vendor_id == 0x05AC) return IgnoreReason::apple_device;
  if (device.vendor_id == 0xFFFF && device.product_id == 0xFFFF) return IgnoreReason::unset_ids;
  if (device.vendor_id == 0x045E && device.product_id == 0x00E1) return IgnoreReason::excluded_device;  // a mouse
  const usb::DeviceClassification offers = usb::classify_device(device);
  if (!offers.has_mass_storage && !offers.mtp_interface && offers.candidates.empty())
    return IgnoreReason::no_reader_interface;

  // Starting at guess keeps profiles that do not fit at all out of the list.
  Fit best = Fit::guess;
  Candidates candidates;
  for (const DeviceProfile& profile : profiles_) {
    const Fit fit = fit_of(profile, device, offers, volumes);
    // A better fit empties the list and an equal one joins it: the grades guess, ids, ids, guess
    // leave the second and third profile.
    if (fit > best) best = fit, candidates.clear();
    if (fit == best) candidates.push_back(&profile);
  }
  // A guess, a tie or a profile that wants confirmation goes back as a list to choose from. The
  // list is empty when nothing fits.
  if (candidates.size() == 1 && best >= Fit::ids && !candidates[0]->confirm) return candidates[0];
  // Sorted by id so that the choice looks the same whatever the order of the table.
  std::ranges::stable_sort(candidates, {}, &DeviceProfile::id);
  return candidates;
}

bool ProfileTable::names(const usb::UsbDeviceInfo& device) const {
  for (const DeviceProfile& profile : profiles_)
    for (const ProfileMatch& match : profile.matchers)
      if (has(match.vids, device.vendor_id) && match.pids && has(*match.pids, device.product_id)) return true;
  return false;
}

std::string DetectionPolicy::key(const usb::UsbDeviceInfo& device) {
  const std::string serial = unpadded(device.serial).value_or("");
  // Without a serial number the key is made from the USB ids, so denying such a device also denies
  // others with the same ids.
  return serial.empty() ? usb::ids_text(device) : serial;
}

bool DetectionPolicy::denied(const usb::UsbDeviceInfo& device) const { return has(deny, key(device)); }

}  // namespace devices
