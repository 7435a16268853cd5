#pragma once
#include <string>

#include "core/formats/bytes.h"

namespace convert {

// A page's text in whatever encoding it is: marked UTF-8 or UTF-16, UTF-8, else Windows-1252. Never fails.
std::string decode_text(formats::ByteView bytes);

}  // namespace convert
