#pragma once
#include <functional>
#include <memory>
#include <span>
#include <vector>

#include "core/base/stop.h"
#include "core/usb/devices.h"
#include "core/usb/link.h"
#include "core/usb/volumes.h"

namespace usb {

// What is plugged in. The system stands behind it, or simulated readers. For any thread.
class Backend {
 public:
  // Once it is gone, no call of its listener runs or comes.
  struct Watch {
    virtual ~Watch() = default;
  };

  virtual ~Backend() = default;

  // Both are read afresh, and throw Failure.
  virtual std::vector<UsbDeviceInfo> devices() = 0;
  virtual std::vector<VolumeInfo> volumes() = 0;  // mounted or not

  // `changed` is called, on any thread, when one of the lists may have become another. Watch first, then list.
  [[nodiscard]] virtual std::unique_ptr<Watch> watch(std::function<void()> changed) = 0;

  virtual void mount(const VolumeInfo& volume, const core::Stop& stop) = 0;  // throws Failure
  // All volumes of one reader: unmounts each, then ejects their disks. Throws EjectError.
  virtual void eject(std::span<const VolumeInfo> volumes, const core::Stop& stop) = 0;

  // Both take the key of a device, and throw UsbError. One that shows a disk is not asked for its descriptor.
  virtual std::optional<MsOsCompat> ms_os_descriptor(const std::string&, Timeout) { return {}; }
  virtual std::unique_ptr<Link> open_mtp(const std::string&, std::uint8_t /*interface*/) {
    throw UsbError::disconnected();
  }
};

// sysfs and udev for the lists, UDisks2 for mounting and ejecting.
std::unique_ptr<Backend> linux_backend();

}  // namespace usb
