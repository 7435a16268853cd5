// What the user does with a reader as a whole.
#include <algorithm>

#include "core/features/devices/state.h"

namespace features {

using namespace devices;

namespace {

// All volumes, once those that a refused eject has unmounted are back. Nothing when the reader's main memory has gone
// with its drive: that happens only after all were unmounted, so it is safe to unplug.
std::optional<std::vector<usb::VolumeInfo>> mounted_again(usb::Backend& usb, const OpenDevice& reader,
                                                          const core::Stop& stop) {
  for (const usb::VolumeInfo& volume : usb.volumes())
    if (volume.usb_key == reader.usb.key && !volume.mount_path)
      only_log(devices_log, "a reader's volume was not mounted again", [&] { usb.mount(volume, stop); });
  auto volumes = usb.volumes();
  const auto main = std::ranges::find(volumes, reader.info.volumes.at(model::StorageId::main), &usb::VolumeInfo::node);
  if (main == volumes.end()) return {};
  // A card alone would pass for the main memory.
  if (!main->mount_path)
    std::erase_if(volumes, [&](const usb::VolumeInfo& volume) { return volume.usb_key == reader.usb.key; });
  return volumes;
}

}  // namespace

void DeviceService::choose_profile(const std::string& id, const std::string& profile_id) {
  Step(*this).handle(input::ProfileChosen{id, profile_id});
}

void DeviceService::ignore(const std::string& id) {
  Step(*this).handle(input::IgnoreDevice{id});
  const auto pass = denying_.enter({});  // of two at once, the longer list is written last
  const DetectionPolicy policy = state_->lock()->tracker.policy();
  only_log("qvl_core::devices", "ignored devices not saved", [&] { store.set_deny_list(policy.deny); });
}

void DeviceService::retry(const std::string& id) {
  Step step(*this);
  Entry* entry = step.state->find(id);
  if (!entry || entry->phase.kind == DevicePhase::ejecting) return;
  entry->notice.reset();
  entry->reopen_as = nullptr;
  step.plug_again(*entry);
  step.state->must_look = true;
  if (entry->phase.kind == DevicePhase::ignored || !ProfileTable::builtin().names(entry->usb)) return;
  for (const usb::VolumeInfo& volume : step.state->volumes)
    if (volume.usb_key == id && !volume.mount_path) mount(volume);
}

void DeviceService::eject(const std::string& id, const core::Stop& stop) {
  std::optional<std::string> refusal;
  {
    Step step(*this);
    Entry* entry = step.state->find(id);
    if (!entry) throw DeviceError(DeviceError::Kind::disconnected);
    entry->notice.reset();
    entry->is_notice_of_jobs = entry->is_ready() && entry->reader->jobs_ > 0;
    step.handle(input::EjectRequested{id, entry->is_notice_of_jobs});
    refusal = entry->notice;
  }
  if (!refusal) {
    auto state = state_->lock();
    state.wait(stop, [&] { return !state->find(id) || state->find(id)->phase.kind != DevicePhase::ejecting; });
    if (const Entry* entry = state->find(id)) refusal = entry->notice;
  }
  if (refusal) throw DeviceError::busy(*refusal);
}

void DeviceService::Step::perform(Entry& entry, const action::Eject& eject) {
  begin(entry, [&service = service_, reader = entry.reader, volumes = eject.volumes](const core::Stop& stop) {
    input::EjectFinished finished{reader->usb.key};
    try {
      const auto pass = reader->gate_->enter(stop);
      core::check(stop);
      const auto unmount = [&] {
        if (!volumes.empty()) service.backend_.usb->eject(volumes, stop);
      };
      reader->device_->eject(unmount, stop);
    } catch (const usb::EjectError& error) { finished.error = error; } catch (const std::exception& failure) {
      finished.error.emplace(usb::EjectError::Kind::failed, failure.what());
    }

    std::optional<std::vector<usb::VolumeInfo>> mounted;
    if (finished.error && !volumes.empty()) {
      only_log(devices_log, "volumes can't be listed after a refused eject", [&] {
        mounted = mounted_again(*service.backend_.usb, *reader, stop);
        if (!mounted) finished.error.reset();
      });
    }

    Step step(service);
    if (stop.stop_requested()) return;
    Entry& entry = *step.state->find(finished.key);
    if (mounted) step.state->volumes = *std::move(mounted);
    step.handle(finished);
    if (!finished.error) return step.close(entry);
    // The driver has written back and closed what it had open, so it is of no more use.
    if (!entry.is_ready()) return;
    entry.reopen_as = entry.phase.profile;
    step.plug_again(entry);
  });
}

}  // namespace features
