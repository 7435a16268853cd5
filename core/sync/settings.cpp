/*
 * Holds the table of known settings and the rules for their values, for reading as well as
 * writing. The getters take a field out of the settings entity and give the default where it is
 * missing or doesn't fit. The setters build an operation once check_setting has let the value
 * pass; validate_client_op puts operations on the settings entity through the same check, so both
 * keep to one rule.
 */
#include "core/sync/settings.h"

#include <algorithm>
#include <iterator>
#include <span>

#include "core/base/ascii.h"
#include "core/sync/op.h"
#include "core/sync/state.h"
#include "core/sync/validate.h"

namespace core::sync {
namespace {

struct Setting {
  std::string_view key;
  std::span<const std::string_view> choices;  // the first one is the default; none: true or false, false by default
};

constexpr std::string_view themes[] = {"system", "light", "dark", "ink", "oled", "library"};
constexpr std::string_view dark_palettes[] = {"standard", "ink", "oled", "library"};
constexpr std::string_view languages[] = {"auto", "original", "en", "es", "fr", "de", "it", "pt", "nl",
                                          "sv",   "da",       "no", "fi", "pl", "cs", "hu", "ro", "el",
                                          "tr",   "ru",       "uk", "he", "ar", "hi", "ja", "zh", "ko"};
// An empty list of choices is what marks a setting as a boolean, here and in all functions below.
constexpr Setting all[] = {
    {"theme", themes},
    {"dark_palette", dark_palettes},
    {"preferred_language", languages},
    {"auto_mark_read_on_finish", {}},
    {"lore_always_show_spoilers", {}},
};

// Null for an unknown key, and so for the yearly goals, which are not in the table.
const Setting* find_setting(std::string_view key) {
  const auto* found = std::ranges::find(all, key, &Setting::key);
  return found == std::end(all) ? nullptr : found;
}

constexpr std::string_view goal_prefix = "reading_goal_";
constexpr std::uint64_t highest_goal = 999;

// Zero is no goal: to have none is told by null.
bool is_goal(const json::Value& value) {
  const auto books = value.natural();
  return books && *books >= 1 && *books <= highest_goal;
}

bool is_choice(const Setting& setting, const json::Value& value) {
  return value.text() && std::ranges::find(setting.choices, *value.text()) != setting.choices.end();
}

// The year is not padded: 2025 gives reading_goal_2025, but 987 gives reading_goal_987, which
// check_setting refuses for want of a fourth digit.
std::string goal_field(int year) { return std::string(goal_prefix) + std::to_string(year); }

std::expected<model::SyncOp, OpError> checked(std::string_view field, const json::Value& value) {
  if (auto refusal = check_setting(field, value)) return std::unexpected(std::move(*refusal));
  return set_field("settings", settings_id, field, value);
}

}  // namespace

std::optional<std::string> get_choice(const model::EntityState& settings, std::string_view key) {
  const Setting* setting = find_setting(key);
  if (!setting || setting->choices.empty()) return {};
  const json::Value& value = value_of(settings, key);
  // An unknown word falls back too: a theme "sepia" reads as "system".
  return is_choice(*setting, value) ? *value.text() : std::string(setting->choices.front());
}

std::optional<bool> get_bool(const model::EntityState& settings, std::string_view key) {
  const Setting* setting = find_setting(key);
  if (!setting || !setting->choices.empty()) return {};
  const bool* value = value_of(settings, key).boolean();
  // A known boolean that is missing or of another type reads as false; nothing is kept for a key
  // that is no boolean setting.
  return value && *value;
}

std::optional<std::uint32_t> reading_goal(const model::EntityState& settings, int year) {
  const json::Value& value = value_of(settings, goal_field(year));
  // The cast can't lose anything, as is_goal holds the number to 999 or less.
  return is_goal(value) ? std::optional(static_cast<std::uint32_t>(*value.natural())) : std::nullopt;
}

std::expected<model::SyncOp, OpError> set_setting(std::string_view key, const json::Value& value) {
  // check_setting lets unknown names pass, so they have to be stopped here.
  if (!find_setting(key)) return std::unexpected(bad_value(key, "is not a known setting"));
  return checked(key, value);
}

std::expected<model::SyncOp, OpError> set_reading_goal(int year, std::optional<std::uint32_t> goal) {
  return checked(goal_field(year), goal);
}

Refusal check_setting(std::string_view field, const json::Value& value) {
  if (const Setting* setting = find_setting(field)) {
    if (value.is_null() || (setting->choices.empty() ? value.boolean() != nullptr : is_choice(*setting, value)))
      return {};
    if (setting->choices.empty()) return bad_value(field, "must be a boolean (null = default)");
    std::string reason = "must be one of ";
    for (const std::string_view choice : setting->choices)
      reason.append(choice == setting->choices.front() ? "" : ", ").append(choice);
    return bad_value(field, reason + " (null = default)");
  }
  // A name that is neither in the table nor a goal is not refused.
  if (!field.starts_with(goal_prefix)) return {};
  const std::string_view year = field.substr(goal_prefix.size());
  // The name is checked before the value, so even a null is refused under a malformed year.
  if (year.size() != 4 || !std::ranges::all_of(year, is_digit)) return bad_value(field, "must be reading_goal_<YYYY>");
  if (!value.is_null() && !is_goal(value))
    return bad_value(field, "must be a whole number of books from 1 to 999 (null = no goal)");
  return {};
}

}  // namespace core::sync
