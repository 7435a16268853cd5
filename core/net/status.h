#pragma once
#include <cstdint>
#include <optional>
#include <string>

namespace net {

// For messages: "404 Not Found"; only the number where it has no name.
std::string status_text(int status);

// What time the server says it is, in seconds since 1970.
struct Headers;
std::optional<std::uint64_t> server_time(const Headers& answer);

}  // namespace net
