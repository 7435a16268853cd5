#pragma once
#include <cstddef>
#include <expected>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/sync/ops.h"

// Every change of the library is an operation on one entity. Its fields keep what the last writer wrote; the fields
// that hold a set are changed element by element, so that two devices can do it at once.
namespace core::sync {

inline constexpr std::string_view settings_id = "00000000-0000-0000-0000-000000000000";  // there is one such entity
inline constexpr std::size_t longest_element = 256;                                      // bytes
inline constexpr std::size_t most_observed = 1024;                                       // tags in one removal

// Edits, for Cache::record, which gives them their id and stamp:
//   account->cache->record({set_field("highlight", id, "note", note), add_to_set("highlight", id, "tags", "Sea")});
model::SyncOp create(std::string_view entity, std::string_view id, json::Value value);
model::SyncOp set_field(std::string_view entity, std::string_view id, std::string_view field, json::Value value);
model::SyncOp add_to_set(std::string_view entity, std::string_view id, std::string_view set, std::string_view element);
model::SyncOp remove_from_set(std::string_view entity, std::string_view id, std::string_view set,
                              std::string_view element, const std::vector<model::Id>& observed);
model::SyncOp delete_entity(std::string_view entity, std::string_view id);

std::string_view name(model::OpKind kind);  // "SetField", for messages
bool is_set_field(std::string_view entity, std::string_view field);
bool is_field_name(std::string_view text);

// The values of the operations on sets, or what is wrong with them.
std::expected<model::SetAdd, std::string> read_add(const json::Value& value);
std::expected<model::SetRemove, std::string> read_removal(const json::Value& value);

// Books once kept their tags in their metadata only. Such a tag counts as added by an operation whose id every device
// works out alike, from the id of the operation that wrote the metadata.
std::vector<std::string> metadata_tags(const json::Value& metadata);
model::Id seed_tag(std::string_view metadata_op, std::string_view tag);

}  // namespace core::sync
