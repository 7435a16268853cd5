#pragma once
#include <chrono>
#include <cstdint>
#include <optional>
#include <string>
#include <string_view>

// Texts of times and days. What time it is says core/base/clock.h.
namespace core {

std::string utc_text(std::uint64_t unix_seconds);                // "2026-12-21T09:30:15Z"
std::optional<std::uint64_t> parse_time(std::string_view text);  // RFC 3339 -> milliseconds since 1970

// A day of the Gregorian calendar. Its text is "YYYY-MM-DD"; `day + std::chrono::days(7)` is a week later.
using Day = std::chrono::sys_days;
std::string day_text(Day day);
std::optional<Day> parse_day(std::string_view text);
bool is_day(std::string_view text);    // a real day from the year 1000 on, as stored records hold it
Day local_day(std::uint64_t unix_ms);  // the day on which the user's calendar stands then

}  // namespace core
