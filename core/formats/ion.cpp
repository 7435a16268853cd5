/*
 * Turns binary Ion into a tree of values. parse() runs a Reader over the payload, and
 * Reader::value() reads one descriptor byte, takes the content it announces and converts it by
 * type. Containers open a new Reader over just their own bytes and call value() one level deeper,
 * so an inner value cannot read past its container. All these readers share one count of values.
 */
#include "core/formats/ion.h"

#include <bit>

#include "core/formats/error.h"

namespace formats::ion {
namespace {

// The depth bounds the recursion of value(). The count bounds memory, as a value of one byte in
// the file takes far more as a Value.
constexpr Limit nesting_depth{"Ion nesting depth", 256}, value_count{"Ion value count", 1'000'000};

[[noreturn]] void fail(std::string_view detail) { throw FormatError::malformed("Ion binary", detail); }
[[noreturn]] void fail_early_end() { throw FormatError::truncated("Ion value"); }

// The first byte is the highest: 01 02 gives 258. No bytes give 0.
std::uint64_t magnitude(ByteView bytes) {  // of at most eight bytes
  std::uint64_t value = 0;
  for (std::uint64_t i = 0; i < bytes.size(); ++i) value = value << 8 | bytes[i];
  return value;
}

class Reader {
 public:
  Reader(ByteView bytes, std::uint64_t& count) : rest_(bytes), count_(count) {}

  bool is_at_end() const { return rest_.empty(); }
  bool skip(std::string_view mark) {
    if (!rest_.starts_with(mark)) return false;
    rest_ = rest_.from(mark.size());
    return true;
  }

  std::optional<Value> value(std::uint64_t depth);  // absent for padding

 private:
  std::uint8_t byte() {
    const auto byte = rest_.u8(0);
    if (!byte) fail_early_end();
    rest_ = rest_.from(1);
    return *byte;
  }
  ByteView take(std::uint64_t size) {
    if (size > rest_.size()) fail_early_end();
    const ByteView taken = rest_.first(size);
    rest_ = rest_.from(size);
    return taken;
  }
  // Seven bits a byte; the last byte has its high bit set.
  std::uint64_t number() {
    // For example, 01 80 gives 1 << 7 | 0 = 128.
    const std::uint8_t first = byte();
    std::uint64_t value = first & 0x7F;
    std::uint8_t last = first;
    for (int count = 2; !(last & 0x80); ++count) {
      last = byte();
      // Ten bytes hold 70 bits. The first is shifted by 63 in the end, so just its lowest bit
      // still fits.
      if (count == 10 && (first & 0x7F) > 1) fail("VarUInt overflow");
      if (count == 10 && !(last & 0x80)) fail("VarUInt too long");
      value = value << 7 | (last & 0x7F);
    }
    return value;
  }

  Value integer(ByteView bytes, bool is_negative) const {
    // Magnitudes from 2^63 up stay unread, so the negation below cannot overflow.
    if (bytes.size() > 8 || (bytes.size() == 8 && bytes[0] & 0x80)) return {Unread{}};
    const auto value = static_cast<std::int64_t>(magnitude(bytes));
    return {is_negative ? -value : value};
  }
  // value() lets through just the lengths 0, 4 and 8.
  Value real(ByteView bytes) const {
    if (bytes.empty()) return {0.0};
    if (bytes.size() == 4) return {double{std::bit_cast<float>(static_cast<std::uint32_t>(magnitude(bytes)))}};
    return {std::bit_cast<double>(magnitude(bytes))};
  }
  Value sequence(ByteView bytes, std::uint64_t depth) const {
    Sequence sequence;
    for (Reader inside(bytes, count_); !inside.is_at_end();)
      if (auto value = inside.value(depth + 1)) sequence.values.push_back(std::move(*value));
    return {std::move(sequence)};
  }
  Value structure(ByteView bytes, std::uint64_t depth) const {
    Struct structure;
    for (Reader inside(bytes, count_); !inside.is_at_end();) {
      // The name stands before padding too, so it must be read even when no field comes of it.
      const std::uint64_t name = inside.number();
      if (auto value = inside.value(depth + 1)) structure.fields.emplace_back(name, std::move(*value));
    }
    return {std::move(structure)};
  }
  Value annotated(ByteView bytes, std::uint64_t depth) const {
    Annotated annotated;
    Reader inside(bytes, count_);
    // The size counts the bytes of the annotation numbers, not how many there are.
    const std::uint64_t size = inside.number();
    for (Reader names(inside.take(size), count_); !names.is_at_end();) annotated.annotations.push_back(names.number());
    auto value = inside.value(depth + 1);
    if (!value) fail("annotation wraps padding");
    annotated.value.push_back(std::move(*value));
    return {std::move(annotated)};
  }

  ByteView rest_;
  std::uint64_t& count_;  // of all values of the payload
};

std::optional<Value> Reader::value(std::uint64_t depth) {
  nesting_depth.check(depth);
  value_count.check(++count_);
  const std::uint8_t descriptor = byte();
  const int type = descriptor >> 4, low = descriptor & 15;
  if (type == 15) fail("reserved type code");
  // A wrapper needs at least three bytes: the size, one annotation and one value.
  if (type == 14 && (low <= 2 || low == 15)) fail("invalid annotation wrapper");
  // Any type can be null, so this comes before the checks of the single types.
  if (low == 15) return Value{Null{}};
  // A bool is held in the low bits themselves. It must return before take(), which would eat a
  // byte of the next value for true.
  if (type == 1) {
    if (low > 1) fail("invalid bool");
    return Value{low == 1};
  }
  if (type == 4 && low != 0 && low != 4 && low != 8) fail("invalid float length");

  // Lengths up to 13 stand in the descriptor, longer ones in a number behind it: 21 05 is the
  // integer 5, and 8E 90 starts a text of 16 bytes.
  const bool has_long_size = low == 14 || (type == 13 && low == 1);  // 1: a structure with sorted fields
  const ByteView content = take(has_long_size ? number() : low);
  switch (type) {
    case 0: return {};
    case 2:
    case 3: return integer(content, type == 3);
    case 4: return real(content);
    case 7:
      if (content.size() > 8) fail("symbol id too large");
      return Value{Symbol{magnitude(content)}};
    case 8: return Value{content.text()};
    case 11:
    case 12: return sequence(content, depth);
    case 13: return structure(content, depth);
    case 14: return annotated(content, depth);
    // The content has been taken already, so the reader stands at the next value.
    default: return Value{Unread{}};
  }
}

}  // namespace

std::optional<std::string_view> Value::text() const {
  const Value* value = this;
  while (const auto* annotated = std::get_if<Annotated>(&value->content)) value = &annotated->value[0];
  const auto* text = std::get_if<std::string_view>(&value->content);
  return text ? std::optional(*text) : std::nullopt;
}

std::vector<Value> parse(ByteView bytes) {
  std::vector<Value> values;
  std::uint64_t count = 0;
  for (Reader reader(bytes, count); !reader.is_at_end();) {
    // This must be tried first, as value() would reject E0 as a bad annotation wrapper. The length
    // is given because the mark contains a zero byte.
    if (reader.skip({"\xE0\1\0\xEA", 4})) continue;  // the version, which may stand between any two values
    if (auto value = reader.value(0)) values.push_back(std::move(*value));
  }
  return values;
}

}  // namespace formats::ion
