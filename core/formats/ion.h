#pragma once
#include <cstdint>
#include <string>
#include <utility>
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
struct Struct {
  std::vector<std::pair<std::uint64_t, Value>> fields;  // in stream order, also repeated ones
};
struct Annotated {
  std::vector<std::uint64_t> annotations;
  std::vector<Value> value;  // exactly one
};

struct Value {
  std::variant<Null, bool, std::int64_t, double, Symbol, std::string, Sequence, Struct, Annotated, Unread> content;

  const std::string* text() const;  // also behind annotations; null for all that is no string
};

std::vector<Value> parse(ByteView bytes);

}  // namespace formats::ion
