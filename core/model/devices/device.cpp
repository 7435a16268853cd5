/*
 * Binds the reader enums to their JSON words, names the storages and tells which problems may be
 * retried.
 */
#include "core/model/devices/device.h"

#include "core/json/codec.h"

namespace model {

JSON_ENUM(DeviceKind, "generic_msc", "kindle_msc", "kindle_mtp", "kobo", "android_mtp")
JSON_ENUM(Vendor, "amazon", "kobo", "pocket_book", "tolino", "boox", "barnes_noble", "other")
JSON_ENUM(StorageId, "main", "card_a", "card_b")

std::string_view storage_name(StorageId id) {
  // Indexed by the enumerator's value, so the order must follow StorageId: card_a is 1 and gives
  // "CardA".
  constexpr std::string_view names[] = {"Main", "CardA", "CardB"};
  return names[static_cast<int>(id)];
}

bool is_retryable(DeviceProblemKind kind) {
  using enum DeviceProblemKind;
  return kind == disconnected || kind == busy || kind == device_io || kind == needs_unlock || kind == device_db_changed;
}

}  // namespace model
