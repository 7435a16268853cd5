#pragma once
#include <cstdint>
#include <optional>
#include <span>
#include <string>
#include <string_view>

namespace core {

// With "-" and "_" and without padding, as tokens and keys are sent. Nothing for any other text.
std::optional<std::string> from_base64url(std::string_view text);
std::string to_base64url(std::string_view bytes);
std::string to_base64url(std::span<const std::uint8_t> bytes);

}  // namespace core
