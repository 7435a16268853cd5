#pragma once
#include <cstdint>
#include <deque>
#include <filesystem>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/base/feed.h"
#include "core/base/gate.h"
#include "core/devices/tracker.h"
#include "core/features/context.h"
#include "core/features/devices/backend.h"
#include "core/features/devices/store.h"
#include "core/features/library/match.h"
#include "core/interface/devices.h"
#include "core/model/devices/listing.h"

namespace features {

inline constexpr std::string_view devices_log = "qvl_core::devices";  // its lines name no book that was pulled

// One opening of a reader, with all that was learnt of it since. Whoever still holds it after the reader has left or
// was opened anew writes to nothing that is shown.
class OpenDevice {
 public:
  using Books = std::vector<model::DeviceBook>;
  struct Known {
    std::shared_ptr<const Books> books;  // of the last listing; null: not listed yet
    std::vector<model::StorageInfo> storages;
    std::map<std::string, model::ProgressFacts> progress;  // by the keys of its books
    std::optional<std::uint64_t> marks_in;                 // the account (its generation) that has taken in all marks
  };

  OpenDevice(usb::UsbDeviceInfo usb, std::unique_ptr<devices::Device> device, std::shared_ptr<core::Gate> gate)
      : usb(std::move(usb)), info(device->info()), device_(std::move(device)), gate_(std::move(gate)) {}

  std::shared_ptr<const Books> books() { return known.lock()->books; }
  bool is_gone() const { return gone_.stop_requested(); }

  const usb::UsbDeviceInfo usb;    // its key is the reader's id in the interface
  const devices::DeviceInfo info;  // the store knows the reader by its stable id
  core::Guarded<Known> known;      // after a change: DeviceService::changed

 private:
  friend class DeviceService;
  friend class DeviceJob;
  struct CardChange {
    model::StorageId storage{};
    std::optional<usb::VolumeInfo> volume;  // none: it was taken out
  };

  std::unique_ptr<devices::Device> device_;  // for who has passed the gate; ends behind the last job
  const std::shared_ptr<core::Gate> gate_;
  std::stop_source gone_;

  // Under the service's lock.
  std::uint32_t jobs_ = 0;               // that run or wait
  std::deque<CardChange> card_changes_;  // that the driver has not heard of yet
};

// Follows the e-readers that are plugged in, opens and ejects them, and lets one job at a time work on each (job.h).
// An `id` is the USB key of a reader, new at each plugging. For any thread; outlives the core's workers.
class DeviceService {
 public:
  DeviceService(const Context& context, DeviceBackend backend);  // throws Failure
  ~DeviceService();

  // --- devices.cpp: these take a moment
  std::vector<model::ConnectedDevice> devices();  // by id
  std::optional<model::ConnectedDevice> device(const std::string& id);
  std::shared_ptr<OpenDevice> reader(const std::string& id);  // null unless it is ready
  std::vector<std::shared_ptr<OpenDevice>> readers();         // the ready ones, by id
  bool auto_add_books(const std::string& id);
  void set_auto_add_books(const std::string& id, bool on);
  void changed() { changes.send({}); }

  // --- watcher.cpp
  void start();  // a second call changes nothing

  // --- actions.cpp: the user's
  void choose_profile(const std::string& id, const std::string& profile_id);
  void ignore(const std::string& id);
  void retry(const std::string& id);
  void eject(const std::string& id, const core::Stop& stop);  // throws DeviceError; goes on without its caller

  const Context context;
  const std::filesystem::path scratch_folder;  // 0700, emptied at every start
  DeviceStore store;
  KeptMatchIndex match_index, deleted_index{KeptMatchIndex::deleted_books};
  core::Gate capturing;  // the highlights of one reader at a time
  core::Feed<interface::DevicesChanged> changes{1};

 private:
  friend class DeviceJob;
  struct Entry;
  struct State;
  class Step;

  void watch(const core::Stop& stop);
  void mount(const usb::VolumeInfo& volume);
  void follow_cards(const std::shared_ptr<OpenDevice>& reader, const core::Stop& stop);
  std::string store_key(const std::string& id);

  const DeviceBackend backend_;
  const devices::OpenContext open_context_;
  const std::unique_ptr<core::Guarded<State>> state_;
  core::Gate denying_;
};

}  // namespace features
