#pragma once
#include <cstdint>
#include <filesystem>
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <span>
#include <string>
#include <vector>

#include "core/base/ids.h"
#include "core/devices/error.h"
#include "core/devices/source.h"
#include "core/model/devices/book.h"

namespace core {
class Clock;
class Workers;
}  // namespace core
namespace usb {
struct VolumeInfo;
}

namespace devices {

// Called on any thread, and never after its operation has returned. A total of 0 is unknown.
using Report = std::function<void(std::uint64_t done, std::uint64_t total)>;

struct SendRequest {
  model::StorageId storage{};
  model::BookFormat format;  // of the bytes, after any conversion
  model::BookMetadata metadata;
  std::shared_ptr<BookSource> source;
  core::Digest blake3{};  // of the bytes
  std::optional<std::string> library_book_id;
  std::optional<std::string> cover;  // a picture

  // The copy that is on the storage, from which the library may have the book, and the library's own file.
  struct Original {
    std::string path;
    core::Digest blake3{};
    std::string former_id{};  // of the deleted book that was sent there, in whose place this one comes
  };
  std::optional<Original> original;
  bool may_wait = false;  // to appear until `settle`
};

// What stays the same while a reader is open.
struct DeviceInfo {
  model::DeviceKind kind{};
  model::Vendor vendor{};
  model::Transport transport{};
  std::string display_name, profile_id, stable_id;
  std::map<model::StorageId, std::string> volumes;  // of a disk: the kernel's name of each volume at the opening
};

// An opened e-reader. One operation runs on it at a time; `info` and `capabilities` may be asked meanwhile, and never
// wait. Operations throw DeviceError. Those that are not pure are "not supported" unless the capabilities name them.
class Device {
 public:
  virtual ~Device() = default;

  virtual const DeviceInfo& info() const = 0;
  virtual model::Capabilities capabilities() const = 0;
  virtual std::vector<model::StorageInfo> storages(const core::Stop&) = 0;
  // Of every disk: a card comes or goes while the reader is open, as the tracker tells. Never the main storage.
  virtual void add_storage(model::StorageId, const usb::VolumeInfo& mounted, const core::Stop&);
  virtual void remove_storage(model::StorageId, const core::Stop&);  // also of one that could not be added

  // Of one storage, or of all. A report may be empty.
  virtual std::vector<model::DeviceBook> list_books(std::optional<model::StorageId>, const Report&,
                                                    const core::Stop&) = 0;
  virtual std::unique_ptr<BookSource> read_book(const model::DeviceBook&, const core::Stop&) = 0;
  virtual model::SentBook send_book(SendRequest, const Report&, const core::Stop&) = 0;
  virtual model::SentBook replace_book(const model::DeviceBook&, SendRequest, const Report&, const core::Stop&);
  virtual void delete_book(const model::DeviceBook&, const core::Stop&) = 0;
  // Behind the last of several books that were sent or removed: does what is done once for all of them. When it throws,
  // the books that were `is_coming` are not there, but what was there before.
  virtual void settle(const core::Stop&) {}

  virtual std::vector<model::DeviceCollection> collections(const core::Stop&);
  virtual void apply_collection(const model::DeviceCollection&, const core::Stop&);
  virtual std::vector<model::DeviceReadingState> reading_states(const core::Stop&);
  virtual void set_reading_state(const model::DeviceBook&, const model::ReadingStateUpdate&, const core::Stop&);
  virtual std::optional<model::RawProgress> reading_progress(const model::DeviceBook&, const core::Stop&);
  // Of one book, or of all.
  virtual std::vector<model::DeviceAnnotation> annotations(const std::optional<model::DeviceBook>&, const core::Stop&);
  virtual std::vector<model::MaintenanceReport> maintain(const Report&, const core::Stop&);

  // When `unmount` throws, the reader is not ejected, and can still be used.
  void eject(const std::function<void()>& unmount, const core::Stop& stop) {
    flush(stop);
    unmount();
    mark_ejected();
  }
  virtual void flush(const core::Stop&) = 0;  // writes all that waits for the eject
  virtual void mark_ejected() = 0;            // from now on its files are "disconnected"; never waits
};

struct PendingEntry {
  core::Id op_id;
  std::string device_key;
  model::PendingOp op;
};

// Edits that wait for a reader, kept on this computer. `device` is its stable id. Throws Failure.
class PendingDeviceOps {
 public:
  virtual ~PendingDeviceOps() = default;
  virtual core::Id enqueue(const std::string& device, const std::string& device_key, const model::PendingOp& op) = 0;
  virtual std::vector<PendingEntry> take_for(const std::string& device) = 0;  // oldest first; they stay until `ack`
  virtual void ack(const std::string& device, std::span<const core::Id> op_ids) = 0;
};

// What listings have learnt about files, so that a later one need not read them again. Never fails: it forgets.
class ListingCache {
 public:
  virtual ~ListingCache() = default;
  virtual std::optional<std::string> get(const std::string& device, const std::string& path) = 0;
  virtual void put(const std::string& device, const std::string& path, const std::string& meta) = 0;
  virtual void remove(const std::string& device, const std::string& path) = 0;
};

// What every opening gets. What it points to must outlive the reader and the jobs of `workers`.
struct OpenContext {
  core::Workers& workers;
  const core::Clock& clock;
  core::Digest id_key{};                 // of stable ids
  std::filesystem::path scratch_folder;  // for working copies
  std::filesystem::path devices_folder;  // holds a folder for each reader that needs one, named by its stable id
  PendingDeviceOps* pending_ops = nullptr;
  ListingCache* listing_cache = nullptr;
};

}  // namespace devices
