#pragma once
#include <optional>
#include <string>
#include <string_view>

namespace core {

// The name of a host as the network writes it, "xn--pple-43d.com" for one with a Cyrillic letter. Nothing for what
// can't be one.
std::optional<std::string> ascii_domain(std::string_view name);

}  // namespace core
