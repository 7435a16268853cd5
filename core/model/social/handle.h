#pragma once
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>
#include <vector>

#include "core/model/social/markdown.h"

// Readers are addressed by a handle: 3 to 30 small letters, digits and underscores. The "@" is no part of it.
namespace model {

Checked<> normalize_handle(std::string_view typed);                // one to claim
std::optional<std::string> lookup_handle(std::string_view typed);  // one to look for; reserved ones too
bool is_reserved(std::string_view handle);
Checked<> validate_bio(std::string_view typed);

std::vector<std::string> mentions(std::string_view text);            // the first ten, each once
std::optional<std::string> trailing_mention(std::string_view text);  // being typed at the end; may be empty
std::string complete_mention(std::string_view text, std::string_view handle);

std::optional<std::string> normalize_people_query(std::string_view typed);

}  // namespace model
