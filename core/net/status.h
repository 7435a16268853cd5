#pragma once
#include <string>

namespace net {

// For messages: "404 Not Found"; only the number where it has no name.
std::string status_text(int status);

}  // namespace net
