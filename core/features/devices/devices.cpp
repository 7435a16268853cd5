/*
 * Answers what the interface asks about the plugged-in readers, from entries that the service
 * keeps under one lock. A query takes that lock, finds the entry by its USB key and turns its
 * phase, profile and open reader into a ConnectedDevice, leaving out what is ignored. The auto-add
 * setting goes to the store instead, under the reader's stable id where one is known, since the
 * USB key is new at each plugging.
 */
#include "core/features/devices/devices.h"

#include "core/base/files.h"
#include "core/features/devices/state.h"

namespace features {
namespace {

using devices::DevicePhase;
using model::DeviceState;

std::filesystem::path folder_of(const Context& context) { return context.core.data_folder.path / "devices"; }

// What a killed program has left there goes.
std::filesystem::path make_folders(const std::filesystem::path& folder) try {
  core::make_private_folder(folder);
  core::make_private_folder(folder / "backups");
  // The error code keeps remove_all from throwing on a filesystem error, so a leftover that can't
  // be deleted does not by itself stop the start.
  std::error_code stays;
  std::filesystem::remove_all(folder / "scratch", stays);
  core::make_private_folder(folder / "scratch");
  return folder / "scratch";
} catch (const core::FileError& error) {
  throw core::Failure(core::ErrorCategory::invalid_input, "data_dir: " + error.error().message);
}

const devices::ProfileTable& profiles() try { return devices::ProfileTable::builtin(); } catch (const core::Failure&) {
  throw devices::DeviceError::io("built-in device profiles failed to load");
}

// Both opening phases show as one state. `detecting` and `ignored` leave the switch for the last
// return; devices() and device() drop ignored entries before they ask for a summary.
DeviceState state_of(DevicePhase::Kind phase) {
  switch (phase) {
    case DevicePhase::needs_choice: return DeviceState::needs_choice;
    case DevicePhase::opening:
    case DevicePhase::opening_mtp: return DeviceState::opening;
    case DevicePhase::ready: return DeviceState::ready;
    case DevicePhase::ejecting: return DeviceState::ejecting;
    case DevicePhase::ejected: return DeviceState::ejected;
    case DevicePhase::failed: return DeviceState::failed;
    case DevicePhase::ignored:
    case DevicePhase::detecting: break;
  }
  return DeviceState::detecting;
}

model::Transport transport_of(model::DeviceKind kind) {
  const bool is_mtp = kind == model::DeviceKind::kindle_mtp || kind == model::DeviceKind::android_mtp;
  return is_mtp ? model::Transport::usb_mtp : model::Transport::usb_mass_storage;
}

}  // namespace

// Goes from the weakest source to the strongest: the USB product name, then the profile, then what
// the opened device said of itself, each overwriting the one before. It reads `jobs_`, so the
// caller must hold the service's lock.
model::ConnectedDevice DeviceService::Entry::summary() const {
  model::ConnectedDevice device{
      .id = usb.key, .name = usb.product.value_or("USB device"), .state = state_of(phase.kind), .notice = notice};
  if (const devices::DeviceProfile* profile = phase.profile) {
    device.name = profile->display_name;
    device.kind = profile->kind;
    device.transport = transport_of(profile->kind);
  }
  for (const devices::DeviceProfile* choice : phase.candidates)
    device.choices.push_back({choice->id, choice->display_name});
  if (phase.kind == DevicePhase::failed) {
    using enum model::DeviceProblemKind;
    // A problem kept on the entry wins over one made from the phase's message.
    device.problem =
        problem.value_or(model::device_problem(phase.is_no_storage ? needs_unlock : device_io, phase.message));
  }
  if (info) {
    device.name = info->display_name;
    device.kind = info->kind;
    device.transport = info->transport;
  }
  if (!reader) return device;

  device.stable_id = reader->info.stable_id;
  if (is_ready()) device.capabilities = reader->device_->capabilities();
  device.busy = reader->jobs_ > 0;
  // `jobs_` counts the running job too: 3 jobs show as busy with 2 queued. At 0 the unsigned count
  // would wrap around without the test.
  device.queued = device.busy ? reader->jobs_ - 1 : 0;
  // This takes the reader's lock inside the service's. Code that holds `known` must therefore not
  // ask for the service's state, or the two could wait for each other.
  const auto known = reader->known.lock();
  device.storages = known->storages;
  // An empty listing counts as listed; only a null one does not.
  device.is_listed = known->books != nullptr;
  return device;
}

// Members are built in the order of the class, not of this list: make_folders must have run before
// the store opens its database in that folder, and the open context and the state read from the
// store.
DeviceService::DeviceService(const Context& context, DeviceBackend backend)
    : context(context),
      scratch_folder(make_folders(folder_of(context))),
      store(folder_of(context) / "devices.sqlite3", context.clock),
      backend_(std::move(backend)),
      open_context_{context.workers, context.clock, store.id_key(), scratch_folder, folder_of(context) / "backups",
                    &store,          &store},
      state_(std::make_unique<core::Guarded<State>>(profiles(), devices::DetectionPolicy{store.deny_list()})) {}

// Defined here because deleting State needs its full definition, which the header does not give.
DeviceService::~DeviceService() = default;

std::vector<model::ConnectedDevice> DeviceService::devices() {
  std::vector<model::ConnectedDevice> shown;
  const auto state = state_->lock();
  for (const auto& [id, entry] : state->entries)
    if (entry.phase.kind != DevicePhase::ignored) shown.push_back(entry.summary());
  return shown;
}

std::optional<model::ConnectedDevice> DeviceService::device(const std::string& id) {
  const auto state = state_->lock();
  const Entry* entry = state->find(id);
  return entry && entry->phase.kind != DevicePhase::ignored ? std::optional(entry->summary()) : std::nullopt;
}

std::shared_ptr<OpenDevice> DeviceService::reader(const std::string& id) {
  const auto state = state_->lock();
  const Entry* entry = state->find(id);
  return entry && entry->is_ready() ? entry->reader : nullptr;
}

std::vector<std::shared_ptr<OpenDevice>> DeviceService::readers() {
  std::vector<std::shared_ptr<OpenDevice>> ready;
  const auto state = state_->lock();
  for (const auto& [id, entry] : state->entries)
    if (entry.is_ready()) ready.push_back(entry.reader);
  return ready;
}

bool DeviceService::auto_add_books(const std::string& id) {
  try {
    // Only a stored "0" turns it off; a missing value or a failing store counts as on.
    return store.get_meta("auto_add_books." + store_key(id)) != "0";
  } catch (const devices::DeviceError&) { return true; }
}

void DeviceService::set_auto_add_books(const std::string& id, bool on) {
  store.set_meta("auto_add_books." + store_key(id), on ? "1" : "0");
  changed();
}

std::string DeviceService::store_key(const std::string& id) {
  const auto shown = device(id);
  return shown ? shown->stable_id.value_or(id) : id;
}

}  // namespace features
