/*
 * Mounts and ejects volumes by asking UDisks2 over the system bus. Each of the two operations
 * opens its own connection, and its requests pass through one function that turns sd-bus errors
 * into a Refusal; the operation then decides which refusals to accept and which to throw. Ejecting
 * runs in three passes: find the drives, unmount the volumes, eject the drives.
 */
#include "core/usb/linux_udisks.h"

#include <systemd/sd-bus.h>

#include <memory>
#include <set>

#include "core/base/system_text.h"

namespace usb::udisks {
namespace {

constexpr const char* service = "org.freedesktop.UDisks2";
constexpr std::uint64_t limit_microseconds = 30'000'000;

// Why a request failed; empty when it did not.
struct Refusal {
  std::string name, message;

  explicit operator bool() const { return !name.empty(); }
  // Compares the end of the name, so that an error counts whether D-Bus or UDisks2 reports it
  // under its own prefix. The leading dot in the callers' words makes the last part match whole.
  bool is(std::string_view error) const { return name.ends_with(error); }
  bool is_gone() const { return is(".UnknownObject") || is(".UnknownMethod") || is(".UnknownInterface"); }

  std::string reason() const {
    if (is(".NoServer") || is(".ServiceUnknown") || is(".NameHasNoOwner"))
      return "the disk service (UDisks2) is not running";
    return is(".Timeout") ? "the disk service (UDisks2) timed out" : message;
  }
  EjectError error() const {
    if (is(".DeviceBusy")) return EjectError(EjectError::Kind::in_use);
    return is_gone() ? EjectError(EjectError::Kind::no_such_disk) : EjectError(EjectError::Kind::failed, reason());
  }
};

// A connection serves one thread, so each operation has its own.
class Bus {
 public:
  Bus() {
    // On failure bus_ stays null, and each later request is refused with NoServer without reaching
    // sd-bus.
    if (sd_bus_open_system(&bus_) < 0) return;
    sd_bus_set_method_call_timeout(bus_, limit_microseconds);
    sd_bus_set_allow_interactive_authorization(bus_, true);
  }
  Bus(const Bus&) = delete;
  ~Bus() { sd_bus_close_unref(bus_); }

  // The methods that we use take nothing but a list of options.
  Refusal call(const std::string& object, const std::string& interface, const char* method) {
    return ask([&](sd_bus_error* error) {
      return sd_bus_call_method(bus_, service, object.c_str(), (service + ('.' + interface)).c_str(), method, error,
                                nullptr, "a{sv}", 0);
    });
  }

  Refusal add_drive(const std::string& block, std::set<std::string>& drives) {
    return ask([&](sd_bus_error* error) {
      sd_bus_message* answer = nullptr;
      const char* drive = nullptr;
      int code = sd_bus_get_property(bus_, service, block.c_str(), "org.freedesktop.UDisks2.Block", "Drive", error,
                                     &answer, "o");
      if (code >= 0) code = sd_bus_message_read(answer, "o", &drive);
      // drive points into the answer, so it is copied before the unref. "/" stands for no drive,
      // and the set keeps one entry for two partitions of the same disk.
      if (drive && std::string_view(drive) != "/") drives.insert(drive);
      sd_bus_message_unref(answer);
      return code;
    });
  }

 private:
  Refusal ask(auto request) {
    if (!bus_) return {SD_BUS_ERROR_NO_SERVER};
    sd_bus_error error{};
    Refusal refusal;
    // The name must not be left empty, since that would mean success; a bare error code gets a
    // general name and the system's text.
    if (const int code = request(&error); code < 0)
      refusal = {error.name ? error.name : SD_BUS_ERROR_FAILED,
                 error.message ? error.message : core::system_text(-code)};
    sd_bus_error_free(&error);
    return refusal;
  }

  sd_bus* bus_ = nullptr;
};

std::string block_object(const VolumeInfo& volume) {
  char* path = nullptr;
  // sd-bus escapes what an object path cannot hold: "dm-0" ends as "dm_2d0".
  if (sd_bus_path_encode("/org/freedesktop/UDisks2/block_devices", volume.node.c_str(), &path) < 0)
    throw std::bad_alloc();
  // The returned string is built before the temporary pointer frees path.
  return std::unique_ptr<char, decltype(&std::free)>(path, std::free).get();
}

}  // namespace

void mount(const VolumeInfo& volume, const core::Stop& stop) {
  core::check(stop);
  const Refusal refusal = Bus().call(block_object(volume), "Filesystem", "Mount");
  if (refusal && !refusal.is(".AlreadyMounted"))
    throw core::Failure(core::ErrorCategory::unavailable, "mount failed: " + refusal.reason());
}

void eject(std::span<const VolumeInfo> volumes, const core::Stop& stop) {
  Bus bus;
  std::set<std::string> drives;
  // Drives are looked up before anything is unmounted, so a refusal here leaves the volumes as
  // they were.
  for (const VolumeInfo& volume : volumes)
    if (const Refusal refusal = bus.add_drive(block_object(volume), drives)) throw refusal.error();
  for (const VolumeInfo& volume : volumes) {
    core::check(stop);
    const Refusal refusal = bus.call(block_object(volume), "Filesystem", "Unmount");
    if (refusal && !refusal.is(".NotMounted")) throw refusal.error();
  }
  // Never PowerOff: that switches the port off, and the reader stops charging.
  bool has_ejected = false;
  // Reached only when no volume is mounted any more by its own request; from here on, stop is not
  // looked at.
  for (const std::string& drive : drives) {
    const Refusal refusal = bus.call(drive, "Drive", "Eject");
    // Many readers take their card with them when the first drive is ejected.
    if (refusal && !(has_ejected && refusal.is_gone())) throw refusal.error();
    has_ejected = true;
  }
}

}  // namespace usb::udisks
