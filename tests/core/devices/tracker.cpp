/*
 * Drives the Tracker, which takes events about devices and volumes and answers with actions, and
 * the Survey, which makes such events from two lists. Time is passed in with every call, so
 * waiting costs nothing and deadlines can be checked to the millisecond. The first tests follow
 * single devices through their phases. The random test then plays a service that obeys the
 * actions, and compares after each event what it holds with what the tracker has told it.
 */
#include "core/devices/tracker.h"

#include <gtest/gtest.h>

#include <random>

#include "core/devices/survey.h"
#include "tests/support/seed.h"

namespace devices {
namespace {

using namespace std::chrono_literals;
using namespace input;
using model::StorageId;
using Kind = DeviceError::Kind;

// The ids decide the path each device takes: kobo matches one profile outright, stick leads only
// to a question, kindle says "MTP" on interface 1, and camera has unknown ids with a still image
// interface, number 2.
const usb::UsbDeviceInfo kobo{"kobo", 0x2237, 0x4228, 0x110, 0, {}, {}, "N1", {{0, 8}}};
const usb::UsbDeviceInfo stick{"stick", 0x951, 0x1666, 1, 0, {}, {}, "S1", {{0, 8}}};
const usb::UsbDeviceInfo kindle{"kindle", 0x1949, 0x9981, 1, 0, {}, {}, "G1", {{1, 0xFF, 0, 0, "MTP"}}};
const usb::UsbDeviceInfo camera{"camera", 0x1234, 1, 1, 0, {}, {}, "C1", {{0, 3}, {2, 6, 1, 1}}};

usb::VolumeInfo volume(const std::string& node, const std::string& key = "kobo") {
  return {.node = node, .usb_key = key, .mount_path = "/media/" + node};
}

// Tells the tracker's actions in words.
struct Tracking : testing::Test {
  // Gives the actions in their order, separated by commas, and keeps the last status for tests
  // that look closer. The two name tables are indexed by the variant's alternative and by the
  // phase, so they must follow the order of those declarations. Both kinds of opening share one
  // word.
  std::string on(const Input& input) {
    constexpr const char* actions[] = {"Open", "OpenMtp", "Probe", "Ask", "Add", "Remove", "Close", "Eject", "Notice"};
    constexpr const char* phases[] = {"ignored", "choice",   "detecting", "opening", "opening",
                                      "ready",   "ejecting", "ejected",   "failed"};
    std::string told;
    for (const Action& action : tracker.handle(input, now)) {
      if (!told.empty()) told += ", ";
      const auto* changed = std::get_if<action::StatusChanged>(&action.what);
      if (changed) status = changed->status;
      told += changed ? phases[status.kind] : actions[action.what.index()];
      if (const auto* open = std::get_if<action::OpenMassStorage>(&action.what))
        for (const usb::VolumeInfo& volume : open->volumes) told += ' ' + volume.node;
      if (const auto* open = std::get_if<action::OpenMtp>(&action.what)) told += ' ' + std::to_string(open->interface);
      if (const auto* notice = std::get_if<action::Notice>(&action.what)) told += ' ' + notice->message;
    }
    return told;
  }
  // Expects the next deadline exactly this far away, sees that a tick one millisecond earlier does
  // nothing, and returns what the tick on time brings. It moves now along, so calls can follow one
  // another.
  std::string after(Tracker::Time time) {
    EXPECT_EQ(tracker.next_deadline(), now + time);
    now += time - 1ms;
    EXPECT_EQ(on(Tick{}), "");
    now += 1ms;
    return on(Tick{});
  }

  Tracker tracker{ProfileTable::builtin()};
  Tracker::Time now = 1h;
  DevicePhase status;
};

TEST_F(Tracking, AReaderSettlesOpensLosesItsCardAndIsEjected) {
  EXPECT_EQ(on(UsbArrived{kobo}), "detecting");
  on(VolumeAppeared{volume("sdc")});
  // The second volume starts the wait anew: the 1500 ms below are counted from sdb, not from sdc.
  now += 1s;
  on(VolumeAppeared{volume("sdb")});
  EXPECT_EQ(after(1500ms), "opening, Open sdc sdb");
  // The engine decides which volume is the main one, here the one that came second. The tracker
  // learns it from this answer and must go by it from then on.
  EXPECT_EQ(on(OpenFinished{"kobo", {}, {{StorageId::main, "sdb"}, {StorageId::card_a, "sdc"}}}), "ready");
  EXPECT_EQ(on(VolumeGone{"sdc"}), "Remove");  // though it came first
  EXPECT_EQ(on(VolumeAppeared{volume("sdc")}), "Add");
  EXPECT_EQ(on(EjectRequested{"kobo", true}), "Notice A transfer is still running. Cancel it to eject.");
  EXPECT_EQ(on(EjectRequested{"kobo"}), "ejecting, Eject");
  // A volume that vanishes during an ejection is expected and not reported yet. As the ejection
  // then fails, the removal of the card is made up for after the return to ready.
  EXPECT_EQ(on(VolumeGone{"sdc"}), "");
  EXPECT_EQ(on(EjectFinished{"kobo", usb::EjectError(usb::EjectError::Kind::in_use)}),
            "ready, Notice the volume is in use, Remove");
  on(EjectRequested{"kobo"});
  EXPECT_EQ(on(VolumeGone{"sdb"}), "");
  EXPECT_EQ(on(EjectFinished{"kobo"}), "ejected");
  // The ejected reader is still plugged in, and a volume that shows up again must not open it.
  EXPECT_EQ(on(VolumeAppeared{volume("sdb")}), "");
  EXPECT_EQ(tracker.next_deadline(), std::nullopt);
}

TEST_F(Tracking, ALockedReaderIsWaitedForAndAFailedOpeningIsTriedOnceMore) {
  on(UsbArrived{kobo});
  // A known reader without a volume may be locked, so it fails with a reason of its own, and a
  // volume that comes later still starts the detection.
  EXPECT_EQ(after(20s), "failed");
  EXPECT_TRUE(status.is_no_storage);
  EXPECT_EQ(on(VolumeAppeared{volume("sdb")}), "detecting");
  after(1500ms);
  on(OpenFinished{"kobo", DeviceError(Kind::access_denied)});  // which no retry mends, and which uses none up
  EXPECT_EQ(tracker.next_deadline(), std::nullopt);
  on(VolumeAppeared{volume("sdb")});
  after(1500ms);
  on(OpenFinished{"kobo", DeviceError::io("timeout")});
  EXPECT_EQ(status.message, "io: timeout");
  // The retry goes back to detecting and waits for the volumes to settle again before it opens.
  EXPECT_EQ(after(5s), "detecting");
  EXPECT_EQ(after(1500ms), "opening, Open sdb");
  EXPECT_EQ(on(OpenFinished{"kobo", DeviceError::io("timeout")}), "failed");
  // The one retry is used up, so nothing is left to wait for.
  EXPECT_EQ(tracker.next_deadline(), std::nullopt);
}

TEST_F(Tracking, AnEmptyCardSlotIsNoReaderUntilACardIsInIt) {
  on(UsbArrived{stick});
  // The ids alone prove nothing here, so the wait ends in "ignored" and not in "failed" as for the
  // kobo.
  EXPECT_EQ(after(20s), "ignored");
  EXPECT_EQ(on(VolumeAppeared{volume("sdb", "stick")}), "detecting");
  EXPECT_EQ(after(1500ms), "choice, Ask");
}

TEST_F(Tracking, AnMtpReaderThatDoesNotSaySoIsProbedOnceAndOpenedAsChosen) {
  EXPECT_EQ(on(UsbArrived{camera}), "Probe");
  EXPECT_EQ(on(MtpProbed{"camera", true, true}), "choice, Ask");
  // A profile that is not in the table changes nothing, and the question stays open for the next
  // answer.
  EXPECT_EQ(on(ProfileChosen{"camera", "unheard-of"}), "");
  EXPECT_EQ(on(ProfileChosen{"camera", "boox-android"}), "opening, OpenMtp 2");
  EXPECT_EQ(on(UsbLeft{"camera"}), "Close");
  // The result of the probe outlasts the unplugging, so there is no second Probe. The chosen
  // profile does not, and the question comes again.
  EXPECT_EQ(on(UsbArrived{camera}), "choice, Ask");
}

TEST_F(Tracking, AnMtpReaderIsRetriedOverMtpAndClosedWhenItIsIgnored) {
  EXPECT_EQ(on(UsbArrived{kindle}), "opening, OpenMtp 1");
  on(OpenFinished{"kindle", DeviceError::busy("in use")});
  after(5s);
  EXPECT_EQ(after(1500ms), "opening, OpenMtp 1");
  on(OpenFinished{"kindle"});
  // The device is open, so Close has to come before the new status. Leaving afterwards must not
  // close it a second time.
  EXPECT_EQ(on(IgnoreDevice{"kindle"}), "Close, ignored");
  EXPECT_EQ(on(UsbLeft{"kindle"}), "");
  // Being ignored lasts beyond a new plugging.
  EXPECT_EQ(on(UsbArrived{kindle}), "ignored");
}

// What a service that obeys the actions holds of one device.
struct Held {
  // Moves from nothing to opening by an Open action, on to open or back by the answer, and to
  // nothing by Close or a finished ejection.
  enum { nothing, opening, open } state = nothing;
  StorageNodes storages;  // from the start of the opening, as an engine has them
  DevicePhase status{DevicePhase::ignored};
  bool is_probed = false, is_ejecting = false;

  // Carries out one action, and asserts that it was allowed in the present state. A failed
  // assertion only leaves this function, so the caller has to look for it.
  void obey(const Action& action, std::mt19937& random) {
    const auto* disk = std::get_if<action::OpenMassStorage>(&action.what);
    if (disk || std::holds_alternative<action::OpenMtp>(action.what)) {
      ASSERT_EQ(std::exchange(state, opening), nothing);
      auto volumes = disk ? disk->volumes : std::vector<usb::VolumeInfo>();
      // An engine may choose any of the volumes as the main one, so the tracker must not count on
      // the order in which it named them.
      std::ranges::shuffle(volumes, random);
      storages.clear();
      // A reader has three storages at most; further volumes stay unused until a place is free.
      for (std::size_t at = 0; at < volumes.size() && at < 3; ++at) storages[StorageId(at)] = volumes[at].node;
    } else if (const auto* add = std::get_if<action::AddStorage>(&action.what)) {
      // Only a card may be added, only to an open reader, and neither its node nor its place may
      // be in use.
      ASSERT_TRUE(state == open && add->storage != StorageId::main);
      for (const auto& [id, node] : storages) ASSERT_NE(node, add->volume.node);
      ASSERT_TRUE(storages.emplace(add->storage, add->volume.node).second);
    } else if (const auto* remove = std::get_if<action::RemoveStorage>(&action.what)) {
      ASSERT_TRUE(state == open && remove->storage != StorageId::main && storages.erase(remove->storage));
    } else if (const auto* changed = std::get_if<action::StatusChanged>(&action.what)) {
      status = changed->status;
    } else if (std::holds_alternative<action::Eject>(action.what)) {
      ASSERT_EQ(state, open);
      is_ejecting = true;
    } else if (std::holds_alternative<action::ProbeMtp>(action.what)) {
      is_probed = true;
      // A probe is announced without a change of status, so the old phase has to be dropped here.
      status = {};
    } else if (std::holds_alternative<action::Close>(action.what)) {
      state = nothing;
    }
  }
};

TEST(Tracker, RandomEventsLeaveNothingOpenNothingWaitingAndTheStoragesRight) {
  std::mt19937 random(support::seed());
  // The kobo stands there three times and so gets half of the events, enough to reach the later
  // phases often.
  const usb::UsbDeviceInfo all[] = {kobo, kobo, kobo, stick, kindle, camera};
  int moments_ready = 0;
  for (int round = 0; round < 150; ++round) {
    Tracker tracker(ProfileTable::builtin());
    Tracker::Time now{};
    std::map<std::string, Held> held;
    std::map<std::string, std::string> mounted;  // node and key
    const auto tell = [&](const Input& input) {
      for (const Action& action : tracker.handle(input, now)) held[action.key].obey(action, random);
    };
    const auto one_in = [&](unsigned n) { return random() % n == 0; };

    for (int step = 0; step < 300; ++step) {
      const usb::UsbDeviceInfo& device = all[random() % std::size(all)];
      // Five nodes are shared by four devices, so a node often passes from one to another without
      // having gone first.
      const std::string key = device.key, node = "sd" + std::string(1, 'b' + random() % 5);
      // Stays valid when tell() adds other devices, since a map does not move its elements.
      Held& one = held[key];
      now += 1ms * (random() % 400);
      switch (random() % 12) {
        case 0: tell(UsbArrived{device}); break;
        case 1:
          if (!one_in(4)) break;
          tell(UsbLeft{key});
          // The tracker sends no status for a device that has left. The state is not touched: if
          // Close were missing for an open device, the checks below would find it.
          one.status = {DevicePhase::ignored};
          std::erase_if(mounted, [&](const auto& entry) { return entry.second == key; });
          break;
        case 2:
        case 3: tell(VolumeAppeared{volume(node, mounted[node] = key)}); break;
        case 4: mounted.erase(node), tell(VolumeGone{node}); break;
        case 5:
          now = std::max(now, tracker.next_deadline().value_or(now));
          tell(Tick{});
          // A deadline that is not past now after its own tick would make the service spin without
          // end.
          ASSERT_GT(tracker.next_deadline().value_or(now + 1ms), now);
          break;
        // Ignoring a device lasts for the rest of the round, so it is kept rare, or little else
        // would be tested.
        case 6: one_in(25) ? tell(IgnoreDevice{key}) : tell(ProfileChosen{key, "jetbook"}); break;
        case 7:
        case 8:
          if (one.state != Held::opening) break;
          // Set before the tracker hears of it, because its answer may already add a storage or
          // close the device, and obey() checks the state then.
          one.state = one_in(4) ? Held::nothing : Held::open;
          tell(one.state == Held::open ? OpenFinished{key, {}, one.storages} : OpenFinished{key, DeviceError::io("x")});
          break;
        case 9:
          // Leaves the flag set half of the time, so answers also come twice or without having
          // been asked for.
          if (std::exchange(one.is_probed, one_in(2))) tell(MtpProbed{key, !one_in(4), one_in(4)});
          break;
        case 10: tell(EjectRequested{key, !one_in(4)}); break;
        case 11:
          // The flag survives an unplugging, so the end of an ejection may reach the tracker when
          // the device is gone or has been opened again.
          if (!std::exchange(one.is_ejecting, false)) break;
          if (!one_in(3)) {
            tell(EjectFinished{key, usb::EjectError(usb::EjectError::Kind::in_use)});
          } else {
            // A finished ejection closes the engine without a Close action, but only if this
            // opening is still the one being ejected.
            if (one.status.kind == DevicePhase::ejecting) one.state = Held::nothing;
            tell(EjectFinished{key});
          }
      }
      // Ends the test at the first event that broke a rule, before later ones blur the cause.
      ASSERT_FALSE(HasFatalFailure());

      for (const auto& [key, one] : held) {
        const DevicePhase::Kind phase = one.status.kind;
        ASSERT_EQ(one.state == Held::opening, phase == DevicePhase::opening || phase == DevicePhase::opening_mtp);
        ASSERT_EQ(one.state == Held::open, phase == DevicePhase::ready || phase == DevicePhase::ejecting);
        // A detecting device without a deadline would wait for ever.
        ASSERT_TRUE(phase != DevicePhase::detecting || tracker.next_deadline());
        // The storages are compared in this phase only, since losses during an ejection are held
        // back until it ends.
        if (phase != DevicePhase::ready) continue;
        ++moments_ready;
        for (const auto& [id, node] : one.storages) ASSERT_TRUE(mounted.contains(node) && mounted[node] == key) << node;
      }
    }
  }
  // Makes sure that the checks above were really reached and did not pass for want of a ready
  // reader.
  EXPECT_GT(moments_ready, 1000);
}

TEST(Survey, ListsBecomeInputsAndOnlyAKnownReaderIsMountedOnceAPlugging) {
  Survey survey(ProfileTable::builtin());
  // Hands over the full lists of the moment, as every comparison needs, and names the changes
  // against the lists before. The words stand in the order of the variant's first four
  // alternatives.
  const auto look = [&](std::vector<usb::UsbDeviceInfo> devices, std::vector<usb::VolumeInfo> volumes,
                        const DetectionPolicy& policy = {}) {
    constexpr const char* inputs[] = {"arrived ", "left ", "appeared ", "gone "};
    const Survey::Changes changes = survey.compare(devices, volumes, policy);
    std::string told;
    for (const Input& input : changes.inputs) told += inputs[input.index()];
    for (const usb::VolumeInfo& volume : changes.to_mount) told += "mount " + volume.node;
    return told;
  };
  const usb::VolumeInfo unmounted{.node = "sdb", .usb_key = "kobo"}, foreign{.node = "sdc", .usb_key = "stick"};
  usb::VolumeInfo moved = volume("sdb");
  moved.mount_path = "/mnt";

  EXPECT_EQ(look({}, {unmounted}), "");
  // Only sdb is mounted: the stick's ids raise a question and do not make it a known reader. The
  // same lists again bring nothing, so a mount is not asked for twice.
  EXPECT_EQ(look({kobo, stick}, {unmounted, foreign}), "arrived arrived mount sdb");
  EXPECT_EQ(look({kobo, stick}, {unmounted, foreign}), "");
  EXPECT_EQ(look({kobo}, {volume("sdb")}), "left appeared ");
  // A new mount path counts as another volume: the old one has to go before the new one comes.
  EXPECT_EQ(look({kobo}, {moved}), "gone appeared ");
  // It was unmounted while plugged in and is left so. After the next plugging below it is mounted
  // again.
  EXPECT_EQ(look({kobo}, {unmounted}), "gone ");
  EXPECT_EQ(look({}, {}), "left ");
  EXPECT_EQ(look({kobo}, {unmounted}), "arrived mount sdb");
  look({}, {});
  // The serial number is on the list of denied devices, so it is reported but not mounted.
  EXPECT_EQ(look({kobo}, {unmounted}, {{"N1"}}), "arrived ");
}

}  // namespace
}  // namespace devices
