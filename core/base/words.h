#pragma once
#include <cstdint>
#include <string>
#include <string_view>

namespace core {

// "1 book", "2 books"; `many` for words that take no plain "s".
std::string counted(std::uint64_t number, std::string_view one, std::string_view many = {});

}  // namespace core
