/*
 * Turns the bytes of a PDF into Object values by recursive descent and counts what that costs.
 * `object` looks at the byte at `pos` and hands over to the reader for its kind; arrays and
 * dictionaries call it again one level deeper. The readers share `pos`: they start on the first
 * byte of a value and leave it just behind the last. Memory is counted in a Claim during reading,
 * which then moves in with the value, so that the count goes back when the last copy does.
 */
#include "core/formats/pdf/lexer.h"

#include <algorithm>
#include <limits>

#include "core/base/ascii.h"
#include "core/base/text.h"
#include "core/formats/error.h"
#include "core/formats/text.h"

namespace formats::pdf {
namespace {

constexpr Limit nesting{"PDF object nesting depth", 256};
constexpr std::uint64_t most_objects = 8'000'000;  // of up to 32 bytes each

// What the memory of a text, array or dictionary counts for, beside the object itself.
constexpr std::uint64_t own_memory = 3, dictionary_entry = 2, bytes_of_an_object = 32;

constexpr std::uint64_t most_ahead = 32;  // free bytes looked at behind a number that may begin a reference

// `regular` must stay first: table entries that the constructor does not set are zero, which then
// means regular, also for bytes from 0x80.
enum Kind : char { regular, white_space, delimiter };
struct Kinds {
  Kind of[256] = {};
  constexpr Kinds() {
    for (const int c : {0, 9, 10, 12, 13, 32}) of[c] = white_space;
    for (const unsigned char c : std::string_view("()<>[]{}/%")) of[c] = delimiter;
  }
};
constexpr Kinds kinds;
Kind kind(char c) { return kinds.of[static_cast<unsigned char>(c)]; }

int hex_digit(char c) {
  if (c >= '0' && c <= '9') return c - '0';
  if (c >= 'A' && c <= 'F') return c - 'A' + 10;
  if (c >= 'a' && c <= 'f') return c - 'a' + 10;
  return -1;
}

FormatError malformed(std::string_view detail) { return FormatError::malformed("PDF object", detail); }

// Puts the value and its claim into one allocation. The pointer returned shows the value but owns
// both, so the claim ends with the last copy of it.
template <class T>
std::shared_ptr<const T> share(T value, Claim claim) {
  struct Held {
    Claim claim;
    T value;
  };
  const auto held = std::make_shared<const Held>(std::move(claim), std::move(value));
  return {held, &held->value};
}

// Most arrays and dictionaries are small, and what they reserved in vain adds up. A large one never touched it.
template <class T>
std::vector<T> fitted(std::vector<T> items) {
  if (items.size() < 1000) items.shrink_to_fit();
  return items;
}

// The callers claim the flat own_memory; this adds one for each 32 bytes completed. A name of 70
// bytes as a value counts 3, then 1 at 32 and 1 at 64, so 5.
void append(std::string& text, char c, Claim& claim) {
  text += c;
  if (text.size() % bytes_of_an_object == 0) claim.add(1);
}

}  // namespace

void WorkBudget::check() const {
  if (exhausted()) throw FormatError::limit_exceeded("PDF work budget");
}

void WorkBudget::charge(std::uint64_t work) {
  // Adds no more than the room left, so that `used` stops at the maximum and cannot wrap to a
  // small number.
  used = std::min(work, std::numeric_limits<std::uint64_t>::max() - used) + used;
}

void Claim::add(std::uint64_t objects) {
  if (!budget_) return;
  // Both counts grow before anything can throw, so that the destructor gives back exactly what was
  // added.
  objects_ += objects;
  budget_->objects += objects;
  if (budget_->objects <= most_objects) return;
  // `used` stays at the maximum even when objects are given back later, so the budget remains
  // exhausted until someone resets it.
  budget_->charge(std::numeric_limits<std::uint64_t>::max());
  budget_->check();
}

const Array* Object::array() const {
  const auto* array = as<std::shared_ptr<const Array>>();
  return array ? array->get() : nullptr;
}

const Dict* Object::dict() const {
  if (stream()) return stream()->dict.get();
  const auto* dict = as<std::shared_ptr<const Dict>>();
  return dict ? dict->get() : nullptr;
}

const Stream* Object::stream() const {
  const auto* stream = as<std::shared_ptr<const Stream>>();
  return stream ? stream->get() : nullptr;
}

std::optional<std::int64_t> Object::number() const {
  if (const auto* integer = as<std::int64_t>()) return *integer;
  const auto* real = as<double>();
  if (!real) return {};
  // This is 2^63, as the largest int64 has no exact double. Casting a real outside the range would
  // be undefined, so it is clamped; inside, the cast cuts toward zero, and -2.7 gives -2.
  constexpr double end = 9223372036854775808.0;
  if (*real >= end) return std::numeric_limits<std::int64_t>::max();
  if (*real <= -end) return std::numeric_limits<std::int64_t>::min();
  return static_cast<std::int64_t>(*real);
}

const Object* get(const Dict& dict, std::string_view key) {
  for (auto entry = dict.rbegin(); entry != dict.rend(); ++entry)
    if (entry->first == key) return &entry->second;
  return nullptr;
}

bool is_white_space(char c) { return kind(c) == white_space; }
bool is_regular(char c) { return kind(c) == regular; }

void Lexer::skip() {
  const std::string_view text = data.text();
  std::uint64_t at = pos;
  while (at < text.size() && kind(text[at]) != regular) {
    if (text[at] == '%') {
      at = std::min(text.find_first_of("\r\n", at), text.size());
    } else if (kind(text[at]) == white_space) {
      ++at;
    } else {
      break;
    }
  }
  pos = at;
}

std::string_view Lexer::token() {
  skip();
  const std::string_view text = data.from(pos).text();
  std::size_t size = 0;
  while (size < text.size() && kind(text[size]) == regular) ++size;
  pos += size;
  return text.substr(0, size);
}

void Lexer::expect_keyword(std::string_view keyword) {
  // Taken before `token` skips anything, so that a failed attempt leaves the lexer where it was.
  const std::uint64_t begin = pos;
  if (token() == keyword) return;
  pos = begin;
  throw malformed("expected `" + decode_utf8(keyword) + "`");
}

Object Lexer::object(int depth) {
  nesting.check(depth);
  ++parsed;
  skip();
  if (pos >= data.size()) throw FormatError::truncated("PDF object");
  const char c = data.text()[pos];
  if (kind(c) == regular) return number_or_keyword();
  if (c == '(') return literal_string();
  if (c == '[') return array(depth);
  if (c == '<') return data.has(pos, "<<") ? dictionary(depth) : hex_string();
  if (c == '/') {
    Claim claim(budget);
    claim.add(own_memory);
    // `name` still adds to the claim, so it has to finish before the claim is moved.
    auto text = name(claim);
    return {Name{share(std::move(text), std::move(claim))}};
  }
  ++pos;
  throw malformed("unexpected delimiter");
}

Object Lexer::string(std::string bytes, Claim claim) {
  // Comes after escapes or hex digits are undone, since the cipher works on the bytes they stand
  // for.
  if (cipher) bytes = cipher->decrypt(bytes);
  return {String{share(std::move(bytes), std::move(claim))}};
}

Object Lexer::literal_string() {
  const std::string_view text = data.text();
  Claim claim(budget);
  claim.add(own_memory);
  std::string string;
  // The parenthesis at `pos` is already open. Balanced ones inside belong to the text: `(a(b)c)`
  // gives `a(b)c`, since only the last brings the count to 0.
  int open = 1;
  const auto next = [&] {
    if (++pos >= text.size()) throw FormatError::truncated("PDF string");
    return text[pos];
  };
  const auto is_octal = [&](std::uint64_t at) { return at < text.size() && text[at] >= '0' && text[at] <= '7'; };
  while (true) {
    char c = next();
    if (c == '(') ++open;
    if (c == ')' && --open == 0) break;
    if (c == '\\') {
      // The escaped byte is not counted as a parenthesis, and one without a special meaning just
      // loses its backslash: `\(` gives `(`.
      c = next();
      constexpr std::string_view letters = "nrtbf", meant = "\n\r\t\b\f";
      // A backslash before a line end joins the lines and adds nothing; CR LF is one line end.
      if (c == '\n') continue;
      if (c == '\r') {
        if (data[pos + 1] == '\n') ++pos;
        continue;
      }
      if (const auto letter = letters.find(c); letter != letters.npos) {
        c = meant[letter];
      } else if (is_octal(pos)) {
        int value = c - '0';
        // Takes up to three digits and stops on the last, as `next` moves on first. `\53` gives 5
        // * 8 + 3 = 43, a plus sign. Above 255 the cast below keeps the low 8 bits.
        for (int digits = 1; digits < 3 && is_octal(pos + 1); ++digits) value = value * 8 + text[++pos] - '0';
        c = static_cast<char>(value);
      }
    }
    append(string, c, claim);
  }
  ++pos;
  return this->string(std::move(string), std::move(claim));
}

Object Lexer::hex_string() {
  const std::string_view text = data.text();
  Claim claim(budget);
  claim.add(own_memory);
  std::string string;
  // The high digit that waits for its low one, or -1. At the end a waiting digit gets a 0: `<41
  // 5>` gives 0x41 and 0x50.
  int first = -1;
  for (++pos; pos < text.size(); ++pos) {
    const char c = text[pos];
    if (kind(c) == white_space) continue;
    if (c == '>') {
      ++pos;
      if (first >= 0) append(string, static_cast<char>(first << 4), claim);
      return this->string(std::move(string), std::move(claim));
    }
    const int digit = hex_digit(c);
    if (digit < 0) throw malformed("invalid hex digit");
    if (first >= 0) append(string, static_cast<char>(first << 4 | digit), claim);
    first = first >= 0 ? -1 : digit;
  }
  throw FormatError::truncated("PDF hex string");
}

Object Lexer::array(int depth) {
  Claim claim(budget);
  claim.add(own_memory);
  Array items;
  for (++pos;;) {
    skip();
    if (pos >= data.size()) throw FormatError::truncated("PDF array");
    if (data[pos] == ']') break;
    // Claimed before the element is read, so that the limit stops a huge array while it grows.
    claim.add(1);
    items.push_back(object(depth + 1));
  }
  ++pos;
  return {share(fitted(std::move(items)), std::move(claim))};
}

Object Lexer::dictionary(int depth) {
  Claim claim(budget);
  claim.add(own_memory);
  Dict entries;
  for (pos += 2;;) {
    skip();
    if (pos >= data.size()) throw FormatError::truncated("PDF dictionary");
    if (data.has(pos, ">>")) break;
    if (data[pos] == '>') throw malformed("stray `>` in dictionary");
    if (data[pos] != '/') throw malformed("dictionary key is not a name");
    claim.add(dictionary_entry);
    auto key = name(claim);
    // A key directly before `>>` has no value, and `object` throws at the `>`.
    auto value = object(depth + 1);
    entries.emplace_back(std::move(key), std::move(value));
  }
  pos += 2;
  return {share(fitted(std::move(entries)), std::move(claim))};
}

std::string Lexer::name(Claim& claim) {
  const std::string_view text = data.text();
  std::string name;
  for (++pos; pos < text.size() && kind(text[pos]) == regular; ++pos) {
    char c = text[pos];
    // `#41` becomes `A`; a `#` without two hex digits behind it stays. The end is found on the
    // bytes as written, so a decoded space or delimiter does not end the name.
    if (c == '#' && pos + 2 < text.size()) {
      const int first = hex_digit(text[pos + 1]), second = hex_digit(text[pos + 2]);
      if (first >= 0 && second >= 0) {
        c = static_cast<char>(first << 4 | second);
        pos += 2;
      }
    }
    append(name, c, claim);
  }
  return name;
}

Object Lexer::number_or_keyword() {
  const std::string_view word = token();
  if (const auto integer = core::read_number<std::int64_t>(core::without_plus(word))) {
    if (*integer < 0 || *integer > std::numeric_limits<std::uint32_t>::max()) return {*integer};
    const std::uint64_t end = pos;  // perhaps "12 0 R"
    const std::string_view second = token();
    skip();
    // In `[12 0 5]` no R follows, so `pos` goes back behind 12, and 0 is read again as an object.
    // The whole token must be R, and the generation must fit 16 bits.
    if (data[pos] == 'R' && token() == "R")
      if (const auto generation = core::read_number<std::uint16_t>(core::without_plus(second)))
        return {Reference{static_cast<std::uint32_t>(*integer), *generation}};
    if (budget && pos - end > most_ahead) budget->charge(pos - end);  // else long comments are read often for nothing
    pos = end;
    return {*integer};
  }
  if (word == "null") return {};
  if (word == "true" || word == "false") return {word == "true"};
  if (!core::is_utf8(word)) throw malformed("invalid token");
  if (const auto real = parse_number(word)) return {*real};
  throw malformed("unexpected keyword `" + std::string(core::cut(word, 32)) + "`");
}

}  // namespace formats::pdf
