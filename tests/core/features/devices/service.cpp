// The machine that follows readers from plugging to eject, over simulated ones.
#include <gtest/gtest.h>

#include <atomic>
#include <random>
#include <ranges>

#include "core/base/files.h"
#include "core/features/devices/job.h"
#include "local/readers/hub.h"
#include "tests/core/features/desk.h"
#include "tests/support/seed.h"

namespace {

using namespace std::chrono_literals;
using features::DeviceJob;
using model::DeviceState;
using Problem = model::DeviceProblemKind;

// Simulated readers on a desktop that unmounts their volumes, or fails to list them.
struct Desktop final : usb::Backend {
  explicit Desktop(local::Readers& readers) : readers(readers) {}

  // Both a test and the service's own mount() come through here. Each lock ends with its
  // statement, so the set is free again when the listener is told, and volumes(), which locks it
  // too, can run in answer.
  void set_mounted(const std::string& node, bool is_mounted) {
    is_mounted ? (void)unmounted.lock()->erase(node) : (void)unmounted.lock()->insert(node);
    tell();
  }
  void tell() {
    // The listener is copied out and called with the lock released, so that it may run for long or
    // lead back here.
    const auto listener = *changed.lock();
    if (listener) listener();
  }

  std::vector<usb::UsbDeviceInfo> devices() override {
    // What is plugged and whether to fail are both read before the count goes up. A test that has
    // seen the count grow can thus change the flag without altering the look it waited for.
    const auto plugged = readers.devices();
    const bool fails = fails_to_list;
    ++listings;
    if (fails) throw core::Failure(core::ErrorCategory::internal, "no sysfs");
    return plugged;
  }
  std::vector<usb::VolumeInfo> volumes() override {
    auto volumes = readers.volumes();
    for (usb::VolumeInfo& volume : volumes)
      if (unmounted.lock()->contains(volume.node)) volume.mount_path.reset();
    return volumes;
  }
  std::unique_ptr<Watch> watch(std::function<void()> listener) override {
    ++watchers;
    *changed.lock() = listener;
    return readers.watch(listener);
  }
  void mount(const usb::VolumeInfo& volume, const core::Stop&) override {
    if (fails_to_mount) throw core::Failure(core::ErrorCategory::internal, "no file system");
    set_mounted(volume.node, true);
  }
  void eject(std::span<const usb::VolumeInfo> volumes, const core::Stop& stop) override {
    // The hook may throw, and then the real eject does not take place. It is given the key of the
    // first volume, so the span must not be empty.
    if (before_eject) before_eject(volumes[0].usb_key);
    readers.eject(volumes, stop);
  }
  std::unique_ptr<usb::Link> open_mtp(const std::string& key, std::uint8_t interface) override {
    return readers.open_mtp(key, interface);
  }

  local::Readers& readers;
  core::Guarded<std::set<std::string>> unmounted;
  core::Guarded<std::function<void()>> changed;
  std::function<void(const std::string&)> before_eject;
  std::atomic<bool> fails_to_list = false, fails_to_mount = false;
  std::atomic<int> listings = 0, watchers = 0;
};

// A desk with the device service started over the simulated desktop. Tests move its clock by hand,
// so settling and retries go on when a test advances the time.
struct Machine : support::Desk {
  Machine() { devices.start(); }
  ~Machine() {
    // A worker held at a stalled step is let go by the unplugging, so this has to come before the
    // core is finished.
    for (const auto& device : hub.readers.devices()) hub.readers.unplug(device.key);  // ends stalls
    core.finish();
  }

  // Makes a second service over the same core and desktop, which stands for the next start of the
  // application.
  features::DeviceService another_start() { return {{core, {}}, {&desktop, hub.backend().step_hook}}; }
  model::ConnectedDevice shown(const std::string& id) { return devices.device(id).value(); }
  void await(const std::string& id, DeviceState state) {
    // The presence is checked first, because shown() throws for an id that the service does not
    // know yet.
    loop.until([&] { return devices.device(id) && shown(id).state == state; });
  }
  // The state must be seen as detecting before the clock moves. Time that passed earlier would not
  // count towards the settling, and the wait for ready would not end.
  void settle(const std::string& id) {
    await(id, DeviceState::detecting);
    clock.advance(1500ms);
    await(id, DeviceState::ready);
  }
  std::string plug(const std::string& kind) {
    const std::string id = hub.plug(kind);
    // Readers that speak MTP become ready without time having to pass, while those with volumes
    // must settle first.
    kind.ends_with("mtp") ? await(id, DeviceState::ready) : settle(id);
    return id;
  }
  // A reader that speaks MTP, harmed before the service hears of it.
  std::string plug_mtp(const std::function<void(local::Responder&)>& harm) {
    // The failing list keeps the service from opening the reader between the plugging and the
    // harm. Once the harm is done, tell() makes it look again.
    desktop.fails_to_list = true;
    const std::string id = hub.plug("mtp");
    harm(*hub.readers.responder(id));
    desktop.fails_to_list = false;
    desktop.tell();
    return id;
  }
  // Constructing the job waits for its turn, and its destruction lets the next one in. The listing
  // goes through run(), which words the failure when the reader has gone in the meantime.
  std::size_t list(const std::string& id, const core::Stop& stop = {}) {
    const DeviceJob job(devices, id, stop);
    return job.run([&] { return job.device().list_books({}, {}, job.stop()).size(); });
  }

  // The order of these members matters: the desktop refers to the hub's readers, and the service
  // is built from both.
  local::Hub hub{folder / "readers"};
  Desktop desktop{hub.readers};
  features::DeviceService devices = another_start();
};

// Gives the message of the failure, or an empty text if the step went through.
std::string failure_text(const std::function<void()>& step) {
  try {
    step();
    return "";
  } catch (const std::exception& failure) { return failure.what(); }
}

class DeviceMachine : public testing::Test, public Machine {};

TEST_F(DeviceMachine, EveryKindOpensListsAndEjectsAndIsTheSameReaderNextTime) {
  // The machine has been started already. This second start must do no harm, and the single
  // watcher counted at the end shows that it adds no second watch.
  devices.start();
  for (const std::string& kind : local::reader_kinds()) {
    SCOPED_TRACE(kind);
    const std::string id = plug(kind);
    const model::ConnectedDevice first = shown(id);
    EXPECT_TRUE(first.can(&model::Capabilities::send_books));
    EXPECT_TRUE(first.storages.at(0).free_bytes);
    EXPECT_GT(list(id), 0u);
    EXPECT_TRUE(devices.auto_add_books(id));
    devices.set_auto_add_books(id, false);

    devices.eject(id, {});
    // An ejected reader stays on show with its name until it is unplugged, but takes no more jobs.
    EXPECT_EQ(shown(id).state, DeviceState::ejected);
    EXPECT_EQ(shown(id).name, first.name);
    EXPECT_EQ(failure_text([&] { list(id); }), "device disconnected");
    hub.unplug(kind);
    const std::string again = plug(kind);
    // The id belongs to one plugging and is unknown after it, while the stable id is the same next
    // time. The choice about adding books was made under the old id and must hold under the new
    // one.
    EXPECT_FALSE(devices.device(id));
    EXPECT_EQ(failure_text([&] { devices.eject(id, {}); }), "device disconnected");
    EXPECT_EQ(shown(again).stable_id, first.stable_id);
    EXPECT_FALSE(devices.auto_add_books(again));
  }
  EXPECT_EQ(desktop.watchers, 1);
}

// One job is held open by the test, so that others have to queue behind it. The first half covers
// the caller who cancels and the eject that is refused, the second the reader that is pulled out.
TEST_F(DeviceMachine, JobsWaitInLineHoldOffTheEjectAndEndWithTheirCallerOrTheirReader) {
  const std::string id = plug("generic");
  std::optional<DeviceJob> running(std::in_place, devices, id, core::Stop());
  std::stop_source caller;
  const auto cancelled = core.workers.start([&](auto) { return failure_text([&] { list(id, caller.get_token()); }); });
  const auto waiting = core.workers.start([&](auto) { return list(id); });
  // Both calls must be in the queue before anything else is tried, whichever came first.
  loop.until([&] { return shown(id).queued == 2; });
  EXPECT_EQ(failure_text([&] { devices.eject(id, {}); }),
            "device busy: A transfer is still running. Cancel it to eject.");
  EXPECT_TRUE(shown(id).notice);
  caller.request_stop();
  // The cancelled job ends while the running one still holds the reader, so it does not need to
  // reach its turn to notice the stop.
  EXPECT_EQ(cancelled.wait({}), "cancelled");
  running.reset();
  EXPECT_GT(waiting.wait({}), 0u);
  EXPECT_FALSE(shown(id).busy);
  EXPECT_FALSE(shown(id).notice);

  running.emplace(devices, id, core::Stop());
  const auto left_behind = core.workers.start([&](auto) { return failure_text([&] { list(id); }); });
  loop.until([&] { return shown(id).queued == 1; });
  hub.unplug("generic");
  // The waiting job fails although the running one has not let go. The running one gets a stop
  // request instead, and ends when its own code heeds it.
  EXPECT_EQ(left_behind.wait({}), "device disconnected");
  loop.until([&] { return running->stop().stop_requested(); });
  // The body reports a cancellation, but nobody cancelled: the reader went away. run() must tell
  // the two apart and name the real reason.
  EXPECT_EQ(failure_text([&] { running->run([] { throw core::Cancelled(); }); }), "device disconnected");
}

TEST_F(DeviceMachine, AfterARefusedEjectTheReaderIsOpenedAnewAndKeepsTheNotice) {
  const std::string id = plug("kobo");
  const auto first = devices.reader(id);
  hub.readers.hold_busy(id, true);
  EXPECT_EQ(failure_text([&] { devices.eject(id, {}); }), "device busy: the volume is in use");
  // The refusal sends the reader back through detecting. It becomes ready as a new open device,
  // which is why it differs from the one taken before.
  settle(id);
  EXPECT_NE(devices.reader(id), first);
  EXPECT_GT(list(id), 0u);
  EXPECT_EQ(shown(id).notice, "the volume is in use");

  hub.readers.hold_busy(id, false);
  devices.eject(id, {});
  // The notice outlives the reopening but goes with the eject that succeeds.
  EXPECT_FALSE(shown(id).notice);
}

TEST_F(DeviceMachine, AnEjectThatIsRefusedHalfWayMountsWhatItHasUnmounted) {
  const std::string id = plug("generic");
  const std::vector<usb::VolumeInfo> volumes = hub.readers.volumes_of(id);
  // Unmounts the first volume and then reports the reader as in use, so that the service is left
  // with one volume mounted and one not.
  desktop.before_eject = [&](const std::string&) {
    desktop.set_mounted(volumes[0].node, false);
    throw usb::EjectError(usb::EjectError::Kind::in_use);
  };
  EXPECT_NE(failure_text([&] { devices.eject(id, {}); }), "");
  // The set is empty only if the service has mounted the volume again by the time its eject
  // returns with the failure.
  EXPECT_TRUE(desktop.unmounted.lock()->empty());
  // Time moves in small steps for as long as the reader is detecting. The unmounting and mounting
  // both tell of a change, so one fixed jump might fall before the last settling begins.
  loop.until([&] {
    if (shown(id).state == DeviceState::detecting) clock.advance(100ms);
    return shown(id).state == DeviceState::ready;
  });
  EXPECT_EQ(shown(id).storages.size(), 2u);
  EXPECT_EQ(devices.reader(id)->info.volumes.at(model::StorageId::main), volumes[0].node);

  // The drives have gone, and only their last answer was bad.
  desktop.before_eject = [&](const std::string&) {
    hub.readers.eject(volumes, {});
    throw usb::EjectError(usb::EjectError::Kind::failed, "timeout");
  };
  // This must not throw: the drives are gone, and that counts for more than the error that came
  // back.
  devices.eject(id, {});
  EXPECT_EQ(shown(id).state, DeviceState::ejected);
}

TEST_F(DeviceMachine, WithACardInUseItIsNotSafeToUnplugThoughTheMainMemoryStaysUnmounted) {
  const std::string id = plug("generic"), main = hub.readers.volumes_of(id)[0].node;
  // With mounting broken too, the service cannot undo the half-done eject, and the main memory
  // stays unmounted. The reader must still not be shown as ejected, as its card is in use.
  desktop.fails_to_mount = true;
  desktop.before_eject = [&](const std::string&) {
    desktop.set_mounted(main, false);
    throw usb::EjectError(usb::EjectError::Kind::in_use);
  };
  EXPECT_NE(failure_text([&] { devices.eject(id, {}); }), "");
  EXPECT_NE(shown(id).state, DeviceState::ejected);
  for (int i = 0; i < 2; ++i) {  // the second look begins when the first has seen that it is gone
    const int before = desktop.listings;
    desktop.tell();
    loop.until([&] { return desktop.listings > before; });
  }

  desktop.set_mounted(main, true);  // by its user
  loop.until([&] {
    if (shown(id).state == DeviceState::detecting) clock.advance(100ms);
    return shown(id).state == DeviceState::ready;
  });
  EXPECT_EQ(shown(id).storages.size(), 2u);
}

TEST_F(DeviceMachine, AReaderWhoseVolumeIsMountedAgainTakesJobs) {
  const std::string id = plug("kindle"), node = hub.readers.volumes_of(id)[0].node;
  for (const bool by_retry : {false, true}) {
    desktop.set_mounted(node, false);
    // With its main volume unmounted the reader fails as disconnected, though it is still plugged
    // in.
    await(id, DeviceState::failed);
    EXPECT_EQ(shown(id).problem.value().kind, Problem::disconnected);
    const int before = desktop.listings;
    // The first time the user mounts the volume, the second time retry() has to make the service
    // do so.
    by_retry ? devices.retry(id) : desktop.set_mounted(node, true);
    // Waits until the volume is mounted and the service has looked again, so that the wait below
    // does not judge a state from before the change.
    loop.until([&] { return desktop.listings > before && desktop.unmounted.lock()->empty(); });
    loop.until([&] {
      if (shown(id).state == DeviceState::detecting) clock.advance(100ms);
      return shown(id).state == DeviceState::ready;
    });
    EXPECT_GT(list(id), 0u);
  }
}

TEST_F(DeviceMachine, ACardThatGoesOrComesChangesTheStoragesAndAsksForANewListing) {
  const std::string id = plug("generic"), card = hub.readers.volumes_of(id).at(1).node;
  for (const bool is_in : {false, true}) {
    // Plants an empty listing as already known. The wait below ends once the change of the card
    // has dropped it, first when the card goes and then when it comes back.
    devices.reader(id)->known.lock()->books = std::make_shared<features::OpenDevice::Books>();
    desktop.set_mounted(card, is_in);
    loop.until([&] { return !shown(id).is_listed; });
    EXPECT_EQ(shown(id).storages.size(), is_in ? 2u : 1u);
  }
}

TEST_F(DeviceMachine, WhileOneReaderWaitsToBeUnlockedAnotherListsAndEjects) {
  // The reader is locked before the service can open it, so its opening goes on waiting while the
  // other reader settles, lists and ejects.
  const std::string locked = plug_mtp([](local::Responder& reader) { reader.set_storage({.is_locked = true}); });
  await(locked, DeviceState::opening);
  const std::string kobo = plug("kobo");
  EXPECT_GT(list(kobo), 0u);
  devices.eject(kobo, {});
  EXPECT_EQ(shown(locked).state, DeviceState::opening);

  devices.retry(locked);  // must not meet the claim of the opening before
  hub.readers.responder(locked)->set_storage({});
  // The opening asks again as time passes, so the clock has to move before the unlocking is
  // noticed.
  loop.until([&] {
    clock.advance(100ms);
    return shown(locked).state != DeviceState::opening;
  });
  EXPECT_GT(list(locked), 0u);
}

TEST_F(DeviceMachine, ADeniedClaimNamesTheRuleAndIsTriedAgainWhenAsked) {
  const std::string id = plug_mtp([](local::Responder& reader) { reader.deny(true); });
  await(id, DeviceState::failed);
  EXPECT_EQ(shown(id).problem.value().kind, Problem::access_denied);
  // The message must lead the user to the remedy on Linux, not merely say that access was denied.
  EXPECT_TRUE(shown(id).problem->message.contains("udev rule"));
  hub.readers.responder(id)->deny(false);
  devices.retry(id);
  await(id, DeviceState::ready);
  EXPECT_FALSE(shown(id).problem);
}

TEST_F(DeviceMachine, AFailedListingIsTriedAgainAtTheNextChange) {
  // The look made at the start has to be over first, or it could be taken for the one that is
  // meant to fail.
  loop.until([&] { return desktop.listings > 0; });
  desktop.fails_to_list = true;
  const int before = desktop.listings;
  const std::string id = hub.plug("mtp");
  // After this the look for the new reader has failed for certain. Clearing the flag tells nobody,
  // so it is the next plugging that brings the first reader in.
  loop.until([&] { return desktop.listings > before; });
  desktop.fails_to_list = false;
  plug("kindle-mtp");
  await(id, DeviceState::ready);
}

TEST_F(DeviceMachine, AnIgnoredReaderStaysHiddenAtTheNextStartWhichAlsoEmptiesTheScratchFolder) {
  devices.ignore(plug("mtp"));
  EXPECT_TRUE(devices.devices().empty());
  core::write_file(devices.scratch_folder / "left.epub", "");

  // The folder is emptied by the construction alone, before start(). Its parent must be open to
  // the owner and nobody else.
  features::DeviceService next = another_start();
  EXPECT_TRUE(std::filesystem::is_empty(next.scratch_folder));
  EXPECT_EQ(std::filesystem::status(next.scratch_folder.parent_path()).permissions(),
            std::filesystem::perms::owner_all);
  next.start();
  const std::string kindle = hub.plug("kindle");
  // The ignored reader was plugged in earlier. Once the newer one is shown, the service has looked
  // at both, and a count of one means that the other was passed over.
  loop.until([&] { return next.device(kindle).has_value(); });
  EXPECT_EQ(next.devices().size(), 1u);
  // The second service is destroyed before the machine is, so the core's work has to end while it
  // still exists.
  core.finish();
}

TEST(DeviceClient, WordsWhatFailsAndSaysWhyTheServiceCannotStart) {
  support::Desk desk;
  local::Hub hub(desk.folder / "readers");
  // A plain file stands where the service needs a folder. The start must fail with a message that
  // names the data directory, and the client must still answer with an empty list.
  core::write_file(desk.folder / "data/devices", "in the way");
  const features::Features without(desk.core, hub.backend());
  EXPECT_TRUE(desk.failure(without.clients().devices->start()).starts_with("data_dir: "));
  EXPECT_TRUE(without.clients().devices->devices().empty());

  std::filesystem::remove(desk.folder / "data/devices");
  const features::Features with(desk.core, hub.backend());
  interface::DeviceClient& client = *with.clients().devices;
  std::vector<model::ConnectedDevice> heard;
  const auto listening = client.onChange([&](auto) { heard = client.devices(); });
  EXPECT_EQ(desk.failure(client.start()), "");
  const std::string id = hub.plug("mtp");
  desk.loop.until([&] { return !heard.empty() && heard[0].state == DeviceState::ready; });
  EXPECT_EQ(desk.failure(client.listBooks(id, {})), "");
  desk.loop.until([&] { return heard[0].is_listed; });
  EXPECT_EQ(desk.failure(client.eject(id)), "");
  // The client words the failure for people, where the service itself says "device disconnected".
  EXPECT_EQ(desk.failure(client.listBooks(id, {})), "The device was disconnected.");
  desk.core.finish();
}

// Plays random plugging, mounting, ejecting, failing and listing against the service. Two things
// are checked: no two jobs of one reader overlap, with each other or with an eject, and once all
// is quiet the devices shown are those plugged in, each in a lasting state.
TEST(DeviceMachineAtRandom, JobsRunAloneAndWhatIsShownAtRestIsTrue) {
  for (unsigned turn = 1; turn <= 4 && !testing::Test::HasFailure(); ++turn) {
    SCOPED_TRACE("turn " + std::to_string(turn));
    // The turn is added to the seed, so the turns differ and a failing one can be repeated from
    // the same seed.
    std::mt19937 random(support::seed() + turn);
    // Declared before the machine so that it outlives the jobs on the machine's workers, which
    // count in it.
    core::Guarded<std::map<std::string, int>> running;
    Machine machine;
    features::DeviceService& devices = machine.devices;
    local::Readers& readers = machine.hub.readers;
    machine.desktop.before_eject = [&](const std::string& id) { EXPECT_EQ((*running.lock())[id], 0); };
    const auto list_alone = [&](const std::string& id, const core::Stop& stop) {
      const DeviceJob job(devices, id, stop);
      // The count goes from 0 to 1 while the job holds the reader. A second job let in at the same
      // time would make it 2. Failures of the listing are swallowed, so the count comes down again
      // before the job ends and the next one may begin.
      EXPECT_EQ(++(*running.lock())[id], 1);
      failure_text([&] { job.device().list_books({}, {}, job.stop()); });
      --(*running.lock())[id];
    };

    const std::vector<std::string> kinds = local::reader_kinds();
    std::map<std::string, std::string> plugged;
    std::vector<core::Work<std::string>> calls;
    const auto call = [&](std::function<void(const core::Stop&)> body) {
      calls.push_back(
          machine.core.workers.start([=](const core::Stop& stop) { return failure_text([&] { body(stop); }); }));
    };
    std::stop_source caller;
    for (int round = 0; round < 8; ++round) {
      for (int step = 0; step < 40; ++step) {
        const std::string kind = kinds[random() % kinds.size()];
        if (!plugged.contains(kind)) plugged[kind] = machine.hub.plug(kind);
        const std::string id = plugged[kind];
        const auto volumes = readers.volumes_of(id);
        // Of sixteen values, five fall to the default and start a listing, and two move the clock.
        // The others have one each, so jobs are by far the most frequent step.
        switch (random() % 16) {
          case 0: machine.hub.unplug(kind), plugged.erase(kind); break;
          case 1:
            if (!volumes.empty()) machine.desktop.set_mounted(volumes[random() % volumes.size()].node, random() % 2);
            break;
          case 2: call([&, id](const core::Stop& stop) { devices.eject(id, stop); }); break;
          case 3: readers.hold_busy(id, random() % 2); break;
          case 4: devices.retry(id); break;
          case 5: readers.fail_step(id, 1 + random() % 8); break;
          // An older stall is ended before a new one is set, so that a worker already held there
          // is let go.
          case 6: readers.end_stall(id), readers.stall_step(id, 1 + random() % 8); break;
          case 7: readers.end_stall(id); break;
          // Stops the jobs that were given the old source. Those started later take their token
          // from the fresh one.
          case 8: std::exchange(caller, {}).request_stop(); break;
          case 9:
          case 10: machine.clock.advance(1500ms); break;
          // The token is taken here, on the test's thread, because the source may have been
          // exchanged by the time a worker runs the body.
          default: call([&, id, stop = caller.get_token()](const core::Stop&) { list_alone(id, stop); });
        }
        // Lets the workers come a little further, or not.
        if (random() % 3 == 0) machine.loop.until([turns = 0]() mutable { return ++turns > 1; });
      }

      // Calls off the failures and stalls still pending, as otherwise a held worker could keep the
      // round from coming to rest.
      for (const auto& [kind, id] : plugged) readers.fail_step(id, 0), readers.stall_step(id, 0), readers.end_stall(id);
      const auto end_calls = [&] {  // gives the last one's failure
        machine.loop.until([&] {
          // Some calls wait for time to pass, such as an opening that tries again, so the clock
          // runs while they finish.
          machine.clock.advance(100ms);
          return std::ranges::none_of(calls, &core::Work<std::string>::running);
        });
        return calls.empty() ? "" : std::exchange(calls, {}).back().wait({});
      };
      end_calls();
      // At rest: the plugged ones and no others are shown, and none hangs between two states.
      machine.loop.until([&] {
        machine.clock.advance(500ms);
        std::size_t resting = 0;
        const auto shown = devices.devices();
        for (const model::ConnectedDevice& device : shown) {
          // A reader that was unplugged may be shown for a moment longer. The condition is then
          // simply tried again, and a reader that stayed for good would keep the loop from ending.
          if (std::ranges::count(plugged | std::views::values, device.id) == 0) return false;
          if (device.state == DeviceState::failed || device.state == DeviceState::ejected) ++resting;
          if (device.state != DeviceState::ready) continue;
          // Being shown as ready is not enough: a job must also get its turn. Its listing may fail
          // unnoticed, but a refused job gives a message and does not count. With three plugged
          // in, one failed and two ready, both jobs must be granted to reach 3.
          call([&](const core::Stop& stop) { list_alone(device.id, stop); });
          resting += end_calls().empty();
        }
        return shown.size() == plugged.size() && resting == plugged.size();
      });
    }

    // Whatever happened to them, all work after a new plugging.
    for (const auto& [kind, id] : plugged) machine.hub.unplug(kind);
    for (const std::string& kind : kinds) EXPECT_GT(machine.list(machine.plug(kind)), 0u) << kind;
    machine.core.finish();
  }
}

}  // namespace
