#include <gtest/gtest.h>
#include <systemd/sd-bus.h>

#include "core/base/guarded.h"
#include "core/usb/backend.h"
#include "tests/support/private_bus.h"

namespace usb {
namespace {

using Calls = std::vector<std::string>;
const std::string root = "/org/freedesktop/UDisks2";

// Stands in for UDisks2. The drive of "sdb1" is "sdb".
class Disks {
 public:
  // The name is taken before the thread starts, so the service can be found as soon as the
  // constructor returns. From then on the connection belongs to the thread, since sd-bus
  // connections must not be used by several threads at once. A PrivateBus has to exist before
  // this.
  Disks(std::string refused_call, std::string error) : refused_call_(refused_call), error_(error) {
    sd_bus_open_system(&bus_);
    sd_bus_add_fallback(bus_, nullptr, root.c_str(), answer, this);
    EXPECT_GE(sd_bus_request_name(bus_, "org.freedesktop.UDisks2", 0), 0);
    thread_ = std::jthread([this](const core::Stop& stop) {
      // Nothing wakes the wait when a stop is requested, so it ends after 10,000 microseconds at
      // the latest and the loop looks again.
      while (!stop.stop_requested())
        if (sd_bus_process(bus_, nullptr) == 0) sd_bus_wait(bus_, 10'000);
      sd_bus_flush_close_unref(bus_);
    });
  }
  // A copy made under the lock, as the bus thread may still be adding calls.
  Calls calls() { return *calls_.lock(); }

 private:
  static int answer(sd_bus_message* call, void* self, sd_bus_error* error) {
    Disks& disks = *static_cast<Disks*>(self);
    const std::filesystem::path object = sd_bus_message_get_path(call);
    const std::string name = object.filename(), method = sd_bus_message_get_member(call);
    // The backend asks for a volume's drive. The first three letters name it, so "sdb1" and "sdb2"
    // both lead to "sdb". This question is not recorded.
    if (method == "Get")
      return sd_bus_reply_method_return(call, "v", "o", (root + "/drives/" + name.substr(0, 3)).c_str());

    const bool is_drive = object.parent_path() == root + "/drives";
    EXPECT_TRUE(is_drive || object.parent_path() == root + "/block_devices") << object;
    EXPECT_STREQ(sd_bus_message_get_interface(call),
                 is_drive ? "org.freedesktop.UDisks2.Drive" : "org.freedesktop.UDisks2.Filesystem");
    EXPECT_STREQ(sd_bus_message_get_signature(call, true), "a{sv}");
    // Recorded before the refusal, so a refused call is still part of calls().
    disks.calls_.lock()->push_back(method + ' ' + name);
    if (method + ' ' + name == disks.refused_call_)
      return sd_bus_error_set(error, ("org.freedesktop." + disks.error_).c_str(), "not today");
    return method == "Mount" ? sd_bus_reply_method_return(call, "s", "/media/ada/KOBO")
                             : sd_bus_reply_method_return(call, "");
  }

  const std::string refused_call_, error_;
  core::Guarded<Calls> calls_;
  sd_bus* bus_ = nullptr;
  // Must stay the last member: it is destroyed first, which stops and joins the thread while the
  // members it uses still exist.
  std::jthread thread_;
};

// Another kind of exception is not caught and fails the test.
std::string failure_of(const std::function<void()>& step) {
  try {
    step();
    return "";
  } catch (const core::Failure& failure) { return failure.what(); }
}
std::string eject() {
  // Three volumes on two drives: three unmounts, but two ejects.
  const VolumeInfo volumes[] = {{"sdb1"}, {"sdb2"}, {"sdc"}};
  return failure_of([&] { linux_backend()->eject(volumes, {}); });
}
std::string mount() {
  return failure_of([] { linux_backend()->mount({"sdb1"}, {}); });
}

TEST(Udisks, AllVolumesAreUnmountedAndThenEachDriveIsEjectedOnce) {
  const Calls all{"Unmount sdb1", "Unmount sdb2", "Unmount sdc", "Eject sdb", "Eject sdc"};
  // The number says how many calls of the full list are reached. A volume that is not mounted and
  // a drive that cannot be ejected do not stop the run, so all 5 are made; a busy "sdb2" ends it
  // after 2, before any eject.
  const struct {
    std::string call, refusal, text;
    int calls;
  } cases[] = {{"", "", "", 5},
               {"Unmount sdb1", "UDisks2.Error.NotMounted", "", 5},
               {"Eject sdc", "DBus.Error.UnknownMethod", "", 5},
               {"Unmount sdb2", "UDisks2.Error.DeviceBusy", "the volume is in use", 2},
               {"Unmount sdb1", "DBus.Error.UnknownMethod", "no such disk", 1},
               {"Eject sdb", "UDisks2.Error.Failed", "eject failed: not today", 4}};
  for (const auto& [call, refusal, text, calls] : cases) {
    SCOPED_TRACE(call + ' ' + refusal);
    // Declared before Disks, so the service leaves the bus before the bus itself ends.
    const support::PrivateBus bus("SYSTEM");
    Disks disks(call, refusal);
    EXPECT_EQ(eject(), text);
    EXPECT_EQ(disks.calls(), Calls(all.begin(), all.begin() + calls));
  }
}

TEST(Udisks, AVolumeThatTheDesktopHasMountedFirstIsMounted) {
  // The volume being mounted already is what was wanted and counts as success; another refusal is
  // passed on with its text.
  for (const auto& [refusal, text] : {std::pair{"AlreadyMounted", ""}, {"NotAuthorized", "mount failed: not today"}}) {
    const support::PrivateBus bus("SYSTEM");
    Disks disks("Mount sdb1", std::string("UDisks2.Error.") + refusal);
    EXPECT_EQ(mount(), text);
    EXPECT_EQ(disks.calls(), Calls{"Mount sdb1"});
  }
}

TEST(Udisks, WithoutTheServiceOrABusTheFailureSaysWhy) {
  {
    // Here is a bus without the service. After this block the private bus is gone as well, and the
    // same reason is expected.
    const support::PrivateBus bus("SYSTEM");
    EXPECT_EQ(eject(), "eject failed: the disk service (UDisks2) is not running");
  }
  EXPECT_EQ(mount(), "mount failed: the disk service (UDisks2) is not running");
}

}  // namespace
}  // namespace usb
