#pragma once
#include <cstddef>
#include <cstdint>
#include <string>
#include <string_view>
#include <vector>

namespace core {

// "1 book", "2 books"; `many` for words that take no plain "s".
std::string counted(std::uint64_t number, std::string_view one, std::string_view many = {});
// Where large numbers are usual: "1,234,567", "1,234 books".
std::string grouped(std::uint64_t number);
std::string grouped(std::uint64_t number, std::string_view one);

std::string listed(const std::vector<std::string>& names);  // "A, B and C"
std::string joined(const std::vector<std::string>& texts, std::string_view between = ", ");

std::string padded(std::uint64_t number, std::size_t digits);  // "0042"
std::string number_text(double number);        // the shortest that reads back the same, without exponent: "3", "2.5"
std::string human_bytes(std::uint64_t bytes);  // "999 B", "4.3 GB"
std::string_view month_name(unsigned month);   // 1 is "January"

}  // namespace core
