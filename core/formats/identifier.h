#pragma once
#include <optional>
#include <string_view>

#include "core/model/library/book.h"

namespace formats {

// A book's identifier as any format writes it ("urn:isbn:978-0-306-40615-7", or "0-306-40615-x" with the scheme
// "ISBN"), in one form, so that the same book read from two formats has the same identifier. Never fails.
model::Identifier parse_identifier(std::optional<std::string_view> scheme, std::string_view value);

}  // namespace formats
