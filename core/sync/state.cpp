/*
 * Looks up fields and set elements in the state of an entity, and gathers entities into a library.
 * The lookups don't change the state: what is missing reads as null or as an empty list.
 */
#include "core/sync/state.h"

namespace core::sync {

using model::EntityState;

const json::Value& value_of(const EntityState& state, std::string_view field) {
  // Shared by all calls, so that a reference can be returned for a missing field too. For one that
  // is there, the reference points into the state and must not outlive it.
  static const json::Value null;
  const auto found = state.fields.find(std::string(field));
  return found == state.fields.end() ? null : found->second.value;
}

std::optional<std::string> text_of(const EntityState& state, std::string_view field) {
  const std::string* text = value_of(state, field).text();
  return text ? std::optional(*text) : std::nullopt;
}

bool is_from_service(const model::FieldState& field) {
  const std::string& replica = field.hlc.replica;
  return replica == "api" || replica == "worker" || replica == "agents";
}

std::vector<std::string> members(const EntityState& state, std::string_view set) {
  std::vector<std::string> present;
  const auto found = state.sets.find(std::string(set));
  if (found == state.sets.end()) return present;
  for (const auto& [element, tags] : found->second) {
    // An element can still be listed after its adds are gone; it then counts as absent.
    if (!tags.adds.empty()) present.push_back(element);
  }
  return present;
}

std::vector<model::Id> observed(const EntityState& state, std::string_view set, std::string_view element) {
  const auto elements = state.sets.find(std::string(set));
  if (elements == state.sets.end()) return {};
  const auto found = elements->second.find(std::string(element));
  if (found == elements->second.end()) return {};
  return {found->second.adds.begin(), found->second.adds.end()};
}

LibraryState fold(std::vector<model::EntitySnapshot> entities) {
  LibraryState library;
  for (model::EntitySnapshot& entity : entities) {
    // Assigns over an equal key, so the later snapshot wins.
    library.insert_or_assign({std::move(entity.entity), std::move(entity.entity_id)}, std::move(entity.state));
  }
  return library;
}

}  // namespace core::sync
