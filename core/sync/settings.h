#pragma once
#include <cstdint>
#include <expected>
#include <optional>
#include <string>
#include <string_view>

#include "core/model/sync/ops.h"
#include "core/sync/errors.h"

// The reader's preferences, which follow them to all their devices. They are the fields of the one entity "settings".
namespace core::sync {

// What stands there, or the default. Nothing when the setting is of the other kind.
std::optional<std::string> get_choice(const model::EntityState& settings, std::string_view key);
std::optional<bool> get_bool(const model::EntityState& settings, std::string_view key);
std::optional<std::uint32_t> reading_goal(const model::EntityState& settings, int year);  // books

// Edits for Cache::record. Null, or no goal, brings the default back.
std::expected<model::SyncOp, OpError> set_setting(std::string_view key, const json::Value& value);
std::expected<model::SyncOp, OpError> set_reading_goal(int year, std::optional<std::uint32_t> goal);

}  // namespace core::sync
