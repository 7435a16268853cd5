/*
 * Turns seconds and days into text and reads them back, by way of a count of days since 1970.
 * `utc_text` and `day_text` share `date_text`, which takes day counts far outside std::chrono's
 * years. `parse_time` and `parse_day` read fixed positions through `digits`, so they check length
 * and separators first and the numbers after. Text that does not fit gives an empty optional, not
 * an exception.
 */
#include "core/base/time.h"

#include <cstdio>
#include <ctime>

#include "core/base/text.h"

namespace core {
namespace {

using std::chrono::days, std::chrono::month, std::chrono::year, std::chrono::year_month_day;

constexpr std::int64_t day_seconds = 86'400;

// std::chrono's years end at 32767; a stored number of seconds may be anything.
std::string date_text(std::int64_t day) {
  constexpr std::int64_t era_days = 146'097;  // 400 years, after which the calendar repeats
  // Division rounds toward zero, so negative days are shifted first to round down. Day -1 gives
  // era -1 and remainder 146096, which is 2369-12-31; 400 years less makes it 1969-12-31.
  const std::int64_t era = (day >= 0 ? day : day - era_days + 1) / era_days;
  const year_month_day date{Day(days(day - era * era_days))};
  const std::intmax_t years = era * 400 + int(date.year());
  char text[40];
  std::snprintf(text, sizeof text, "%04jd-%02u-%02u", years, unsigned(date.month()), unsigned(date.day()));
  return text;
}

// The number that the digits of `text` give, or -1.
int digits(std::string_view text, std::size_t at, std::size_t count) {
  int number = 0;
  for (const char c : text.substr(at, count)) {
    if (c < '0' || c > '9') return -1;
    number = number * 10 + (c - '0');
  }
  return number;
}

}  // namespace

std::string utc_text(std::uint64_t unix_seconds) {
  const auto second = static_cast<int>(unix_seconds % day_seconds);
  char time[16];
  std::snprintf(time, sizeof time, "T%02d:%02d:%02dZ", second / 3600, second / 60 % 60, second % 60);
  return date_text(static_cast<std::int64_t>(unix_seconds / day_seconds)) + time;
}

std::optional<std::uint64_t> parse_time(std::string_view text) {
  text = trim(text);
  // The length comes first, as it makes the fixed indices valid: 19 characters up to the seconds
  // and at least one for the zone.
  if (text.size() < 20 || text[4] != '-' || text[7] != '-' || text[13] != ':' || text[16] != ':' ||
      !std::string_view("Tt ").contains(text[10])) {
    return {};
  }
  const int years = digits(text, 0, 4), months = digits(text, 5, 2), day = digits(text, 8, 2);
  const int hours = digits(text, 11, 2), minutes = digits(text, 14, 2), seconds = digits(text, 17, 2);
  // Second 60 passes as a leap second and counts on into the next minute.
  if (years < 0 || months < 1 || months > 12 || day < 1 || day > 31 || hours < 0 || hours > 23 || minutes < 0 ||
      minutes > 59 || seconds < 0 || seconds > 60) {
    return {};
  }

  std::string_view zone = text.substr(19);
  int milliseconds = 0;
  if (zone.starts_with('.')) {
    const std::size_t end = std::min(zone.find_first_not_of("0123456789", 1), zone.size());
    if (end == 1) return {};
    // Cut or filled to three digits, not rounded: ".5" becomes 500, ".1239" becomes 123.
    std::string fraction(zone.substr(1, std::min<std::size_t>(end - 1, 3)));
    fraction.resize(3, '0');
    milliseconds = digits(fraction, 0, 3);
    zone.remove_prefix(end);
  }
  int offset = 0;
  if (zone.size() == 6 && (zone[0] == '+' || zone[0] == '-') && zone[3] == ':') {
    const int zone_hours = digits(zone, 1, 2), zone_minutes = digits(zone, 4, 2);
    if (zone_hours < 0 || zone_minutes < 0) return {};
    // Subtracted below, since a zone ahead of UTC shows a later clock: 09:30+02:00 has offset 7200
    // and is 07:30 UTC.
    offset = (zone[0] == '+' ? 60 : -60) * (zone_hours * 60 + zone_minutes);
  } else if (zone != "Z" && zone != "z") {
    return {};
  }

  // A day behind the month's end counts on into the next month.
  const Day first = year(years) / month(static_cast<unsigned>(months)) / 1;
  const std::int64_t date = first.time_since_epoch().count() + day - 1;
  const int time = hours * 3600 + minutes * 60 + seconds - offset;
  const std::int64_t total = date * day_seconds + time;
  // Tested before the cast to unsigned: 1970-01-01T00:30:00+01:00 comes to -1800 and gives
  // nothing.
  if (total < 0) return {};
  return static_cast<std::uint64_t>(total) * 1000 + static_cast<std::uint64_t>(milliseconds);
}

std::string day_text(Day day) { return date_text(day.time_since_epoch().count()); }

std::optional<Day> parse_day(std::string_view text) {
  if (text.size() != 10 || text[4] != '-' || text[7] != '-') return {};
  const int years = digits(text, 0, 4), months = digits(text, 5, 2), day = digits(text, 8, 2);
  if (years < 0 || months < 0 || day < 0) return {};
  const year_month_day date = year(years) / month(static_cast<unsigned>(months)) / day;
  // Unlike `parse_time`, this refuses a day behind the month's end, such as 2026-02-30.
  return date.ok() ? std::optional<Day>(date) : std::nullopt;
}

// Compared as text: "0999-12-31" sorts before "1000". `parse_day` then checks form and calendar.
bool is_day(std::string_view text) { return text >= "1000" && parse_day(text); }

Day local_day(std::uint64_t unix_ms) {
  const auto seconds = static_cast<std::time_t>(unix_ms / 1000);
  std::tm local{};
  localtime_r(&seconds, &local);
  return year(local.tm_year + 1900) / month(static_cast<unsigned>(local.tm_mon + 1)) / local.tm_mday;
}

}  // namespace core
