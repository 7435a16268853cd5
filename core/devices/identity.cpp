/*
 * Decides which mounted volume of a reader is its main storage and which are cards, and makes the
 * name and id by which a reader is recognised. The order is settled in steps, and a later step can
 * override an earlier one: first a sort, then the marker, the single fixed volume or the profile's
 * swap rule, and last whether a volume is writable.
 */
#include "core/devices/identity.h"

#include <algorithm>
#include <tuple>

namespace devices {
namespace {

using Volumes = std::vector<usb::VolumeInfo>;

// The other volumes keep their order: with C put first, A B C becomes C A B.
void put_first(Volumes& volumes, Volumes::iterator volume) { std::rotate(volumes.begin(), volume, volume + 1); }

bool put_only_one_first(Volumes& volumes, const std::function<bool(const usb::VolumeInfo&)>& fits) {
  const auto found = std::ranges::find_if(volumes, fits);
  // Two fitting volumes decide as little as none does, so the order is then left alone for the
  // next rule.
  if (found == volumes.end() || std::any_of(found + 1, volumes.end(), fits)) return false;
  put_first(volumes, found);
  return true;
}

// The other rules are for other systems, or wait for a choice that nobody is offered.
bool swaps(CardSwap rule, const usb::VolumeInfo& first, const usb::VolumeInfo& second) {
  if (rule != CardSwap::hanlin) return rule == CardSwap::always || rule == CardSwap::user_option_default_on;
  // The disk with the lower number should come first: 2 before 1 is swapped, 1 before 2 is not. If
  // either number is unknown, the order stays.
  const auto a = usb::disk_number(first.node), b = usb::disk_number(second.node);
  return a && b && *b < *a;
}

}  // namespace

std::vector<OrderedStorage> order_storages(std::span<const usb::VolumeInfo> volumes, const DeviceProfile& profile,
                                           const std::function<bool(const usb::VolumeInfo&)>& has_marker) {
  Volumes mounted;
  std::ranges::copy_if(volumes, std::back_inserter(mounted), [](const auto& v) { return v.mount_path.has_value(); });
  // False sorts before true, so volumes with a unit number come first. Without the leading flag an
  // empty optional would sort ahead of every number.
  std::ranges::stable_sort(mounted, {}, [](const usb::VolumeInfo& volume) {
    return std::tuple(!volume.unit, volume.unit, usb::node_sort_key(volume.node));
  });
  if (mounted.size() > 1) {
    const bool is_decided = (profile.main_marker && put_only_one_first(mounted, has_marker)) ||
                            put_only_one_first(mounted, [](const auto& volume) { return !volume.removable; });
    if (!is_decided && swaps(profile.swap, mounted[0], mounted[1])) std::swap(mounted[0], mounted[1]);
  }
  // This comes last because it outranks the marker and the swap rule: a main storage that cannot
  // be written gives way to the first that can. If none can, the order stands.
  if (const auto writable = std::ranges::find_if(mounted, &usb::VolumeInfo::writable); writable != mounted.end())
    put_first(mounted, writable);

  std::vector<OrderedStorage> storages;
  for (const auto id : {model::StorageId::main, model::StorageId::card_a, model::StorageId::card_b})
    if (storages.size() < mounted.size()) storages.push_back({id, mounted[storages.size()]});
  return storages;
}

std::string stable_id(const core::Digest& id_key, std::string_view family, std::string_view reader) {
  // The zero byte keeps the two parts apart, so "ab" with "c" and "a" with "bc" give different
  // ids. Its length is passed because a plain literal would end at the zero.
  return core::hex(core::Blake3::keyed(id_key).add(family).add({"\0", 1}).add(reader).digest()).substr(0, 32);
}

std::string lasting_name(const usb::UsbDeviceInfo& device, const std::optional<std::string>& storage_id,
                         const usb::VolumeInfo& main) {
  for (const auto* name : {&device.serial, &storage_id, &main.uuid})
    if (*name && !(*name)->empty()) return **name;
  return device.key;
}

}  // namespace devices
