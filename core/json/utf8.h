#pragma once

#include <cstddef>
#include <string_view>

namespace json {

// How many bytes from the start are valid UTF-8. As fast as a text is plain.
std::size_t valid_utf8(std::string_view text);

}  // namespace json
