#pragma once
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/base/sqlite.h"
#include "core/model/sync/ops.h"

// What operations add up to: a row for each field's last write, for each add to a set and for each add that was
// removed. Writing happens inside the caller's transaction, in any order of the operations with the same result.
namespace cache {

// The table that says which entities of a kind are there; nothing for an unknown kind.
std::string_view entity_table(std::string_view entity);

// The write counts when it is newer than what stands (core/sync/merge.h).
void write_field(core::Database& database, std::string_view id, std::string_view field, const json::Value& value,
                 std::string_view hlc, std::string_view op_id);
void write_add(core::Database& database, std::string_view id, std::string_view set, std::string_view element,
               std::string_view tag);
void write_removal(core::Database& database, std::string_view id, std::string_view set, std::string_view tag);

// Also of an entity that was deleted or never made; `created` is true and `deleted` empty in any case.
model::EntityState read_entity(core::Database& database, std::string_view id);

}  // namespace cache
