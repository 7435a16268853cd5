/*
 * Decides what to do with each plugged device, as a state machine that does no work itself: handle
 * takes one input and the time, and returns the actions for others to carry out. A device is
 * detected, perhaps after a probe or a choice by the user, then opened, kept in step with its
 * volumes, and ejected or closed. Results come back as inputs and count only if the device is
 * still in a phase that expects them. Waiting is done by deadlines: the caller asks next_deadline
 * and sends a Tick when it has come.
 */
#include "core/devices/tracker.h"

#include <algorithm>

namespace devices {
namespace {

using namespace std::chrono_literals;
using model::StorageId;

constexpr Tracker::Time longest_wait = 20s;     // for a reader's first volume, and for its volumes to settle
constexpr Tracker::Time quiet_period = 1500ms;  // after a volume, in which its neighbours may follow
constexpr Tracker::Time retry_after = 5s;

constexpr const char* no_storage_text =
    "The reader is connected but no storage appeared. Unlock the reader, choose “File transfer” if it asks.";

// The answer to a probe is kept under the ids, release and serial, not the USB key, so it outlasts
// an unplugging.
auto probe_key(const usb::UsbDeviceInfo& device) {
  return std::tuple(device.vendor_id, device.product_id, device.release, device.serial);
}

// An interface known to be MTP comes first, else the first candidate; nothing if there is neither.
std::optional<std::uint8_t> mtp_interface(const usb::UsbDeviceInfo& device) {
  const usb::DeviceClassification offers = usb::classify_device(device);
  return offers.mtp_interface || offers.candidates.empty() ? offers.mtp_interface : offers.candidates[0];
}

}  // namespace

// The handlers, which also call each other, append to one list, so the actions come out in the
// order in which they were decided.
std::vector<Action> Tracker::handle(const Input& input, Time now) {
  now_ = now;
  std::visit([this](const auto& one) { on(one); }, input);
  return std::exchange(actions_, {});
}

// Seen at 0 s with volumes at 4 s and 5 s, a device is decided at 6.5 s. A volume at 19 s does not
// stretch this to 20.5 s, as the longest wait ends at 20 s. A failed device without a retry time
// has no deadline.
std::optional<Tracker::Time> Tracker::TrackedDevice::deadline() const {
  if (status.kind == DevicePhase::failed) return retry_at;
  if (status.kind != DevicePhase::detecting) return {};
  return std::min(first_seen + longest_wait, last_volume ? *last_volume + quiet_period : Time::max());
}

std::optional<Tracker::Time> Tracker::next_deadline() const {
  std::optional<Time> next;
  for (const auto& [key, device] : devices_)
    if (const auto deadline = device.deadline(); deadline && (!next || deadline < next)) next = deadline;
  return next;
}

void Tracker::on(const input::UsbArrived& arrived) {
  const usb::UsbDeviceInfo& usb = arrived.device;
  // A repeated arrival must not reset a device that may be open already.
  if (find(usb.key)) return;
  TrackedDevice& device = devices_[usb.key] = {usb, now_};
  if (ejected_.contains(usb.key)) return follow(device, IgnoreReason::already_ejected);
  if (policy_.denied(usb)) return follow(device, IgnoreReason::on_deny_list);
  // Without volumes only a refusal is final here. A match has to wait, since the volumes may still
  // change the result.
  if (const Detection detection = profiles_.detect(usb, {}); std::holds_alternative<IgnoreReason>(detection))
    return follow(device, detection);
  // A volume may have been reported before its device. It is kept in volumes_ without an owner
  // until now, and the quiet period starts with the arrival.
  if (std::ranges::count(volumes_, usb.key, &usb::VolumeInfo::usb_key) > 0) device.last_volume = now_;

  const usb::DeviceClassification offers = usb::classify_device(usb);
  // The status is sent directly, because set_status would see no change from the one the entry
  // began with and say nothing. The decision then falls at a Tick.
  if (offers.has_mass_storage)
    actions_.push_back({usb.key, action::StatusChanged{device.status}});
  else if (offers.mtp_interface)
    resolve_mtp(device, true);
  else if (const auto known = probe_cache_.find(probe_key(usb)); known != probe_cache_.end())
    resolve_mtp(device, known->second);
  else
    actions_.push_back({usb.key, action::ProbeMtp{}});
}

// Close needs the entry, so it comes before the erasing. Once the key is no longer among the
// ejected, the same reader is welcome at its next plugging. A VolumeGone that follows for one of
// its volumes finds nothing and does no harm.
void Tracker::on(const input::UsbLeft& left) {
  if (TrackedDevice* device = find(left.key)) close(*device, DeviceError::Kind::disconnected);
  devices_.erase(left.key);
  ejected_.erase(left.key);
  std::erase_if(volumes_, [&](const usb::VolumeInfo& volume) { return volume.usb_key == left.key; });
}

void Tracker::on(const input::VolumeAppeared& appeared) {
  const usb::VolumeInfo& volume = appeared.volume;
  if (const auto old = std::ranges::find(volumes_, volume.node, &usb::VolumeInfo::node); old != volumes_.end()) {
    // The same disk again only brings newer facts. For another disk the old owner must first lose
    // its storage, so the full handling of a vanished volume runs.
    if (old->usb_key == volume.usb_key)
      volumes_.erase(old);
    else  // the kernel has given the name to another disk
      on(input::VolumeGone{volume.node});
  }
  volumes_.push_back(volume);

  TrackedDevice* device = find(volume.usb_key);
  if (!device) return;
  // Each further volume starts the quiet period anew, so that a card that shows up just after the
  // main storage is opened with it.
  if (device->status.kind == DevicePhase::detecting) device->last_volume = now_;
  // A new volume gives a second chance to a reader that failed or had shown no storage, such as a
  // slot into which a card is put.
  if (device->status.kind == DevicePhase::failed || device->status.reason == IgnoreReason::no_reader_interface)
    detect_again(*device);
  match_storages(*device);
}

void Tracker::on(const input::VolumeGone& gone) {
  const auto volume = std::ranges::find(volumes_, gone.node, &usb::VolumeInfo::node);
  if (volume == volumes_.end()) return;
  TrackedDevice* device = find(volume->usb_key);
  volumes_.erase(volume);
  if (!device) return;
  // The same node coming back later then counts as a new volume, since the opened reader knew only
  // the old mount.
  device->offered.erase(gone.node);
  match_storages(*device);
}

void Tracker::on(const input::Tick&) {
  for (auto& [key, device] : devices_) {
    if (device.deadline().value_or(Time::max()) > now_) continue;
    // A retry goes through detection again: after a failure at 0 s the Tick at 5 s starts it, and
    // one at 6.5 s decides and opens.
    if (device.status.kind == DevicePhase::failed)
      detect_again(device);
    else if (const auto volumes = volumes_of(device); !volumes.empty())
      follow(device, profiles_.detect(device.usb, volumes));
    else if (device.speaks_mtp)  // its retry: no volume will ever come
      resolve_mtp(device, true);
    else if (profiles_.names(device.usb))
      fail(device, {.kind = DevicePhase::failed, .message = no_storage_text, .is_no_storage = true});
    else  // a printer, or a slot without a card
      follow(device, IgnoreReason::no_reader_interface);
  }
}

void Tracker::on(const input::ProfileChosen& chosen) {
  TrackedDevice* device = find(chosen.key);
  const DeviceProfile* profile = profiles_.find(chosen.profile_id);
  // An answer counts only while the question stands; an unknown profile or a late click changes
  // nothing.
  if (device && profile && device->status.kind == DevicePhase::needs_choice) open_with(*device, profile);
}

void Tracker::on(const input::IgnoreDevice& ignore) {
  TrackedDevice* device = find(ignore.key);
  if (!device) return;
  policy_.deny.push_back(DetectionPolicy::key(device->usb));
  // Must come before follow, because close looks at the old phase to tell whether there is
  // anything to close.
  close(*device, DeviceError::Kind::cancelled);
  follow(*device, IgnoreReason::on_deny_list);
}

void Tracker::on(const input::OpenFinished& finished) {
  TrackedDevice* device = find(finished.key);
  if (!device || (device->status.kind != DevicePhase::opening && device->status.kind != DevicePhase::opening_mtp))
    return;
  if (const auto& error = finished.error) {
    const bool needs_user =
        error->kind == DeviceError::Kind::needs_user_grant || error->kind == DeviceError::Kind::access_denied;
    // One retry for each plugging, and none where the user has to act first, as waiting would not
    // help. Such an error does not use up the retry either.
    const bool retries = !needs_user && !std::exchange(device->retried, true);
    return fail(*device, {.kind = DevicePhase::failed, .message = error->what()},
                retries ? std::optional(now_ + retry_after) : std::nullopt);
  }
  device->storages = finished.storages;
  set_status(*device, {DevicePhase::ready, device->status.profile});
  // Volumes may have come or gone while the reader was opening, when match_storages did nothing.
  match_storages(*device);
}

void Tracker::on(const input::MtpProbed& probed) {
  TrackedDevice* device = find(probed.key);
  if (!device) return;
  // The answer is worth keeping even if it comes too late for this device.
  if (probed.remember) probe_cache_[probe_key(device->usb)] = probed.is_mtp;
  // A late answer must not open what is open, or what the user has ignored meanwhile.
  if (device->status.kind == DevicePhase::detecting || device->status.kind == DevicePhase::failed)
    resolve_mtp(*device, probed.is_mtp);
}

void Tracker::on(const input::EjectRequested& request) {
  TrackedDevice* device = find(request.key);
  if (!device || device->status.kind != DevicePhase::ready) return;
  if (request.is_busy)
    return actions_.push_back({request.key, action::Notice{"A transfer is still running. Cancel it to eject."}});
  auto volumes = volumes_of(*device);
  std::ranges::sort(volumes, {}, &usb::VolumeInfo::node);
  // Leaving the ready phase keeps match_storages quiet while the volumes vanish one by one;
  // otherwise the unmounting would look like a lost main storage.
  set_status(*device, {DevicePhase::ejecting, device->status.profile});
  actions_.push_back({request.key, action::Eject{std::move(volumes)}});
}

void Tracker::on(const input::EjectFinished& finished) {
  TrackedDevice* device = find(finished.key);
  const bool is_ejecting = device && device->status.kind == DevicePhase::ejecting;
  if (finished.error) {
    // Back to ready first, since match_storages works in that phase only.
    if (is_ejecting) set_status(*device, {DevicePhase::ready, device->status.profile});
    actions_.push_back({finished.key, action::Notice{finished.error->what()}});
    if (is_ejecting) match_storages(*device);  // some were unmounted before one was refused
    return;
  }
  ejected_.insert(finished.key);
  if (!device) return;
  // A device in the ejecting phase gets no Close here, but one that has moved to another phase
  // meanwhile may still be in use.
  if (!is_ejecting) close(*device, DeviceError::Kind::disconnected);
  set_status(*device, {DevicePhase::ejected});
}

Tracker::TrackedDevice* Tracker::find(const std::string& key) {
  const auto found = devices_.find(key);
  return found == devices_.end() ? nullptr : &found->second;
}

// Volumes that are not mounted are left out, as there is no folder to open.
std::vector<usb::VolumeInfo> Tracker::volumes_of(const TrackedDevice& device) const {
  std::vector<usb::VolumeInfo> own;
  for (const usb::VolumeInfo& volume : volumes_)
    if (volume.usb_key == device.usb.key && volume.mount_path) own.push_back(volume);
  return own;
}

void Tracker::set_status(TrackedDevice& device, DevicePhase status) {
  if (device.status == status) return;
  device.status = std::move(status);
  actions_.push_back({device.usb.key, action::StatusChanged{device.status}});
}

void Tracker::fail(TrackedDevice& device, DevicePhase status, std::optional<Time> retry_at) {
  device.retry_at = retry_at;
  set_status(device, std::move(status));
}

// Ignored, ejected and failed devices have nothing left to close. In other phases Close is sent
// even if opening has not finished.
void Tracker::close(TrackedDevice& device, DeviceError::Kind why) {
  const DevicePhase::Kind kind = device.status.kind;
  if (kind != DevicePhase::ignored && kind != DevicePhase::ejected && kind != DevicePhase::failed)
    actions_.push_back({device.usb.key, action::Close{DeviceError(why)}});
}

// Both clocks start anew, so the next decision falls after one quiet period even if no further
// volume comes.
void Tracker::detect_again(TrackedDevice& device) {
  device.last_volume = device.first_seen = now_;
  set_status(device, {DevicePhase::detecting});
}

void Tracker::follow(TrackedDevice& device, const Detection& detection) {
  if (const auto* profile = std::get_if<const DeviceProfile*>(&detection)) return open_with(device, *profile);
  if (const auto* reason = std::get_if<IgnoreReason>(&detection))
    return set_status(device, {.kind = DevicePhase::ignored, .reason = *reason});
  const Candidates& candidates = std::get<Candidates>(detection);
  set_status(device, {.kind = DevicePhase::needs_choice, .candidates = candidates});
  actions_.push_back({device.usb.key, action::AskProfile{candidates}});
}

void Tracker::resolve_mtp(TrackedDevice& device, bool is_mtp) {
  // Remembered for the retry at a Tick, where such a reader has no volumes to be detected by.
  device.speaks_mtp = is_mtp;
  if (!is_mtp) return follow(device, IgnoreReason::no_reader_interface);
  // The chosen interface is renamed in a copy, so that the device keeps its real description for
  // later lookups. If there is no such interface, nothing is renamed.
  usb::UsbDeviceInfo named = device.usb;  // profiles know MTP by that name only
  const auto face = std::ranges::find(named.interfaces, mtp_interface(named), &usb::UsbInterfaceInfo::number);
  if (face != named.interfaces.end()) *face = {.number = face->number, .class_code = usb::vendor_class, .name = "MTP"};
  follow(device, profiles_.detect(named, {}));
}

void Tracker::open_with(TrackedDevice& device, const DeviceProfile* profile) {
  const auto volumes = volumes_of(device);
  device.offered.clear();
  // These volumes go to the driver with the opening, so match_storages must not offer them again
  // as cards.
  for (const usb::VolumeInfo& volume : volumes) device.offered.insert(volume.node);
  // A mounted volume wins: a reader that offers both ways is opened by MTP only when it has no
  // volume.
  if (const auto interface = mtp_interface(device.usb); interface && volumes.empty()) {
    set_status(device, {DevicePhase::opening_mtp, profile});
    actions_.push_back({device.usb.key, action::OpenMtp{profile, *interface}});
  } else {
    set_status(device, {DevicePhase::opening, profile});
    actions_.push_back({device.usb.key, action::OpenMassStorage{volumes, profile}});
  }
}

// Brings the storages of a ready reader in step with its volumes, which also come and go while it opens or ejects.
void Tracker::match_storages(TrackedDevice& device) {
  if (device.status.kind != DevicePhase::ready) return;
  const auto volumes = volumes_of(device);
  // Works on a copy, because the loop erases from the storages it goes through.
  for (const auto& [storage, node] : StorageNodes(device.storages)) {
    // Being present is not enough: a node that went and came back during the opening is no longer
    // in offered, and its storage has to be replaced.
    if (device.offered.contains(node) && std::ranges::count(volumes, node, &usb::VolumeInfo::node) > 0) continue;
    if (storage == StorageId::main) {
      close(device, DeviceError::Kind::disconnected);
      fail(device, {.kind = DevicePhase::failed, .message = "main storage disappeared"});
      // With the main storage mounted again there will be no further event to wake the failed
      // reader, so detection starts at once.
      if (std::ranges::count(volumes, node, &usb::VolumeInfo::node) > 0) detect_again(device);  // and is back already
      return;
    }
    device.storages.erase(storage);
    actions_.push_back({device.usb.key, action::RemoveStorage{storage}});
  }
  for (const usb::VolumeInfo& volume : volumes) {
    // With only the main storage known, the first new volume becomes card_a and the second card_b.
    // If card_a is later removed, the next volume takes its place.
    const StorageId slot = device.storages.contains(StorageId::card_a) ? StorageId::card_b : StorageId::card_a;
    // Inserting into offered comes first and fails for volumes the reader already has, so those do
    // not take a slot.
    if (device.offered.insert(volume.node).second && device.storages.emplace(slot, volume.node).second)
      actions_.push_back({device.usb.key, action::AddStorage{volume, slot}});
  }
}

}  // namespace devices
