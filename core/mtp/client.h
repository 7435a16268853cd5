#pragma once
#include <functional>
#include <map>
#include <memory>
#include <optional>
#include <set>
#include <string>
#include <string_view>
#include <unordered_map>
#include <vector>

#include "core/mtp/initiator.h"
#include "core/mtp/storages.h"

namespace mtp {

// A file or a folder.
struct Entry {
  Handle handle = 0;
  std::uint32_t session = 0;  // in which it had that handle
  std::string name, folded;   // as the device spells it, and in lower case
  std::string modified;       // "20261221T093015", or whatever the device says
  std::uint64_t size = 0;
  bool is_folder = false;
};

struct Found {
  std::string path;
  Entry entry;
};

// The files of one device, for one thread at a time. Throws MtpError and usb::UsbError.
//
// Each look-up asks for the handles of the folders on its way, and for the facts only of objects that this session has
// not seen. What an interrupted send has left in these folders is settled on the way.
class Client {
 public:
  Client(std::unique_ptr<usb::Link> link, std::uint16_t vendor_id, std::uint16_t product_id, const core::Clock& clock,
         const core::Stop& stop);
  void close() { initiator_.close_session(); }

  const DeviceInfo& device_info() const { return device_info_; }
  const VendorRules& rules() const { return rules_; }
  std::vector<SelectedStorage> storages(const core::Stop&);  // never none: a locked device throws "no storage"
  std::vector<SelectedStorage> wait_for_storage(core::Clock::Time at_most, const core::Stop&);
  DeviceIdentity identity(std::string_view usb_serial, const core::Stop&);  // once the storages are known

  std::optional<Entry> find(StorageId, std::string_view path, const core::Stop&);  // the root is no object
  // In the device's order; empty when not there. Without the names that no path can lead to.
  std::vector<Entry> list(StorageId, std::string_view folder, const core::Stop&);
  // The book files outside ignored folders, by path. `on_object` gets the count of the objects seen so far.
  std::vector<Found> books(StorageId, const std::function<void(std::uint64_t)>& on_object, const core::Stop&);

  bool is_current(const Entry& entry) const { return entry.session == initiator_.session(); }  // its handle holds
  std::string read(const Entry& file, const core::Stop&);  // the caller has looked at its size
  std::string read_partial(const Entry& file, std::uint32_t offset, std::uint32_t at_most, const core::Stop&);
  std::string read_chunked(const Entry& file, const core::Stop&);  // as `read`; a large one in pieces, each tried twice
  // Nothing for what is missing, a folder or larger than `limit`.
  std::optional<std::string> read_path(StorageId, std::string_view path, std::uint64_t limit, const core::Stop&);

  // Makes missing folders, and replaces the file of that name. On a device that can rename, the old file or the whole
  // new one is there whatever happens; on any other, unless it is unplugged meanwhile.
  Entry send(StorageId, std::string_view path, const DataSource&, const core::Stop&);
  Entry write_path(StorageId, std::string_view path, const DataSource&, const core::Stop&);  // not to ignored folders

  // With the folders above it that we have made and that are empty then. Throws "no such file" and "not a file".
  void delete_file(StorageId, std::string_view path, const core::Stop&);
  bool delete_path(StorageId, std::string_view path, const core::Stop&);  // with all in it; whether it was there
  bool delete_empty_folder(StorageId, std::string_view folder);  // whether it has; what `list` hides counts too

 private:
  static constexpr std::string_view log_target = "qvl_mtp::client";
  static constexpr std::uint64_t query_limit = 64 << 20;

  static MtpError session_lost() { return MtpError::other("the device has ended its session"); }
  static const Entry* named(const std::vector<Entry>& entries, std::string_view name);

  void require_current(const Entry&) const;
  std::string query(Operation, const Params&, const core::Stop&, std::uint64_t limit = query_limit);
  StorageInfo storage_info(StorageId, const core::Stop&);
  Entry describe(Handle, const core::Stop&);
  void describe_children(Handle folder, const std::vector<Handle>& children, const core::Stop&);
  std::vector<Entry> enumerate(StorageId, Handle folder, const core::Stop&);
  std::vector<Entry> settled(StorageId, Handle folder, const core::Stop&);
  std::vector<Found> walk(StorageId, const std::function<void(std::uint64_t)>& on_object, const core::Stop&);

  void will_change(const Entry&);
  void remove(const Entry&, const core::Stop& = {});
  void rename(const Entry&, std::string_view name);

  Handle ensure_folder(StorageId, std::string_view folder, const core::Stop&);
  Handle announce(const ObjectInfo&, const core::Stop&);
  Handle announce_file(ObjectInfo, const core::Stop&);
  Entry upload(ObjectInfo, std::string_view folder, const DataSource&, const core::Stop&);
  void replace_with(const Entry& sent, std::string_view name, const std::optional<Entry>& old);
  void undo_replacement(StorageId, std::string_view path, bool had_old_file);

  Initiator initiator_;
  const core::Clock& clock_;
  const std::uint16_t vendor_id_, product_id_;
  const VendorRules rules_;
  DeviceInfo device_info_;
  std::vector<SelectedStorage> storages_;
  std::map<StorageId, FreeSpace> free_space_;
  std::unordered_map<Handle, Entry> known_;
  std::set<std::pair<StorageId, std::string>> created_folders_;  // in lower case
  bool omit_dates_ = false, can_rename_ = true;
};

}  // namespace mtp
