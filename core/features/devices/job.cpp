/*
 * Lets jobs work on a reader one at a time, and reports their failures as a departure or a
 * cancellation where either has happened. A job first takes a ticket, which counts it under the
 * service's lock, then joins the caller's stop and the reader's leaving into one token, then waits
 * at the gate. Destruction runs backwards, so the gate is free before the count drops.
 */
#include "core/features/devices/job.h"

#include "core/features/devices/state.h"

namespace features {

using devices::DeviceError;

DeviceJob::Ticket::Ticket(DeviceService& service, std::shared_ptr<OpenDevice> wanted)
    : service(service), reader(std::move(wanted)) {
  if (!reader) throw DeviceError(DeviceError::Kind::disconnected);
  const DeviceService::Step step(service);
  const auto* entry = step.state->find(reader->usb.key);
  // The key alone is not enough: after a new opening the entry may hold another OpenDevice.
  if (!entry || !entry->is_ready() || entry->reader != reader) throw DeviceError(DeviceError::Kind::disconnected);
  ++reader->jobs_;
}

DeviceJob::Ticket::~Ticket() {
  const DeviceService::Step step(service);
  if (--reader->jobs_ > 0 || reader->is_gone()) return;
  auto* entry = step.state->find(reader->usb.key);
  if (entry && std::exchange(entry->is_notice_of_jobs, false)) entry->notice.reset();
}

DeviceJob::DeviceJob(DeviceService& service, std::shared_ptr<OpenDevice> wanted, const core::Stop& stop)
    : ticket_(service, std::move(wanted)),
      caller_(stop),
      on_cancel_(stop, [this] { either_.request_stop(); }),
      on_leaving_(reader().gone_.get_token(), [this] { either_.request_stop(); }),
      pass_(enter()) {
  // The reader may have left or the caller cancelled just as the gate opened.
  check();
}

core::Gate::Pass DeviceJob::enter() {
  try {
    return reader().gate_->enter(stop());
  } catch (...) { settle_error(); }
}

void DeviceJob::check() const {
  if (reader().is_gone()) throw DeviceError(DeviceError::Kind::disconnected);
  core::check(caller_);
}

void DeviceJob::settle() {
  const core::Stop stop = reader().gone_.get_token();  // also for a caller who has cancelled
  try {
    device().settle(stop);
  } catch (const std::exception& failure) {
    core::log(core::Level::warn, devices_log, "a reader did not settle", {{"error", failure}});
  }
  // A separate try, so that the storages are asked for even when settling failed. The device
  // answers before `known` is locked, which keeps the lock short.
  try {
    auto storages = device().storages(stop);
    reader().known.lock()->storages = std::move(storages);
  } catch (const std::exception& failure) {
    core::log(core::Level::debug, "qvl_core::devices", "storages unavailable", {{"error", failure}});
  }
}

void DeviceJob::settle_error() const {
  // If this throws, its error replaces the one being handled; otherwise that one is rethrown
  // unchanged.
  check();
  try {
    throw;
  } catch (const DeviceError& error) {
    if (error.kind == DeviceError::Kind::disconnected)
      core::log(core::Level::info, "qvl_core::devices", "device went away during an operation",
                {{"device", reader().usb.key}});
    throw;
  }
}

}  // namespace features
