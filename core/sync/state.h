#pragma once
#include <map>
#include <optional>
#include <string>
#include <string_view>
#include <utility>
#include <vector>

#include "core/model/sync/ops.h"

// What is known of one entity: its fields, and its sets with the tags of their adds. A tag is the id of the operation
// that added; an element is there while one of its adds has not been removed.
namespace core::sync {

const json::Value& value_of(const model::EntityState& state, std::string_view field);  // null for a field not written
std::optional<std::string> text_of(const model::EntityState& state,
                                   std::string_view field);  // nothing for other values
bool is_from_service(const model::FieldState& field);        // it wrote that itself, as at an import; no reader did

std::vector<std::string> members(const model::EntityState& state, std::string_view set);  // sorted
// What a removal has to name. Adds that it does not name survive it.
std::vector<model::Id> observed(const model::EntityState& state, std::string_view set, std::string_view element);

// A whole library, by kind and id of its entities.
using LibraryState = std::map<std::pair<std::string, std::string>, model::EntityState>;
LibraryState fold(std::vector<model::EntitySnapshot> entities);  // of two with one kind and id, the later one

}  // namespace core::sync
