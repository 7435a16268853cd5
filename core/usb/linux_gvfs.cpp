/*
 * Finds the gvfs mount whose name carries the reader's serial and asks its owner to unmount it.
 * The tracker's list gives the owner and object to call, and a failed step ends in false.
 */
#include "core/usb/linux_gvfs.h"

#include <systemd/sd-bus.h>

#include <memory>

namespace usb::gvfs {

bool unmount(const std::string& serial) {
  constexpr std::uint64_t limit_microseconds = 5'000'000;
  sd_bus* opened = nullptr;
  // The serial is tested first, so that without one no connection is opened.
  if (serial.empty() || sd_bus_open_user(&opened) < 0) return false;
  const std::unique_ptr<sd_bus, decltype(&sd_bus_close_unref)> bus(opened, sd_bus_close_unref);
  sd_bus_set_method_call_timeout(opened, limit_microseconds);

  sd_bus_message* answer = nullptr;
  if (sd_bus_call_method(opened, "org.gtk.vfs.Daemon", "/org/gtk/vfs/mounttracker", "org.gtk.vfs.MountTracker",
                         "ListMounts", nullptr, &answer, "") < 0)
    return false;
  const std::unique_ptr<sd_bus_message, decltype(&sd_bus_message_unref)> mounts(answer, sd_bus_message_unref);
  if (sd_bus_message_enter_container(answer, 'a', "(sossssssbay(aya{sv})ay)") < 0) return false;
  // Each entry is entered, compared and left again; 0 marks the end of the list.
  while (sd_bus_message_enter_container(answer, 'r', "sossssssbay(aya{sv})ay") > 0) {
    const char *owner = nullptr, *object = nullptr, *name = nullptr;
    if (sd_bus_message_read(answer, "soss", &owner, &object, nullptr, &name) < 0) return false;
    if (name == "mtp:host=" + serial)  // without force: not while files are open there
      return sd_bus_call_method(opened, owner, object, "org.gtk.vfs.Mount", "Unmount", nullptr, nullptr, "sou", "", "/",
                                0u) >= 0;
    // The fields after the first four must be skipped, or the entry cannot be left.
    if (sd_bus_message_skip(answer, "ssssbay(aya{sv})ay") < 0 || sd_bus_message_exit_container(answer) < 0)
      return false;
  }
  return false;
}

}  // namespace usb::gvfs
