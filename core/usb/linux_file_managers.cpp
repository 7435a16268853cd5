/*
 * Asks the desktop's file managers over the user's D-Bus to let go of a reader, so that its
 * interface can be claimed. For gvfs the one mount with the reader's serial is looked up and
 * unmounted; for KDE the whole daemon is told to quit, after checks that this does no harm. Each
 * function opens its own connection, and a step that fails ends it with false.
 */
#include "core/usb/linux_file_managers.h"

#include <systemd/sd-bus.h>

#include <memory>
#include <string_view>

#include "core/base/clock.h"

namespace usb {

// Null when there is no bus. The limit holds for each call, so a service that hangs costs five
// seconds a call.
static std::unique_ptr<sd_bus, decltype(&sd_bus_close_unref)> session_bus() {
  constexpr std::uint64_t limit_microseconds = 5'000'000;
  sd_bus* bus = nullptr;
  if (sd_bus_open_user(&bus) >= 0) sd_bus_set_method_call_timeout(bus, limit_microseconds);
  return {bus, sd_bus_close_unref};
}

bool gvfs::unmount(const std::string& serial) {
  const auto bus = session_bus();
  if (serial.empty() || !bus) return false;

  sd_bus_message* answer = nullptr;
  if (sd_bus_call_method(bus.get(), "org.gtk.vfs.Daemon", "/org/gtk/vfs/mounttracker", "org.gtk.vfs.MountTracker",
                         "ListMounts", nullptr, &answer, "") < 0)
    return false;
  const std::unique_ptr<sd_bus_message, decltype(&sd_bus_message_unref)> mounts(answer, sd_bus_message_unref);
  if (sd_bus_message_enter_container(answer, 'a', "(sossssssbay(aya{sv})ay)") < 0) return false;
  // Gives 0 at the end of the array and a negative number on an error; both end in false.
  while (sd_bus_message_enter_container(answer, 'r', "sossssssbay(aya{sv})ay") > 0) {
    const char *owner = nullptr, *object = nullptr, *name = nullptr;
    // Reads the first four fields, of which the null one is skipped. The texts point into the
    // message, which `mounts` keeps alive.
    if (sd_bus_message_read(answer, "soss", &owner, &object, nullptr, &name) < 0) return false;
    if (name == "mtp:host=" + serial)  // without force: not while files are open there
      return sd_bus_call_method(bus.get(), owner, object, "org.gtk.vfs.Mount", "Unmount", nullptr, nullptr, "sou", "",
                                "/", 0u) >= 0;
    // An entry can be left only when all its fields are read or skipped.
    if (sd_bus_message_skip(answer, "ssssbay(aya{sv})ay") < 0 || sd_bus_message_exit_container(answer) < 0)
      return false;
  }
  return false;
}

bool kmtpd::quit() {
  const auto bus = session_bus();
  sd_bus_creds* found = nullptr;
  // Fails when the daemon is not running, and there is nothing to quit then.
  if (!bus || sd_bus_get_name_creds(bus.get(), "org.kde.kmtpd5", SD_BUS_CREDS_UNIQUE_NAME, &found) < 0) return false;
  const std::unique_ptr<sd_bus_creds, decltype(&sd_bus_creds_unref)> owner(found, sd_bus_creds_unref);
  const char* name = nullptr;        // by this one nothing is started
  sd_bus_message* answer = nullptr;  // comes only while no file is being copied
  if (sd_bus_creds_get_unique_name(found, &name) < 0 ||
      sd_bus_call_method(bus.get(), name, "/modules/kmtpd", "org.kde.kmtp.Daemon", "listDevices", nullptr, &answer,
                         "") < 0)
    return false;
  const std::unique_ptr<sd_bus_message, decltype(&sd_bus_message_unref)> readers(answer, sd_bus_message_unref);
  // At the end already means an empty list: the daemon holds no reader, and quitting would free
  // none.
  if (sd_bus_message_enter_container(answer, 'a', "o") < 0 || sd_bus_message_at_end(answer, false) != 0) return false;

  // In the same process may be what brings documents back to the network folder from which they were opened. It deletes
  // them when it ends.
  sd_bus_message* description = nullptr;
  if (sd_bus_call_method(bus.get(), name, "/modules", "org.freedesktop.DBus.Introspectable", "Introspect", nullptr,
                         &description, "") < 0)
    return false;
  const std::unique_ptr<sd_bus_message, decltype(&sd_bus_message_unref)> modules(description, sd_bus_message_unref);
  const char* loaded = nullptr;
  if (sd_bus_message_read(description, "s", &loaded) < 0 || std::string_view(loaded).contains("kioexecd") ||
      sd_bus_call_method(bus.get(), name, "/MainApplication", "org.qtproject.Qt.QCoreApplication", "quit", nullptr,
                         nullptr, "") < 0)
    return false;
  const core::SystemClock clock;
  // The interface is free only once the process is gone, so this waits for its unique name to
  // leave the bus, about 100 times 50 ms. After that it is true all the same, and the caller's
  // next claim shows the outcome.
  for (int tries = 100; tries && sd_bus_get_name_creds(bus.get(), name, 0, nullptr) >= 0; --tries)
    clock.sleep(std::chrono::milliseconds(50), {});
  return true;
}

}  // namespace usb
