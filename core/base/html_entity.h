#pragma once
#include <optional>
#include <string_view>

namespace core {

// The character of an HTML 4 name ("nbsp"), without "&" and ";".
std::optional<char32_t> html_entity(std::string_view name);

}  // namespace core
