// From what the back end lists, through the tracker, to opened readers.
#include "core/base/ascii.h"
#include "core/features/devices/job.h"
#include "core/features/devices/open_mounted.h"
#include "core/features/devices/open_mtp.h"
#include "core/features/devices/state.h"

namespace features {
namespace {

using namespace std::chrono_literals;
using namespace devices;
using core::Stop;

constexpr usb::Timeout probe_limit = 2s;
constexpr core::Clock::Time stall_patience = 1s;  // between the tries to tell a stalled reader of its card

// Of what has just been caught.
DeviceError as_device_error(const std::exception& failure) {
  const auto* error = dynamic_cast<const DeviceError*>(&failure);
  // A DeviceError is passed on as it is, and anything else becomes an io error with its text and
  // cause. current_exception() is null outside a handler, so call this only from a catch block.
  return error ? *error : DeviceError::io(failure.what(), core::to_error(std::current_exception()).cause);
}

}  // namespace

void DeviceService::start() {
  // The flag is read and set under one lock, so of two calls at the same time only one starts the
  // watcher.
  if (std::exchange(state_->lock()->is_started, true)) return;
  context.workers.run({}, [this](const Stop& stop) { watch(stop); });
}

void DeviceService::watch(const Stop& stop) {
  std::unique_ptr<usb::Backend::Watch> watching;
  only_log(devices_log, "devices can't be watched",
           [&] { watching = backend_.usb->watch([this] { state_->lock()->must_look = true; }); });
  for (;;) {
    bool must_look;
    {
      auto state = state_->lock();
      const auto deadline = state->tracker.next_deadline();
      // A job may move the tracker's deadline while this thread sleeps on the old one. The
      // comparison wakes it then: without must_look it handles an early Tick and comes round to
      // wait for the new deadline.
      const auto is_news = [&] { return state->must_look || state->tracker.next_deadline() != deadline; };
      if (!deadline)
        state.wait(stop, is_news);
      else
        state.wait_until(context.clock, *deadline, stop, is_news);
      // Cleared before the lists are fetched: a change reported during the listing sets it again
      // and brings another round, where clearing it afterwards would lose that change.
      must_look = std::exchange(state->must_look, false);
    }
    if (!must_look) {
      Step(*this).handle(input::Tick{});
      continue;
    }
    only_log(devices_log, "devices can't be listed", [&] {  // until the next change
      auto plugged = backend_.usb->devices();
      auto volumes = backend_.usb->volumes();
      Step step(*this);
      // handle() looks through state->volumes when a volume appears, so the new list must be in
      // place before this round's inputs are handled.
      step.state->volumes = volumes;
      const auto news =
          step.state->survey.compare(std::move(plugged), std::move(volumes), step.state->tracker.policy());
      for (const Input& input : news.inputs) step.handle(input);
      for (const usb::VolumeInfo& volume : news.to_mount) mount(volume);
    });
  }
}

void DeviceService::mount(const usb::VolumeInfo& volume) {
  context.workers.run({}, [this, volume](const Stop& stop) {
    only_log(devices_log, "a reader's volume was not mounted", [&] { backend_.usb->mount(volume, stop); });
  });
}

// Ends when the driver knows of all cards, or with the reader.
void DeviceService::follow_cards(const std::shared_ptr<OpenDevice>& reader, const Stop& stop) {
  // A change leaves the queue only when it has been dealt with. If a try is cut short by an
  // exception, the next one makes a new DeviceJob and meets the same change again.
  const auto follow = [&] {
    DeviceJob job(*this, reader, stop);
    for (bool are_more = true; are_more;) {
      const auto [storage, volume] = [&] {
        const auto state = state_->lock();
        return reader->card_changes_.front();
      }();
      try {
        volume ? job.device().add_storage(storage, *volume, stop) : job.device().remove_storage(storage, stop);
      } catch (const DeviceError& error) {
        // Rethrowing keeps the removal at the front of the queue for another try. Other
        // DeviceErrors are logged and their change counts as done, so that one bad card does not
        // hold up those behind it.
        if (!volume && job.device().capabilities().mode.is_until_reconnect) throw;
        core::log(core::Level::warn, devices_log, "a reader's card can't be used", {{"error", error}});
      }
      job.settle();
      reader->known.lock()->books = nullptr;
      const auto state = state_->lock();
      // change_card() starts a worker only when its push makes the size 1, so the pop and the
      // question for more share one lock. If a removal is pushed while an addition is under way,
      // the size is 2 and no second worker starts; the pop leaves 1 and this loop goes on. At 0 it
      // ends, and the next push starts a new worker.
      reader->card_changes_.pop_front();
      are_more = !reader->card_changes_.empty();
    }
  };
  while (!attempt(follow)) context.clock.sleep(stall_patience, stop);
}

void DeviceService::Step::handle(const Input& input) {
  // The entry must exist before track(), which drops actions whose key it can't find. An entry
  // that is already there stays unchanged.
  if (const auto* arrived = std::get_if<input::UsbArrived>(&input))
    state->entries.try_emplace(arrived->device.key, arrived->device);
  track(input);
  // Its card may have stayed mounted while its main memory was not.
  if (const auto* appeared = std::get_if<input::VolumeAppeared>(&input))
    for (const usb::VolumeInfo& volume : state->volumes)
      if (volume.usb_key == appeared->volume.usb_key && volume.node != appeared->volume.node && volume.mount_path)
        track(input::VolumeAppeared{volume});
  // This follows track() so that the actions of leaving still find their entry. close() must come
  // before the erasing, since its stop request tells a running job that the entry is gone.
  if (const auto* left = std::get_if<input::UsbLeft>(&input)) {
    if (Entry* entry = state->find(left->key)) close(*entry);
    state->entries.erase(left->key);
  }
}

void DeviceService::Step::plug_again(Entry& entry) {
  // Goes through track() because handle() would erase the entry that is in use here. The old work
  // is closed before the arrival is tracked, or close() would stop what the arrival has just
  // begun.
  track(input::UsbLeft{entry.usb.key});
  close(entry);
  entry.phase = {};
  entry.problem.reset();
  track(input::UsbArrived{entry.usb});
  for (const usb::VolumeInfo& volume : state->volumes)
    if (volume.usb_key == entry.usb.key && volume.mount_path) track(input::VolumeAppeared{volume});
}

void DeviceService::Step::track(const Input& input) {
  // Performing an action may call track() again, as AskProfile does. The inner input's actions are
  // then performed before the rest of this list.
  for (const Action& action : state->tracker.handle(input, service_.context.clock.now()))
    if (Entry* entry = state->find(action.key))
      std::visit([&](const auto& what) { perform(*entry, what); }, action.what);
}

void DeviceService::Step::perform(Entry& entry, const action::OpenMassStorage& wanted) {
  const VolumeOpening opening{entry.usb, wanted.volumes, *wanted.profile, service_.open_context_};
  open(entry, [opening, &step_hook = service_.backend_.step_hook](const Stop& stop) {
    VolumeOpening hooked = opening;
    if (step_hook) hooked.on_file_step = step_hook(opening.usb.key);
    return open_mounted(hooked, stop);
  });
}

void DeviceService::Step::perform(Entry& entry, const action::OpenMtp& wanted) {
  const MtpOpening opening{entry.usb, wanted.interface, *wanted.profile, service_.open_context_};
  open(entry, [opening, &usb = *service_.backend_.usb](const Stop& stop) { return open_mtp(usb, opening, stop); });
}

void DeviceService::Step::perform(Entry& entry, const action::ProbeMtp&) {
  begin(entry, [&service = service_, key = entry.usb.key](const Stop& stop) {
    input::MtpProbed probed{key};
    // Stays false when the request throws, so a failed probe differs from a completed one that
    // found no descriptor: that one has is_mtp false but remember true.
    probed.remember = attempt([&] {
      const auto descriptor = service.backend_.usb->ms_os_descriptor(key, probe_limit);
      probed.is_mtp = descriptor && core::is_same_ascii(descriptor->compatible_id, "MTP");
    });
    Step step(service);
    if (!stop.stop_requested()) step.handle(probed);
  });
}

void DeviceService::Step::perform(Entry& entry, const action::AskProfile&) {
  if (entry.reopen_as) track(input::ProfileChosen{entry.usb.key, entry.reopen_as->id});
}

void DeviceService::Step::perform(Entry& entry, const action::AddStorage& card) {
  change_card(entry, {card.storage, card.volume});
}

void DeviceService::Step::perform(Entry& entry, const action::RemoveStorage& card) {
  // Without a volume the change means removal to follow_cards().
  change_card(entry, {card.storage});
}

void DeviceService::Step::perform(Entry& entry, const action::Close& why) {
  close(entry);
  entry.problem = model::device_problem(why.error.kind, why.error.what(), why.error.error().cause);
}

void DeviceService::Step::perform(Entry& entry, const action::Notice& notice) { entry.notice = notice.message; }

void DeviceService::Step::perform(Entry& entry, const action::StatusChanged& change) {
  entry.phase = change.status;
  // open() stores the problem before it reports the end of the opening, so a change to failed must
  // leave it in place.
  if (entry.phase.kind != DevicePhase::failed) entry.problem.reset();
}

void DeviceService::Step::begin(Entry& entry, std::function<void(Stop)> work) {
  // Each work gets a fresh stop source, so stopping the former one does not touch its successor.
  // An entry thus has at most one work that has not been told to stop.
  std::exchange(entry.work, {}).request_stop();
  service_.context.workers.run(entry.work, std::move(work));
}

void DeviceService::Step::open(Entry& entry, Open open) {
  begin(entry,
        [&service = service_, open, usb = entry.usb, gate = entry.gate, closed = entry.closed](const Stop& stop) {
          const auto pass = gate->enter(stop);
          // close() leaves the release to a worker that may reach the gate after this job. Both
          // release under the gate, and the second reset() does nothing.
          if (const auto old = closed.lock()) old->device_.reset();  // it may still have its claim
          std::shared_ptr<OpenDevice> reader;
          input::OpenFinished finished{usb.key};
          try {
            reader = std::make_shared<OpenDevice>(usb, open(stop), gate);
            finished.storages = reader->info.volumes;
            // A reader whose storages can't be listed still counts as opened.
            attempt([&] {
              auto storages = reader->device_->storages(stop);
              reader->known.lock()->storages = std::move(storages);
            });
          } catch (const std::exception& failure) {
            core::check(stop);
            finished.error = as_device_error(failure);
            core::log(core::Level::warn, devices_log, "a reader can't be opened", {{"error", failure}});
          }

          Step step(service);
          // A stopped opening changes nothing in the entry. Its reader was declared after the
          // pass, so it is destroyed while the gate is still held.
          if (stop.stop_requested()) return;
          // Not null: an entry is closed before it is erased, and that would have stopped this
          // job.
          Entry& entry = *step.state->find(usb.key);
          if (const auto& error = finished.error) {
            // Asked before step.handle(finished), which may change the phase.
            const bool needs_rule =
                entry.phase.kind == DevicePhase::opening_mtp && error->kind == DeviceError::Kind::access_denied;
            entry.problem = model::device_problem(
                error->kind, std::string(needs_rule ? model::denied_advice : error->what()), error->error().cause);
          } else {
            // Must be set before the input is handled, as a resulting AddStorage makes
            // change_card() use entry.reader.
            entry.reader = reader;
            entry.info = reader->info;
          }
          step.handle(finished);
        });
}

void DeviceService::Step::close(Entry& entry) {
  entry.work.request_stop();
  if (!entry.reader) return;
  // Taken before the move below, which leaves entry.reader null. A second close() therefore ends
  // at the check above.
  entry.closed = entry.reader;
  entry.reader->gone_.request_stop();
  if (std::exchange(entry.is_notice_of_jobs, false)) entry.notice.reset();
  service_.context.workers.run({}, [reader = std::move(entry.reader)](const Stop&) {
    const auto pass = reader->gate_->enter({});  // behind its jobs, which have been told to end
    reader->device_.reset();
  });
}

void DeviceService::Step::change_card(Entry& entry, OpenDevice::CardChange change) {
  // The worker shares ownership, so the reader outlives its entry until the worker has ended.
  const std::shared_ptr<OpenDevice> reader = entry.reader;
  reader->card_changes_.push_back(std::move(change));
  if (reader->card_changes_.size() > 1) return;
  service_.context.workers.run(reader->gone_,
                               [&service = service_, reader](const Stop& stop) { service.follow_cards(reader, stop); });
}

}  // namespace features
