/*
 * Turns values into JSON text, appended to one string. The calls to Writer must come in the order
 * of the document, since it does not check them: depth_ and is_first_ are its whole memory of
 * where it stands, and decide on commas, line breaks and indentation. Strings are made valid UTF-8
 * before they are escaped, and real numbers are laid out anew from their shortest scientific form.
 */
#include "core/json/writer.h"

#include <array>
#include <charconv>
#include <cmath>

#include "core/base/text.h"
#include "core/json/utf8.h"

namespace json {
namespace {

// For each byte: 0 stands for itself, 'u' is written in hexadecimal, any other has a short escape.
constexpr auto escapes = [] {
  std::array<char, 256> table{};
  for (int c = 0; c < 0x20; ++c) table[c] = 'u';
  table['\b'] = 'b';
  table['\t'] = 't';
  table['\n'] = 'n';
  table['\f'] = 'f';
  table['\r'] = 'r';
  table['"'] = '"';
  table['\\'] = '\\';
  return table;
}();

// What is no UTF-8 nobody could read back; each damaged byte becomes U+FFFD.
std::string repaired(std::string_view text) {
  std::string to;
  for (std::size_t at = 0; at < text.size();) core::append(to, core::next_character(text, at));
  return to;
}

void append_text(std::string& to, std::string_view text) {
  if (valid_utf8(text) != text.size()) return append_text(to, repaired(text));
  to += '"';
  const char* written = text.data();
  const char* end = written + text.size();
  for (const char* at = written; at < end; ++at) {
    const auto byte = static_cast<unsigned char>(*at);
    const char escape = escapes[byte];
    if (!escape) continue;
    // Bytes that stand for themselves are copied in runs: what lies between the last escape and
    // this one goes in at once.
    to.append(written, at);
    written = at + 1;
    to += '\\';
    to += escape;
    if (escape != 'u') continue;
    to += "00";
    to += "01"[byte >> 4];
    to += "0123456789abcdef"[byte & 15];
  }
  to.append(written, end);
  to += '"';
}

template <class Integer>
void append_integer(std::string& to, Integer value) {
  char digits[24];
  to.append(digits, std::to_chars(digits, std::end(digits), value).ptr);
}

// Plain up to 16 digits before the point and 4 zeros behind it, else with an exponent: 12.0, 0.00001, 1e16, 1.5e-7.
template <class Real>
void append_real(std::string& to, Real value) {
  if (!std::isfinite(value)) {
    to += "null";
    return;
  }
  char shortest[32];
  // This form has one digit before the point, so digits and exponent come apart easily: 12.5 is
  // 1.25e+01 and gives "125" and 1.
  const char* end = std::to_chars(shortest, std::end(shortest), value, std::chars_format::scientific).ptr;
  const char* at = shortest;
  if (*at == '-') to += *at++;
  std::string digits(1, *at++);
  if (*at == '.') {
    while (*++at != 'e') digits += *at;
  }
  // from_chars accepts no plus sign, so the sign is read here and stepped over.
  const bool is_negative = *++at == '-';
  int exponent = 0;
  std::from_chars(at + 1, end, exponent);
  if (is_negative) exponent = -exponent;

  if (exponent >= 16 || exponent < -5) {
    to += digits[0];
    if (digits.size() > 1) to.append(1, '.').append(digits, 1);
    to += 'e';
    append_integer(to, exponent);
  } else if (exponent < 0) {
    to.append("0.").append(-exponent - 1, '0').append(digits);
  } else {
    const auto whole = static_cast<std::size_t>(exponent) + 1;
    // Filled to one digit more than `whole`, so that something stands behind the point: 1200 has
    // the digits "12" and whole 4, grows to "12000" and is written as 1200.0.
    if (digits.size() <= whole) digits.append(whole - digits.size() + 1, '0');
    to.append(digits, 0, whole).append(1, '.').append(digits, whole);
  }
}

}  // namespace

void Writer::integer(std::uint64_t value) { append_integer(to_, value); }
void Writer::integer(std::int64_t value) { append_integer(to_, value); }
void Writer::real(double value) { append_real(to_, value); }
void Writer::real(float value) { append_real(to_, value); }
void Writer::text(std::string_view value) { append_text(to_, value); }

void Writer::line() {
  if (!is_pretty_) return;
  to_ += '\n';
  to_.append(static_cast<std::size_t>(depth_) * 2, ' ');
}

void Writer::open(char bracket) {
  to_ += bracket;
  ++depth_;
  is_first_ = true;
}

void Writer::close(char bracket) {
  --depth_;
  // Empty brackets stay together on one line.
  if (!is_first_) line();
  to_ += bracket == '[' ? ']' : '}';
  // The closed value was itself an element or member, so the next one on the outer level needs a
  // comma.
  is_first_ = false;
}

void Writer::item() {
  if (!is_first_) to_ += ',';
  is_first_ = false;
  line();
}

void Writer::key(std::string_view key) {
  item();
  append_text(to_, key);
  colon();
}

std::string quoted(std::string_view text, char mark) {
  constexpr std::size_t longest = 200;
  const std::string_view start = core::cut_bytes(text, longest);
  std::string to;
  append_text(to, start);
  // append_text has put double quotes at both ends; they give way to the mark.
  to.front() = to.back() = mark;
  return start.size() < text.size() ? to + "..." : to;
}

}  // namespace json
