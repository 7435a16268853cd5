#pragma once
#include <filesystem>
#include <map>
#include <memory>
#include <string>

#include "core/features/devices/backend.h"
#include "local/readers/readers.h"

namespace local {

// One simulated reader of each kind, to be plugged in by its name, beside whatever is really plugged in.
class Hub final : public usb::Backend {
 public:
  explicit Hub(std::filesystem::path folder, std::unique_ptr<usb::Backend> real = {})
      : folder(std::move(folder)), real_(std::move(real)) {}

  features::DeviceBackend backend();  // for shell::run and Features

  std::string plug(const std::string& kind);  // gives its id. Both throw Failure
  void unplug(const std::string& kind);

  const std::filesystem::path folder;  // holds one for each kind, with "main" and perhaps "card" in it
  Readers readers;

  std::vector<usb::UsbDeviceInfo> devices() override;
  std::vector<usb::VolumeInfo> volumes() override;
  std::unique_ptr<Watch> watch(std::function<void()> changed) override;
  void mount(const usb::VolumeInfo& volume, const core::Stop& stop) override;
  void eject(std::span<const usb::VolumeInfo> volumes, const core::Stop& stop) override;
  std::optional<usb::MsOsCompat> ms_os_descriptor(const std::string& key, usb::Timeout timeout) override;
  std::unique_ptr<usb::Link> open_mtp(const std::string& key, std::uint8_t interface) override;

 private:
  usb::Backend& owner(const std::string& key);

  const std::unique_ptr<usb::Backend> real_;
  std::map<std::string, std::string> plugged_;  // keys by kind; one thread plugs and unplugs
};

}  // namespace local
