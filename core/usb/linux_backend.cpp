/*
 * Lists devices and volumes from udev and the mount table, watches both for changes, and hands
 * mounting, ejecting and MTP links to helpers. The key from key_of ties it together: interfaces
 * find their device by it, volumes carry it, and address_of turns it back into the bus and address
 * by which libusb finds the device. The backend keeps no state between calls, so each list is
 * built anew. A watch has its own thread, which only says that something changed; the listener has
 * to list again.
 */
#include <fcntl.h>
#include <libudev.h>
#include <poll.h>
#include <sys/eventfd.h>
#include <unistd.h>

#include <algorithm>
#include <fstream>
#include <sstream>
#include <thread>

#include "core/base/ascii.h"
#include "core/base/system_text.h"
#include "core/base/text.h"
#include "core/usb/backend.h"
#include "core/usb/linux_file_managers.h"
#include "core/usb/linux_link.h"
#include "core/usb/linux_mounts.h"
#include "core/usb/linux_udisks.h"

namespace usb {
namespace {

constexpr const char* mountinfo = "/proc/self/mountinfo";

using Udev = Owned<udev, udev_unref>;

// Takes a positive errno value; libudev returns negative ones, which callers turn round first.
[[noreturn]] void fail(int code) {
  throw core::Failure(core::ErrorCategory::unavailable, std::string("USB devices: ") + core::system_text(code));
}

// A device of the kernel, or none, which says nothing.
struct Node {
  udev_device* device = nullptr;

  // Null, empty and blank text all become nothing, so callers need not tell a missing attribute
  // from an empty one.
  static std::optional<std::string> text(const char* raw) {
    const std::string_view trimmed = core::trim(raw ? raw : "");
    return trimmed.empty() ? std::nullopt : std::optional(std::string(trimmed));
  }
  std::string name() const { return device ? udev_device_get_sysname(device) : ""; }
  bool is(std::string_view type) const { return property("DEVTYPE") == type; }
  std::optional<std::string> property(const char* key) const {
    return text(device ? udev_device_get_property_value(device, key) : nullptr);
  }
  std::optional<std::string> attribute(const char* key) const {
    return text(device ? udev_device_get_sysattr_value(device, key) : nullptr);
  }
  // For the numbers that sysfs writes in hex without a prefix, such as "04e8". What is missing or
  // unreadable becomes 0.
  template <class T>
  T hex(const char* key) const {
    return core::read_number<T>(attribute(key).value_or(""), 16).value_or(0);
  }
  // The parent belongs to the device it was asked from and is not released here. It must not be
  // used after that device is gone.
  Node above(const char* subsystem, const char* type) const {
    return {udev_device_get_parent_with_subsystem_devtype(device, subsystem, type)};
  }
};

// A context serves one thread, so each listing has its own.
void for_each(const char* subsystem, const std::function<void(Node)>& visit) {
  const Udev context(udev_new());
  const Owned<udev_enumerate, udev_enumerate_unref> all(udev_enumerate_new(context.get()));
  if (!all) fail(errno);
  udev_enumerate_add_match_subsystem(all.get(), subsystem);
  // ENOENT counts as an empty list, not as a failure.
  if (const int code = udev_enumerate_scan_devices(all.get()); code < 0 && code != -ENOENT) fail(-code);
  for (auto* entry = udev_enumerate_get_list_entry(all.get()); entry; entry = udev_list_entry_get_next(entry)) {
    const Owned<udev_device, udev_device_unref> device(
        udev_device_new_from_syspath(context.get(), udev_list_entry_get_name(entry)));
    // A device unplugged since the scan gives null and is skipped. The others live only during the
    // visit, so a visitor copies what it wants to keep.
    if (device) visit({device.get()});
  }
}

// The port and the address on its bus, which the kernel counts up: "1-2@7".
std::string key_of(Node device) { return device.name() + '@' + device.attribute("devnum").value_or(""); }

// "1-2@7" gives bus 1 and address 7. A part that is no number becomes 0.
BusAddress address_of(std::string_view key) {
  return {core::read_number<std::uint8_t>(key.substr(0, key.find('-'))).value_or(0),
          core::read_number<std::uint8_t>(key.substr(key.rfind('@') + 1)).value_or(0)};
}

// With maker and model, as desktops name the reader by it.
std::string serial_of(std::string_view key) {
  // Stays empty when the device has gone, and gvfs::unmount then returns false.
  std::string serial;
  for_each("usb", [&](Node node) {
    if (node.is("usb_device") && key_of(node) == key) serial = node.property("ID_SERIAL").value_or("");
  });
  return serial;
}

VolumeInfo volume_of(Node block, const Mount* mount) {
  // The removable flag is read from the whole disk, also for a partition. A file system without a
  // partition table is on the disk itself.
  const Node disk = block.is("partition") ? block.above("block", "disk") : block;
  const Node scsi = block.above("scsi", "scsi_device");
  const std::string address = scsi.name();  // host:channel:target:LUN
  // The unit is the last part of the address: "6:0:0:1" gives 1. Without a SCSI parent the address
  // is empty, npos + 1 is 0, and there is no unit. A volume counts as writable only if neither the
  // device nor its mount is read-only.
  return {.node = block.name(),
          .name = unescaped(block.property("ID_FS_LABEL_ENC").value_or("")),
          .usb_key = key_of(block.above("usb", "usb_device")),
          .mount_path = mount ? std::optional(mount->path) : std::nullopt,
          .uuid = block.property("ID_FS_UUID"),
          .vendor = scsi.attribute("vendor"),
          .model = scsi.attribute("model"),
          .unit = core::read_number<std::uint32_t>(address.substr(address.rfind(':') + 1)),
          .writable = block.attribute("ro") != "1" && !(mount && mount->is_read_only),
          .removable = disk.attribute("removable") == "1",
          .fs = fs_kind(block.property("ID_FS_TYPE").value_or(mount ? mount->type : ""))};
}

// One thread sleeps in wait() until the mount table or udev reports something, then calls
// `changed`. Events that come close together may end in a single call.
class LinuxWatch final : public Backend::Watch {
 public:
  explicit LinuxWatch(std::function<void()> changed) {
    if (end_.number < 0 || mounts_.number < 0) fail(errno);
    // Where there is no udev, as in a container, mounts are still seen.
    if (monitor_) {
      // The filters are set before receiving is enabled, which puts them to work. If enabling
      // fails, the monitor is dropped and only mounts are watched.
      udev_monitor_filter_add_match_subsystem_devtype(monitor_.get(), "usb", nullptr);
      udev_monitor_filter_add_match_subsystem_devtype(monitor_.get(), "block", nullptr);
      if (udev_monitor_enable_receiving(monitor_.get()) < 0) monitor_.reset();
    }
    // Started last, as the thread uses the other members at once.
    thread_ = std::jthread([this, changed = std::move(changed)] {
      while (wait()) changed();
    });
  }
  // Wakes the thread, which then leaves its loop; the join follows as thread_ is destroyed. So a
  // watch must not be destroyed from within its own `changed`, where the thread would wait for
  // itself.
  ~LinuxWatch() override { ::eventfd_write(end_.number, 1); }

 private:
  struct Descriptor {
    const int number;
    ~Descriptor() { ::close(number); }
  };

  bool wait() {
    // The kernel reports a changed mount table as POLLPRI, and nothing has to be read from it.
    // poll skips a negative descriptor, which stands here for a missing monitor.
    pollfd sources[] = {{end_.number, POLLIN},
                        {mounts_.number, POLLPRI},
                        {monitor_ ? udev_monitor_get_fd(monitor_.get()) : -1, POLLIN}};
    while (::poll(sources, std::size(sources), -1) < 0)
      if (errno != EINTR) return false;
    // The queue is emptied, or poll would return at once for the same events. Their content is not
    // needed.
    if (sources[2].revents)
      while (udev_device* told = udev_monitor_receive_device(monitor_.get())) udev_device_unref(told);
    // The end wins over a change that came at the same time, so `changed` is not called again.
    return !sources[0].revents;
  }

  const Descriptor end_{::eventfd(0, EFD_CLOEXEC)}, mounts_{::open(mountinfo, O_RDONLY | O_CLOEXEC)};
  const Udev context_{udev_new()};
  Owned<udev_monitor, udev_monitor_unref> monitor_{udev_monitor_new_from_netlink(context_.get(), "udev")};
  // Must stay the last member: it is destroyed first, and so joined while the descriptors and the
  // monitor still exist.
  std::jthread thread_;
};

class LinuxBackend final : public Backend {
 public:
  std::vector<UsbDeviceInfo> devices() override {
    std::vector<UsbDeviceInfo> devices;
    // Interfaces may be visited before or after their device, so they are gathered by key and
    // joined when the scan is over.
    std::map<std::string, std::vector<UsbInterfaceInfo>> interfaces;
    std::map<std::string, std::optional<std::size_t>> announced;
    for_each("usb", [&](Node node) {
      if (node.is("usb_interface")) {
        interfaces[key_of(node.above("usb", "usb_device"))].push_back(
            {node.hex<std::uint8_t>("bInterfaceNumber"), node.hex<std::uint8_t>("bInterfaceClass"),
             node.hex<std::uint8_t>("bInterfaceSubClass"), node.hex<std::uint8_t>("bInterfaceProtocol"),
             node.attribute("interface")});
      } else if (node.is("usb_device")) {
        devices.push_back({key_of(node), node.hex<std::uint16_t>("idVendor"), node.hex<std::uint16_t>("idProduct"),
                           node.hex<std::uint16_t>("bcdDevice"), node.hex<std::uint8_t>("bDeviceClass"),
                           node.attribute("manufacturer"), node.attribute("product"), node.attribute("serial")});
        announced[key_of(node)] = core::read_number<std::size_t>(node.attribute("bNumInterfaces").value_or(""));
      }
    });
    for (UsbDeviceInfo& device : devices) {
      device.interfaces = std::move(interfaces[device.key]);
      std::ranges::sort(device.interfaces, {}, &UsbInterfaceInfo::number);
    }
    // A device shows a moment before its interfaces do, and would be taken for no reader.
    std::erase_if(devices, [&](const UsbDeviceInfo& device) {
      // With 3 announced and 2 seen, the device is left out of this list. Where no number can be
      // read, one interface is enough.
      return device.interfaces.size() < announced[device.key].value_or(1);
    });
    return devices;
  }

  std::vector<VolumeInfo> volumes() override {
    std::ostringstream text;
    text << std::ifstream(mountinfo).rdbuf();
    const auto mounts = read_mounts(text.view());
    std::vector<VolumeInfo> volumes;
    for_each("block", [&](Node block) {
      if (!block.above("usb", "usb_device").device) return;
      // Matched by device number, such as "8:17", so it does not matter under which path the
      // volume was mounted.
      const auto mount = mounts.find(block.attribute("dev").value_or(""));
      // A mounted volume is listed whatever udev knows of it. An unmounted one must hold a file
      // system, which leaves out a disk that has only a partition table.
      if (mount != mounts.end())
        volumes.push_back(volume_of(block, &mount->second));
      else if (block.property("ID_FS_USAGE") == "filesystem")
        volumes.push_back(volume_of(block, nullptr));
    });
    // By reader, then unit, then node, so that the order does not hang on the scan. A volume
    // without a unit comes before those with one.
    std::ranges::sort(volumes, {}, [](const VolumeInfo& volume) {
      return std::tuple(volume.usb_key, volume.unit, node_sort_key(volume.node));
    });
    return volumes;
  }

  std::unique_ptr<Watch> watch(std::function<void()> changed) override {
    return std::make_unique<LinuxWatch>(std::move(changed));
  }
  void mount(const VolumeInfo& volume, const core::Stop& stop) override { udisks::mount(volume, stop); }
  void eject(std::span<const VolumeInfo> volumes, const core::Stop& stop) override { udisks::eject(volumes, stop); }

  std::optional<MsOsCompat> ms_os_descriptor(const std::string& key, Timeout timeout) override {
    // A key that is no longer listed falls through, and opening the device then reports the
    // failure.
    for (const UsbDeviceInfo& device : devices())
      if (device.key == key && classify_device(device).has_mass_storage) return {};
    return linux_ms_os_descriptor(address_of(key), timeout);
  }
  std::unique_ptr<Link> open_mtp(const std::string& key, std::uint8_t interface) override {
    try {
      return linux_link(address_of(key), interface);
    } catch (const UsbError& error) {
      // Only a device in use is worth a second try. KDE is asked only if gvfs released nothing,
      // and when neither lets go, the first error goes on to the caller. An error of the second
      // try is not caught.
      if (error.kind != UsbError::Kind::in_use || !(gvfs::unmount(serial_of(key)) || kmtpd::quit())) throw;
    }
    return linux_link(address_of(key), interface);
  }
};

}  // namespace

std::unique_ptr<Backend> linux_backend() { return std::make_unique<LinuxBackend>(); }

}  // namespace usb
