/*
 * Pulls values one at a time out of a JSON text with a single cursor, building no tree. Callers
 * nest open, more, key and the value functions; these share the cursor, the depth and one flag for
 * the first element, so calls must follow the order of the text. The first failure keeps its
 * message, and error() works out line and column from the cursor, so nothing should move on after
 * one. Strings without escapes are views into the input; the others share one buffer.
 */
#include "core/json/reader.h"

#include <bit>
#include <charconv>
#include <cstring>

#include "core/base/ascii.h"
#include "core/base/text.h"
#include "core/json/record.h"
#include "core/json/utf8.h"
#include "core/json/writer.h"

namespace json {
namespace {

// Skips what stands for itself in a text: all but the quotation mark, the backslash and control characters.
const char* plain_end(const char* at, const char* end) {
  // The lowest set bit belongs to the first byte in memory only on a little-endian machine, and
  // the search below relies on that.
  static_assert(std::endian::native == std::endian::little);
  constexpr std::uint64_t ones = 0x0101010101010101, high = 0x8080808080808080;
  for (; end - at >= 8; at += 8) {
    std::uint64_t eight;
    std::memcpy(&eight, at, 8);
    const std::uint64_t quote = eight ^ (ones * '"'), slash = eight ^ (ones * '\\');
    // A byte's high bit is set where it is the one looked for; false hits stand only behind a true one.
    const std::uint64_t hits =
        (((quote - ones) & ~quote) | ((slash - ones) & ~slash) | ((eight - ones * 0x20) & ~eight)) & high;
    // If the lowest hit is bit 31, 31 / 8 = 3 skips three plain bytes. Bytes from 0x80 up give no
    // hit, so UTF-8 sequences pass as plain.
    if (hits) return at + std::countr_zero(hits) / 8;
  }
  while (at < end && *at != '"' && *at != '\\' && static_cast<unsigned char>(*at) >= 0x20) ++at;
  return at;
}

// Whether a number that fits no floating-point type is too small for one, not too large.
bool is_tiny(std::string_view digits) {
  const std::size_t exponent_at = std::min(digits.find_first_of("eE"), digits.size());
  const std::string_view mantissa = digits.substr(0, exponent_at);
  const std::size_t first = mantissa.find_first_of("123456789");
  if (first == mantissa.npos) return true;
  const auto point = static_cast<std::int64_t>(std::min(mantissa.find('.'), mantissa.size()));
  std::string_view exponent = digits.substr(std::min(exponent_at + 1, digits.size()));
  const bool is_negative = exponent.starts_with('-');
  // from_chars takes no plus sign, so the sign is cut off here and applied again below.
  if (is_negative || exponent.starts_with('+')) exponent.remove_prefix(1);
  std::int64_t value = 0;
  if (std::from_chars(exponent.data(), exponent.data() + exponent.size(), value).ec == std::errc::result_out_of_range) {
    return is_negative;
  }
  // Texts are far shorter than the numbers that would overflow here.
  value = std::min<std::int64_t>(value, std::int64_t{1} << 60);
  // The number is known to fit no double, so the sign of its rough decimal exponent decides.
  // "1e-400" gives 1 - 0 - 400 = -399, tiny; "0.01e400" gives 1 - 3 + 400 = 398, too large.
  return point - static_cast<std::int64_t>(first) + (is_negative ? -value : value) < 0;
}

}  // namespace

Reader::Reader(std::string_view text, bool of_value)
    : begin_(text.data()), at_(begin_), end_(begin_ + text.size()), of_value_(of_value) {
  // The whole text is checked once, so strings can later be handed out without another look. The
  // cursor goes to the first invalid byte for the message.
  if (const std::size_t valid = valid_utf8(text); valid < text.size()) {
    at_ += valid;
    fail("invalid UTF-8");
  }
}

Reader::Next Reader::next() {
  switch (blank_then()) {
    case 'n': return Next::null;
    case 't':
    case 'f': return Next::boolean;
    case '"': return Next::text;
    case '[': return Next::list;
    case '{': return Next::object;
    case '-':
    case '0' ... '9': return Next::number;
    default: return Next::nothing;
  }
}

bool Reader::word(std::string_view word) {
  const std::size_t left = static_cast<std::size_t>(end_ - at_);
  // A text that breaks off within the word, such as "tr", counts as cut short; "trx" is a wrong
  // value.
  if (std::string_view(at_, std::min(left, word.size())) != word) {
    if (left >= word.size() || !word.starts_with({at_, end_})) return fail("expected value");
    at_ = end_;
    return fail("EOF while parsing a value");
  }
  at_ += word.size();
  return true;
}

bool Reader::null() { return blank_then() == 'n' && word("null"); }

bool Reader::boolean(bool& to) {
  if (next() != Next::boolean) return wrong_type("a boolean");
  to = *at_ == 't';
  return word(to ? "true" : "false");
}

bool Reader::skip_number() {
  const auto digits = [this] {
    if (at_ == end_) return fail("EOF while parsing a value");
    if (!core::is_digit(*at_)) return fail("invalid number");
    while (at_ < end_ && core::is_digit(*at_)) ++at_;
    return true;
  };
  // Callers have seen next() give number, so there is a character to look at.
  if (*at_ == '-') ++at_;
  if (at_ < end_ && *at_ == '0') {
    ++at_;
    // A leading zero must stand alone: "0.5" passes, "01" does not.
    if (at_ < end_ && core::is_digit(*at_)) return fail("invalid number");
  } else if (!digits()) {
    return false;
  }
  if (at_ < end_ && *at_ == '.') {
    ++at_;
    if (!digits()) return false;
  }
  if (at_ < end_ && (*at_ == 'e' || *at_ == 'E')) {
    ++at_;
    if (at_ < end_ && (*at_ == '+' || *at_ == '-')) ++at_;
    if (!digits()) return false;
  }
  return true;
}

bool Reader::number(Number& to, std::string_view expected) {
  if (next() != Next::number) return wrong_type(expected);
  const char* start = at_;
  if (!skip_number()) return false;
  to.digits = {start, at_};
  to.is_negative = *start == '-';
  const char* first = start + to.is_negative;
  const auto whole = std::from_chars(first, at_, to.magnitude);
  // from_chars stops at a point or exponent, so "1.5" and "1e3" leave digits over and count as
  // real, as does anything past 64 bits. Negative whole numbers reach down to -2^63, whose
  // magnitude is still allowed.
  to.is_real = whole.ptr != at_ || whole.ec != std::errc() || (to.is_negative && to.magnitude > std::uint64_t{1} << 63);
  if (!to.is_real) {
    to.real = to.is_negative ? -static_cast<double>(to.magnitude) : static_cast<double>(to.magnitude);
    return true;
  }
  if (std::from_chars(start, at_, to.real).ec == std::errc::result_out_of_range) {
    if (!is_tiny({first, at_})) return fail("number out of range");
    to.real = 0;
  }
  return true;
}

bool Reader::hex(unsigned& to) {
  if (end_ - at_ < 4) {
    at_ = end_;
    return fail("EOF while parsing a string");
  }
  const auto read = std::from_chars(at_, at_ + 4, to, 16);
  if (read.ptr != at_ + 4) return fail("invalid escape");
  at_ += 4;
  return true;
}

// Stands behind the backslash.
bool Reader::escape() {
  if (at_ == end_) return fail("EOF while parsing a string");
  constexpr std::string_view names = "\"\\/bfnrt", meanings = "\"\\/\b\f\n\r\t";
  const char name = *at_++;
  if (const std::size_t which = names.find(name); which != names.npos) {
    unescaped_ += meanings[which];
    return true;
  }
  if (name != 'u') return fail("invalid escape");
  unsigned code;
  if (!hex(code)) return false;
  // Characters beyond 0xFFFF come as two escapes. D83D and DE00 give 0x10000 + (0x3D << 10) +
  // 0x200 = 0x1F600. With no second escape, or when a low half comes first, low stays 0 and fails
  // the range check.
  if (code >= 0xD800 && code < 0xE000) {
    unsigned low = 0;
    const bool has_second = code < 0xDC00 && end_ - at_ >= 2 && at_[0] == '\\' && at_[1] == 'u';
    if (has_second) {
      at_ += 2;
      if (!hex(low)) return false;
    }
    if (low < 0xDC00 || low >= 0xE000) return fail("lone surrogate in an escape");
    code = 0x10000 + ((code - 0xD800) << 10) + (low - 0xDC00);
  }
  core::append(unescaped_, code);
  return true;
}

bool Reader::text(std::string_view& to, std::string_view expected) {
  if (blank_then() != '"') return wrong_type(expected);
  const char* start = ++at_;
  at_ = plain_end(at_, end_);
  // Without escapes the result points into the input and nothing is copied.
  if (at_ < end_ && *at_ == '"') {
    to = {start, at_++};
    return true;
  }
  // From the first escape on, the text is pieced together in unescaped_, alternating plain runs
  // and decoded escapes. This overwrites the last string that was built there.
  unescaped_.assign(start, at_);
  while (true) {
    if (at_ == end_) return fail("EOF while parsing a string");
    if (*at_ == '"') break;
    if (*at_ != '\\') return fail("control character in a string");
    ++at_;
    if (!escape()) return false;
    start = at_;
    at_ = plain_end(at_, end_);
    unescaped_.append(start, at_);
  }
  ++at_;
  to = unescaped_;
  return true;
}

bool Reader::open(char bracket, std::string_view expected) {
  if (blank_then() != bracket) return wrong_type(expected);
  ++at_;
  // Bounds the recursion in skip() too, since each nested level passes through here.
  if (++depth_ > deepest) return fail("recursion limit exceeded");
  is_first_ = true;
  return true;
}

bool Reader::more(char bracket) {
  const char closing = bracket == '[' ? ']' : '}';
  char c = blank_then();
  if (c == closing) {
    ++at_;
    --depth_;
    // The flag serves all levels: the bracket just closed was itself an element of the outer one,
    // which therefore has its first behind it.
    is_first_ = false;
    return false;
  }
  if (!is_first_ && c == ',') {
    ++at_;
    c = blank_then();
    // A comma promises another element, so "[1,]" fails here. In "[,1]" the comma is left
    // standing, and reading the value fails on it.
    if (c == closing) return fail("trailing comma");
  } else if (!is_first_ && at_ < end_) {
    return fail(bracket == '[' ? "expected `,` or `]`" : "expected `,` or `}`");
  }
  // The cursor is compared instead of the character, since a zero byte in the text looks like the
  // end to blank_then().
  if (at_ == end_) return fail(bracket == '[' ? "EOF while parsing a list" : "EOF while parsing an object");
  is_first_ = false;
  return true;
}

bool Reader::key(std::string_view& to) {
  if (blank_then() != '"') return fail("key must be a string");
  return text(to) && colon();
}

bool Reader::key_if(std::string_view key) {
  // Two quotation marks and the colon make three more characters. Blanks are not skipped, so this
  // matches only the compact form; on false the cursor has not moved and key() can still be tried.
  const std::size_t length = key.size() + 3;
  if (static_cast<std::size_t>(end_ - at_) < length || at_[0] != '"' || at_[length - 2] != '"' ||
      at_[length - 1] != ':' || std::memcmp(at_ + 1, key.data(), key.size()) != 0)
    return false;
  at_ += length;
  return true;
}

bool Reader::colon() {
  if (blank_then() != ':') return fail(at_ == end_ ? "EOF while parsing an object" : "expected `:`");
  ++at_;
  return true;
}

bool Reader::skip() {
  std::string_view ignored;
  switch (next()) {
    case Next::null: return word("null");
    case Next::boolean: return word(*at_ == 't' ? "true" : "false");
    case Next::number: return skip_number();
    case Next::text: return text(ignored);
    case Next::list:
      // The bracket is known to be there, so the expected type is never named.
      if (!open('[', {})) return false;
      while (more('[')) {
        if (!skip()) return false;
      }
      return !failed_;
    case Next::object:
      if (!open('{', {})) return false;
      while (more('{')) {
        if (!key(ignored) || !skip()) return false;
      }
      return !failed_;
    case Next::nothing: break;
  }
  return fail(at_ == end_ ? "EOF while parsing a value" : "expected value");
}

bool Reader::end() {
  blank_then();
  return at_ == end_ || fail("trailing characters");
}

bool Reader::fail(std::string message) {
  // Callers may fail again on the way out; the first message is the one closest to the cause.
  if (!failed_) message_ = std::move(message);
  failed_ = true;
  return false;
}

bool Reader::wrong_type(std::string_view expected) {
  if (failed_) return false;
  std::string found;
  bool is_true;
  Number number;
  std::string_view text;
  // The value is read so that the message can quote it, and a malformed one reports its syntax
  // error instead. Each function is called only for its own kind, so none comes back here.
  switch (next()) {
    case Next::null:
      if (!word("null")) return false;
      found = "null";
      break;
    case Next::boolean:
      if (!boolean(is_true)) return false;
      found = is_true ? "boolean `true`" : "boolean `false`";
      break;
    case Next::number:
      if (!this->number(number, {})) return false;
      found = (number.is_real ? "floating point " : "integer ") + quoted(number.digits, '`');
      break;
    case Next::text:
      if (!this->text(text)) return false;
      found = "string " + quoted(text);
      break;
    case Next::list: found = "sequence"; break;
    case Next::object: found = "map"; break;
    case Next::nothing: return fail(at_ == end_ ? "EOF while parsing a value" : "expected value");
  }
  return fail("invalid type: " + found + ", expected " + std::string(expected));
}

bool Reader::too_long(std::size_t length) {
  if (!of_value_) return fail("trailing characters");
  // The whole length is named.
  do {
    ++length;
    if (!skip()) return false;
  } while (more('['));
  return fail("invalid length " + std::to_string(length) + ", expected fewer elements in array");
}

Error Reader::error() const {
  if (of_value_) return {message_};
  std::size_t line = 1, column = 0;
  // Counts the bytes before the cursor, so the column is in bytes, not characters, and is 0 at the
  // start of a line.
  for (const char* at = begin_; at < at_; ++at) {
    ++column;
    if (*at == '\n') {
      ++line;
      column = 0;
    }
  }
  return {message_ + " at line " + std::to_string(line) + " column " + std::to_string(column)};
}

void Reader::go_to(Place place) {
  at_ = place.at;
  depth_ = place.depth;
  is_first_ = place.is_first;
  // The old message may stay, since the next failure replaces it once this flag is down.
  failed_ = false;
}

void Reader::set_aside(std::string_view key) {
  // A key with escapes lies in the shared buffer and would be lost with the next such string. List
  // nodes do not move, so views of the copies hold while more are added; other keys point into the
  // input.
  if (key.data() == unescaped_.data()) key = unescaped_keys_.emplace_front(key);
  members.push_back({key, at_});
}

}  // namespace json
