#pragma once
#include <cstdint>
#include <optional>
#include <string_view>
#include <variant>
#include <vector>

#include "core/formats/bytes.h"

// The binary values inside KFX files. Symbols stay numbers.
namespace formats::ion {

struct Null {};
struct Unread {};  // a decimal, timestamp, clob, blob or an integer that does not fit
struct Symbol {
  std::uint64_t id = 0;
};
struct Value;
struct Sequence {
  std::vector<Value> values;
};
struct Field;
struct Struct {
  std::vector<Field> fields;  // in stream order, also repeated ones
};
struct Annotated {
  std::vector<std::uint64_t> annotations;
  std::vector<Value> value;  // exactly one
};

struct Value {
  // Texts point into the parsed bytes, which may hold damaged UTF-8.
  std::variant<Null, bool, std::int64_t, double, Symbol, std::string_view, Sequence, Struct, Annotated, Unread> content;

  std::optional<std::string_view> text() const;  // also behind annotations; absent for all that is no string
};

struct Field {
  std::uint64_t name = 0;
  Value value;
};

std::vector<Value> parse(ByteView bytes);

}  // namespace formats::ion
