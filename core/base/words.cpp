/*
 * Puts numbers and lists into English text for people to read. The functions share no state; the
 * two `grouped` overloads build on each other and on `padded`. Fractions go through std::to_chars,
 * so the user's locale does not change them.
 */
#include "core/base/words.h"

#include <algorithm>
#include <charconv>
#include <iterator>

namespace core {

std::string counted(std::uint64_t number, std::string_view one, std::string_view many) {
  std::string text = std::to_string(number) + ' ';
  if (number == 1) return text.append(one);
  return many.empty() ? text.append(one) + 's' : text.append(many);
}

std::string grouped(std::uint64_t number) {
  // The last three digits are split off until fewer than 1000 remain. `padded` keeps their zeros:
  // 1005 splits into 1 and 5, hence "1,005".
  return number < 1000 ? std::to_string(number) : grouped(number / 1000) + ',' + padded(number % 1000, 3);
}

std::string grouped(std::uint64_t number, std::string_view one) {
  return (grouped(number) + ' ').append(one) + (number == 1 ? "" : "s");
}

std::string listed(const std::vector<std::string>& names) {
  std::string text;
  for (std::size_t i = 0; i < names.size(); ++i)
    text.append(i == 0 ? "" : i + 1 < names.size() ? ", " : " and ").append(names[i]);
  return text;
}

std::string joined(const std::vector<std::string>& texts, std::string_view between) {
  std::string all;
  // Whether a separator is due depends on the text so far, so empty texts at the front leave none
  // behind: {"", "a"} gives "a".
  for (const std::string& text : texts) all.append(all.empty() ? "" : between).append(text);
  return all;
}

std::string padded(std::uint64_t number, std::size_t digits) {
  const std::string text = std::to_string(number);
  // std::min keeps the difference from wrapping; a number longer than `digits` stays whole.
  return std::string(digits - std::min(digits, text.size()), '0') + text;
}

std::string number_text(double number) {
  char text[400];  // the longest has 309 digits before the point
  number += 0.0;   // no "-0"
  return {text, std::to_chars(text, std::end(text), number, std::chars_format::fixed).ptr};
}

std::string human_bytes(std::uint64_t bytes) {
  if (bytes < 1000) return std::to_string(bytes) + " B";
  constexpr const char* units[] = {"KB", "MB", "GB", "TB"};
  const char* const* unit = units;
  double number = static_cast<double>(bytes) / 1000;
  // Stops at the last unit, so 10^18 bytes read "1000000.0 TB".
  for (; number >= 1000 && unit + 1 != std::end(units); ++unit) number /= 1000;
  char text[40];  // printf would write "2,5" on a German desktop
  char* const end = std::to_chars(text, std::end(text), number, std::chars_format::fixed, 1).ptr;
  return std::string(text, end) + ' ' + *unit;
}

std::string_view month_name(unsigned month) {
  constexpr std::string_view names[] = {"January", "February", "March",     "April",   "May",      "June",
                                        "July",    "August",   "September", "October", "November", "December"};
  // The caller must pass 1 to 12, as the value indexes the table directly.
  return names[month - 1];
}

}  // namespace core
