#pragma once
#include <cstdint>
#include <map>
#include <optional>
#include <set>
#include <string>
#include <tuple>
#include <variant>
#include <vector>

#include "core/base/clock.h"
#include "core/devices/error.h"
#include "core/devices/profiles.h"

// Follows each USB device from its arrival to its leaving, and says what is to be done. It does nothing itself and
// reads no clock. A `key` is that of a USB device, a `node` the kernel's name of a volume.
namespace devices {

struct DevicePhase {
  enum Kind { ignored, needs_choice, detecting, opening, opening_mtp, ready, ejecting, ejected, failed };
  Kind kind = detecting;
  const DeviceProfile* profile = nullptr;  // from `opening` to `ejecting`
  Candidates candidates;                   // of `needs_choice`
  std::optional<IgnoreReason> reason;      // of `ignored`
  std::string message;                     // of `failed`
  bool is_no_storage = false;              // it failed because none appeared
  bool operator==(const DevicePhase&) const = default;
};

using StorageNodes = std::map<model::StorageId, std::string>;

namespace input {
struct UsbArrived {
  usb::UsbDeviceInfo device;
};
struct UsbLeft {
  std::string key;
};
struct VolumeAppeared {  // and is mounted
  usb::VolumeInfo volume;
};
struct VolumeGone {  // or was unmounted
  std::string node;
};
struct Tick {};  // once `next_deadline` has come
struct ProfileChosen {
  std::string key, profile_id;
};
struct IgnoreDevice {
  std::string key;
};
struct OpenFinished {
  std::string key;
  std::optional<DeviceError> error;
  StorageNodes storages;  // as the opened reader's DeviceInfo has them
};
struct MtpProbed {
  std::string key;
  bool is_mtp = false, remember = false;
};
struct EjectRequested {
  std::string key;
  bool is_busy = false;  // a transfer runs
};
struct EjectFinished {
  std::string key;
  std::optional<usb::EjectError> error;
};
}  // namespace input
using Input = std::variant<input::UsbArrived, input::UsbLeft, input::VolumeAppeared, input::VolumeGone, input::Tick,
                           input::ProfileChosen, input::IgnoreDevice, input::OpenFinished, input::MtpProbed,
                           input::EjectRequested, input::EjectFinished>;

namespace action {
struct OpenMassStorage {  // answered by OpenFinished
  std::vector<usb::VolumeInfo> volumes;
  const DeviceProfile* profile;
};
struct OpenMtp {  // answered by OpenFinished
  const DeviceProfile* profile;
  std::uint8_t interface;
};
struct ProbeMtp {};  // answered by MtpProbed
struct AskProfile {
  Candidates candidates;
};
struct AddStorage {  // this and the next are for the opened Device's functions of these names
  usb::VolumeInfo volume;
  model::StorageId storage;
};
struct RemoveStorage {
  model::StorageId storage;
};
struct Close {  // also drops an opening or a probe that still runs: its answer must not come
  DeviceError error;
};
struct Eject {  // answered by EjectFinished; one that succeeds is the reader's end, without a Close
  std::vector<usb::VolumeInfo> volumes;
};
struct Notice {
  std::string message;
};
struct StatusChanged {
  DevicePhase status;
};
}  // namespace action
struct Action {
  std::string key;
  std::variant<action::OpenMassStorage, action::OpenMtp, action::ProbeMtp, action::AskProfile, action::AddStorage,
               action::RemoveStorage, action::Close, action::Eject, action::Notice, action::StatusChanged>
      what;
};

// To try a reader again, tell that it has left and that it and its volumes have arrived.
class Tracker {
 public:
  using Time = core::Clock::Time;

  explicit Tracker(const ProfileTable& profiles, DetectionPolicy policy = {})
      : profiles_(profiles), policy_(std::move(policy)) {}

  std::vector<Action> handle(const Input& input, Time now);  // to be carried out in their order
  std::optional<Time> next_deadline() const;
  const DetectionPolicy& policy() const { return policy_; }

 private:
  struct TrackedDevice {
    usb::UsbDeviceInfo usb;
    Time first_seen{};
    std::optional<Time> last_volume, retry_at;
    DevicePhase status;
    StorageNodes storages;
    std::set<std::string> offered;  // volumes that have had their chance to become a storage, and stayed since
    bool speaks_mtp = false, retried = false;

    std::optional<Time> deadline() const;
  };
  using ProbeKey = std::tuple<std::uint16_t, std::uint16_t, std::uint16_t, std::optional<std::string>>;

  void on(const input::UsbArrived&);
  void on(const input::UsbLeft&);
  void on(const input::VolumeAppeared&);
  void on(const input::VolumeGone&);
  void on(const input::Tick&);
  void on(const input::ProfileChosen&);
  void on(const input::IgnoreDevice&);
  void on(const input::OpenFinished&);
  void on(const input::MtpProbed&);
  void on(const input::EjectRequested&);
  void on(const input::EjectFinished&);

  TrackedDevice* find(const std::string& key);
  std::vector<usb::VolumeInfo> volumes_of(const TrackedDevice& device) const;  // mounted, in the order of arrival
  void set_status(TrackedDevice& device, DevicePhase status);
  void fail(TrackedDevice& device, DevicePhase status, std::optional<Time> retry_at = {});
  void close(TrackedDevice& device, DeviceError::Kind why);
  void detect_again(TrackedDevice& device);
  void follow(TrackedDevice& device, const Detection& detection);
  void resolve_mtp(TrackedDevice& device, bool is_mtp);
  void open_with(TrackedDevice& device, const DeviceProfile* profile);
  void match_storages(TrackedDevice& device);

  const ProfileTable& profiles_;
  DetectionPolicy policy_;
  std::vector<usb::VolumeInfo> volumes_;
  std::map<std::string, TrackedDevice> devices_;
  std::set<std::string> ejected_;  // and not unplugged since
  std::map<ProbeKey, bool> probe_cache_;

  // Of the input that is being handled.
  Time now_{};
  std::vector<Action> actions_;
};

}  // namespace devices
