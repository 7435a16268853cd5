#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/json/record.h"
#include "core/model/library/format.h"

// What an e-reader is, has and can do.
namespace model {

enum class DeviceKind { generic_msc, kindle_msc, kindle_mtp, kobo, android_mtp };
JSON_DECLARE(DeviceKind);

enum class Vendor { amazon, kobo, pocket_book, tolino, boox, barnes_noble, other };
JSON_DECLARE(Vendor);

enum class Transport { usb_mass_storage, usb_mtp, files_folder, email, opds, relay, usb_network };

enum class StorageId { main, card_a, card_b };
JSON_DECLARE(StorageId);
std::string_view storage_name(StorageId id);  // "CardA"

struct StorageInfo {
  StorageId id{};
  std::string label;
  std::optional<std::uint64_t> free_bytes, total_bytes;
  bool read_only = false;
  std::optional<std::uint64_t> max_file_size;
  bool operator==(const StorageInfo&) const = default;
};

struct DeviceMode {
  enum Kind { full, degraded, files_only, read_only };
  Kind kind = full;
  std::string reason;               // of `degraded`
  bool is_until_reconnect = false;  // so is this: plugged in anew, the reader can do all again
  bool operator==(const DeviceMode&) const = default;
};

enum class DeviceAccess { none, read, write };

// Can change while a reader is open: ask again.
struct Capabilities {
  std::optional<std::uint64_t> max_file_size;
  std::vector<BookFormat> formats;  // that may be sent, the preferred first
  DeviceMode mode;
  bool list_books = false, send_books = false, delete_books = false, replace_books = false;
  bool read_books = true;  // their files can be copied from it
  bool read_annotations = false, read_progress = false, maintenance = false;
  DeviceAccess collections_access{}, reading_status_access{};
  bool operator==(const Capabilities&) const = default;
};

// The last is a failure on the library's side.
enum class DeviceProblemKind {
  disconnected,
  busy,
  no_space,
  format_rejected,
  device_io,
  cancelled,
  file_too_large,
  unsupported,
  storage_missing,
  needs_unlock,
  needs_user_grant,
  access_denied,
  device_db_changed,
  device_db_corrupt,
  read_only_mode,
  book_unavailable
};
bool is_retryable(DeviceProblemKind kind);

struct MaintenanceReport {
  std::string id, message;
  std::uint32_t count = 0;
  bool operator==(const MaintenanceReport&) const = default;
};

}  // namespace model
