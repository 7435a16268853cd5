#pragma once
#include <optional>
#include <string_view>

#include "core/model/lore/records.h"

// How the lore companion arranges what it knows of a person, place or thing.
namespace model {

// Where a fact stands in the digest of an entity of this kind; nothing when it has no place there.
std::optional<DigestSection> section_of(EntityKind entity, FactCategory fact);

struct InfoField {
  std::string_view key, label, hint;
};
const InfoField* info_field(EntityKind entity, std::string_view key);

}  // namespace model
