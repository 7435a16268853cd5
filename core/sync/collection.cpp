/*
 * Reads a shelf out of its entity state and checks the values that may be written to one. Reading
 * is lenient: without a name, or once deleted, there is no shelf, while the other fields fall back
 * to a default. Checking is strict and gives a Refusal that names the field. Both sides go through
 * read_audience, and clean_element serves typed names as well as the check of the name field, so
 * one set of rules holds for both.
 */
#include "core/sync/collection.h"

#include "core/base/folded.h"
#include "core/base/text.h"
#include "core/sync/op.h"
#include "core/sync/state.h"
#include "core/sync/validate.h"

namespace core::sync {
namespace {

constexpr std::size_t longest_name = 200, longest_description = 2000;  // characters

// Finds C0 controls, DEL and C1 controls. A line feed passes where lines are allowed; a tab or a
// carriage return is refused even there. next_character moves `at` on, so the loop has no step of
// its own.
bool has_control_character(std::string_view text, bool may_have_lines) {
  for (std::size_t at = 0; at < text.size();) {
    const char32_t c = next_character(text, at);
    if ((c < 0x20 && !(may_have_lines && c == '\n')) || (c >= 0x7F && c < 0xA0)) return true;
  }
  return false;
}

// The test for text comes first, so null or a number gives nothing without being decoded.
std::optional<model::Audience> read_audience(const json::Value& value) {
  model::Audience audience{};
  json::Error other;
  return value.text() && json::from_value(value, audience, other) ? std::optional(audience) : std::nullopt;
}

}  // namespace

std::optional<Collection> read_collection(const Id& id, const model::EntityState& state) {
  auto name = text_of(state, "name");
  if (state.deleted || !name) return {};
  return Collection{.id = id,
                    .name = std::move(*name),
                    .audience = read_audience(value_of(state, "audience")).value_or(model::Audience::private_),
                    .description = text_of(state, "description").value_or(""),
                    .position = value_of(state, "position").number()};
}

// false sorts before true, so {false, 7, ...} comes before {true, 0, ...}. The raw name is filled
// in only without a position, where it parts names that fold to the same text, such as "Poetry"
// and "poetry".
std::tuple<bool, double, std::string, std::string> shelf_order(std::optional<double> position, std::string_view name) {
  return {!position, position.value_or(0), folded(name), position ? "" : std::string(name)};
}

std::expected<std::string, OpError> clean_element(std::string_view text) {
  text = trim(text);
  if (text.empty()) return std::unexpected(OpError{"Name can't be empty."});
  // Two limits, as a name of few characters can still take many bytes in UTF-8.
  if (length(text) > longest_name || text.size() > longest_element)
    return std::unexpected(OpError{"Name is too long."});
  if (has_control_character(text, false)) return std::unexpected(OpError{"Name can't contain control characters."});
  return std::string(text);
}

Refusal check_collection_field(std::string_view field, const json::Value& value) {
  const std::string* text = value.text();
  if (field == "name" || field == "description") {
    if (!text) return bad_value(field, "must be a string");
    if (field == "name") {
      const auto cleaned = clean_element(*text);
      if (!cleaned) return bad_value(field, cleaned.error().message);
      // A name with blanks around it is refused here, not mended: " Poetry" fails, though
      // clean_element would return "Poetry" to a caller that takes its result.
      if (*cleaned != *text) return bad_value(field, "must be trimmed");
    } else {
      if (length(*text) > longest_description)
        return bad_value(field, "at most " + std::to_string(longest_description) + " characters");
      if (has_control_character(*text, true)) return bad_value(field, "no control characters");
    }
  }
  if (field == "audience" && !read_audience(value)) return bad_value(field, "must be private, followers or public");
  if (field == "position" && !value.is_null() && !value.number()) return bad_value(field, "must be a number or null");
  return {};
}

}  // namespace core::sync
