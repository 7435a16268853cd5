#pragma once
#include <cerrno>
#include <cstddef>
#include <filesystem>
#include <list>
#include <map>
#include <memory>
#include <mutex>
#include <string>

#include "core/base/guarded.h"
#include "core/devices/mtp_reader.h"
#include "core/devices/volume/engine.h"
#include "core/usb/backend.h"
#include "local/readers/kinds.h"
#include "local/readers/responder.h"

namespace local {

// Simulated e-readers: folders behind the back end that the real ones have. A plugged reader is named by its USB key.
class Readers final : public usb::Backend {
 public:
  static constexpr const char* key_prefix = "simulated@";

  // The folder is filled at its first use, and is the same reader ever after. Gives its key, new at each plugging.
  std::string plug(const ReaderKind& kind, const std::filesystem::path& folder);
  void unplug(const std::string& key);                   // ends a stall too
  void hold_busy(const std::string& key, bool is_busy);  // an eject is refused meanwhile

  usb::UsbDeviceInfo device(const std::string& key);
  std::vector<usb::VolumeInfo> volumes_of(const std::string& key);

  // What a driver needs to open it, with the profile that it is recognised as and its `step_hook`.
  devices::VolumeOpening opening(const std::string& key, const devices::OpenContext& context);
  devices::MtpOpening mtp_opening(const std::string& key, const devices::OpenContext& context);
  std::shared_ptr<Responder> responder(const std::string& key);  // null for a disk

  // For the reader's opening. Through it, file steps are counted, and fail once the reader is ejected or unplugged.
  // Over MTP each bulk transfer is a step.
  devices::StepHook step_hook(const std::string& key);
  std::size_t steps(const std::string& key);  // so far
  // `n` counts from now: 1 is the next step.
  void fail_step(const std::string& key, std::size_t n, int code = EIO);
  void stall_step(const std::string& key, std::size_t n);            // it waits for `end_stall`
  [[nodiscard]] std::shared_ptr<void> hold(const std::string& key);  // the next step waits until this is let go
  void wait_for_stall(const std::string& key, const core::Stop& stop = {});
  void end_stall(const std::string& key);
  devices::StepHook before_step;  // of whatever reader; set it before one is plugged in

  std::vector<usb::UsbDeviceInfo> devices() override;
  std::vector<usb::VolumeInfo> volumes() override;
  std::unique_ptr<Watch> watch(std::function<void()> changed) override;  // called inside plug, unplug and eject
  void mount(const usb::VolumeInfo&, const core::Stop&) override {}      // they come mounted
  void eject(std::span<const usb::VolumeInfo> volumes, const core::Stop& stop) override;
  std::unique_ptr<usb::Link> open_mtp(const std::string& key, std::uint8_t interface) override;

 private:
  struct Plugged;
  using Reader = std::shared_ptr<core::Guarded<Plugged>>;
  Reader find(const std::string& key);  // throws Failure
  std::vector<Reader> all();
  const devices::DeviceProfile& profile(const std::string& key);
  void tell();

  struct Bus {
    std::map<std::string, Reader> readers;
    std::size_t pluggings = 0, disks = 0;
  };
  core::Guarded<Bus> bus_;

  std::recursive_mutex telling_;  // held while listeners run, which may plug and eject
  std::list<std::function<void()>> listeners_;
};

}  // namespace local
