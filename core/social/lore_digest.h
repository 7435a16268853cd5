#pragma once
#include <optional>
#include <string_view>

#include "core/model/lore.h"

// How the lore companion arranges what it knows of a person, place or thing.
namespace social {

// Where a fact stands in the digest of an entity of this kind; nothing when it has no place there.
std::optional<model::DigestSection> section_of(model::EntityKind entity, model::FactCategory fact);

struct InfoField {
  std::string_view key, label, hint;
};
const InfoField* info_field(model::EntityKind entity, std::string_view key);

}  // namespace social
