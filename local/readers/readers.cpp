/*
 * Keeps simulated readers as folders and serves them through the interface of a USB back end.
 * Plugging fills the folder once, gives the reader a fresh key and puts it on a shared bus, where
 * the other methods look it up. Each reader has its own lock, and step hooks hold it by a shared
 * pointer, so they still learn that it is gone after it has left the bus. Listeners are told once
 * these locks are released, since they may call back.
 */
#include "local/readers/readers.h"

#include "core/base/ascii.h"
#include "core/base/digest.h"
#include "core/base/files.h"
#include "core/base/system_text.h"

namespace local {

// State of one reader. Steps are numbered from 1, so 0 in `failing_step` or `stalling_step` means
// that none is chosen.
struct Readers::Plugged {
  ReaderKind kind;
  std::filesystem::path folder;
  std::vector<usb::VolumeInfo> volumes;
  std::shared_ptr<Responder> responder;
  bool is_busy = false, is_gone = false, is_stalled = false;
  std::size_t steps = 0, failing_step = 0, stalling_step = 0;
  int failure = 0;
};

namespace {

// The serial number is written last, so a filling that was cut off is done again.
std::string serial_of(const ReaderKind& kind, const std::filesystem::path& folder) {
  if (const auto serial = core::read_file_if_there(folder / "serial", 256)) return *serial;
  for (const ReaderVolume& volume : kind.volumes) std::filesystem::create_directories(folder / volume.folder);
  std::filesystem::create_directories(folder);
  if (kind.fill) kind.fill(folder);
  const std::string serial =
      kind.usb.serial.value_or("") + core::upper_ascii(core::hex(core::blake3(core::random_bytes(16)))).substr(0, 12);
  core::write_file(folder / "serial", serial);
  return serial;
}

// Counts as spreadsheet columns do, with no digit for zero, hence the - 1: 25 gives sdz, 26 gives
// sdaa, and 676 gives disk_name(25) and an a, which is sdza.
std::string disk_name(std::size_t number) {
  const char letter = static_cast<char>('a' + number % 26);
  return (number < 26 ? "sd" : disk_name(number / 26 - 1)) + letter;
}

}  // namespace

std::string Readers::plug(const ReaderKind& kind, const std::filesystem::path& folder) {
  // Far behind the names of real disks, beside which these may be listed.
  constexpr std::size_t first_disk = 26 * 26;

  Plugged reader{kind, std::filesystem::absolute(folder)};
  const std::string serial = serial_of(kind, reader.folder);
  std::string key;
  {
    // The filling above runs without the bus lock. `pluggings` only grows, so a folder that is
    // plugged again keeps its serial but gets another key.
    auto bus = bus_.lock();
    key = key_prefix + std::to_string(++bus->pluggings);
    reader.kind.usb.key = key;
    reader.kind.usb.serial = serial;
    if (kind.mtp_extensions) reader.responder = std::make_shared<Responder>(reader.kind, reader.folder);
    // `unit` counts the volumes within this reader, `disks` those of all pluggings: two volumes
    // plugged first become sdza with unit 0 and sdzb with unit 1.
    for (std::uint32_t unit = 0; const ReaderVolume& volume : kind.volumes) {
      const std::string node = disk_name(first_disk + bus->disks++);
      reader.volumes.push_back({node, volume.label, key, reader.folder / volume.folder, serial + '-' + volume.folder,
                                kind.scsi_vendor, kind.scsi_model, unit++});
      reader.volumes.back().fs = volume.fs;
    }
    bus->readers[key] = std::make_shared<core::Guarded<Plugged>>(std::move(reader));
  }
  tell();
  return key;
}

void Readers::unplug(const std::string& key) {
  if (const auto over_mtp = responder(key)) over_mtp->unplug();
  find(key)->lock()->is_gone = true;
  bus_.lock()->readers.erase(key);
  tell();
}

void Readers::hold_busy(const std::string& key, bool is_busy) { find(key)->lock()->is_busy = is_busy; }

usb::UsbDeviceInfo Readers::device(const std::string& key) { return find(key)->lock()->kind.usb; }
std::vector<usb::VolumeInfo> Readers::volumes_of(const std::string& key) { return find(key)->lock()->volumes; }

devices::VolumeOpening Readers::opening(const std::string& key, const devices::OpenContext& context) {
  return {device(key), volumes_of(key), profile(key), context, step_hook(key)};
}

devices::MtpOpening Readers::mtp_opening(const std::string& key, const devices::OpenContext& context) {
  return {device(key), mtp_interface.number, profile(key), context};
}

std::shared_ptr<Responder> Readers::responder(const std::string& key) { return find(key)->lock()->responder; }

devices::StepHook Readers::step_hook(const std::string& key) {
  // The hook keeps the reader alive and takes `before_step` as it is now. A code from that ends
  // the call before the step is counted.
  return [guarded = find(key), before = before_step](devices::FileStep kind, std::string_view path) {
    if (const int code = before ? before(kind, path) : 0) return code;
    auto reader = guarded->lock();
    const std::size_t step = ++reader->steps;
    if (step == reader->stalling_step) {
      reader->is_stalled = true;
      // Ends by `end_stall`, by letting go of a hold, or once the reader is gone; the last gives
      // ENODEV below, even if this step was also to fail.
      reader.wait({}, [&] { return !reader->is_stalled || reader->is_gone; });
    }
    if (reader->is_gone) return ENODEV;
    return step == reader->failing_step ? reader->failure : 0;
  };
}

std::size_t Readers::steps(const std::string& key) { return find(key)->lock()->steps; }

void Readers::fail_step(const std::string& key, std::size_t n, int code) {
  const Reader guarded = find(key);
  auto reader = guarded->lock();
  // After 4 steps, n = 1 picks step 5. That one alone fails, for the counter moves past it.
  reader->failing_step = reader->steps + n;
  reader->failure = code;
}

void Readers::stall_step(const std::string& key, std::size_t n) {
  const Reader guarded = find(key);
  auto reader = guarded->lock();
  reader->stalling_step = reader->steps + n;
}

std::shared_ptr<void> Readers::hold(const std::string& key) {
  stall_step(key, 1);
  // A shared pointer runs its deleter even for null, so letting go of the last copy ends the
  // stall. `stalling_step` is cleared too, or else a step that had not come yet would still wait.
  return {nullptr, [guarded = find(key)](void*) {
            auto reader = guarded->lock();
            reader->stalling_step = 0;
            reader->is_stalled = false;
          }};
}

void Readers::wait_for_stall(const std::string& key, const core::Stop& stop) {
  const Reader guarded = find(key);
  auto reader = guarded->lock();
  reader.wait(stop, [&] { return reader->is_stalled; });
}

void Readers::end_stall(const std::string& key) { find(key)->lock()->is_stalled = false; }

std::vector<usb::UsbDeviceInfo> Readers::devices() {
  std::vector<usb::UsbDeviceInfo> devices;
  for (const Reader& reader : all()) devices.push_back(reader->lock()->kind.usb);
  return devices;
}

std::vector<usb::VolumeInfo> Readers::volumes() {
  std::vector<usb::VolumeInfo> volumes;
  for (const Reader& reader : all()) std::ranges::copy(reader->lock()->volumes, std::back_inserter(volumes));
  return volumes;
}

std::unique_ptr<usb::Backend::Watch> Readers::watch(std::function<void()> changed) {
  struct Listening final : Watch {
    Listening(Readers& readers, std::function<void()> changed)
        : readers(readers), place(readers.listeners_.insert(readers.listeners_.end(), std::move(changed))) {}
    ~Listening() override {
      // Waits for a `tell` that runs on another thread, so the listener is not called once this is
      // destroyed. Other places stay valid, as a list's iterators do.
      const std::lock_guard lock(readers.telling_);
      readers.listeners_.erase(place);
    }
    Readers& readers;
    const std::list<std::function<void()>>::iterator place;
  };
  const std::lock_guard lock(telling_);
  return std::make_unique<Listening>(*this, std::move(changed));
}

void Readers::eject(std::span<const usb::VolumeInfo> volumes, const core::Stop&) {
  using Kind = usb::EjectError::Kind;
  if (volumes.empty()) return;
  for (const Reader& guarded : all()) {
    Plugged ejected;
    {
      auto reader = guarded->lock();
      // The first volume decides which reader is meant, and all its volumes go together. One
      // ejected before is passed over, so a second eject ends in no_such_disk.
      if (reader->kind.usb.key != volumes[0].usb_key || reader->is_gone) continue;
      if (reader->is_busy) throw usb::EjectError(Kind::in_use);
      // It stays on the bus without volumes until it is unplugged, so `devices` still lists it.
      reader->is_gone = true;
      reader->volumes.clear();
      ejected = *reader;
    }
    if (ejected.kind.after_eject) ejected.kind.after_eject(ejected.folder);
    return tell();
  }
  throw usb::EjectError(Kind::no_such_disk);
}

std::unique_ptr<usb::Link> Readers::open_mtp(const std::string& key, std::uint8_t interface) {
  std::shared_ptr<Responder> over_mtp;
  devices::StepHook step;
  // An unknown key and a disk without a responder both look to the caller like a device that has
  // gone.
  try {
    over_mtp = responder(key);
    step = step_hook(key);
  } catch (const core::Failure&) { throw usb::UsbError::disconnected(); }
  if (!over_mtp || interface != mtp_interface.number) throw usb::UsbError::disconnected();
  return over_mtp->claim([step] {
    // Each transfer passes the hook without kind or path; ENODEV becomes a disconnection and other
    // codes an input/output error.
    const int code = step({}, {});
    if (code != 0) throw code == ENODEV ? usb::UsbError::disconnected() : usb::UsbError::io(core::system_text(code));
  });
}

const devices::DeviceProfile& Readers::profile(const std::string& key) {
  return *std::get<const devices::DeviceProfile*>(
      devices::ProfileTable::builtin().detect(device(key), volumes_of(key)));
}

Readers::Reader Readers::find(const std::string& key) {
  auto bus = bus_.lock();
  const auto found = bus->readers.find(key);
  if (found == bus->readers.end()) throw core::Failure(core::ErrorCategory::not_found, "no such reader is plugged in");
  return found->second;
}

std::vector<Readers::Reader> Readers::all() {
  std::vector<Reader> readers;
  auto bus = bus_.lock();
  for (const auto& [key, reader] : bus->readers) readers.push_back(reader);
  return readers;
}

void Readers::tell() {
  const std::lock_guard lock(telling_);
  for (const auto& changed : listeners_) changed();
}

}  // namespace local
