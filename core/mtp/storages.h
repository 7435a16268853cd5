#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/mtp/datasets.h"

// Rules for storages, folders and names; nothing here asks a device. Paths lead from the root of their storage, with
// "/" between names; the root itself is "". Names are compared in lower case.
namespace mtp {

struct SelectedStorage {
  StorageId id = 0;
  StorageInfo info;

  std::string label() const;
};
std::vector<SelectedStorage> select_storages(std::vector<SelectedStorage> all);  // at most three, the main one first

// Devices tell their free space late, wrongly or not at all.
class FreeSpace {
 public:
  void reported(const StorageInfo& info);
  void sent(std::uint64_t size);
  bool has_room(std::uint64_t size, bool is_main) const;  // in doubt it has

 private:
  StorageInfo last_;
  std::uint64_t written_since_change_ = 0;
  std::uint32_t uploads_since_change_ = 0;
  bool wrote_ = false, stale_ = false;
};

struct DeviceIdentity {
  std::string key;  // the same at every plugging
  std::string name, version;
  bool weak = false;  // no serial number is in the key
};
DeviceIdentity identity(const DeviceInfo& info, std::string_view usb_serial, std::string_view friendly_name,
                        std::uint16_t vendor_id, std::uint16_t product_id, std::string_view volume);

struct VendorRules {
  std::vector<std::string_view> upload_candidates;  // new books go to the first that is there
  std::string_view default_upload;
  bool is_amazon = false;

  static VendorRules for_device(std::uint16_t vendor_id, std::uint16_t product_id);
  bool is_protected_folder(std::string_view folder) const;  // it stays when it is empty
  bool is_ignored_folder(std::string_view folder) const;    // it is not searched for books, and gets none
};

std::vector<std::string_view> names_of(std::string_view path);
bool is_book(std::string_view path);
bool is_own_folder(std::string_view folder);  // where we keep files of ours, or one in it

// A file is sent as "Dune.kvzpart"; the one that it replaces is "Dune.epub.kvzold" until the new one has its name.
// Where a name leaves no room for the ending, the backup has a shorter one of its own: "A long
// ti~1a2b3c4d.epub.kvzold".
constexpr std::string_view temp_ending = ".kvzpart", backup_ending = ".kvzold";
std::string temp_name(std::string_view name);
std::string backup_name(std::string_view name);
std::optional<std::string_view> restored_name(std::string_view name);  // of a backup

}  // namespace mtp
