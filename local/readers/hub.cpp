/*
 * Joins simulated readers with the system's real devices behind one usb::Backend. Lists and
 * watches draw on both sides, while a call about one device goes through owner, which picks the
 * side by the prefix of its key. plug and unplug keep the map from kind to key, so that a kind is
 * plugged in once at a time.
 */
#include "local/readers/hub.h"

#include "core/base/files.h"

namespace local {
namespace {

// Simulated readers work also where the system tells nothing of real ones.
template <class T>
std::vector<T> with_real(std::vector<T> all, usb::Backend* real, std::vector<T> (usb::Backend::*list)()) {
  if (real)
    devices::only_log("qvl_local", "real devices can't be listed",
                      [&] { std::ranges::move((real->*list)(), std::back_inserter(all)); });
  return all;
}

}  // namespace

features::DeviceBackend Hub::backend() {
  // A step hook exists for simulated readers alone; a key of a real device gets null. The lambda
  // holds this, so the hub must outlive what is returned.
  return {this, [this](const std::string& key) { return &owner(key) == &readers ? readers.step_hook(key) : nullptr; }};
}

std::string Hub::plug(const std::string& kind) {
  const ReaderKind described = reader_kind(kind);
  if (plugged_.contains(kind)) throw core::Failure(core::ErrorCategory::conflict, kind + " is plugged in already");
  core::make_private_folder(folder);
  const std::string key = readers.plug(described, folder / kind);
  // Noted after the plugging has worked, so that a kind whose plugging threw can be tried again.
  return plugged_[kind] = key;
}

void Hub::unplug(const std::string& kind) {
  // Taking the entry out first frees the kind even if the unplugging throws.
  const auto key = plugged_.extract(kind);
  if (!key) throw core::Failure(core::ErrorCategory::not_found, kind + " is not plugged in");
  readers.unplug(key.mapped());
}

std::vector<usb::UsbDeviceInfo> Hub::devices() { return with_real(readers.devices(), real_.get(), &Backend::devices); }
std::vector<usb::VolumeInfo> Hub::volumes() { return with_real(readers.volumes(), real_.get(), &Backend::volumes); }

std::unique_ptr<usb::Backend::Watch> Hub::watch(std::function<void()> changed) {
  struct Both final : Watch {
    std::unique_ptr<Watch> simulated, real;
  };
  auto both = std::make_unique<Both>();
  both->simulated = readers.watch(changed);
  if (real_)
    devices::only_log("qvl_local", "real devices can't be watched", [&] { both->real = real_->watch(changed); });
  return both;
}

void Hub::mount(const usb::VolumeInfo& volume, const core::Stop& stop) { owner(volume.usb_key).mount(volume, stop); }

void Hub::eject(std::span<const usb::VolumeInfo> volumes, const core::Stop& stop) {
  // The first volume decides for the whole span, so all must belong to the same side.
  if (!volumes.empty()) owner(volumes[0].usb_key).eject(volumes, stop);
}

std::optional<usb::MsOsCompat> Hub::ms_os_descriptor(const std::string& key, usb::Timeout timeout) {
  return owner(key).ms_os_descriptor(key, timeout);
}

std::unique_ptr<usb::Link> Hub::open_mtp(const std::string& key, std::uint8_t interface) {
  return owner(key).open_mtp(key, interface);
}

usb::Backend& Hub::owner(const std::string& key) {
  // Without a real backend even a key that lacks the prefix goes to the simulated readers.
  return real_ && !key.starts_with(Readers::key_prefix) ? *real_ : readers;
}

}  // namespace local
