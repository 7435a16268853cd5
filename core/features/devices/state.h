#pragma once
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <string>
#include <vector>

#include "core/devices/survey.h"
#include "core/features/devices/devices.h"

// The inside of DeviceService, for the files that make it up.
namespace features {

struct DeviceService::Entry {
  usb::UsbDeviceInfo usb;
  devices::DevicePhase phase;
  std::shared_ptr<OpenDevice> reader;       // while it is ready or ejecting
  std::optional<devices::DeviceInfo> info;  // of its last opening: it keeps its name after the eject
  std::weak_ptr<OpenDevice> closed;         // the one before, which the next opening sees off
  // Openings, jobs and ejects all pass it, so none of them meets what an older opening has left running.
  std::shared_ptr<core::Gate> gate = std::make_shared<core::Gate>();
  std::stop_source work;  // of the newest probe, opening or eject; the result of one that was stopped is dropped

  std::optional<model::DeviceProblem> problem;
  std::optional<std::string> notice;
  bool is_notice_of_jobs = false;                     // it goes with the last of them
  const devices::DeviceProfile* reopen_as = nullptr;  // so that a refused eject does not ask for the profile again

  bool is_ready() const { return phase.kind == devices::DevicePhase::ready && reader; }
  model::ConnectedDevice summary() const;
};

struct DeviceService::State {
  State(const devices::ProfileTable& profiles, devices::DetectionPolicy policy)
      : tracker(profiles, std::move(policy)), survey(profiles) {}
  Entry* find(const std::string& id) {
    const auto found = entries.find(id);
    return found == entries.end() ? nullptr : &found->second;
  }

  devices::Tracker tracker;
  devices::Survey survey;
  std::map<std::string, Entry> entries;  // of all USB devices, also those that are no readers
  std::vector<usb::VolumeInfo> volumes;  // as last listed, mounted or not
  bool is_started = false, must_look = true;
};

// One change of the state, under its lock, and announced afterwards. It never waits: what takes time runs on a worker,
// and comes back with a step of its own.
class DeviceService::Step {
  struct Announcement {
    DeviceService& service;
    ~Announcement() { service.changed(); }
  };

 public:
  explicit Step(DeviceService& service) : service_(service), announcement_{service}, state(service.state_->lock()) {}

  void handle(const devices::Input& input);
  void plug_again(Entry& entry);  // as if it had been unplugged; its notice stays

 private:
  using Open = std::function<std::unique_ptr<devices::Device>(const core::Stop&)>;

  void track(const devices::Input& input);
  void perform(Entry&, const devices::action::OpenMassStorage&);
  void perform(Entry&, const devices::action::OpenMtp&);
  void perform(Entry&, const devices::action::ProbeMtp&);
  void perform(Entry&, const devices::action::AskProfile&);
  void perform(Entry&, const devices::action::AddStorage&);
  void perform(Entry&, const devices::action::RemoveStorage&);
  void perform(Entry&, const devices::action::Close&);
  void perform(Entry&, const devices::action::Eject&);
  void perform(Entry&, const devices::action::Notice&);
  void perform(Entry&, const devices::action::StatusChanged&);

  void begin(Entry& entry, std::function<void(core::Stop)> work);
  void open(Entry& entry, Open open);
  void close(Entry& entry);
  void change_card(Entry& entry, OpenDevice::CardChange change);

  DeviceService& service_;
  const Announcement announcement_;

 public:
  core::Guarded<State>::Lock state;
};

}  // namespace features
