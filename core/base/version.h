/*
 * Gives the program's version as one compile-time text for all includers.
 */
#pragma once
#include <string_view>

namespace core {

inline constexpr std::string_view program_version = "0.1.0";

}  // namespace core
