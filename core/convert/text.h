#pragma once
#include <optional>
#include <string>

#include "core/formats/bytes.h"

namespace convert {

// A page's text in whatever encoding it is: marked UTF-8 or UTF-16, UTF-8, what it says itself, else damaged UTF-8 or
// Windows-1252, whichever is likelier.
std::string decode_text(formats::ByteView bytes);
// Nothing for a page that names an encoding which nobody knows.
std::optional<std::string> decode_known(formats::ByteView bytes);

}  // namespace convert
