#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace core {

// With "-" and "_" and without padding, as tokens and keys are sent. Nothing for any other text.
std::optional<std::string> from_base64url(std::string_view text);

}  // namespace core
